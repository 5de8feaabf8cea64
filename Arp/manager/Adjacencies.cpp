// Files each address under its route, and finds the addresses that a change of a route or a FEC affects.
//
// An address is filed in the set of its current route's prefix. It can have several entries there: one for each
// interface on which it is configured, one if it is a next hop, and one for each interface on which it is published.
// Published entries that are new or have moved are reported to the attached-route managers, which write the host
// routes. A set exists only while it has entries, so routes without neighbours cost nothing.
//
// For each FEC, the manager has a list of the prefixes whose neighbours depend on it. Another list, which all VRFs
// share, contains the VRFs that use the FEC. A host route through a tunnel is in the list of its FEC, too. When that
// FEC changes, the host route may apply again instead of its parent.
//
// A change of a route affects two groups of addresses: those filed under the route itself, and those filed under its
// parent route that it also covers. If there is no parent route, the second group consists of the covered addresses
// without a route. A change of a FEC affects the addresses filed under its prefixes. Pending neighbours belong to these
// groups, too.
#include <algorithm>

#include "Arp/manager/ArpManager.h"
#include "Arp/view/RouteLookup.h"

namespace Arp {

// ---- affected addresses

void ArpManagerBase::handleRoute(IpGenPrefix const& prefix) {
  TRACE(8, "vrf {} vrfId {} route {}", vrfName(), common.vrfId, prefix);
  if (prefix.isNullPrefix()) return TRACE(8, "vrf {} ignoring null prfix", vrfName());
  settleBelowLater(prefix);
}

void ArpManagerBase::handleFec(FecId const& fecId) {
  TRACE(8, "vrf {} vrfId {} fecId {}", vrfName(), common.vrfId, fecId);
  auto const list = adjacencyToPrefix(fecId);
  if (!list) return TRACE(6, "prefixList empty for fecId {} in {}", fecId, managerName());
  getIntfsForPrefixList(*list);
  changedFecIs({fecId, {}});
  settleTask()->scheduleTask();
}

void ArpManagerBase::settleChanges() {
  nexthops_.slice(*settleTask());
  newlyVirtualDrain(settleTask(), [this](IpGenAddr const& addr) { deleteLearned(addr); });
  changedFecDrain(settleTask(), [this](Dependent const& dependent) { settleSomeOf(dependent); });
}

void ArpManagerBase::settleSomeOf(Dependent const& dependent) {
  auto const& [fecId, first] = dependent;
  auto const list = adjacencyToPrefix(fecId);
  if (!list) return;
  int remaining = batchSize();
  for (auto const& [prefix, addresses] : list->prefix().from(first)) {
    if (remaining-- == 0) return void(changedFecIs({fecId, prefix}));
    TRACE(6, "fecId {} prefix {} count {}", fecId, prefix, addresses);
    settleBelowLater(prefix);
  }
}

// Skips addresses that are filed under a more specific route. The null prefix covers all addresses.
void ArpManagerBase::settleSomeBelow(Below const& below) {
  auto const& [prefix, first] = below;
  int remaining = batchSize();
  for (auto const& [addr, current] : place().from(first)) {
    if (!prefix.isNullPrefix() && !prefix.contains(addr)) return;
    if (remaining-- == 0) return void(unsettledBelowIs({prefix, addr}));
    if (current.prefix.len() <= prefix.len()) settleLater(addr);
  }
}

// ---- places

template <class F> void ArpManagerBase::eachEntry(IpGenPrefix const& route, IpGenAddr const& addr, F use) const {
  auto const set = fib.neighborsPerPrefix->ipsForPrefix(route);
  if (!set) return;
  for (auto const& ip : set->ip().from(firstIn(IpGenPrefix(addr)))) {
    if (ip.ipAddr != addr) return;
    use(ip);
  }
}

ArpManagerBase::Intfs ArpManagerBase::publishedIntfs(IpGenAddr const& addr) const {
  Intfs intfs;
  eachEntry(place(addr).prefix, addr, [&](IntfIp const& ip) {
    if (ip.entryType == EntryType::dynamicArp) intfs.push_back(ip.intfId);
  });
  return intfs;
}

void ArpManagerBase::handleWithdrawn(IpGenAddr const& addr, IntfId intfId) {
  auto intfs = publishedIntfs(addr);
  intfs.erase(std::remove(intfs.begin(), intfs.end(), intfId), intfs.end());
  file(addr, place(addr), intfs);
}

void ArpManagerBase::file(IpGenAddr const& addr, Place now, Intfs const& published) {
  std::vector<IntfIp> ips;
  for (auto const intfId : published) ips.push_back({intfId, addr, EntryType::dynamicArp});
  for (auto const intfId : configuredIntfs(addr)) ips.push_back({intfId, addr, EntryType::staticArp});
  if (isNexthopOfRoute(addr)) ips.push_back({{}, addr, EntryType::nexthop});
  bool const isInUse = !ips.empty() || pendingCodef()->isPending(addr);
  if (!isInUse) now = {};

  auto const before = place(addr);
  if (now != before) {
    countDependencies(now, addr, 1);
    countDependencies(before, addr, -1);
  }
  isInUse ? placeIs(addr, now) : void(placeDel(addr));
  auto& sets = *fib.neighborsPerPrefix;
  Intfs moved;
  if (!ips.empty() && now.prefix != IpGenPrefix()) {
    auto const set = sets.ipsForPrefixIs(now.prefix);
    for (auto const& ip : ips) {
      if (ip.entryType == EntryType::dynamicArp && (now != before || !set->ipHas(ip))) moved.push_back(ip.intfId);
      set->ipIs(ip);
    }
  }
  if (auto const oldSet = sets.ipsForPrefix(before.prefix)) {
    eachEntry(before.prefix, addr, [&](IntfIp const& ip) {
      if (now.prefix != before.prefix || std::find(ips.begin(), ips.end(), ip) == ips.end()) oldSet->ipDel(ip);
    });
    if (oldSet->ip().empty()) sets.ipsForPrefixDel(before.prefix);
  }
  // Neighbours that aren't in the neighbour table yet are reported when they are written to it.
  for (auto const intfId : moved) {
    if (quarmEntries().has({common.vrfId, addr, intfId}))
      common.attHostAddDispatcher->dispatchAttachedHost({common.vrfId, now.prefix, addr, intfId});
  }
}

// The prefix under which the neighbour is filed. There is none if the neighbour is being withdrawn, or needs no route.
IpGenPrefix ArpManagerBase::attachedPrefix(IpGenAddr const& addr, IntfId intfId) const {
  return contains(publishedIntfs(addr), intfId) ? place(addr).prefix : Ipv4::noRoute();
}

// Takes over the sets of an earlier manager. Published neighbours stay, because their host routes depend on them. All
// other entries are removed, and filed again later.
void ArpManagerBase::takeUpPublished() {
  auto& sets = *fib.neighborsPerPrefix;
  for (auto const& [prefix, set] : sets.ipsForPrefix()) {
    if (prefix.af() != managerAf()) continue;
    for (auto const& ip : set->ip()) {
      ip.entryType == EntryType::dynamicArp ? placeIs(ip.ipAddr, {prefix, {}, {}}) : void(set->ipDel(ip));
    }
    if (set->ip().empty()) sets.ipsForPrefixDel(prefix);
  }
}

// ---- dependencies on FECs

void ArpManagerBase::getIntfsForPrefixList(PrefixList& list) const {
  Quarm::FibGen::Fec fec;
  if (fib.forwardingStatus->fecDirectFind(list.fecId(), fec) != Quarm::Found::yes) return;
  list.intfDelAll();
  for (auto const& via : makeArpFec(fec).vias) list.intfIs(via.intfId);
}

void ArpManagerBase::countDependencies(Place const& place, IpGenAddr const& addr, int by) {
  countDependency(place.fecId, place.prefix, by);
  countDependency(place.tunnelFecId, IpGenPrefix(addr), by);
}

void ArpManagerBase::countDependency(FecId const& fecId, IpGenPrefix const& prefix, int by) {
  if (fecId == FecId()) return;
  bool const known = adjacencyToPrefixHas(fecId);
  auto const list = adjacencyToPrefixIs(fecId);
  if (!known) getIntfsForPrefixList(*list);
  U32 const addresses = list->prefix(prefix) + by;
  addresses ? list->prefixIs(prefix, addresses) : void(list->prefixDel(prefix));
  if (list->prefix().empty()) adjacencyToPrefixDel(fecId);
  if (known != adjacencyToPrefixHas(fecId)) maybeAddOrDeleteFecVrfList(fecId);
}

void ArpManagerBase::maybeAddOrDeleteFecVrfList(FecId const& fecId) {
  auto& lists = *fib.allFecsVrfList;
  auto const list = lists.fecVrfListIs(fecId);
  if (adjacencyToPrefixHas(fecId)) {
    TRACE(6, "add vrf {} to fecVrfList for fecId {}, {}", vrfName(), fecId, afStr());
    return list->vrfNameIs(vrfName());
  }
  TRACE(6, "delete vrf {} from fecVrfList for fecId {}, {}", vrfName(), fecId, afStr());
  list->vrfNameDel(vrfName());
  if (list->vrfName().empty()) lists.fecVrfListDel(fecId);
}

}  // namespace Arp
