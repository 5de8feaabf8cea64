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
  auto const task = reconcileTask();
  if (!task->taskCurrentlyRunning()) return;
  TRACE(8, "managerAf {} reconciling attached routes", af_);
  auto const bookmark = std::exchange(kovkitBookmark_, {});
  if (!bookmark) judged_ = reviewedVrfs();
  U64 done = 0;
  for (auto const& [key, route] : bookmark ? rows().walk().from(*bookmark) : rows().walk()) {
    if (done && task->taskShouldYield()) {
      TRACE(6, "yielding at key [{}][{}][{}]", key.vrfId, key.addr, key.intfId);
      kovkitBookmark_ = key;
      task->scheduleTask();
      break;
    }
    reconcile(route);
    ++done;
  }
  task->taskWorkCountInc(done);
  if (kovkitBookmark_) return;
  TRACE(6, "reconciliation done");
  if (!std::ranges::includes(judged_, reviewedVrfs())) task->scheduleTask();
}

void AttachedRouteManagerBase::reconcile(Route const& route) {
  auto const& [vrfId, addr, intfId] = route.key;
  if (Kovnet::MgmtIntfId::isMgmtIntfId(intfId) || addr.isV6LinkLocal()) return;
  auto const source = route.sourceVrfId;
  if (!isReviewed(source)) judged_.erase(source);
  if (source != vrfId) return processLeakedEntryAdd(route.key);
  auto const prefix = neighborPrefix(vrfId, addr, intfId);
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
  for (auto const& [key, prefix] : filing()->all()) {
    if (rows().has(key)) continue;
    auto const& [vrfId, addr, intfId] = key;
    neighborHas(vrfId, prefix, addr, intfId) ? handleAttachedRouteAdd({vrfId, prefix, addr, intfId})
                                             : processLeakedEntryAdd(key);
  }
}

// The neighbours of a VRF without a trie cannot be found, whatever is known of them.
bool AttachedRouteManagerBase::isReviewed(VrfId vrfId) const {
  auto const vrf = common.arpReviewedStatus->vrf(vrfId);
  return vrf && vrfTrieSetHas(vrfId) && (af_ == Kovnet::ipv4() ? vrf->v4Reviewed() : vrf->v6Reviewed());
}

IpGenPrefix AttachedRouteManagerBase::longestMatch(VrfId vrfId, IpGenAddr const& addr) const {
  auto const trie = vrfTrieSet(vrfId);
  return trie ? trie->longestMatch(IpGenPrefix(addr)) : Ipv4::noRoute();
}

}  // namespace Arp
