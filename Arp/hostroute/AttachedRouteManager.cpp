#include "Arp/hostroute/AttachedRouteManager.h"

#include <algorithm>

namespace Arp {
using Quarm::Found;

AttachedRouteManagerBase::AttachedRouteManagerBase(AttachedRouteInputs inputs, AddressFamily af)
    : common(std::move(inputs)), af_(af) {
  leaksIs({common.connRouteLeakStatus, af});  // created first, so that it is notified of leaks before this manager
  reviewRltvTaskIs({common.scheduler, 3, "AttachedRouteLeakedToVrf"});
  reconcileTaskIs({common.scheduler, 3, "AttachedRouteReconcile"});
  refreshTaskIs({common.scheduler, 3, "AttachedRouteInterfaces"});
  auto const& added = common.attachedHostAddDispatcher;
  auto const& removed = common.attachedHostDelDispatcher;
  watch(added, &DispatchAttachedHost::dispatchChanged, [this, &added] { handleAttachedRouteAdd(added->attHost); });
  watch(removed, &DispatchAttachedHost::dispatchChanged,
        [this, &removed] { handleAttachedRouteDel(removed->attHost); });
  watch(common.connRouteLeakStatus, &Routing::ConnectedRouteLeakStatus::routeLeakedToVrfChanged,
        &AttachedRouteManagerBase::handleConnRouteLeak);
  watch(this, &AttachedRouteManagerBase::vrfTrieSetChanged, &AttachedRouteManagerBase::handleVrfTrie);
  watch(reviewRltvTask(), &Kovkit::Task::taskRun, &AttachedRouteManagerBase::handleRltv);
  watch(reconcileTask(), &Kovkit::Task::taskRun, &AttachedRouteManagerBase::reconcileAttachedRoutes);
  watch(refreshTask(), &Kovkit::Task::taskRun, &AttachedRouteManagerBase::refreshAttachedRoutes);
  watch(common.shmemEm, &KuvSharedMem::EntityManager::writeAgain, &AttachedRouteManagerBase::writeAgain);
  watch(this, &AttachedRouteManagerBase::reviewForceYieldInTestChanged, [this] {
    for (auto const& task : {reviewRltvTask(), reconcileTask(), refreshTask()})
      task->taskForceYieldInTestIs(reviewForceYieldInTest());
  });
}

// ---- a neighbour's own route

void AttachedRouteManagerBase::handleAttachedRouteAdd(AttachedHost const& host) {
  auto const& [vrfId, prefix, addr, intfId] = host;
  Key const key{vrfId, addr, intfId};
  bool const flag = isHostRoute(key, prefix);
  TRACE(8, "for ip {} on {} using prefix {} vrfId {} isHostRoute {}", addr, intfId, prefix, vrfId, flag);
  REQUIRE(vrfId != VrfId(), "vrfId is the null id for ip {} on {}", addr, intfId);
  REQUIRE(intfId != IntfId(), "attHost cannot be learned on empty intfId");
  if (prefix.isNullPrefix()) return maybeUpdateAttachedRouteNoFib(addr, intfId, vrfId, true);
  maybeAddAttachedRoute(prefix, {key, vrfId, flag});
  maybeLeakFromEntry(key);
}

// Also works if the VRF's routes and its other data are already gone. When a VRF is removed, the events of its
// neighbours can come before or after that.
void AttachedRouteManagerBase::handleAttachedRouteDel(AttachedHost const& host) {
  auto const& [vrfId, prefix, addr, intfId] = host;
  TRACE(8, "for neighbor vrfId {} ip {} on {} using prefix {}", vrfId, addr, intfId, prefix);
  if (prefix.isNullPrefix()) return maybeUpdateAttachedRouteNoFib(addr, intfId, vrfId, false);
  Key const key{vrfId, addr, intfId};
  auto const filed = filing()->attRouteToPrefix(key);
  if (filed != prefix && neighborHas(vrfId, filed, addr, intfId))
    return TRACE(6, "skip delete as the attached route is covered by another prefix {}", filed);
  ownRouteDel(key);
}

// Handles neighbours that need no route, and those of a VRF whose routes aren't known yet, or no longer. Their rows
// aren't filed. A new row is used as a host route, even if the interface's setting is off. Only refresh() applies the
// setting to these rows.
void AttachedRouteManagerBase::maybeUpdateAttachedRouteNoFib(IpGenAddr const& addr, IntfId intfId, VrfId vrfId,
                                                             bool isAdd) {
  TRACE(8, "managerAf {} process attached route vrf {} addr {} intfId {} isAdd {} without fibCheck", af_, vrfId, addr,
        intfId, isAdd);
  REQUIRE(intfId != IntfId(), "intfId is not empty");
  Key const key{vrfId, addr, intfId};
  if (!isAdd) return ownRouteDel(key);
  if (rows().get(key).sourceVrfId != vrfId) filing()->routeDel(key);  // the row was a copy
  addOrUpdateAttachedRoute({key, vrfId, true});
}

void AttachedRouteManagerBase::ownRouteDel(Key const& key) {
  Route existing;
  if (rows().find(key, existing) == Found::yes && existing.sourceVrfId != key.vrfId) return;  // a copy
  // The neighbour's own host route may have replaced a copy from another VRF. That copy is written again.
  if (auto const hidden = leakedRoute(key, {})) {
    maybeAddAttachedRoute(hidden->prefix, hidden->route);
  } else {
    processAttachedRouteDel(key);
  }
  maybeLeakFromEntry(key);
}

// ---- any route

// Never turns a copy into the neighbour's own host route, because the neighbours of a removed VRF may still be in its
// sets.
void AttachedRouteManagerBase::updateAttachedRoute(Key const& key) {
  auto const& [vrfId, addr, intfId] = key;
  auto const prefix = filing()->attRouteToPrefix(key);
  Route existing;
  bool const isCopy = rows().find(key, existing) == Found::yes && existing.sourceVrfId != vrfId;
  if (isCopy || !neighborHas(vrfId, prefix, addr, intfId)) return processLeakedEntryAdd(key);
  handleAttachedRouteAdd({vrfId, prefix, addr, intfId});
}

void AttachedRouteManagerBase::maybeAddAttachedRoute(IpGenPrefix const& prefix, Route const& route) {
  addOrUpdateAttachedRoute(route);
  filing()->routeIs(route.key, prefix);
}

void AttachedRouteManagerBase::addOrUpdateAttachedRoute(Route const& route) {
  auto const& [vrfId, addr, intfId] = route.key;
  bool const duplicateAdd = rows().get(route.key) == route;
  TRACE(6, "add attachedRoute vrfId {} ip {} on {} from vrfId {} duplicateAdd is {} isHostRoute is {}", vrfId, addr,
        intfId, route.sourceVrfId, duplicateAdd, route.isHostRoute);
  if (duplicateAdd) return;
  Routing::routeTrack(route.key, "Attached route configured");
  rows().set(route);
}

void AttachedRouteManagerBase::processAttachedRouteDel(Key const& key) {
  filing()->routeDel(key);
  if (!rows().has(key)) return;
  TRACE(6, "removing attached route for {}", key.addr);
  Routing::routeTrack(key, "Attached route deleted");
  rows().del(key);
}

bool AttachedRouteManagerBase::neighborHas(VrfId vrfId, IpGenPrefix const& prefix, IpGenAddr const& addr,
                                           IntfId intfId) const {
  auto const vrf = common.dynamicNeighborsPerVrf->vrfPrefixSet(vrfId);
  auto const below = vrf ? vrf->prefixesPerVrf(prefix) : nullptr;
  auto const intfs = below ? below->addrsPerPrefix(addr) : nullptr;
  return intfs && intfs->intfsPerPrefixHas(intfId);
}

void AttachedRouteManagerBase::eachNeighbor(VrfId vrfId, IpGenPrefix const& prefix, IpGenPrefix const& within,
                                            UseNeighbor const& use) const {
  auto const vrf = common.dynamicNeighborsPerVrf->vrfPrefixSet(vrfId);
  auto const below = vrf ? vrf->prefixesPerVrf(prefix) : nullptr;
  if (!below) return;
  for (auto const& [addr, intfs] : below->addrsPerPrefix().from(within.ipGenAddr())) {
    if (!within.contains(addr)) break;
    for (auto const intfId : intfs->intfsPerPrefix()) use(addr, intfId);
  }
}

// ---- the interfaces' settings

// When a route is deleted, its neighbours stay filed under it until their manager has settled them. Until then, their
// host routes stay in use.
bool AttachedRouteManagerBase::isHostRoute(Key const& key, IpGenPrefix const& prefix) const {
  if (prefix.isHost() || !getAttachedRoutesFlag(key.intfId)) return false;
  auto const longest = hasRoutes(key.vrfId) ? longestMatch(key.vrfId, key.addr) : prefix;
  if (longest == prefix) return true;
  bool const hasGone = longest.isNullPrefix() || longest.len() < prefix.len();
  return hasGone && neighborHas(key.vrfId, prefix, key.addr, key.intfId);
}

void AttachedRouteManagerBase::refreshLater(IntfId intfId) {
  changedIntfs_.insert(intfId);
  refreshTask()->scheduleTask();
}

void AttachedRouteManagerBase::refreshAttachedRoutes() {
  if (refreshed_.empty()) {
    refreshed_.add(rows().walk(), [this, intfs = std::exchange(changedIntfs_, {})](auto const& row) {
      if (intfs.contains(row.first.intfId)) refresh(row.second);
    });
  }
  if (refreshed_.slice(*refreshTask()) && !changedIntfs_.empty()) refreshTask()->scheduleTask();
}

void AttachedRouteManagerBase::refresh(Route const& route) {
  auto const& [key, source, flag] = route;
  if (source != key.vrfId) return processLeakedEntryAdd(key);
  auto prefix = filing()->attRouteToPrefix(key);
  if (prefix == IpGenPrefix()) prefix = longestMatch(key.vrfId, key.addr);  // the last agent's row, or needs no route
  addOrUpdateAttachedRoute({key, source, isHostRoute(key, prefix)});
}

template <class Family> AttachedRouteManagerOf<Family>::AttachedRouteManagerOf(Inputs inputs)
    : AttachedRouteManagerBase(inputs.common, Family::af), in(std::move(inputs)) {
  watch(in.ipStatus, Family::allIntfsChanged, [this](IntfId intfId, Ptr<IntfStatus> const& old) {
    unwatch(old);
    follow(intfId);
    handleIpIntfAttachedRoutes(intfId);
  });
  for (auto const& [intfId, status] : Family::intfs(*in.ipStatus).walkConst()) {
    follow(intfId);
    if (!status->attachedRoutes()) wasOff_.insert(intfId);
    refreshLater(intfId);
  }
}

template <class Family> void AttachedRouteManagerOf<Family>::follow(IntfId intfId) {
  watch(Family::intfs(*in.ipStatus).get(intfId), &IntfStatus::attachedRoutesChanged,
        [this, intfId] { handleIpIntfAttachedRoutes(intfId); });
}

// Avoids a walk over all rows when an interface is deleted, or added with the setting on. Nearly all interfaces have it
// on.
template <class Family> void AttachedRouteManagerOf<Family>::handleIpIntfAttachedRoutes(IntfId intfId) {
  bool const isIntfAdd = Family::intfs(*in.ipStatus).has(intfId), flag = getAttachedRoutesFlag(intfId);
  TRACE(8, "reconcile attachedRoutes on intfId {} isIntfAdd {} attachedRouteFlag {}", intfId, isIntfAdd, flag);
  if (!isIntfAdd || (flag && wasOff_.erase(intfId) == 0)) return;
  if (!flag) wasOff_.insert(intfId);
  refreshLater(intfId);
}

template <class Family> bool AttachedRouteManagerOf<Family>::getAttachedRoutesFlag(IntfId intfId) const {
  auto const status = Family::intfs(*in.ipStatus).get(intfId);
  return !status || status->attachedRoutes();
}

template <class Family>
Found AttachedRouteManagerOf<Family>::routeIntfHas(VrfId vrfId, IpGenPrefix const& prefix, IntfId intfId) const {
  auto const routes = routeStatusPerVrf(vrfId);
  if (!routes) {
    TRACE(8, "vrfId {} is not present", vrfId);
    return Found::no;
  }
  typename Family::Route route;
  auto const found = routes->routeFind(Family::own(prefix), route);
  if (found != Found::yes) {
    TRACE(8, "prefix {} not in routeStatus", prefix);
    return found;
  }
  if (std::find(route.intfId.begin(), route.intfId.end(), intfId) != route.intfId.end()) return Found::yes;
  TRACE(8, "intfId {} not in prefix {}", intfId, prefix);
  return Found::no;
}

template class AttachedRouteManagerOf<Ipv4>;
template class AttachedRouteManagerOf<Ipv6>;

}  // namespace Arp
