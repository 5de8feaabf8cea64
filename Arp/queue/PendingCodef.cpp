/*
 * Stores the waiting neighbours by interface and offers them to the manager again in passes.
 * addPendingNeighbor and forget keep two records in step: the neighbours of each interface, and
 * the count per address behind isPending. For a pass, addBacklog selects the interfaces and
 * timerStart schedules the task; processBacklog then handles one slice per call, while walk_
 * carries the place to the next slice. The manager may remove neighbours while offer is calling
 * it.
 */
#include "Arp/queue/PendingCodef.h"

namespace Arp {

PendingCodef::PendingCodef(Inputs inputs) : CodefBase(inputs.clock), in(std::move(inputs)) {
  TRACE(8, "{} vrf {}", in.mgr->managerName(), in.mgr->vrfName());
}

void PendingCodef::addPendingNeighbor(IpGenAddr const& addr, IntfId intf) {
  TRACE(8, "vrf {} neighbor {} on {}", in.mgr->vrfName(), addr, intf);
  if (!isIntfPending(intf)) TRACE(7, "adding pending interface status on {}", intf);
  auto const pending = statusIs(intf);
  if (!pending->pendingNeighborHas(addr)) {
    TRACE(7, "adding pending neighbor for vrf {} neighbor {} on {}", in.mgr->vrfName(), addr, intf);
    // The time is set only when the pair is new. A neighbour that is reported again keeps its age,
    // so repeated reports don't postpone its deletion.
    pending->pendingNeighborIs({addr, Kuv::System::currentTime()});
    ++waiting_[addr];
  }
  // The manager's timer is left alone only while a pass is scheduled and still has interfaces to
  // visit.
  if (!isTimerRunning() || backlog().empty()) in.mgr->timerStart();
}

void PendingCodef::delPendingNeighbor(IpGenAddr const& addr, IntfId intf) {
  TRACE(8, "vrf {} neighbor {} on {}", in.mgr->vrfName(), addr, intf);
  if (!isIntfPending(intf)) return TRACE(7, "vrf {} on {} interface not pending", in.mgr->vrfName(), intf);
  forget(addr, intf);
}

void PendingCodef::forget(IpGenAddr const& addr, IntfId intf) {
  auto const pending = status(intf);
  if (!pending || !pending->pendingNeighborHas(addr)) return;
  TRACE(7, "vrf {} neighbor {} on {} deleting pending neighbor", in.mgr->vrfName(), addr, intf);
  pending->pendingNeighborDel(addr);
  // An address pending on two interfaces has the count 2; removing one pair leaves 1. At 0 the
  // entry must go, because isPending only looks for the key.
  if (auto const counted = waiting_.find(addr); --counted->second == 0) waiting_.erase(counted);
  if (!pending->pendingNeighbor().empty()) return;
  TRACE(7, "vrf {} on {} no more pending neighbors", in.mgr->vrfName(), intf);
  statusDel(intf);
  backlogDel(intf);
}

bool PendingCodef::isNeighborPending(IpGenAddr const& addr, IntfId intf) const {
  auto const pending = status(intf);
  return pending && pending->pendingNeighborHas(addr);
}

void PendingCodef::addBacklog(IntfId intf) {
  TRACE(8, "vrf {} on '{}'", in.mgr->vrfName(), intf);
  if (intf != IntfId()) return backlogIs(intf);
  for (auto const& [pendingIntf, pending] : status()) {
    TRACE(7, "vrf {} on {} add interface to pending backlog", in.mgr->vrfName(), pendingIntf);
    backlogIs(pendingIntf);
  }
}

void PendingCodef::timerStart(bool sync) {
  TRACE(8, "{} vrf {} sync {}", in.mgr->managerName(), in.mgr->vrfName(), sync);
  syncIs(sync);
  scheduleCodef();
}

void PendingCodef::timerStop() {
  TRACE(8, "{} vrf {}", in.mgr->managerName(), in.mgr->vrfName());
  // Without this, the next pass would begin at the old bookmark. The backlog stays as it is;
  // resetNotSync clears it separately.
  walk_.reset();
  unscheduleCodef();
  reviewedOnceIs(true);
  in.mgr->kniReviewedCountInc(1);
}

void PendingCodef::resetNotSync() {
  TRACE(8, "{} vrf {} with sync {}", in.mgr->managerName(), in.mgr->vrfName(), sync());
  if (sync()) return;
  timerStop();
  backlogDelAll();
}

std::uint32_t PendingCodef::processBacklog(Kuv::Seconds start) {
  auto& mgr = *in.mgr;
  TRACE(6, "start backlog processing at interface {} ip {} in {} vrf {} with {} items in the backlog", walk_.bookmark,
        walk_.bookmark2, mgr.managerName(), mgr.vrfName(), backlogSize());
  auto const begun = walk_.slice(
      backlog_,
      [&](IntfId intf) {
        TRACE(6, "process {} in vrf {}", intf, mgr.vrfName());
        auto const pending = status(intf);
        return (pending ? pending : Pelmo::make<PendingNeighborIntfStatus>())->pendingNeighbor();
      },
      [&](IntfId intf, IpGenAddr const&, PendingNeighbor const& neighbor) { offer(intf, neighbor); },
      [&] { return sliceIsOver(start); });
  if (backlog().empty()) {
    timerStop();
  } else {
    TRACE(6, "yielding backlog processing at intfId '{}' ip {}", walk_.bookmark, walk_.bookmark2);
  }
  if (status().empty()) mgr.timerStop();
  TRACE(6, "stop backlog processing in {} vrf {} with {} items processed and {} items remaining in the backlog",
        mgr.managerName(), mgr.vrfName(), begun, backlogSize());
  return begun;
}

void PendingCodef::offer(IntfId intf, PendingNeighbor const& neighbor) {
  // This is a copy, because the manager may remove the pending entry during the call below, and
  // both values are still needed after it.
  auto const [addr, since] = neighbor;
  TRACE(6, "process vrf {} neighbor {} on {} at {}", in.mgr->vrfName(), addr, intf, since);
  visitInc();
  auto const now = Kuv::System::currentTime();
  // The manager is asked first, so a neighbour that it accepts is kept even if its time is up.
  // With a start at 1000 and a limit of 30, a refused neighbour stays at 1029 and is deleted at
  // 1030.
  if (in.mgr->processKniEntryAdd(addr, intf) || now < since + pendingMaxTime()) return;
  TRACE(6, "delete vrf {} neighbor {} on {} from kernel as it has beenpending for {} seconds", in.mgr->vrfName(), addr,
        intf, now - since);
  in.mgr->processIpNeigh(intf, addr, {}, false, ArpType::dynamic(), NeighState::reachable);
  forget(addr, intf);
  deleteFromKernelInc();
}

}  // namespace Arp
