#include "Arp/manager/RestartReview.h"

#include "Arp/manager/ArpActiveManager.h"

namespace Arp {
using KernelNetInfo::InterfaceKey;
using KernelNetInfo::NeighborDirByInterface;

void ArpManagerDef::deferredUpdate(Table::ArpEntry const& entry) {
  TRACE(8, "{}", entry.quarmString());
  auto const& [vrfId, addr, intfId] = entry.key;
  auto const ifIndex = in.mgr->deviceIntfStatusDir()->intfStatusAndDeviceName(intfId).ifIndex;
  ArpGenEntryStatus kernel;
  if (kernelNeighbor(*in.mgr->kniArpStatus(), in.mgr->nsId(), ifIndex, addr, kernel) != Quarm::Found::no) return;
  TRACE(7, "deleting vrf {} neighbor {} on {} from arp quarm", in.mgr->vrfName(), addr, intfId);
  in.mgr->processKniEntryDelete(addr, intfId);
}

void ArpManagerDef::reviewComplete() {
  TRACE(8, "vrf {}", in.mgr->vrfName());
  in.mgr->updateReviewedOnce();
}

ArpStatusNeighborDirCodef::ArpStatusNeighborDirCodef(Inputs inputs) : CodefBase(inputs.clock), in(std::move(inputs)) {
  for (auto const& [ifIndex, neighbors] : in.neighborDir->neighborDirByInterface()) backlogIs(ifIndex);
}

std::uint32_t ArpStatusNeighborDirCodef::processBacklog(Kuv::Seconds start) {
  auto const deadline = start + backlogQuantum();
  TRACE(6, "start backlog processing at ifIndex {} in vrf {} with {} items in the backlog",
        in.parent->managerAf() == Kovnet::ipv4() ? place_.bookmark : place6_.bookmark, in.parent->vrfName(),
        backlogSize());
  auto const done = in.parent->managerAf() == Kovnet::ipv4()
                        ? slice(&NeighborDirByInterface::arpChgCount_, place_, deadline)
                        : slice(&NeighborDirByInterface::neighborChgCount_, place6_, deadline);
  TRACE(6, "stop backlog processing in vrf {} with {} items processed and {} items remaining in the backlog",
        in.parent->vrfName(), done, backlogSize());
  if (backlog().empty() && !reviewedOnce()) {
    reviewedOnceIs(true);
    in.parent->updateReviewedOnce();
  }
  return done;
}

template <class Address>
std::uint32_t ArpStatusNeighborDirCodef::slice(Kuv::Map<Address, U8> NeighborDirByInterface::*neighbors,
                                               NeighborWalk<InterfaceKey, Address>& place, Kuv::Seconds deadline) {
  std::uint32_t done = 0;
  place.slice(
      backlog_,
      [&](InterfaceKey const& ifIndex) {
        auto const dir = in.neighborDir->neighborDirByInterface(ifIndex);
        return ((dir ? dir : Pelmo::make<NeighborDirByInterface>()).get()->*neighbors).walk();
      },
      [&](InterfaceKey const& ifIndex, Address const& addr, U8) {
        TRACE(6, "process vrf {} neighbor {} on ifIndex {}", in.parent->vrfName(), addr, ifIndex);
        in.parent->handleKernelArp(ifIndex.value, addr);
        ++done;
      },
      [&] { return Kuv::System::currentTime() >= deadline; });
  return done;
}

// ---- the manager's side

void ArpActiveManager::reconcileKernelAndStatus() {
  TRACE(8, "vrf {}", vrfName());
  reconcileDoneInc();
  auto const reqList = Pelmo::make<ArpDefReqList>();
  arpDefIs({common.arpQuarm, managerAf(), reqList, active.clock, getMgrWrapper()});
  reqList->reqIs({common.vrfId, {}}, false);
  arpNeighborDirCodefDel();
  arpNeighborDirCodefIs({active.clock, common.neighborDir, this});
}

void ArpActiveManager::updateReviewedOnce() {
  TRACE(8, "vrf {}", vrfName());
  reviewedOnceIs(pendingCodef() && pendingCodef()->reviewedOnce() && arpDef() && arpDef()->reviewed() &&
                 arpNeighborDirCodef() && arpNeighborDirCodef()->reviewedOnce());
  if (!reviewedOnce()) return;
  active.arpReviewedVrf->reviewedIs(managerAf(), true);
  TRACE(8, "vrf {} end of vrf reconcile", vrfName());
  if (active.reconcileSm) active.reconcileSm->endVrfReconcile(common.vrfId, managerAf());
}

}  // namespace Arp
