// State machines: entities that watch others and make right what follows from them.
//
// A machine is made from its inputs (a struct Inputs, kept as `in`), begins to watch in its constructor, and looks
// there at what is already true: watching calls nothing. A reaction runs inside the change that it hears of. It does
// not run while the machine, or one that owns it, is switched off, nor once it has ended; what is missed is never made
// up for. An exception ends that reaction only: it is traced with the machine's path, and the writer and the other
// watchers go on.
#pragma once

#include <map>

#include "Brisktrace/Trace.h"
#include "Kuv/Entity.h"

namespace Kuv {

class StateMachine : public Entity {
 public:
  StateMachine();
  ~StateMachine() override;
  bool hasNotificationActive() const { return !silent_ && !ended_; }
  void hasNotificationActiveIs(bool on) { silent_ = !on; }

 protected:
  // watch(in.status, &Status::modeChanged, &ThisSm::handleMode), or a lambda. source: a Ptr, or a plain pointer to a
  // member; a null source is not watched. The handler takes as many of the signal's arguments as it wants.
  template <class Source, class Changed, class Handler>
  void watch(Source const& source, Changed changed, Handler handler) {
    if (source) keep(address(*source), ((*source).*changed)().watch(reaction(handler)));
  }
  template <class Source> void unwatch(Source const& source) {  // everything this machine watches on it
    if (source) drop(address(*source));
  }

 private:
  template <class T> static void const* address(T const& source) {
    if constexpr (std::is_polymorphic_v<T>) {
      return dynamic_cast<void const*>(&source);
    } else {
      return &source;
    }
  }

  template <class Machine, class F> struct Reaction {
    Machine* machine;
    F handler;
    template <class... A>
    requires std::is_invocable_v<F const&, Machine*, A const&...>
    void operator()(A const&... a) const {
      auto run = [&] { (machine->*handler)(a...); };
      machine->StateMachine::react([](void* reaction) { (*static_cast<decltype(run)*>(reaction))(); }, &run);
    }
  };
  template <class F> struct FreeReaction {
    StateMachine* machine;
    F handler;
    template <class... A>
    requires std::is_invocable_v<F&, A const&...>
    void operator()(A const&... a) {
      auto run = [&] { handler(a...); };
      machine->react([](void* reaction) { (*static_cast<decltype(run)*>(reaction))(); }, &run);
    }
  };
  template <class R, class Machine, class... A> auto reaction(R (Machine::*handler)(A...)) {
    return Reaction<Machine, decltype(handler)>{static_cast<Machine*>(this), handler};
  }
  template <class R, class Machine, class... A> auto reaction(R (Machine::*handler)(A...) const) {
    return Reaction<Machine, decltype(handler)>{static_cast<Machine*>(this), handler};
  }
  template <class F> auto reaction(F handler) { return FreeReaction<F>{this, std::move(handler)}; }

  void react(void (*run)(void*), void* reaction);
  void keep(void const* source, Watch watch);
  void drop(void const* source);

  std::multimap<void const*, Watch> watches_;
};

}  // namespace Kuv
