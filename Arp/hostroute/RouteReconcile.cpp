// After a restart the table still has the host routes of the last agent. They are right but for what has changed
// meanwhile, and nobody may miss one, so they stay until their VRF's neighbours are known again (ArpReviewed.h). Then a
// pass over the table, in slices, takes each one over as if its neighbour had just been announced, or removes it.
//
// The pass is asked for by ReconcileSm whenever no VRF is under review. Rows of a VRF that still waits for its routes
// are passed over, until its review ends with another pass; when it has ended during this one, the pass begins again. A
// VRF that is gone for good is never reviewed: its id is in nobody's hands.
//
// Neighbours that need no route (on management interfaces, IPv6 link-local ones) are left to their events.
#include <algorithm>

#include "Arp/hostroute/AttachedRouteManager.h"

namespace Arp {
using Quarm::Found;

void AttachedRouteManagerBase::reconcileAttachedRoutes() {
  if (!reconcileTask()->taskCurrentlyRunning()) return;
  TRACE(8, "managerAf {} reconciling attached routes", af_);
  if (reconciled_.empty()) {
    judged_ = reviewedVrfs();
    reconciled_.add(rows().walk(), [this](auto const& row) { reconcile(row.second); });
  }
  if (!reconciled_.slice(*reconcileTask())) return;
  TRACE(6, "reconciliation done");
  if (!std::ranges::includes(judged_, reviewedVrfs())) reconcileTask()->scheduleTask();
}

void AttachedRouteManagerBase::reconcile(Route const& route) {
  auto const& [vrfId, addr, intfId] = route.key;
  if (Kovnet::MgmtIntfId::isMgmtIntfId(intfId) || addr.isV6LinkLocal()) return;
  if (!isReviewed(route.sourceVrfId)) judged_.erase(route.sourceVrfId);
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

// The neighbours of a VRF without routes cannot be found, whatever is known of them.
bool AttachedRouteManagerBase::isReviewed(VrfId vrfId) const {
  auto const vrf = common.arpReviewedStatus->vrf(vrfId);
  return vrf && hasRoutes(vrfId) && (af_ == Kovnet::ipv4() ? vrf->v4Reviewed() : vrf->v6Reviewed());
}

IpGenPrefix AttachedRouteManagerBase::longestMatch(VrfId vrfId, IpGenAddr const& addr) const {
  auto const trie = vrfTrieSet(vrfId);
  return trie ? trie->longestMatch(IpGenPrefix(addr)) : Ipv4::noRoute();
}

}  // namespace Arp
