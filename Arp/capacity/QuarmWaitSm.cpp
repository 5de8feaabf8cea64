/*
 * Brings table rows to the dispatchers from two sources, a walk in slices and a backlog of changed
 * keys. New dispatchers collect in pending_, move to loading_ when a walk starts, and leave it for
 * the modifying state when the walk ends. The state decides what a dispatcher gets: everything
 * while loading, only changed rows while modifying, and nothing while pending, as the coming walk
 * will read the table for it. At the end, QuarmWaitConfigSm creates and deletes the walkers as
 * dispatchers come and go.
 */
#include "Arp/capacity/QuarmWaitSm.h"

namespace Arp::CacheCapacity {

using State = DispatcherBase::State;

WaitSmBase::WaitSmBase(Ptr<Kovkit::TaskScheduler> const& scheduler, char const* walkTask, char const* interrupterTask)
    : WalkSmBase(scheduler, 3, walkTask) {
  auto const task = interrupterTaskIs({scheduler, 3, interrupterTask});
  // The pure virtual function is called from the lambda because the derived class isn't
  // constructed yet at this point.
  watch(task, &Kovkit::Task::taskRun, [this] { processInterrupterBacklog(); });
}

template <class Cache> AfArpQuarmWaitSmBase<Cache>::AfArpQuarmWaitSmBase(Inputs inputs)
    : WaitSmBase(inputs.scheduler, Cache::walkTask, Cache::interrupterTask), in(std::move(inputs)) {
  this->watch(in.dispatcherByAf, &DispatcherByAddressFamily::dispatcherByIntfChanged,
              &AfArpQuarmWaitSmBase::handleDispatcherByIntf);
  this->watch(&in.arpQuarm->of(Cache::af), &Quarm::QuarmMap<Table::ArpEntry>::changed,
              &AfArpQuarmWaitSmBase::addToInterruptBacklog);
  // Dispatchers that were there before the watch are entered by hand.
  for (auto const& [key, dispatcher] : in.dispatcherByAf->dispatcherByIntf()) handleDispatcherByIntf(key);
}

template <class Cache> void AfArpQuarmWaitSmBase<Cache>::handleDispatcherByIntf(DispatcherKeyByIntf const& key) {
  auto const dispatcher = in.dispatcherByAf->dispatcherByIntf(key);
  TRACE(8, "{} vrfId {} on {}: {}", Cache::label, key.vrfId, key.intfId, dispatcher ? "added" : "deleted");
  // A dispatcher that replaces another under the same key must leave loading_ too: the running
  // walk may already have passed its rows, so it needs a walk of its own.
  pending_.byIntf.erase(key);
  loading_.byIntf.erase(key);
  if (!dispatcher) return;
  pending_.byIntf[key] = dispatcher;
  if (!walkScheduled()) scheduleWalk();
}

// ---- The walk

template <class Cache> bool AfArpQuarmWaitSmBase<Cache>::walkStartedNotification() {
  // A finished walk leaves the bookmark at its last yield. Kept, it would make the new walk skip
  // all rows before that key.
  walkerBookmark_.reset();
  if (pending_.byIntf.empty()) return false;
  loading_ = std::exchange(pending_, {});
  loading_.updateDispatcherState(State::loading);
  // With an empty table there is nothing to walk, so the dispatchers are moved on to modifying
  // here. Otherwise they would stay in loading.
  if (!in.arpQuarm->of(Cache::af).walk().empty()) return true;
  walkFinishedNotification();
  return false;
}

template <class Cache> Kovkit::WalkRet AfArpQuarmWaitSmBase<Cache>::walk() {
  U32 count = 0;
  if (loading_.byIntf.empty()) return {false, count};
  auto const all = in.arpQuarm->of(Cache::af).walk();
  for (auto const& [key, entry] : walkerBookmark_ ? all.from(*walkerBookmark_) : all) {
    // At least one row is handled in each slice, so the walk advances even if it must yield at
    // once.
    if (count > 0 && mustYield()) {
      TRACE(8, "yielding at {} after processing {} items", key, count);
      // The row at this key has not been handled yet; the next slice begins with it.
      walkerBookmark_ = key;
      return {true, count};
    }
    ++count;
    handleArpEntryAddOrModify(entry);
  }
  TRACE(8, "processed {} items", count);
  return {false, count};
}

template <class Cache> void AfArpQuarmWaitSmBase<Cache>::walkFinishedNotification() {
  std::exchange(loading_, {}).updateDispatcherState(State::modifying);
}

// ---- Changed rows

template <class Cache> void AfArpQuarmWaitSmBase<Cache>::addToInterruptBacklog(Table::ArpKey const& key) {
  interrupterBacklogIs(key);
  if (!interrupterTask()->taskScheduled()) interrupterTask()->scheduleTask();
}

template <class Cache> void AfArpQuarmWaitSmBase<Cache>::processInterrupterBacklog() {
  interrupterBacklogDrain(interrupterTask(),
                          [this](Table::ArpKey const& key) { processElemFromInterrupterBacklog(key); });
}

template <class Cache> void AfArpQuarmWaitSmBase<Cache>::processElemFromInterrupterBacklog(Table::ArpKey const& key) {
  Table::ArpEntry entry;
  // Reads the row as it is now, not as it was when the change was reported. An unreadable row
  // counts neither as changed nor as deleted.
  switch (in.arpQuarm->of(Cache::af).find(key, entry)) {
    case Quarm::Found::yes: return handleArpEntryAddOrModify(entry);
    case Quarm::Found::no: return handleArpKeyDelete(key);
    case Quarm::Found::unreadable: TRACE(1, "neighbor {} on {} cannot be read", key.addr, key.intfId);
  }
}

template <class Cache> void AfArpQuarmWaitSmBase<Cache>::handleArpEntryAddOrModify(Table::ArpEntry const& entry) {
  // The walk also meets rows of interfaces that are already loaded. It passes these on only if they are in the backlog
  // of changed rows, from which it removes them.
  bool const changed = interrupterTask()->taskCurrentlyRunning() || interrupterBacklogDel(entry.key);
  auto const dispatcher = in.dispatcherByAf->dispatcherByIntf({entry.key.vrfId, entry.key.intfId});
  if (!dispatcher) return;
  auto const state = dispatcher->state();
  // Example: a walk for Ethernet2 meets a row of Ethernet1, which is already modifying. If the row
  // is in the backlog, it is dispatched now and the interrupter won't see it again; if not, it is
  // dropped.
  if (state == State::loading || (state == State::modifying && changed))
    dispatcher->arpEntryAddOrModify()->dispatchArpEntry(entry);
}

template <class Cache> void AfArpQuarmWaitSmBase<Cache>::handleArpKeyDelete(Table::ArpKey const& key) {
  auto const dispatcher = in.dispatcherByAf->dispatcherByIntf({key.vrfId, key.intfId});
  // A pending dispatcher has been given no rows, so it has none to take back.
  if (dispatcher && dispatcher->state() != State::pending) dispatcher->arpKeyDelete()->dispatchArpKey(key);
}

// The member templates are defined in this source file, so both families are instantiated here for
// the code that includes the header.
template class AfArpQuarmWaitSmBase<ArpCache>;
template class AfArpQuarmWaitSmBase<NbrCache>;

// ---- The walkers

QuarmWaitConfigSm::QuarmWaitConfigSm(Inputs inputs) : in(std::move(inputs)) {
  follow(arpQuarmWaitSm_, in.arpDispatcherByAf);
  follow(nbrQuarmWaitSm_, in.nbrDispatcherByAf);
}

template <class Walker>
void QuarmWaitConfigSm::follow(Kuv::Child<Walker>& walker, Ptr<DispatcherByAddressFamily> const& dispatchers) {
  auto const look = [this, &walker, dispatchers] {
    if (dispatchers->dispatcherByIntf().empty()) return void(walker.del());
    walker.is({in.taskScheduler, dispatchers, in.arpQuarm});
  };
  watch(dispatchers, &DispatcherByAddressFamily::dispatcherByIntfChanged, look);
  look();
}

}  // namespace Arp::CacheCapacity
