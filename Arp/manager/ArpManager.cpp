/*
 * Decides whether the neighbours of an address are published, deleted or left waiting, according
 * to the FIB's routes and FECs. settleAddress, after a change, and processKniEntryAdd, for an
 * entry of the kernel, take one Adjacency from adjacencyOf and pass it down, so that the steps of
 * a decision see the same routes. verdict turns it into valid, waits or refused, and publish,
 * refuse or the pending list carry that out. The place filed for an address links it to its route
 * and FECs, so that later changes find it. AdjacencyManager supplies the lookups of one family and
 * feeds route, next hop and virtual address events into the base.
 */
#include "Arp/manager/ArpManager.h"

#include <algorithm>

#include "Arp/view/RouteLookup.h"

namespace Arp {
using Quarm::Found;
using State = Adjacency::State;

namespace {
bool hasGateway(Fec::Via const& via) { return (via.hop.isV4() || via.hop.isV6()) && !via.hop.isUnspecified(); }

bool leadsThroughTunnel(std::vector<Fec::Via> const& vias) {
  return std::any_of(vias.begin(), vias.end(), [](Fec::Via const& via) {
    return Kovnet::DynamicTunnelIntfId::isDynamicTunnelIntfId(via.intfId);
  });
}

using V4Type = Routing::Fib::RouteType;
using V6Type = Routing6::Fib::RouteType;
bool isReceive(V4Type type) { return type == V4Type::receive || type == V4Type::receiveVirtual; }
bool isReceive(V6Type type) { return type == V6Type::receive; }
}  // namespace

ArpManagerBase::ArpManagerBase(ManagerInputs manager, ActiveManagerInputs inputs, AdjacencyInputs fibInputs,
                               AddressFamily af, char const* name)
    : ArpActiveManager(std::move(manager), std::move(inputs), af, name), fib(std::move(fibInputs)) {
  // The derived class isn't constructed yet, so nothing called from here may reach adjacencyOf,
  // isVirtual or its other overrides.
  watch(fib.perVrfForwardingStatus, &Quarm::FibGen::ForwardingStatus::fecDirectChanged, &ArpManagerBase::handleFec);
  takeUpPublished();
}

// Until the VRF has its routes, its neighbours are published as the kernel has them.
void ArpManagerBase::handleFibReadyVrf() {
  if (!active.fibReadyVrf->ready()) return;
  ArpActiveManager::handleFibReadyVrf();
  settleBelowLater(ipv4() ? Ipv4::noRoute() : Ipv6::noRoute());  // all addresses
  for (auto const& [addr, intfId] : permanentStatus()) settleLater(addr);
}

// A host route through a tunnel yields its parent's prefix. A virtual address still gets its
// prefix, because adjacencyOf replaces only the state and the vias.
IpGenPrefix ArpManagerBase::getLongestMatch(IpGenAddr const& addr) const {
  auto const prefix = fibCheck() ? adjacencyOf(addr).place.prefix : IpGenPrefix();
  return prefix == IpGenPrefix() ? Ipv4::noRoute() : prefix;
}

// ---- the decision

void ArpManagerBase::settleAddress(IpGenAddr const& addr) {
  auto const at = adjacencyOf(addr);
  // A copy from before the changes, since the loop below withdraws entries from the table it was
  // read from.
  auto const published = publishedIntfs(addr);
  file(addr, at.place, published);
  settleConfigured(addr, at);
  settleNexthop(addr, at);

  bool anyValid = false;
  for (auto const intfId : published) {
    // These neighbours are published already, so waits is treated like refused: an address that
    // lost its route also leaves the pending list and the kernel.
    if (verdict(addr, intfId, at) != Verdict::valid) {
      refuse(addr, intfId);
    } else {
      announceAgain(addr, intfId);  // even for the same route: it may have been gone in between
      // A permanent neighbour that is no longer configured is about to be deleted, so it doesn't count.
      anyValid |= !kniStaticEntryHas(addr, intfIdToIfIndex(intfId)) || isConfiguredPermanent(addr, intfId);
    }
  }
  if (anyValid) resolveOnOthers(addr, at);
  // Neighbours that waited for this route are decided again. processKniEntryAdd calls
  // settleAddress only for an address without a route, which has no vias to loop over, so the two
  // don't keep calling each other.
  for (auto const& via : at.vias) {
    if (pendingCodef()->isNeighborPending(addr, via.intfId)) processKniEntryAdd(addr, via.intfId);
  }
}

bool ArpManagerBase::isAllowedOn(IpGenAddr const& addr, IntfId intfId) const {
  return isAllowedOn(addr, intfId, adjacencyOf(addr));
}

bool ArpManagerBase::isAllowedOn(IpGenAddr const& addr, IntfId intfId, Adjacency const& at) const {
  bool const stays = at.state == State::waiting || (!fibCheck() && at.state != State::refused);
  if (stays && permanentStatusHas({addr, intfId})) return true;
  if (at.throughTunnel) return false;
  return std::any_of(at.vias.begin(), at.vias.end(), [&](Fec::Via const& via) {
    return via.intfId == intfId && (at.place.prefix.isHost() || !hasGateway(via));
  });
}

void ArpManagerBase::settleConfigured(IpGenAddr const& addr, Adjacency const& at) {
  if (at.state == State::none && !configuredIntfs(addr).empty()) TRACE(6, "neighbor {} has no route", addr);
  // Read before the first loop, so that the last loop handles just the earlier interfaces. When a
  // route moves, the neighbour is thus installed on the new interface before it is taken off the
  // old one.
  auto const installed = permanentIntfs(addr);
  for (auto const& via : at.vias) {
    if (!permanentStatusHas({addr, via.intfId}) && isAllowedOn(addr, via.intfId, at))
      settleStatic(addr, via.intfId, true);
  }
  for (auto const intfId : installed) settleStatic(addr, intfId, isAllowedOn(addr, intfId, at));
}

bool ArpManagerBase::processKniEntryAdd(IpGenAddr const& addr, IntfId intfId) {
  if (installIfMissing(addr, intfId)) return true;
  if (!fibCheck()) return quarmedArpEntryIs(addr, intfId);
  auto const at = adjacencyOf(addr);
  switch (verdict(addr, intfId, at)) {
    case Verdict::valid: return publish(addr, intfId, at);
    case Verdict::refused: return refuse(addr, intfId), false;
    case Verdict::waits: break;
  }
  pendingCodef()->addPendingNeighbor(addr, intfId);
  // A published neighbour without a route gets waits only if it was filed without one before. It
  // leaves the table but, unlike after refuse, stays in the kernel and pending, so that a later
  // route can bring it back.
  if (at.state == State::none && quarmEntries().has({common.vrfId, addr, intfId})) withdraw(addr, intfId);
  auto const published = publishedIntfs(addr);
  if (at.state == State::none && !published.empty()) {  // the address has no route there, either
    settleAddress(addr);
  } else {
    file(addr, at.place, published);
  }
  return false;
}

// Decides what happens to a neighbour that the kernel has on this interface.
ArpManagerBase::Verdict ArpManagerBase::verdict(IpGenAddr const& addr, IntfId intfId, Adjacency const& at) const {
  if (!fibCheck()) return Verdict::valid;
  // This comes before the state is looked at, so that an installed permanent neighbour doesn't
  // have to wait when its route's FEC is missing.
  if (permanentStatusHas({addr, intfId}) && isConfiguredPermanent(addr, intfId) && isAllowedOn(addr, intfId, at))
    return Verdict::valid;
  bool const published = quarmEntries().has({common.vrfId, addr, intfId});
  switch (at.state) {
    case State::none: {
      TRACE(1, "neighbor {} has no route", addr);
      bool const hadOne = place(addr).prefix != IpGenPrefix();  // else published before the VRF had its routes
      return published && hadOne ? Verdict::refused : Verdict::waits;
    }
    case State::refused: return Verdict::refused;
    case State::waiting:
      TRACE(1, "neighbor {} prefix {} is missing fec from the ForwardingStatus", addr, at.place.prefix);
      return published ? Verdict::valid : Verdict::waits;
    case State::resolved: break;
  }
  if (isArpForUnnumberedNexthopButMissingVia(addr, intfId, at)) {
    TRACE(1, "neighbor {} on {} the route does not have a nexthop", addr, intfId);
    return published ? Verdict::refused : Verdict::waits;
  }
  return isArpEntryRequired(addr, intfId, at) ? Verdict::valid : Verdict::refused;
}

bool ArpManagerBase::publish(IpGenAddr const& addr, IntfId intfId, Adjacency const& at) {
  TRACE(7, "neighbor {} on {} found route, removing from pending", addr, intfId);
  auto intfs = publishedIntfs(addr);
  if (!contains(intfs, intfId)) intfs.push_back(intfId);
  file(addr, at.place, intfs);
  // False means that the kernel's entry couldn't be copied and the table has no older one. The
  // interface was then filed too early, and is handled as withdrawn.
  if (!quarmedArpEntryIs(addr, intfId)) handleWithdrawn(addr, intfId);
  pendingCodef()->delPendingNeighbor(addr, intfId);
  resolveOnOthers(addr, at);
  return true;
}

void ArpManagerBase::refuse(IpGenAddr const& addr, IntfId intfId) {
  TRACE(7, "delete neighbor {} on {} since not adding to quarm", addr, intfId);
  pendingCodef()->delPendingNeighbor(addr, intfId);
  withdraw(addr, intfId);
  // An entry that can't be read is deleted too, since it may exist. Only a definite no saves the
  // request.
  if (entryInKniArpStatus(addr, intfIdToIfIndex(intfId)) != Found::no)
    processIpNeigh(intfId, addr, {}, false, ArpType::dynamic(), NeighState::reachable);
}

// Asks the kernel to resolve the neighbour on all other interfaces where its route needs it.
void ArpManagerBase::resolveOnOthers(IpGenAddr const& addr, Adjacency const& at) {
  Intfs intfs;
  for (auto const& via : at.vias) {
    if (isArpEntryRequired(addr, via.intfId, at)) intfs.push_back(via.intfId);
  }
  resolveArpOnInterfaces(intfs, addr);
}

// When an address becomes virtual, its learned neighbours are deleted from the kernel on all interfaces. Neighbours
// that need no route may come back, because virtual addresses don't matter for them.
void ArpManagerBase::handleVirtualIp(IpGenAddr const& addr, bool wasVirtual, bool isVirtual) {
  TRACE(8, "virtual ip {} in vrf {}", addr, vrfName());
  if (wasVirtual == isVirtual) return;
  if (!addr.isV6LinkLocal()) settleLater(addr);
  if (!isVirtual) return;
  newlyVirtualIs(addr);
  settleTask()->scheduleTask();
}

void ArpManagerBase::deleteLearned(IpGenAddr const& addr) {
  if (!isVirtual(addr)) return;
  for (auto const& [key, neighbors] : common.neighborDir->neighborDirByInterface()) {
    ArpGenEntryStatus kernel;
    auto const found = kernelNeighbor(*common.kniArpStatus, common.nsId, key.value, addr, kernel);
    auto const intfId = lookupIntfIdByIfIndex(key.value);
    // Unlike in refuse, an unreadable entry is left alone, because it could be permanent. Those
    // must stay, whether the kernel marks them static or permanentStatus lists them.
    if (found != Found::yes || kernel.isStatic || permanentStatusHas({addr, intfId})) continue;
    TRACE(6, "delete kernel neighbor matching virtual ip {} on {} in vrf {}", addr, intfId, vrfName());
    processIpNeigh(intfId, addr, {}, false, ArpType::dynamic(), NeighState::reachable);
  }
}

// ---- one family

template <class Family> AdjacencyManager<Family>::AdjacencyManager(Inputs inputs)
    : ArpManagerBase(inputs.manager, inputs.active, inputs.fib, Family::af, Family::adjacencyManager),
      in(std::move(inputs)) {
  watch(in.trie, &Trie::changedRouteChanged, [this](P const& prefix) { handleRoute(prefix); });
  watch(in.routeStatus, &Routes::nextHopChanged, [this](IpGenAddr const& addr) { handleFibNexthop(addr); });
  followVirtualIps();
  nexthops_.add(in.routeStatus->nextHop(), [this](auto const& nexthop) { handleFibNexthop(nexthop.first); });
  followClientNexthops();
  settleTask()->scheduleTask();
  handleInitialized();
  this->template followInterfaces<Family>(in.ipStatus);
}

// Being virtual overrides the route, but the place is kept, so that a route change still finds the
// address. Without vias, no interface can be allowed or need a learned neighbour.
template <class Family> Adjacency AdjacencyManager<Family>::adjacencyOf(IpGenAddr const& addr) const {
  auto at = byRoutes(addr);
  if (isVirtual(addr)) {
    at.state = State::refused;
    at.vias.clear();
  } else if (at.state == State::none && !fibCheck()) {  // its route may still be added
    // Otherwise a neighbour published before the routes are complete would look as if it had lost
    // its route.
    at.state = State::waiting;
    at.place = place(addr);
  }
  return at;
}

template <class Family> Adjacency AdjacencyManager<Family>::byRoutes(IpGenAddr const& addr) const {
  Adjacency at;
  P prefix = in.trie->longestMatch(Family::own(IpGenPrefix(addr)));
  for (; !prefix.isNullPrefix(); prefix = in.trie->findParent(prefix)) {
    typename RoutesOf<P>::Route route;
    auto const found = in.routeStatus->routeFind(prefix, route);
    if (found == Found::no || (found == Found::yes && route.isInvalid())) continue;
    at.state = State::waiting;
    if (found == Found::unreadable) {  // there may be no route: the address keeps its place
      at.place = place(addr);
      return at;
    }
    at.place.prefix = prefix;
    if (isReceive(route.routeType)) {
      TRACE(3, "prefix {} is a receive route, cannot use it to resolve neighbor", prefix);
      at.state = State::refused;
      return at;
    }
    // Filed even if the FEC turns out to be missing, so that its arrival leads back to this
    // address. Until then the state stays waiting, without vias.
    at.place.fecId = route.fecId;
    at.preference = route.preference;
    Quarm::FibGen::Fec fec;
    if (fib.forwardingStatus->fecDirectFind(route.fecId, fec) != Found::yes) return at;
    at.vias = makeArpFec(fec).vias;
    at.throughTunnel = leadsThroughTunnel(at.vias);
    at.state = State::resolved;
    if (!at.throughTunnel || !prefix.isHost()) return at;
    TRACE(6, "using route above for {} with fecId {}", prefix, route.fecId);
    at = {};
    at.place.tunnelFecId = route.fecId;
  }
  return at;
}

template <class Family> auto AdjacencyManager<Family>::getRouteAndFecInfo(IpGenPrefix const& prefix) const
    -> RouteInfoOf<P> {
  return lookUpRouteAndFec<P>(prefix, *in.routeStatus, *fib.forwardingStatus, *in.trie,
                              dynamicTunnelIntfPresent<RouteInfoOf<P>>);
}

template <class Family>
bool AdjacencyManager<Family>::isArpEntryRequired(IpGenAddr const& addr, IntfId intfId, Adjacency const& at) const {
  // One via that needs the neighbour is enough. The shared rule gets just the route's prefix and
  // preference, so a rule that reads more of the route needs more filled in here.
  if (at.throughTunnel) return false;
  RouteInfoOf<P> info;
  info.prefix = at.place.prefix;
  info.route.preference = at.preference;
  return std::any_of(at.vias.begin(), at.vias.end(), [&](Fec::Via const& via) {
    return Arp::isArpEntryRequired({intfId, addr, EntryType::dynamicArp}, info, via.intfId, via.hop,
                                   info.prefix.isHost(), active.hostInjectConfig);
  });
}

template <class Family>
bool AdjacencyManager<Family>::isArpForUnnumberedNexthopButMissingVia(IpGenAddr const& addr, IntfId intfId,
                                                                      Adjacency const& at) const {
  if constexpr (Family::af == Kovnet::ipv4()) {
    auto const intf = Family::intfs(*in.ipStatus).get(intfId);
    if (!intf || intf->unnumberedIntfId() == IntfId() || !in.routeStatus->nextHopHas(addr)) return false;
    TRACE(6, "checking if there is a fec via for vrf {} neighbor {} on {} since it is a next-hop", vrfName(), addr,
          intfId);
    return std::none_of(at.vias.begin(), at.vias.end(),
                        [&](Fec::Via const& via) { return via.hop == addr && via.intfId == intfId; });
  } else {
    return false;
  }
}

template <class Family> void AdjacencyManager<Family>::handleFibNexthop(IpGenAddr const& addr) {
  Quarm::Nexthop nexthop;
  auto const found = in.routeStatus->nextHopFind(addr, nexthop);
  TRACE(3, "vrf {} nexthop {}", vrfName(), addr);
  // An unreadable table leaves the earlier request in force. Taken as a removal, it would drop a
  // next hop that may still exist.
  if (found != Found::unreadable) doUpdateFibNexthop(found == Found::yes, addr, nexthop.intfId);
}

// ---- virtual addresses, which are ignored while they are installed as receive routes

template <class Family> void AdjacencyManager<Family>::followVirtualIps() {
  auto const virtualIpsApply = [this] { return !fib.virtualIpAsReceiveRoute->enabled(); };
  if constexpr (Family::af == Kovnet::ipv4()) {
    watch(in.virtualIps, &MasksForVirtualIp::entryChanged, [this, virtualIpsApply](IpGenAddr const& addr, U32 masks) {
      // masks stands for the state before the change, where zero means not virtual, while
      // isVirtual reads the present state.
      handleVirtualIp(addr, virtualIpsApply() && masks, isVirtual(addr));
    });
  } else {
    using Ips = VirtualIp::VirtualIp6Status;
    watch(in.virtualIps, &Ips::virtualIpChanged,
          [this, virtualIpsApply](VirtualIp::VrfIpPair const& ip, Ptr<VirtualIp::VirtualIp6IntfStatus> const& old) {
            if (ip.vrfName == vrfName())
              handleVirtualIp(ip.ipGenAddr, virtualIpsApply() && old, isVirtual(ip.ipGenAddr));
          });
  }
  watch(fib.virtualIpAsReceiveRoute, &VirtualIpAsReceiveRoute::enabledChanged,
        &AdjacencyManager::handleVirtualIpAsReceiveRoute);
}

template <class Family> bool AdjacencyManager<Family>::isVirtual(IpGenAddr const& addr) const {
  if (fib.virtualIpAsReceiveRoute->enabled()) return false;
  if constexpr (Family::af == Kovnet::ipv4()) {
    return in.virtualIps->entryHas(addr);
  } else {
    return in.virtualIps->virtualIpHas({vrfName(), addr});
  }
}

template <class Family> void AdjacencyManager<Family>::handleVirtualIpAsReceiveRoute() {
  // The handler runs when the setting flips, so each listed address had the opposite state before.
  // Switching the setting off makes them virtual and queues their learned neighbours for deletion;
  // switching it on only settles them again.
  bool const now = !fib.virtualIpAsReceiveRoute->enabled();
  if constexpr (Family::af == Kovnet::ipv4()) {
    for (auto const& [addr, masks] : in.virtualIps->entry()) handleVirtualIp(addr, !now, now);
  } else {
    for (auto const& [ip, status] : in.virtualIps->virtualIp()) {
      if (ip.vrfName == vrfName()) handleVirtualIp(ip.ipGenAddr, !now, now);
    }
  }
}

template class AdjacencyManager<Ipv4>;
template class AdjacencyManager<Ipv6>;

}  // namespace Arp
