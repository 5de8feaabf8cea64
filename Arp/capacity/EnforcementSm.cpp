/*
 * Decides for each neighbour row whether it is counted, left alone or handed to NetlinkCodef for
 * deletion, and reports when the limit is crossed. Rows arrive through the dispatcher and next-hop
 * changes through direct calls, but both end in handleArpEntryAdd or handleArpEntryDel. These two
 * keep the published addresses and the backlog in step, so an address that is counted or exempt
 * doesn't stay in the backlog.
 */
#include "Arp/capacity/EnforcementSm.h"

#include "AgentBase/Log.h"

namespace Arp::CacheCapacity {
namespace {

// The placeholders take the family, the interface, the kind of entry and the capacity, in the
// order in which logReached passes them. Text and call must change together.
constexpr Kuv::LogDescriptor reachedMessage{
    "ARP_CACHE_CAPACITY_REACHED",
    "The %s neighbor cache for %s has reached its configured capacity for %s entries (%d)",
    "[ The system reached the configured capacity for the number of entries in the specified neighbor cache. It will "
    "not "
    "cache additional neighbor address resolutions. ]",
    "[ To solve the issue, clear the specified neighbor cache of undesired entries. ]", 4};
constexpr Kuv::LogDescriptor normalMessage{
    "ARP_CACHE_CAPACITY_NORMAL",
    "The %s neighbor cache for %s has dropped below its configured capacity for %s entries (%d)",
    "[ The system dropped below the configured capacity for the number of entries for the specified neighbor cache. It "
    "will resume caching additional neighbor address resolutions. ]",
    "\x01", 4};

}  // namespace

void LogHelper::logReached(U32 capacity) {
  reachedInc();
  Kuv::log(reachedMessage, in.arpOrIpv6, in.intfId, "dynamic", capacity);
}

void LogHelper::logNormal(U32 capacity) {
  normalInc();
  Kuv::log(normalMessage, in.arpOrIpv6, in.intfId, "dynamic", capacity);
}

EnforcementSm::EnforcementSm(Inputs inputs)
    : in(std::move(inputs)), penultimate_(std::int64_t(in.status->capacity()) - 1) {
  TRACE(8, "on {} {} capacity is {} tracking {} entries", in.status->intfId(), in.arpOrIpv6, in.status->capacity(),
        count());
  logHelperIs({in.arpOrIpv6, in.status->intfId()});
  watch(in.status, &Status::capacityChanged, &EnforcementSm::handleCapacity);
  watch(in.dispatcher, &DispatcherBase::stateChanged, &EnforcementSm::handleDispatcherState);
  auto const added = in.dispatcher->arpEntryAddOrModify();
  watch(added, &DispatchArpEntry::dispatchChanged, [this, added] { handleArpEntryAdd(added->arpEntry); });
  auto const deleted = in.dispatcher->arpKeyDelete();
  watch(deleted, &DispatchArpKey::dispatchChanged, [this, deleted] { handleArpEntryDel(deleted->arpKey); });
  // With capacity 0 the threshold is -1, which is below a count of 0, so the message is written at
  // once. The signed 64-bit type keeps 0 - 1 from wrapping around.
  if (penultimate_ < count()) logHelper()->logReached(in.status->capacity());
}

void EnforcementSm::handleArpEntryAdd(Table::ArpEntry const& entry) {
  auto const& [vrfId, addr, intfId] = entry.key;
  auto const state = in.dispatcher->state();
  bool const isNexthop = in.nexthopHelper->isNexthop(entry), isTracked = in.status->cacheEntryHas(addr);
  bool const isLinkLocal = in.status->linkLocalExcluded() && addr.isV6() && addr.v6Addr().isLinkLocal();
  TRACE(8,
        "adding vrfId {} neighbor {} on {} isStatic {} isNexthop {} already tracked {} with dispatcher state {} "
        "link-local excluded {} ",
        vrfId, addr, intfId, entry.isStatic, isNexthop, isTracked, state, in.status->linkLocalExcluded());
  auto& log = *logHelper();
  if (entry.isStatic || isNexthop || isLinkLocal) {
    entry.isStatic ? log.isStaticInc() : isNexthop ? log.isNexthopInc() : log.isLinkLocalInc();
    // A row that was counted or refused earlier can become exempt, so it is removed from both the
    // count and the backlog.
    return handleArpEntryDel(entry.key);
  }
  if (isTracked) return void(log.isAlreadyInc());
  // Refuses only after loading. With capacity 3 the threshold is 2: at count 2 a neighbour still
  // fits, at count 3 it goes to the backlog.
  if (state == DispatcherBase::State::modifying && penultimate_ < count())
    return in.netlinkCodef->backlogAdd(entry.key);
  // Checked before the insertion, so the message appears once per crossing. If loading finds 5
  // neighbours for capacity 3, the third one triggers it, and the other two are counted silently.
  if (count() == penultimate_) log.logReached(in.status->capacity());
  in.status->cacheEntryIs(addr);
  in.netlinkCodef->backlogRem(entry.key);
}

void EnforcementSm::handleArpEntryDel(Table::ArpKey const& key) {
  bool const wasTracked = in.status->cacheEntryDel(key.addr);
  TRACE(8, "removing vrfId {} neighbor {} on {} was tracked {}", key.vrfId, key.addr, key.intfId, wasTracked);
  // Done for uncounted neighbours too, since those are the ones that may be waiting in the
  // backlog.
  in.netlinkCodef->backlogRem(key);
  // With capacity 3, going from 3 to 2 writes the message, while going from 5 to 4 doesn't.
  // Without wasTracked, deleting an uncounted neighbour at count 2 would repeat it.
  if (wasTracked && count() == penultimate_) logHelper()->logNormal(in.status->capacity());
}

// Only traces, because handleArpEntryAdd reads the state anew for each row.
void EnforcementSm::handleDispatcherState() {
  TRACE(8, "on {} {} dispatcher state is {}", in.status->intfId(), in.arpOrIpv6, in.dispatcher->state());
}

void EnforcementSm::handleCapacity() {
  auto const capacity = in.status->capacity();
  TRACE(8, "on {} {} capacity is {} tracking {} entries with penultimate {}", in.status->intfId(), in.arpOrIpv6,
        capacity, count(), penultimate_);
  // The exchange returns the old threshold, so both tests use the same count. With 5 counted,
  // changing the capacity from 10 to 5 turns 9 < 5 into 4 < 5 and writes the reached message.
  // Neighbours already counted stay counted.
  bool const wasReached = std::exchange(penultimate_, std::int64_t(capacity) - 1) < count();
  bool const isReached = penultimate_ < count();
  if (isReached && !wasReached) logHelper()->logReached(capacity);
  if (!isReached && wasReached) logHelper()->logNormal(capacity);
}

}  // namespace Arp::CacheCapacity
