/*
 * Keeps a signal's list of watchers usable while handlers change it. Dropping a watcher only
 * empties its entry, and the list is compacted when no fire() is in progress, so the indexes of a
 * running loop stay right even if a handler fires the same signal again.
 */
#include "Kuv/Signal.h"

#include "Brisktrace/Trace.h"
#include "Kuv/Value.h"

namespace Kuv::Impl {

namespace {
void call(Watcher& watcher, void const* const* what) {
  try {
    watcher.call(what);
  } catch (std::exception const& failure) {
    TRACE(0, "a change handler failed: {}", failure.what());
  }
}
}  // namespace

void Watchers::add(Watcher& watcher) {
  watcher.list_ = this;
  watcher.place_ = all_.size();
  all_.push_back(&watcher);
}

void Watchers::drop(Watcher& watcher) {
  all_[watcher.place_] = nullptr;
  ++holes_;
  closeHoles();
}

void Watchers::fire(void const* const* what) {
  ++firing_;
  // The end is read once, so watchers added by a handler wait for the next time. An index survives
  // the reallocation that push_back() may cause.
  for (std::size_t i = 0, end = all_.size(); i < end && !closed_; ++i) {
    // The Ptr keeps a watcher alive that drops itself in its handler.
    if (Ptr<Watcher> const watcher = all_[i]) call(*watcher, what);
  }
  --firing_;
  closeHoles();
}

void Watchers::closeHoles() {
  // With 20 entries, 10 holes are kept and the 11th closes them all.
  if (firing_ != 0 || holes_ <= 8 || holes_ <= all_.size() / 2) return;
  std::size_t end = 0;
  for (auto* watcher : all_) {
    if (!watcher) continue;
    watcher->place_ = end;
    all_[end++] = watcher;
  }
  all_.resize(end);
  holes_ = 0;
}

void drop(Watcher& watcher) {
  auto const list = std::move(watcher.list_);
  if (list) list->drop(watcher);
}

SignalBase::~SignalBase() {
  if (watchers_) watchers_->close();
}

Ptr<Watcher> SignalBase::add(Ptr<Watcher> watcher) const {
  if (!watchers_) watchers_ = Pelmo::make<Watchers>();
  watchers_->add(*watcher);
  return watcher;
}

void SignalBase::fire(void const* const* what) const {
  // The copy keeps the list alive if a handler deletes the signal.
  if (auto const watchers = watchers_) watchers->fire(what);
}

}  // namespace Kuv::Impl
