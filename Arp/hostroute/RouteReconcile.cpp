// Takes over the host routes that the last agent has left in the table, or removes them.
//
// Most of them are still right, and the switch needs them for routing. So they all stay until the neighbours of their
// VRF are known again (ArpReviewed.h). Then a pass over the table, in slices, checks each row. If the neighbour still
// exists, the row is updated as if the neighbour had just been added. Otherwise the row is removed.
//
// ReconcileSm starts this pass whenever the last pending review of a VRF has ended. Rows of VRFs that still wait for
// their routes can't be checked yet and stay. When these VRFs have been reviewed, another pass starts. If that happens
// during a pass, the pass is repeated. A VRF that no longer exists is never reviewed. Its rows are removed because its
// id is no longer in use.
//
// Neighbours that need no route (on management interfaces, and IPv6 link-local ones) are skipped. Their rows are only
// added and removed when the neighbour managers send a notification.
#include <algorithm>

#include "Arp/hostroute/AttachedRouteManager.h"

namespace Arp {
using Quarm::Found;

void AttachedRouteManagerBase::reconcileAttachedRoutes() {
  if (!reconcileTask()->taskCurrentlyRunning()) return;
  TRACE(8, "managerAf {} reconciling attached routes", af_);
  if (reconciled_.empty()) {
    checkable_ = reviewedVrfs();
    reconciled_.add(rows().walk(), [this](auto const& row) { reconcile(row.second); });
  }
  if (!reconciled_.slice(*reconcileTask())) return;
  TRACE(6, "reconciliation done");
  if (!std::ranges::includes(checkable_, reviewedVrfs())) reconcileTask()->scheduleTask();
}

void AttachedRouteManagerBase::reconcile(Route const& route) {
  auto const& [vrfId, addr, intfId] = route.key;
  if (Kovnet::MgmtIntfId::isMgmtIntfId(intfId) || addr.isV6LinkLocal()) return;
  if (!isReviewed(route.sourceVrfId)) checkable_.erase(route.sourceVrfId);
  if (route.sourceVrfId != vrfId) return processLeakedEntryAdd(route.key);
  auto const prefix = neighborPrefix(route.key);
  if (neighborHas(vrfId, prefix, addr, intfId)) return handleAttachedRouteAdd({vrfId, prefix, addr, intfId});
  Vrf::VrfIdMap::VrfEntry vrf;
  if (!isReviewed(vrfId) && common.vrfIdMap->vrfFind(vrfId, vrf) != Found::no) return;
  TRACE(6, "delete attached route for vrf {} ip {} on {}", vrfId, addr, intfId);
  ownRouteDel(route.key);
}

std::set<VrfId> AttachedRouteManagerBase::reviewedVrfs() const {
  std::set<VrfId> reviewed;
  for (auto const& [vrfId, vrf] : common.arpReviewedStatus->vrf()) {
    if (isReviewed(vrfId)) reviewed.insert(vrfId);
  }
  return reviewed;
}

void AttachedRouteManagerBase::writeAgain() {
  for (auto const& [prefix, below] : filing()->attRoutesPerPrefix()) {
    refreshed_.add(below->attachedRoute(), [this](Key const& key) {
      if (!rows().has(key)) updateAttachedRoute(key);
    });
  }
  refreshTask()->scheduleTask();
}

// While the routes of a VRF aren't known, its neighbours can't be found, even if they have been reviewed.
bool AttachedRouteManagerBase::isReviewed(VrfId vrfId) const {
  auto const vrf = common.arpReviewedStatus->vrf(vrfId);
  return vrf && hasRoutes(vrfId) && (af_ == Kovnet::ipv4() ? vrf->v4Reviewed() : vrf->v6Reviewed());
}

IpGenPrefix AttachedRouteManagerBase::longestMatch(VrfId vrfId, IpGenAddr const& addr) const {
  auto const trie = vrfTrieSet(vrfId);
  return trie ? trie->longestMatch(IpGenPrefix(addr)) : Ipv4::noRoute();
}

}  // namespace Arp
