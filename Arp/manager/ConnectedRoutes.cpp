// Updates the neighbours under a connected route when the route is added, removed or gets other interfaces.
//
// Each neighbour is filed under the most specific route that covers its address. A new route takes over the neighbours
// that it covers from its parent, which is the next less specific route. When a route is removed, its neighbours go
// back to the parent. All of them are moved at once. After that, settleAddress updates one neighbour after the other:
//
//   1. A published neighbour is announced under its current route, so that its host route follows, and withdrawn from
//      interfaces that the route doesn't have.
//   2. A configured neighbour is added to the kernel or deleted from it.
//   3. A learned neighbour that was waiting for the route is published.
//
// Step 2 has to come before step 3. Otherwise a learned MAC could be published where another MAC is configured.
//
// Neighbours outside the changed route aren't touched. The default route always exists. It holds the neighbours that no
// other route covers, and has interfaces only if it is a connected route itself.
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

bool ArpStatusManagerBase::isAllowedOn(IpGenAddr const& addr, IntfId intfId) const {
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
  // firstIn() returns the greatest address in the prefix, because IntfIp is sorted in descending order.
  for (auto const& [addr, intfs] : all.from(firstIn(prefix).ipAddr)) {
    if (!prefix.contains(addr)) return false;
  }
  return true;
}
}  // namespace

// Moves the neighbours that `to` covers. They are next to each other, because the set is sorted by address.
void ArpStatusManagerBase::moveIps(VrfPrefixSet& set, IpGenPrefix const& from, IpGenPrefix const& to) {
  auto const source = set.prefixesPerVrf(from), target = set.prefixesPerVrfIs(to);
  if (!source || source->addrsPerPrefix().empty()) return;
  if (target->addrsPerPrefix().empty() && coversAll(to, *source)) {  // all neighbours move, so the set itself does
    set.prefixesPerVrfDel(from);
    set.prefixesPerVrfIs(to, source);
    set.prefixesPerVrfIs(from);
    return;
  }
  for (auto const& [addr, neighbor] : source->addrsPerPrefix().from(to.ipGenAddr())) {
    if (!to.contains(addr)) break;
    auto const moved = source->addrsPerPrefixDel(addr);
    if (auto const existing = target->addrsPerPrefix(addr)) {
      for (auto const intfId : existing->intfsPerPrefix()) moved->intfsPerPrefixIs(intfId);
    }
    target->addrsPerPrefixIs(addr, moved);
  }
}

Ptr<AddrIntfSet> ArpStatusManagerBase::published(IpGenPrefix const& prefix, IpGenAddr const& addr) const {
  auto const below = sets_.dynamicNeighborsPerPrefix->prefixesPerVrf(prefix);
  return below ? below->addrsPerPrefix(addr) : nullptr;
}

// Adds published, configured and pending neighbours to the backlog. An address that a more specific route covers by now
// is handled when that route is settled.
void ArpStatusManagerBase::settleSomeBelow(Below const& below) {
  auto const& [prefix, first] = below;
  TRACE(8, "Reconcile all addresses under prefix {}", prefix);
  auto const route = trie_->longestMatch(prefix);
  Kuv::Optional<IpGenAddr> next;
  auto const settle = [&, &prefix = prefix, &first = first](auto const& neighbors) {
    int remaining = batchSize();
    for (auto const& [addr, neighbor] : neighbors.from(first)) {
      if (!prefix.contains(addr) || (next && addr >= *next)) return;
      if (remaining-- == 0) return void(next = addr);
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
  // Announces the neighbour even if its route is the same as before, because the route may have been gone in between.
  auto const neighbor = published(prefix, addr);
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

// Files a configured neighbour under its route, with the interfaces for which it is configured.
void ArpStatusManagerBase::fileConfigured(IpGenPrefix const& prefix, IpGenAddr const& addr) {
  Intfs const intfs = configuredIntfs(addr);
  auto const below = sets_.staticNeighborsPerPrefix->prefixesPerVrfIs(prefix);
  auto const known = below->addrsPerPrefix(addr);
  if (intfs == (known ? known->intfsPerPrefix() : Intfs())) return;
  below->addrsPerPrefixDel(addr);
  for (auto const intfId : intfs) below->addrsPerPrefixIs(addr)->intfsPerPrefixIs(intfId);
}

// While the route can't be read, a neighbour stays on its interfaces, as long as it is configured there.
void ArpStatusManagerBase::reconcileStaticEntries(IpGenPrefix const& prefix, Kuv::Optional<Intfs> const& intfs,
                                                  IpGenAddr const& addr) {
  TRACE(8, "reconcile static prefix {} addr {} installToAllIntf {}", prefix, addr,
        shouldInstallToAllIntf(prefix, addr));
  for (auto const intfId : intfs.value_or(Intfs())) settleStatic(addr, intfId, true);
  for (auto const intfId : permanentIntfs(addr)) {
    if (!intfs || !contains(*intfs, intfId)) settleStatic(addr, intfId, !intfs);
  }
}

// Whether the neighbour is configured without an interface, that is, for all interfaces of its route.
bool ArpStatusManagerBase::shouldInstallToAllIntf(IpGenPrefix const& prefix, IpGenAddr const& addr) const {
  auto const below = sets_.staticNeighborsPerPrefix->prefixesPerVrf(prefix);
  auto const configured = below ? below->addrsPerPrefix(addr) : nullptr;
  return configured && configured->intfsPerPrefixHas({});
}

// Withdraws a published neighbour from interfaces that its route no longer has. Returns whether the kernel should
// resolve the neighbour on the other interfaces of the route.
bool ArpStatusManagerBase::reconcileDynamicEntries(IpGenPrefix const& prefix, Intfs const& intfs,
                                                   IpGenAddr const& addr) {
  TRACE(8, "reconcile dynamic prefix {} addr {}", prefix, addr);
  bool resolve = false;
  auto const neighbor = published(prefix, addr);
  for (auto const intfId : neighbor ? neighbor->intfsPerPrefix() : Intfs()) {
    ArpGenEntryStatus kernel;
    auto const found = kernelNeighbor(*common.kniArpStatus, common.nsId, intfIdToIfIndex(intfId), addr, kernel);
    if (contains(intfs, intfId)) {
      resolve |= !kernel.isStatic || isConfiguredPermanent(addr, intfId);  // otherwise it is about to be deleted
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

// If the route doesn't have the interface, a learned neighbour is withdrawn from the neighbour table and waits in the
// pending queue. A permanent one is deleted from the kernel. It leaves the table when the kernel reports that.
bool ArpStatusManagerBase::processKniEntryAdd(IpGenAddr const& addr, IntfId intfId) {
  if (installIfMissing(addr, intfId)) return true;
  auto const prefix = getLongestMatch(addr);
  auto const intfs = buildRouteIntfSet(prefix);
  if (!intfs) return true;  // the route can't be read: nothing changes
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
