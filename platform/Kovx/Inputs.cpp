/*
 * Follows paths from entity to entity and passes changes at their ends to a machine's steps. A
 * Place stands for one entity and owns a Feed for each branch; a Feed either opens Places for the
 * entities in its member or sends events to a Stream. Scans go down the tree in two rounds, first
 * to set up watches and then to report what is present. A Stream with a task collects changes by
 * key until work() runs, and one without a task calls its step at once.
 */
#include "Kovx/Inputs.h"

#include <boost/core/demangle.hpp>

namespace Kovx {

void Stream::event(Keys const& keys, Ptr<Box const> old, Ptr<Box const> now) {
  if (!task) return process(keys, {std::move(old), std::move(now)});
  // Changes to a waiting key are merged: the first old value stays and only the new one is
  // replaced, so a to b to c is reported as a to c. `now` is copied here because the next line may
  // still need it.
  auto const [place, added] = waiting_.try_emplace(keys, std::move(old), now);
  if (!added) place->second.now = std::move(now);
  if (!task->taskScheduled()) task->scheduleTask();
}

void Stream::passIs() {
  last_ = {};
  passed_ = waiting_.empty();
}

bool Stream::work(Slice const& slice) {
  while (!waiting_.empty()) {
    // Continues after the last key handled, so a key that changes all the time cannot hold up the
    // others. With B handled last and A and C waiting, C comes next, then the search wraps round
    // to A and the pass is complete.
    auto next = waiting_.upper_bound(last_);
    if (next == waiting_.end()) {
      passed_ = true;
      next = waiting_.begin();
    }
    // Taken out before the step runs, so a change that the step causes to the same key waits as a
    // new one.
    auto const change = waiting_.extract(next);
    last_ = change.key();
    process(last_, change.mapped());
    if (slice.over()) break;
  }
  passed_ |= waiting_.empty();
  return waiting_.empty();
}

void Stream::process(Keys const& keys, Change const& change) const {
  auto const& traceScope = machine_.traceScope;
  auto const textOf = [](Ptr<Box const> const& value) { return value ? value->text() : "None"; };
  TRACE_DEBUG(7, "{}: {}, old={}, new={}", text_, keys.text(), textOf(change.old), textOf(change.now));
  if (!machine_.hasNotificationActive()) return;
  auto const valueOf = [](Ptr<Box const> const& value) { return value ? value->value : nullptr; };
  try {
    step_->call(keys.values().data(), valueOf(change.old), valueOf(change.now));
  } catch (std::exception const& failure) {  // only this change is lost
    TRACE(0, "{}: {}", machine_.path(), failure.what());
  }
}

Branch& branchIs(std::vector<std::unique_ptr<Branch>>& branches, Hop const& hop) {
  for (auto const& branch : branches) {
    // Paths share a branch for the same member, but a branch that ends in a stream is not shared.
    if (branch->hop.member == hop.member && !branch->stream) return *branch;
  }
  return *branches.emplace_back(std::make_unique<Branch>(hop));
}

Feed::Feed(Machine& machine, Branch const& branch, Place& place)
    : machine(machine),
      branch_(branch),
      place_(place),
      member_(branch.hop.member(*place.entity)),
      watch_(branch.hop.port->watch(member_, *this)) {}

bool Feed::scan(Round round, Slice const& slice) {
  if (branch_.stream && round == Round::watch) return true;
  // Each round remembers its own last key, so a scan that returned false because its time was over
  // resumes there.
  auto& last = scanned_[round == Round::report];
  while (auto const key = branch_.hop.port->next(member_, last.get())) {
    // Reporting can end this very place; then nothing is left to scan.
    if (place_.gone()) return true;
    if (branch_.stream) {
      auto const value = boost::static_pointer_cast<Box const>(get(key->value));
      event(key, value, value);
    } else if (auto const below = placeOf(key); below && !below->scan(round, slice)) {
      // `last` stays as it is, so the next call returns to this key and continues below it.
      return false;
    }
    last = key;
    if (slice.over()) return false;
  }
  return true;
}

void Feed::handle(void const* changed, void const* old) {
  // Handling the change may end this place and release its other owners, so it is kept alive until
  // the return.
  auto const hold = place_.shared_from_this();
  auto const& traceScope = machine.traceScope;
  auto const& port = *branch_.hop.port;
  auto const key = port.key(changed);
  if (branch_.hop.keyed) TRACE_DEBUG(8, "k: {}", key->text());
  if (branch_.stream) {
    return event(key, old ? port.value(old) : nullptr, boost::static_pointer_cast<Box const>(get(changed)));
  }
  auto const below = placeOf(key);
  if (!below) return;
  below->scan(Round::watch, Slice());
  if (!machine.isSilent()) below->scan(Round::report, Slice());
}

// Each place leaves the map before it ends, so the loop stays valid if that changes the map.
// Streams then get each remaining value as old, with null as new.
void Feed::retract() {
  while (!places_.empty()) places_.extract(places_.begin()).mapped()->end();
  if (!branch_.stream) return;
  Ptr<Box const> key;
  while ((key = branch_.hop.port->next(member_, key.get()))) {
    event(key, boost::static_pointer_cast<Box const>(get(key->value)), nullptr);
  }
}

// Returns the place of the entity that is now under this key, or null. If another entity was there before, its place
// ends first.
std::shared_ptr<Place> Feed::placeOf(Ptr<Box const> const& key) {
  auto known = places_.find(key);
  // Ending a place can run code that changes the map, hence the new search each time.
  while (known != places_.end() && known->second->entity != get(key->value)) {
    places_.extract(known).mapped()->end();
    known = places_.find(key);
  }
  if (known != places_.end()) return known->second;

  auto const entity = get(key->value);
  if (!entity) return nullptr;
  if (auto const* type = branch_.hop.port->mismatch(*entity)) {
    auto const& traceScope = machine.traceScope;
    TRACE_DEBUG(1, "dynamic cast to type ::{}::RawPtr from Kuv::Entity::Ptr failed. ",
                boost::core::demangle(type->name()));
    return nullptr;
  }
  auto const place = std::make_shared<Place>(entity, place_.keys.with(key));
  // Entered before follow(), so that a change arriving meanwhile finds this place instead of
  // creating a second one.
  places_[key] = place;
  place->follow(machine, branch_.below);
  return place;
}

void Feed::event(Ptr<Box const> const& key, Ptr<Box const> old, Ptr<Box const> now) {
  if (machine.isSilent()) return;
  branch_.stream->event(branch_.hop.keyed ? place_.keys.with(key) : place_.keys, std::move(old), std::move(now));
}

void Place::follow(Machine& machine, std::vector<std::unique_ptr<Branch>> const& branches) {
  for (auto const& branch : branches) feeds_.push_back(std::make_unique<Feed>(machine, *branch, *this));
}

bool Place::scan(Round round, Slice const& slice) {
  // After an interrupted round all feeds are asked again, but each continues from its own last
  // key.
  if (scanned_ >= round) return true;
  auto const hold = shared_from_this();
  for (auto const& feed : feeds_) {
    if (!feed->scan(round, slice)) return false;
  }
  scanned_ = round;
  return true;
}

void Place::end() {
  auto const hold = shared_from_this();
  // Set before the feeds retract their values, so that a scan still running further up the stack
  // stops.
  gone_ = true;
  for (auto feed = feeds_.rbegin(); feed != feeds_.rend(); ++feed) (*feed)->retract();
}

}  // namespace Kovx
