/*
 * Starts the two reviews of a restarted VRF, acts on what they find and decides when the restart
 * is over. The review of the table passes a published row to deferredUpdate, which withdraws it if
 * the kernel lacks the neighbour. The end of that review leads to updateReviewedOnce, which
 * reports the VRF once all parts have finished.
 */
#include "Arp/manager/RestartReview.h"

#include "Arp/manager/ArpActiveManager.h"

namespace Arp {

void ArpManagerDef::deferredUpdate(Table::ArpEntry const& entry) {
  TRACE(8, "{}", entry.quarmString());
  auto const& [vrfId, addr, intfId] = entry.key;
  auto const ifIndex = in.mgr->deviceIntfStatusDir()->intfStatusAndDeviceName(intfId).ifIndex;
  ArpGenEntryStatus kernel;
  // Only a definite no withdraws the row. With any other answer the neighbour stays published.
  if (kernelNeighbor(*in.mgr->kniArpStatus(), in.mgr->nsId(), ifIndex, addr, kernel) != Quarm::Found::no) return;
  TRACE(7, "deleting vrf {} neighbor {} on {} from arp quarm", in.mgr->vrfName(), addr, intfId);
  in.mgr->processKniEntryDelete(addr, intfId);
}

void ArpManagerDef::reviewComplete() {
  TRACE(8, "vrf {}", in.mgr->vrfName());
  in.mgr->updateReviewedOnce();
}

// ---- the manager's side

void ArpActiveManager::reconcileKernelAndStatus() {
  TRACE(8, "vrf {}", vrfName());
  reconcileDoneInc();
  auto const reqList = Pelmo::make<ArpDefReqList>();
  arpDefIs({.arpQuarm = common.arpQuarm,
            .af = managerAf(),
            .reqList = reqList,
            .clock = common.clock,
            .mgr = getMgrWrapper()});
  reqList->reqIs({common.vrfId, {}}, false);
  arpNeighborDirCodef()->lookAtAll();
}

void ArpActiveManager::updateReviewedOnce() {
  TRACE(8, "vrf {}", vrfName());
  // Computed from scratch on each call, so an early call does no harm: the last part to finish
  // makes it true.
  reviewedOnceIs(pendingCodef()->reviewedOnce() && arpDef() && arpDef()->reviewed() &&
                 arpNeighborDirCodef()->reviewedOnce() && isSettled());
  if (!reviewedOnce()) return;
  active.arpReviewedVrf->reviewedIs(managerAf(), true);
  TRACE(8, "vrf {} end of vrf reconcile", vrfName());
  active.reconcileSm->endVrfReconcile(common.vrfId, managerAf());
}

}  // namespace Arp
