/*
 * Moves neighbour keys through two queues that feed each other: the first queue's task deletes a
 * neighbour from the kernel and passes its key to the retry queue, whose timer hands it back to
 * the first queue. Whether a deletion is still wanted is decided when a key is processed, against
 * the table, limits and next hops of that moment, so a queued key may be stale. A key circulates
 * until one of these checks fails or backlogRem takes it out.
 */
#include "Arp/capacity/NetlinkCodef.h"

namespace Arp::CacheCapacity {

// ---- Deleted neighbours, until they leave the table

NetlinkRetrySm::NetlinkRetrySm(Inputs inputs) : in(std::move(inputs)) {
  watch(taskIs({in.taskScheduler, 3, "NetlinkRetrySmTask"}), &Kovkit::Task::taskRun, &NetlinkRetrySm::handleTaskRun);
}

void NetlinkRetrySm::backlogAdd(Table::ArpKey const& key) {
  TRACE(8, "adding vrfId {} neighbor {} on {} to backlog", key.vrfId, key.addr, key.intfId);
  backlogIs(key);
  task()->scheduleTaskLowestDelay(interval());
}

void NetlinkRetrySm::handleTaskRun() {
  // Goes through the first queue again instead of deleting here, so that whyIgnored is asked anew
  // before each repetition.
  backlogDrain(task(), [this](Table::ArpKey const& key) { in.netlinkCodef->backlogAdd(key); });
}

// ---- Neighbours to be deleted

NetlinkCodef::NetlinkCodef(Inputs inputs) : in(std::move(inputs)) {
  netlinkRetrySmIs({in.taskScheduler, this});
  watch(backlogTaskIs({in.taskScheduler, 3, "Arp::CacheCapacity::NetlinkCodef"}), &Kovkit::Task::taskRun,
        [this] { backlogDrain(backlogTask(), [this](Table::ArpKey const& key) { backlogProcessElem(key); }); });
}

void NetlinkCodef::backlogAdd(Table::ArpKey const& key) {
  TRACE(9, "adding vrfId {} neighbor {} on {} to backlog", key.vrfId, key.addr, key.intfId);
  if (backlogIs(key)) backlogTask()->scheduleTask();
}

void NetlinkCodef::backlogRem(Table::ArpKey const& key) {
  TRACE(9, "removing vrfId {} neighbor {} on {} from backlog", key.vrfId, key.addr, key.intfId);
  backlogDel(key);
  netlinkRetrySm()->backlogDel(key);
}

void NetlinkCodef::backlogProcessElem(Table::ArpKey const& key) {
  TRACE(8, "processing vrfId {} neighbor {} on {}", key.vrfId, key.addr, key.intfId);
  // This check must come first: it also makes sure that the vrfCtx and the interface's device
  // entry exist, which the calls below use without looking.
  if (auto const why = whyIgnored(key)) {
    TRACE(9, "ignoring vrfId {} neighbor {} on {} as {}", key.vrfId, key.addr, key.intfId, why);
    return in.netlinkHelper->neighborIgnore(key.addr);
  }
  auto const ctx = in.all->vrfCtx(key.vrfId);
  in.netlinkHelper->neighborDelete(ctx->in.netlinkSocket->fd(),
                                   ctx->in.deviceIntfStatusDir->intfStatusAndDeviceName(key.intfId).ifIndex, key.addr);
  // neighborDelete returns no result, so the key is queued for a retry in any case.
  netlinkRetrySm()->backlogAdd(key);
}

char const* NetlinkCodef::whyIgnored(Table::ArpKey const& key) const {
  auto const entry = in.arpQuarm->of(key.addr.af()).get(key);
  // For a missing key, get yields a default entry, which this comparison detects.
  if (entry == Table::ArpEntry()) return "entry is no longer in ArpQuarm";
  if (entry.isStatic) return "entry is now static";
  if (!in.all->dispatcher(key.addr.af())->dispatcherByIntfHas({key.vrfId, key.intfId}))
    return "the interface is unlimited";
  auto const nexthopHelper = in.all->nexthopHelper(key.vrfId);
  if (!nexthopHelper) return "there is no nexthop helper for vrfId";
  if (nexthopHelper->isNexthop(entry)) return "entry is now a nexthop";
  auto const ctx = in.all->vrfCtx(key.vrfId);
  if (!ctx) return "there is no vrfCtx for vrfId";
  if (!ctx->in.deviceIntfStatusDir->intfStatusAndDeviceNameHas(key.intfId))
    return "there is no intfStatusAndDeviceName";
  return nullptr;
}

}  // namespace Arp::CacheCapacity
