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
  if (newKey && seen_.put(vrf, key.addr, *newKey, now)) eventToSeenStream(vrf, key.addr, *newKey, now);
  if (oldKey && oldKey != newKey && seen_.put(vrf, key.addr, *oldKey, std::nullopt)) {
    eventToSeenStream(vrf, key.addr, *oldKey, std::nullopt);
  }
}

void Ip4WinnerSm::eventToSeenStream(String const& vrf, IpGenAddr const& addr, Key const& key, MaybeEntry const& entry) {
  eventToEmptyStream(vrf, addr, key, entry);
  eventToRemoveStream(vrf, addr, key, entry);
  eventToForeachStream(vrf, addr, key);
  eventToIsBlockedStream(vrf, addr, key, entry);
}

void Ip4WinnerSm::eventToEmptyStream(String const& vrf, IpGenAddr const& addr, Key const& key,
                                     MaybeEntry const& entry) {
  if (!key.isEmpty()) return;
  if (!entry && emptyKey(vrf, addr) != key) return;  // another one has replaced it
  auto const value = entry ? MaybeKey(key) : std::nullopt;
  TRACE(3, "Ip4WinnerSm::emptyStream => vrf {} the empty neighbor {} has priority {}", vrf, addr, value);
  seenEmpty_.put(vrf, addr, value);
}

void Ip4WinnerSm::eventToRemoveStream(String const& vrf, IpGenAddr const& addr, Key const& key,
                                      MaybeEntry const& entry) {
  if (entry) return;
  InputConfigKey const inputKey{addr, key.intfId()};
  auto const records = localAttrStore()->blocked()->vrf(vrf);
  if (!records || !records->blockedEntryHas(inputKey)) return;
  if (Key(records->blockedEntry(inputKey).configEntry) != key) return;  // it is about the entry's new key
  TRACE(3, "Ip4WinnerSm::removeStream => vrf {} neighbor {}", vrf, inputKey);
  decided_.put(vrf, inputKey, std::nullopt);
  eventToBlockedStream(vrf, inputKey, std::nullopt);
}

void Ip4WinnerSm::eventToForeachStream(String const& vrf, IpGenAddr const& addr, Key const& key) {
  auto const entries = localAttrStore()->seenEntries()->vrf(vrf);
  auto const address = entries ? entries->address(addr) : nullptr;
  if (!address) return;
  for (auto const& [other, entry] : address->priorityInterface()) {
    if (other != key) eventToIsBlockedStream(vrf, addr, other, entry);
  }
}

void Ip4WinnerSm::eventToIsBlockedStream(String const& vrf, IpGenAddr const& addr, Key const& key,
                                         MaybeEntry const& entry) {
  if (!entry) return;
  InputConfigKey const inputKey{addr, key.intfId()};
  auto const empty = emptyKey(vrf, addr);
  bool blocked = false;
  if (key.isEmpty()) {
    auto const best = bestKey(vrf, addr);
    blocked = best && empty && (best != key || empty != key);
    TRACE(3, "Ip4WinnerSm::isBlockedStream vrf {} neighbor {} is {}blocked because priority {} is {}equal to {}", vrf,
          inputKey, blocked ? "" : "not ", best, blocked ? "not " : "", key);
  } else {
    blocked = empty && *empty < key;
    TRACE(3,
          "Ip4WinnerSm::isBlockedStream vrf {} neighbor {} is {}blocked because priority {} is {} preferred than {} ",
          vrf, inputKey, blocked ? "" : "not ", empty, blocked ? "more" : "less", key);
  }
  BlockedConfigEntry const record{*entry, blocked};
  if (decided_.put(vrf, inputKey, record)) eventToBlockedStream(vrf, inputKey, record);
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
