// A connected route comes, goes or gets other interfaces: what becomes of the neighbours below it?
//
// Every neighbour stands below the most specific route above its address. A new route takes its neighbours over from
// the route above it, and gives them back to that one when it goes, all at once. Then each of them is settled in its
// turn, by the route that it has then: a published one is announced below it, so that its host route follows, and taken
// back from an interface that the route does not have; a configured one enters or leaves the kernel; and one that has
// waited for the route is offered again, in this order: otherwise a learned MAC would be published where another one is
// configured.
//
// Only the neighbours below the changed route are touched. The default route is always there; it has the neighbours
// that no other route covers, and no interfaces of its own unless it is a connected route itself.
#include "Arp/manager/ArpStatusManager.h"

namespace Arp {
using Quarm::Found;

IpGenPrefix ArpStatusManagerBase::getLongestMatch(IpGenAddr const& addr) const {
  return trie_->longestMatch(IpGenPrefix(addr));
}

Found ArpStatusManagerBase::routeIntfHas(IpGenPrefix const& prefix, IntfId intfId) const {
  auto const intfs = buildRouteIntfSet(prefix);
  if (!intfs) return Found::unreadable;
  return contains(*intfs, intfId) ? Found::yes : Found::no;
}

bool ArpStatusManagerBase::mayStandOn(IpGenAddr const& addr, IntfId intfId) const {
  return routeIntfHas(getLongestMatch(addr), intfId) != Found::no;
}

void ArpStatusManagerBase::handleConnectedAndUnderRoute(IpGenPrefix const& prefix) {
  if (prefix.isNullPrefix() || prefix.af() != managerAf())
    return TRACE(8, "vrf {} ignoring prefix {} isNullPrefix {} af {}", vrfName(), prefix, prefix.isNullPrefix(),
                 prefix.af());
  TRACE(8, "vrf {} route {} af {}", vrfName(), prefix, prefix.af());
  if (prefix.isDefaultRoutePrefix()) return settleBelowLater(prefix);
  switch (routeHas(prefix)) {
    case Found::yes: return processAddedRoute(prefix);
    case Found::no: return processDeletedRoute(prefix);
    case Found::unreadable: return TRACE(1, "vrf {} route {} cannot be read", vrfName(), prefix);
  }
}

void ArpStatusManagerBase::doInitializePrefix(IpGenPrefix const& prefix) {
  sets_.dynamicNeighborsPerPrefix->prefixesPerVrfIs(prefix);
  sets_.staticNeighborsPerPrefix->prefixesPerVrfIs(prefix);
}

void ArpStatusManagerBase::processAddedRoute(IpGenPrefix const& prefix) {
  doInitializePrefix(prefix);
  auto const above = trie_->findParent(prefix);
  if (CHECK(!above.isNullPrefix(), "the above prefix of {} is null prefix", prefix)) {
    TRACE(6, "moving IPs down to {} from above prefix {}", prefix, above);
    moveIps(*sets_.staticNeighborsPerPrefix, above, prefix);
    moveIps(*sets_.dynamicNeighborsPerPrefix, above, prefix);
  }
  settleBelowLater(prefix);
}

void ArpStatusManagerBase::processDeletedRoute(IpGenPrefix const& prefix) {
  auto const above = trie_->findParent(prefix);
  if (!CHECK(!above.isNullPrefix(), "the above prefix of {} is null prefix", prefix)) return;
  TRACE(6, "moving IPs up to {} from below prefix {}", above, prefix);
  moveIps(*sets_.staticNeighborsPerPrefix, prefix, above);
  moveIps(*sets_.dynamicNeighborsPerPrefix, prefix, above);
  sets_.dynamicNeighborsPerPrefix->prefixesPerVrfDel(prefix);
  sets_.staticNeighborsPerPrefix->prefixesPerVrfDel(prefix);
  settleBelowLater(prefix);
}

namespace {
bool coversAll(IpGenPrefix const& prefix, PrefixAddrSet const& neighbors) {
  auto const all = neighbors.addrsPerPrefix();
  for (auto const& [addr, intfs] : all) {
    if (!prefix.contains(addr)) return false;
    break;
  }
  // firstIn is the greatest address: there the order is the other way round.
  for (auto const& [addr, intfs] : all.from(firstIn(prefix).ipAddr)) {
    if (!prefix.contains(addr)) return false;
  }
  return true;
}
}  // namespace

// Those that `to` covers. In the order of addresses they stand together.
void ArpStatusManagerBase::moveIps(VrfPrefixSet& set, IpGenPrefix const& from, IpGenPrefix const& to) {
  auto const source = set.prefixesPerVrf(from), target = set.prefixesPerVrfIs(to);
  if (!source || source->addrsPerPrefix().empty()) return;
  if (target->addrsPerPrefix().empty() && coversAll(to, *source)) {  // all of them, so the set itself
    set.prefixesPerVrfDel(from);
    set.prefixesPerVrfIs(to, source);
    set.prefixesPerVrfIs(from);
    return;
  }
  for (auto const& [addr, neighbor] : source->addrsPerPrefix().from(to.ipGenAddr())) {
    if (!to.contains(addr)) break;
    auto const moved = source->addrsPerPrefixDel(addr);
    if (auto const there = target->addrsPerPrefix(addr)) {
      for (auto const intfId : there->intfsPerPrefix()) moved->intfsPerPrefixIs(intfId);
    }
    target->addrsPerPrefixIs(addr, moved);
  }
}

Ptr<AddrIntfSet> ArpStatusManagerBase::published(IpGenPrefix const& prefix, IpGenAddr const& addr) const {
  auto const below = sets_.dynamicNeighborsPerPrefix->prefixesPerVrf(prefix);
  return below ? below->addrsPerPrefix(addr) : nullptr;
}

// Published, configured and waiting ones. Who has a more specific route by now is told of with that one.
void ArpStatusManagerBase::settleSomeBelow(Below const& below) {
  auto const& [prefix, first] = below;
  TRACE(8, "Reconcile all addresses under prefix {}", prefix);
  auto const route = trie_->longestMatch(prefix);
  Kuv::Optional<IpGenAddr> next;
  auto const settle = [&, &prefix = prefix, &first = first](auto const& neighbors) {
    constexpr int most = 1000;
    int settled = 0;
    for (auto const& [addr, neighbor] : neighbors.from(first)) {
      if (!prefix.contains(addr) || (next && addr >= *next)) return;
      if (settled++ == most) return void(next = addr);
      settleLater(addr);
    }
  };
  for (auto const* set : {sets_.dynamicNeighborsPerPrefix.get(), sets_.staticNeighborsPerPrefix.get()}) {
    if (auto const neighbors = set->prefixesPerVrf(route)) settle(neighbors->addrsPerPrefix());
  }
  for (auto const intfId : buildRouteIntfSet(route).value_or(Intfs())) {
    if (auto const pending = pendingCodef()->status(intfId)) settle(pending->pendingNeighbor());
  }
  if (next) unsettledBelowIs({prefix, *next});
}

void ArpStatusManagerBase::settleAddress(IpGenAddr const& addr) {
  auto const prefix = getLongestMatch(addr);
  auto const neighbor = published(prefix, addr);  // its route may be the same as before: it has been gone meanwhile
  for (auto const intfId : neighbor ? neighbor->intfsPerPrefix() : Intfs()) announce(addr, intfId);
  fileConfigured(prefix, addr);
  auto const intfs = buildRouteIntfSet(prefix);
  bool const resolve = intfs && reconcileDynamicEntries(prefix, *intfs, addr);
  reconcileStaticEntries(prefix, intfs, addr);
  if (!intfs) return TRACE(1, "vrf {} route {} cannot be read", vrfName(), prefix);
  for (auto const intfId : *intfs) {
    if (pendingCodef()->isNeighborPending(addr, intfId)) processKniEntryAdd(addr, intfId);
  }
  if (resolve) resolveArpOnInterfaces(*intfs, addr);
}

// It stands below its route with the interfaces for which it is configured.
void ArpStatusManagerBase::fileConfigured(IpGenPrefix const& prefix, IpGenAddr const& addr) {
  Intfs const intfs = configuredIntfs(addr);
  auto const below = sets_.staticNeighborsPerPrefix->prefixesPerVrfIs(prefix);
  auto const known = below->addrsPerPrefix(addr);
  if (intfs == (known ? known->intfsPerPrefix() : Intfs())) return;
  below->addrsPerPrefixDel(addr);
  for (auto const intfId : intfs) below->addrsPerPrefixIs(addr)->intfsPerPrefixIs(intfId);
}

// While the route cannot be read, the neighbour stays where it is, as it is configured.
void ArpStatusManagerBase::reconcileStaticEntries(IpGenPrefix const& prefix, Kuv::Optional<Intfs> const& intfs,
                                                  IpGenAddr const& addr) {
  TRACE(8, "reconcile static prefix {} addr {} installToAllIntf {}", prefix, addr,
        shouldInstallToAllIntf(prefix, addr));
  for (auto const intfId : intfs.value_or(Intfs())) settleStatic(addr, intfId, true);
  for (auto const intfId : permanentIntfs(addr)) {
    if (!intfs || !contains(*intfs, intfId)) settleStatic(addr, intfId, !intfs);
  }
}

// It is configured without an interface.
bool ArpStatusManagerBase::shouldInstallToAllIntf(IpGenPrefix const& prefix, IpGenAddr const& addr) const {
  auto const below = sets_.staticNeighborsPerPrefix->prefixesPerVrf(prefix);
  auto const configured = below ? below->addrsPerPrefix(addr) : nullptr;
  return configured && configured->intfsPerPrefixHas({});
}

// Takes a published neighbour back from where its route does not lead any more. Gives whether it is to be asked for on
// the other interfaces of its route.
bool ArpStatusManagerBase::reconcileDynamicEntries(IpGenPrefix const& prefix, Intfs const& intfs,
                                                   IpGenAddr const& addr) {
  TRACE(8, "reconcile dynamic prefix {} addr {}", prefix, addr);
  bool resolve = false;
  auto const neighbor = published(prefix, addr);
  for (auto const intfId : neighbor ? neighbor->intfsPerPrefix() : Intfs()) {
    ArpGenEntryStatus kernel;
    auto const found = kernelNeighbor(*common.kniArpStatus, common.nsId, intfIdToIfIndex(intfId), addr, kernel);
    if (contains(intfs, intfId)) {
      resolve |= !kernel.isStatic || isConfiguredPermanent(addr, intfId);  // otherwise it is on its way out
      continue;
    }
    if (found == Found::unreadable) continue;
    withdraw(addr, intfId);
    if (found == Found::no) {
      resolve = true;
    } else if (kernel.isStatic) {
      withdrawStatic(addr, intfId);
    } else {
      pendingCodef()->addPendingNeighbor(addr, intfId);
    }
  }
  return resolve;
}

// ---- what the kernel reports

// On an interface that its route does not have, one that the kernel has learned is taken back from the table and waits.
// One that is permanent there is deleted from the kernel, which reports that again.
bool ArpStatusManagerBase::processKniEntryAdd(IpGenAddr const& addr, IntfId intfId) {
  if (installsFirst(addr, intfId)) return true;
  auto const prefix = getLongestMatch(addr);
  auto const intfs = buildRouteIntfSet(prefix);
  if (!intfs) return true;  // who knows? It stays as it is
  bool const isStatic = kniStaticEntryHas(addr, intfIdToIfIndex(intfId));
  if (!contains(*intfs, intfId)) {
    TRACE(7, "vrf {} neighbor {} on {} isStatic {} doesn't match any route intfs", vrfName(), addr, intfId, isStatic);
    if (isStatic) {
      withdrawStatic(addr, intfId);
    } else {
      withdraw(addr, intfId);
      pendingCodef()->addPendingNeighbor(addr, intfId);
    }
    return false;
  }

  TRACE(7, "vrf {} neighbor {} on {} found route with matching intf, removing from pending", vrfName(), addr, intfId);
  auto const below = sets_.dynamicNeighborsPerPrefix->prefixesPerVrfIs(prefix);
  auto const neighbor = below->addrsPerPrefixIs(addr);
  bool const isNew = !neighbor->intfsPerPrefixHas(intfId);
  neighbor->intfsPerPrefixIs(intfId);
  if (isNew) announceAgain(addr, intfId);
  if (!quarmedArpEntryIs(addr, intfId)) below->entryDel(addr, intfId);
  pendingCodef()->delPendingNeighbor(addr, intfId);
  resolveArpOnInterfaces(*intfs, addr);
  return true;
}

void ArpStatusManagerBase::handleWithdrawn(IpGenAddr const& addr, IntfId intfId) {
  auto const prefix = getLongestMatch(addr);
  if (published(prefix, addr)) sets_.dynamicNeighborsPerPrefix->prefixesPerVrf(prefix)->entryDel(addr, intfId);
}

}  // namespace Arp
