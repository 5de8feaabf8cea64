#include "Arp/capacity/EnforcementSm.h"

#include "AgentBase/Log.h"

namespace Arp::CacheCapacity {
namespace {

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
  Kuv::log(reachedMessage, arpOrIpv6, intfName, "dynamic", capacity);
}

void LogHelper::logNormal(U32 capacity) {
  normalInc();
  Kuv::log(normalMessage, arpOrIpv6, intfName, "dynamic", capacity);
}

EnforcementSm::EnforcementSm(Inputs inputs)
    : in(std::move(inputs)), penultimate_(std::int64_t(in.status->capacity()) - 1) {
  watch(in.status, &Status::capacityChanged, &EnforcementSm::handleCapacity);
  auto const added = in.dispatcher->arpEntryAddOrModify();
  watch(added, &DispatchArpEntry::dispatchChanged, [this, added] { handleArpEntryAdd(added->arpEntry); });
  auto const deleted = in.dispatcher->arpKeyDelete();
  watch(deleted, &DispatchArpKey::dispatchChanged, [this, deleted] { handleArpEntryDel(deleted->arpKey); });
  if (penultimate_ < count()) in.logHelper->logReached(in.status->capacity());
}

bool EnforcementSm::counts(Table::ArpEntry const& entry) const {
  auto const& addr = entry.key.addr;
  if (entry.isStatic || in.nexthopHelper->isNexthop(entry)) return false;
  return !(in.status->linkLocalExcluded() && addr.isV6() && addr.v6Addr().isLinkLocal());
}

void EnforcementSm::handleArpEntryAdd(Table::ArpEntry const& entry) {
  auto const& [vrfId, addr, intfId] = entry.key;
  bool const isLoaded = in.dispatcher->state() == DispatcherBase::State::modifying;
  TRACE(8, "adding vrfId {} neighbor {} on {} isStatic {} with dispatcher state {}", vrfId, addr, intfId,
        entry.isStatic, in.dispatcher->state());
  if (!counts(entry)) return handleArpEntryDel(entry.key);
  if (in.status->cacheEntryHas(addr)) return;
  if (isLoaded && penultimate_ < count()) return in.netlinkCodef->backlogAdd(entry.key);
  if (count() == penultimate_) in.logHelper->logReached(in.status->capacity());
  in.status->cacheEntryIs(addr);
  in.netlinkCodef->backlogRem(entry.key);
}

void EnforcementSm::handleArpEntryDel(Table::ArpKey const& key) {
  bool const wasTracked = in.status->cacheEntryDel(key.addr);
  TRACE(8, "removing vrfId {} neighbor {} on {} was tracked {}", key.vrfId, key.addr, key.intfId, wasTracked);
  in.netlinkCodef->backlogRem(key);
  if (wasTracked && count() == penultimate_) in.logHelper->logNormal(in.status->capacity());
}

void EnforcementSm::handleCapacity() {
  auto const capacity = in.status->capacity();
  TRACE(8, "on {} {} capacity is {} tracking {} entries with penultimate {}", in.status->intfId(),
        in.logHelper->arpOrIpv6, capacity, count(), penultimate_);
  bool const wasReached = std::exchange(penultimate_, std::int64_t(capacity) - 1) < count();
  bool const isReached = penultimate_ < count();
  if (isReached && !wasReached) in.logHelper->logReached(capacity);
  if (!isReached && wasReached) in.logHelper->logNormal(capacity);
}

}  // namespace Arp::CacheCapacity
