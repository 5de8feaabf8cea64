/*
 * Keeps pairs of neighbour address and interface and calls processNeighbor for them repeatedly; in
 * KernelAddRetrySm this enters the neighbour into the kernel. entryIs tries a pair at once and
 * puts it into the quick backlog, from where it later moves to the long one, which has its own
 * delay. One task for each backlog works through it in slices, and a bookmark tells the next slice
 * where to go on. A successful attempt doesn't remove a pair: it stays until entryDel or
 * delIntfEntries takes it out.
 */
#include "Arp/queue/KernelRetrySm.h"

#include <cstring>

#include "Arp/view/Toggles.h"

namespace Arp {

KernelRetrySm::KernelRetrySm(Inputs inputs)
    : in(std::move(inputs)),
      config(in.arpManagerConfig ? in.arpManagerConfig : Pelmo::make<ArpManagerConfig>()),
      byAddress_(toggleArpFibRefactorEnabled()),
      quick_{quickRetryBacklog_, "quick"},
      long_{longRetryBacklog_, "long"} {
  watch(quickRetryTaskIs({in.scheduler, 3, "quickRetryTask"}), &Kovkit::Task::taskRun,
        &KernelRetrySm::handleQuickRetryTaskRun);
  watch(longRetryTaskIs({in.scheduler, 3, "longRetryTask"}), &Kovkit::Task::taskRun,
        &KernelRetrySm::handleLongRetryTaskRun);
}

void KernelRetrySm::entryIs(IntfId intfId, IpGenAddr const& addr) {
  TRACE(8, "adding entry for vrf {} neighbor {} on {} to quick map", in.mgr->vrfName(), addr, intfId);
  // A pair is in one backlog at most. Taking it out of the long one first keeps this true, and
  // add() starts its count at 0 again.
  del(long_, {addr, intfId});
  add(quick_, {addr, intfId});
  processNeighbor(intfId, addr);
  quickRetryTask()->scheduleTaskLowestDelay(config->quickRetryDelay());
}

bool KernelRetrySm::entryHas(IntfId intfId, IpGenAddr const& addr) const {
  TRACE(8, "checking if entry for vrf {} neighbor {} on {} exists", in.mgr->vrfName(), addr, intfId);
  return quickRetryBacklogHas({addr, intfId}) || longRetryBacklogHas({addr, intfId});
}

void KernelRetrySm::entryDel(IntfId intfId, IpGenAddr const& addr) {
  for (auto* schedule : {&quick_, &long_}) {
    if (!del(*schedule, {addr, intfId})) continue;
    TRACE(8, "deleting entry for vrf {} neighbor {} on {} from {} retry backlog", in.mgr->vrfName(), addr, intfId,
          schedule->name);
  }
}

void KernelRetrySm::delIntfEntries(IntfId intfId) {
  for (auto* schedule : {&quick_, &long_}) {
    for (auto const& [key, count] : schedule->backlog.walk()) {
      if (key.intfId != intfId) continue;
      TRACE(8, "deleting entry for vrf {} neighbor {} on {} from {} map", in.mgr->vrfName(), key.addr, intfId,
            schedule->name);
      del(*schedule, key);
    }
  }
}

Ptr<KernelRetryAddr> KernelRetrySm::getIntfsByAddr(IpGenAddr const& addr) const {
  auto const found = Pelmo::make<KernelRetryAddr>(addr);
  // Without the toggle the result is an empty object, not null.
  if (!byAddress_) return found;
  for (auto const* schedule : {&quick_, &long_}) {
    // Pairs with the same address are next to each other, ordered by interface, so the walk starts
    // at the lowest interface id and ends at the first other address.
    for (auto const& [key, count] : schedule->backlog.walk().from({addr, IntfId(0)})) {
      if (key.addr != addr) break;
      found->retryIntfIs(key.intfId, count);
    }
  }
  return found;
}

void KernelRetrySm::add(Schedule& schedule, KernelRetryKey const& key) {
  if (!holdsAddress(schedule, key.addr)) ++schedule.addresses;
  schedule.backlog.set(key, 0);
}

bool KernelRetrySm::del(Schedule& schedule, KernelRetryKey const& key) {
  if (!schedule.backlog.has(key)) return false;
  // Copied because key may refer to the entry that is about to be deleted.
  auto const addr = key.addr;
  schedule.backlog.del(key);
  if (!holdsAddress(schedule, addr)) --schedule.addresses;
  return true;
}

bool KernelRetrySm::holdsAddress(Schedule const& schedule, IpGenAddr const& addr) {
  for (auto const& [key, count] : schedule.backlog.walk().from({addr, IntfId(0)})) return key.addr == addr;
  return false;
}

void KernelRetrySm::handleQuickRetryTaskRun() { pass(quick_, *quickRetryTask(), config->quickRetryDelay()); }

void KernelRetrySm::handleLongRetryTaskRun() { pass(long_, *longRetryTask(), config->longRetryDelay()); }

// Runs one slice, and schedules the next one.
void KernelRetrySm::pass(Schedule& schedule, Kovkit::TimerTask& task, Kuv::Seconds delay) {
  // The handler is also called when the run ends, and then there is nothing to do.
  if (!task.taskCurrentlyRunning()) return;
  TRACE_DEBUG(6, "starting at {}", schedule.bookmark);
  auto const result = retry(schedule, task);
  schedule.bookmark = result.bookmark;
  U32 const items = byAddress_ ? schedule.addresses : schedule.backlog.walk().size();
  task.taskWorkCountInc(result.workItemsCompleted);
  task.taskWorkPendingIs(items);
  if (result.status == Result::Status::yield) TRACE_DEBUG(6, "yielding at {}", schedule.bookmark);
  if (items == 0) {
    TRACE_DEBUG(6, "not scheduling {} as there are no items remaining", task.taskName());
  } else if (result.status == Result::Status::yield && !byAddress_) {
    task.scheduleTask();
  } else {
    task.scheduleTaskDelay(delay);
    TRACE_DEBUG(6, "{} items remaining, expire in {} seconds", items, delay);
  }
}

Result KernelRetrySm::retry(Schedule& schedule, Kovkit::Task const& task) {
  Result result;
  for (auto const& [key, count] :
       schedule.backlog.walk().from(schedule.bookmark.value_or(RetryBookmark{{}, IntfId(0)}))) {
    // At least one pair is handled in each slice, so the work advances even if the task should
    // always yield. The bookmark is the first pair not yet handled. After a complete pass it stays
    // empty, and the next pass begins at the start.
    if (result.workItemsCompleted && task.taskShouldYield()) {
      result.bookmark = key;
      result.status = Result::Status::yield;
      break;
    }
    processNeighbor(key.intfId, key.addr);
    ++result.workItemsCompleted;
    // Asks again whether the pair is there, because counting one that was dropped during
    // processNeighbor could enter it anew.
    if (&schedule == &quick_ && quickRetryBacklogHas(key)) countQuickRetry(key);
  }
  return result;
}

// After some quick passes, a pair moves to the long schedule.
void KernelRetrySm::countQuickRetry(KernelRetryKey const& key) {
  auto const count = quickRetryBacklog(key);
  if (count <= config->maxQuickRetries()) return quickRetryBacklogIs(key, count + 1);
  // The pair is entered in the long backlog before it leaves the quick one, as key may refer to
  // the quick entry and must not be used after that is gone.
  add(long_, key);
  del(quick_, key);
  longRetryTask()->scheduleTaskLowestDelay(config->longRetryDelay());
}

void KernelAddRetrySm::processNeighbor(IntfId intfId, IpGenAddr const& addr) {
  auto& mgr = *in.mgr;
  TRACE(8, "adding vrf {} neighbor {} on {} to kernel", mgr.vrfName(), addr, intfId);
  auto const ifIndex = mgr.intfIdToIfIndex(intfId);
  auto const status = mgr.inputStatusVrf()->afIntfConst(mgr.managerAf(), intfId);
  auto const mac = status ? status->entry(addr).ethAddr : EthAddr();
  TRACE(8, "vrf {} neighbor {} on {} using ifIndex {} and mac {}", mgr.vrfName(), addr, intfId, ifIndex, mac);
  // An interface without a status and a neighbour without an entry both end up here. The pair
  // stays in its backlog, so a MAC that arrives later is used by the next pass.
  if (mac.isZero()) {
    TRACE(1, "no mac for vrf {} neighbor {} on {}", mgr.vrfName(), addr, intfId);
    return;
  }
  if (!config->kernelAddEnabled()) {
    TRACE(1, "config says not to add vrf {} neighbor {} on {}", mgr.vrfName(), addr, intfId);
    return;
  }
  if (mgr.ipNeighAddBase(ifIndex, addr, mac, NeighState::permanent) == 0) return;
  // Saved at once, since the calls made for the trace can change errno.
  int const error = errno;
  TRACE(1, "could not add vrf {} neighbor {} on {} {}:{}", mgr.vrfName(), addr, intfId, error, std::strerror(error));
  ipNeighBaseErrCountInc();
}

}  // namespace Arp
