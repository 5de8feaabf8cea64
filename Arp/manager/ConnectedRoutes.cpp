// A connected route comes, goes or gets other interfaces: what becomes of the neighbours below it?
//
// Every neighbour stands below the most specific route above its address. A new route takes its neighbours over from
// the route above it, and gives them back to that one when it goes; published ones are announced below their new route,
// so that their host routes follow. All that happens at once. Then each of them is settled in its turn, by the route
// that it has then: a published neighbour on an interface without that route is taken back, a configured one enters or
// leaves the kernel, and one that has waited for the route is offered again, in this order: otherwise a learned MAC
// would be published where another one is configured.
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

void ArpStatusManagerBase::handleConnectedAndUnderRoute(IpGenPrefix const& prefix) {
  if (prefix.isNullPrefix() || prefix.af() != managerAf())
    return TRACE(8, "vrf {} ignoring prefix {} isNullPrefix {} af {}", vrfName(), prefix, prefix.isNullPrefix(),
                 prefix.af());
  TRACE(8, "vrf {} route {} af {}", vrfName(), prefix, prefix.af());
  if (prefix.isDefaultRoutePrefix()) return reconcilePrefix(prefix, prefix);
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
    announce(prefix, moveIps(*sets_.dynamicNeighborsPerPrefix, above, prefix));
  }
  reconcilePrefix(prefix, prefix);
}

void ArpStatusManagerBase::processDeletedRoute(IpGenPrefix const& prefix) {
  auto const above = trie_->findParent(prefix);
  if (!CHECK(!above.isNullPrefix(), "the above prefix of {} is null prefix", prefix)) return;
  TRACE(6, "moving IPs up to {} from below prefix {}", above, prefix);
  moveIps(*sets_.staticNeighborsPerPrefix, prefix, above);
  announce(above, moveIps(*sets_.dynamicNeighborsPerPrefix, prefix, above));
  sets_.dynamicNeighborsPerPrefix->prefixesPerVrfDel(prefix);
  sets_.staticNeighborsPerPrefix->prefixesPerVrfDel(prefix);
  reconcilePrefix(above, prefix);
}

// Those that `to` covers. In the order of addresses they stand together.
ArpStatusManagerBase::Moved ArpStatusManagerBase::moveIps(VrfPrefixSet& set, IpGenPrefix const& from,
                                                          IpGenPrefix const& to) {
  Moved moved;
  auto const source = set.prefixesPerVrf(from), target = set.prefixesPerVrfIs(to);
  if (!source) return moved;
  for (auto const& [addr, neighbor] : source->addrsPerPrefix().from(to.ipGenAddr())) {
    if (!to.contains(addr)) break;
    moved.push_back(source->addrsPerPrefixDel(addr));
    if (auto const there = target->addrsPerPrefix(addr)) {
      for (auto const intfId : there->intfsPerPrefix()) neighbor->intfsPerPrefixIs(intfId);
    }
    target->addrsPerPrefixIs(addr, neighbor);
  }
  return moved;
}

void ArpStatusManagerBase::announce(IpGenPrefix const& prefix, Moved const& neighbors) {
  for (auto const& neighbor : neighbors) {
    for (auto const intfId : neighbor->intfsPerPrefix())
      common.attHostAddDispatcher->dispatchAttachedHost({common.vrfId, prefix, neighbor->addr(), intfId});
  }
}

ArpStatusManagerBase::Intfs ArpStatusManagerBase::publishedIntfs(IpGenPrefix const& prefix,
                                                                 IpGenAddr const& addr) const {
  auto const below = sets_.dynamicNeighborsPerPrefix->prefixesPerVrf(prefix);
  auto const intfs = below ? below->addrsPerPrefix(addr) : nullptr;
  return intfs ? intfs->intfsPerPrefix() : Intfs();
}

// The neighbours below the route that `covered` covers are to be settled.
void ArpStatusManagerBase::reconcilePrefix(IpGenPrefix const& route, IpGenPrefix const& covered) {
  TRACE(8, "Reconcile all addresses under prefix {}", covered);
  for (auto const* set : {sets_.staticNeighborsPerPrefix.get(), sets_.dynamicNeighborsPerPrefix.get()}) {
    auto const below = set->prefixesPerVrf(route);
    if (!below) continue;
    for (auto const& [addr, intfs] : below->addrsPerPrefix().from(covered.ipGenAddr())) {
      if (!covered.contains(addr)) break;
      settleLater(addr);
    }
  }
  processPendingArpsForRoute(route, covered);
}

// And those that wait for it.
void ArpStatusManagerBase::processPendingArpsForRoute(IpGenPrefix const& route, IpGenPrefix const& covered) {
  for (auto const intfId : buildRouteIntfSet(route).value_or(Intfs())) {
    for (auto const& addr : pendingCodef()->pendingBelow(covered, intfId)) settleLater(addr);
  }
}

void ArpStatusManagerBase::settleAddress(IpGenAddr const& addr) {
  if (addr.isV6LinkLocal()) {
    for (auto const intfId : permanentIntfs(addr)) settleStatic(addr, intfId, ipIntfHas(intfId));
    return;
  }
  auto const prefix = getLongestMatch(addr);
  auto const intfs = buildRouteIntfSet(prefix);
  if (!intfs) return TRACE(1, "vrf {} route {} cannot be read", vrfName(), prefix);
  bool const resolve = reconcileDynamicEntries(prefix, *intfs, addr);
  reconcileStaticEntries(prefix, intfs, addr);
  for (auto const intfId : *intfs) {
    if (pendingCodef()->isNeighborPending(addr, intfId)) processKniEntryAdd(addr, intfId);
  }
  if (resolve) resolveArpOnInterfaces(*intfs, addr);
}

// Takes a published neighbour back from where its route does not lead any more. Gives whether it is to be asked for on
// the other interfaces of its route.
bool ArpStatusManagerBase::reconcileDynamicEntries(IpGenPrefix const& prefix, Intfs const& intfs,
                                                   IpGenAddr const& addr) {
  TRACE(8, "reconcile dynamic prefix {} addr {}", prefix, addr);
  bool resolve = false;
  for (auto const intfId : publishedIntfs(prefix, addr)) {
    if (contains(intfs, intfId)) {
      resolve = true;
      continue;
    }
    ArpGenEntryStatus kernel;
    auto const found = kernelNeighbor(*common.kniArpStatus, common.nsId, intfIdToIfIndex(intfId), addr, kernel);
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

void ArpStatusManagerBase::handleFibReadyVrf() {
  TRACE(1, "{} vrf {} enabling FIB check", managerName(), vrfName());
  fibCheckIs(true);
  reconcileKernelAndStatus();
}

bool ArpStatusManagerBase::prefixHasMatchingStaticEntry(IpGenPrefix const& prefix) const {
  auto const index = active.inputPerAfVrf->addressIntfs();
  auto const configured = index ? index->address(prefix.ipGenAddr()) : nullptr;
  if (!configured) return false;
  for (auto const& intfId : configured->intfs()) {
    if (permanentConfig(prefix.ipGenAddr(), intfId)) return true;
  }
  return false;
}

}  // namespace Arp
