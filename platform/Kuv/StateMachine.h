// State machines: entities that watch other entities, and update what depends on them.
//
//   class SpeedSm : public Kuv::StateMachine {
//    public:
//     struct Inputs {
//       Ptr<Port const> port;
//       Ptr<PortStatus> status;
//       bool operator==(Inputs const&) const = default;
//     } in;
//     explicit SpeedSm(Inputs inputs) : in(std::move(inputs)) {
//       watch(in.port, &Port::speedChanged, &SpeedSm::handleSpeed);
//       handleSpeed();  // because watch() doesn't call the handler for the state that already exists
//     }
//     void handleSpeed() { in.status->speedIs(in.port->speed()); }
//   };
//
// The owner of this state machine declares KUV_CHILD(SpeedSm, speedSm), and creates it with speedSmIs({.port = port,
// .status = status}). Kuv/test/ExampleTest.cpp is a complete example.
//
// A handler runs inside the call that makes the change. It isn't called after the state machine's end, nor while the
// state machine, or one that owns it, is switched off (hasNotificationActiveIs). Changes that it misses are not
// reported later. If a handler throws an exception, this is traced with the state machine's path, and doesn't affect
// the writer or other watchers.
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
  // Calls the handler at each change. The handler is a member function or a lambda:
  //   watch(in.status, &Status::modeChanged, &ThisSm::handleMode);
  // source is a Ptr, or a plain pointer to a member of this state machine. If it is null, nothing is watched. The
  // handler may omit the signal's arguments, last ones first.
  template <class Source, class Changed, class Handler>
  void watch(Source const& source, Changed changed, Handler handler) {
    if (source) keep(address(*source), ((*source).*changed)().watch(reaction(handler)));
  }
  template <class Source> void unwatch(Source const& source) {  // ends all watches of this state machine on the source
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
