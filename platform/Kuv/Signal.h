// Signals: a signal calls its watchers each time something happens.
//
// It calls them one after the other, in the order in which they were added, before the call that fires the signal
// returns. Meanwhile, watchers may be added and dropped: a dropped one isn't called any more, an added one is called
// from the next time on. A handler may drop itself. It may even delete the object that contains the signal; in that
// case, no further watcher is called. If a handler throws an exception, it is traced, and the next watcher is called.
#pragma once

#include <memory>
#include <vector>

#include "Pelmo/Pelmo.h"

namespace Kuv {
using Pelmo::Ptr, Pelmo::String;

namespace Impl {
class Watcher;

// The watchers of one signal. This object outlives the signal while watchers are being called. A dropped watcher leaves
// a hole in the list, so the time to drop one doesn't depend on their number. The holes are closed when they are more
// than half of the list.
class Watchers : public Pelmo::Node {
 public:
  void add(Watcher& watcher);
  void drop(Watcher& watcher);
  void fire(void const* const* what);
  void close() { closed_ = true; }

 private:
  void closeHoles();
  std::vector<Watcher*> all_;
  std::size_t holes_ = 0;
  unsigned firing_ = 0;
  bool closed_ = false;
};

class Watcher : public Pelmo::Node {
 public:
  virtual void call(void const* const* what) = 0;

 private:
  friend class Watchers;
  friend void drop(Watcher& watcher);
  Ptr<Watchers> list_;
  std::size_t place_ = 0;
};
void drop(Watcher& watcher);

class SignalBase {
 public:
  SignalBase() = default;
  SignalBase(SignalBase const&) = delete;
  SignalBase& operator=(SignalBase const&) = delete;
  ~SignalBase();

  bool watched() const { return watchers_ != nullptr; }
  void fire(void const* const* what) const;  // what: a pointer to each argument

 protected:
  Ptr<Watcher> add(Ptr<Watcher> watcher) const;

 private:
  mutable Ptr<Watchers> watchers_;
};

// Calls a handler with as many of the arguments as it takes.
template <class F> void callWithSome(F& handler) { handler(); }
template <class F, class A> void callWithSome(F& handler, A const& a) {
  if constexpr (std::is_invocable_v<F&, A const&>) {
    handler(a);
  } else {
    handler();
  }
}
template <class F, class A, class B> void callWithSome(F& handler, A const& a, B const& b) {
  if constexpr (std::is_invocable_v<F&, A const&, B const&>) {
    handler(a, b);
  } else {
    callWithSome(handler, a);
  }
}

template <class F, class... What> class Handler : public Watcher {
 public:
  explicit Handler(F handler) : handler_(std::move(handler)) {}
  void call(void const* const* what) override { call(what, std::index_sequence_for<What...>()); }

 private:
  template <std::size_t... i> void call([[maybe_unused]] void const* const* what, std::index_sequence<i...>) {
    callWithSome(handler_, *static_cast<std::remove_reference_t<What> const*>(what[i])...);
  }
  F handler_;
};
}  // namespace Impl

// One subscription; it ends with this object.
class [[nodiscard]] Watch {
 public:
  Watch() = default;
  explicit Watch(Ptr<Impl::Watcher> watcher) : watcher_(std::move(watcher)) {}
  Watch(Watch&& other) noexcept : watcher_(std::move(other.watcher_)) {}
  Watch& operator=(Watch&& other) noexcept {
    watcher_.swap(other.watcher_);
    return *this;
  }
  ~Watch() {
    if (watcher_) drop(*watcher_);
  }

 private:
  Ptr<Impl::Watcher> watcher_;
};

template <class... What> class Signal : public Impl::SignalBase {
 public:
  template <class F> Watch watch(F handler) const {
    return Watch(add(Pelmo::make<Impl::Handler<F, What...>>(std::move(handler))));
  }
  void operator()(What... what) const {
    if (!watched()) return;
    void const* const all[] = {&what..., nullptr};
    fire(all);
  }
};

}  // namespace Kuv
