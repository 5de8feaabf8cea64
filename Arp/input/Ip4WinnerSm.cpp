#include "Arp/input/Ip4WinnerSm.h"

#include "Arp/input/Members.h"

namespace Arp::Input {

Ip4WinnerSm::Ip4WinnerSm(Inputs inputs)
    : Machine("Ip4WinnerSm", Kovx::asynchronous, inputs.control), in(std::move(inputs)) {
  using namespace Members;
  queued("inputStream", from("input", in.input, vrf, afEntry), &Ip4WinnerSm::eventToInputStream);
  auto const store = localAttrStoreIs();
  seen_ = into("seenEntries", store->seenEntriesIs(), vrf, Members::address, priorityInterface);
  seenEmpty_ = into("seenEmptyEntries", store->seenEmptyEntriesIs(), vrf, priorityInterface);
  decided_ = into("blocked", store->blockedIs(), vrf, blockedEntry);
  output_ = into("output", in.output, vrf, afEntry);
  start();
}

void Ip4WinnerSm::eventToInputStream(String const& vrf, InputConfigKey const& key, MaybeEntry const& old,
                                     MaybeEntry const& now) {
  TRACE(3, "Ip4WinnerSm::inputStream => vrf {} neighbor {} was {} and now is {}", vrf, key, old, now);
  auto const oldKey = old ? MaybeKey(*old) : std::nullopt;
  auto const newKey = now ? MaybeKey(*now) : std::nullopt;
  if (oldKey && oldKey != newKey) seen_.put(vrf, key.addr, *oldKey, std::nullopt);
  if (newKey) seen_.put(vrf, key.addr, *newKey, now);
  eventToSeenStream(vrf, key, now);
}

void Ip4WinnerSm::eventToSeenStream(String const& vrf, InputConfigKey const& key, MaybeEntry const& now) {
  if (key.isEmpty()) eventToEmptyStream(vrf, key.addr, now);
  if (!now) eventToRemoveStream(vrf, key);
  eventToForeachStream(vrf, key.addr);
}

void Ip4WinnerSm::eventToEmptyStream(String const& vrf, IpGenAddr const& addr, MaybeEntry const& now) {
  auto const value = now ? MaybeKey(*now) : std::nullopt;
  TRACE(3, "Ip4WinnerSm::emptyStream => vrf {} the empty neighbor {} has priority {}", vrf, addr, value);
  seenEmpty_.put(vrf, addr, value);
}

void Ip4WinnerSm::eventToRemoveStream(String const& vrf, InputConfigKey const& key) {
  TRACE(3, "Ip4WinnerSm::removeStream => vrf {} neighbor {}", vrf, key);
  decided_.put(vrf, key, std::nullopt);
  eventToBlockedStream(vrf, key, std::nullopt);
}

void Ip4WinnerSm::eventToForeachStream(String const& vrf, IpGenAddr const& addr) {
  auto const entries = localAttrStore()->seenEntries()->vrf(vrf);
  auto const address = entries ? entries->address(addr) : nullptr;
  if (!address) return;
  std::vector<InputConfigEntry> unblocked;
  for (auto const& [key, entry] : address->priorityInterface()) {
    isBlocked(vrf, addr, key) ? eventToIsBlockedStream(vrf, {entry, true}) : unblocked.push_back(entry);
  }
  for (auto const& entry : unblocked) eventToIsBlockedStream(vrf, {entry, false});
}

bool Ip4WinnerSm::isBlocked(String const& vrf, IpGenAddr const& addr, Key const& key) const {
  InputConfigKey const neighbor{addr, key.intfId()};
  auto const empty = emptyKey(vrf, addr);
  if (key.isEmpty()) {
    auto const best = bestKey(vrf, addr);
    bool const blocked = best != key;
    TRACE(3, "Ip4WinnerSm::isBlockedStream vrf {} neighbor {} is {}blocked because priority {} is {}equal to {}", vrf,
          neighbor, blocked ? "" : "not ", best, blocked ? "not " : "", key);
    return blocked;
  }
  bool const blocked = empty && *empty < key;
  TRACE(3, "Ip4WinnerSm::isBlockedStream vrf {} neighbor {} is {}blocked because priority {} is {} preferred than {} ",
        vrf, neighbor, blocked ? "" : "not ", empty, blocked ? "more" : "less", key);
  return blocked;
}

void Ip4WinnerSm::eventToIsBlockedStream(String const& vrf, BlockedConfigEntry const& record) {
  if (decided_.put(vrf, record.key(), record)) eventToBlockedStream(vrf, record.key(), record);
}

void Ip4WinnerSm::eventToBlockedStream(String const& vrf, InputConfigKey const& key,
                                       Kuv::Optional<BlockedConfigEntry> const& record) {
  auto const value = record && !record->blocked ? MaybeEntry(record->configEntry) : std::nullopt;
  TRACE(3, "Ip4WinnerSm::blockedStream emplacing vrf {} neighbor {} as {} into output", vrf, key, value);
  output_.put(vrf, key, value);
}

Ip4WinnerSm::MaybeKey Ip4WinnerSm::emptyKey(String const& vrf, IpGenAddr const& addr) const {
  auto const keys = localAttrStore()->seenEmptyEntries()->vrf(vrf);
  if (!keys || !keys->priorityInterfaceHas(addr)) return {};
  return keys->priorityInterface(addr);
}

Ip4WinnerSm::MaybeKey Ip4WinnerSm::bestKey(String const& vrf, IpGenAddr const& addr) const {
  auto const entries = localAttrStore()->seenEntries()->vrf(vrf);
  auto const address = entries ? entries->address(addr) : nullptr;
  if (!address || address->priorityInterface().empty()) return {};
  return (*address->priorityInterface().begin()).first;
}

}  // namespace Arp::Input
