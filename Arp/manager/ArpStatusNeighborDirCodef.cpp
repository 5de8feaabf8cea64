#include "Arp/manager/ArpStatusNeighborDirCodef.h"

#include "Arp/manager/ArpManagerCommon.h"

namespace Arp {
using KernelNetInfo::InterfaceKey;
using KernelNetInfo::NeighborDirByInterface;

ArpStatusNeighborDirCodef::ArpStatusNeighborDirCodef(Inputs inputs) : CodefBase(inputs.clock), in(std::move(inputs)) {
  watch(in.neighborDir, &KernelNetInfo::NeighborDir::fillingChanged, &ArpStatusNeighborDirCodef::scheduleCodef);
  lookAtAll();
}

void ArpStatusNeighborDirCodef::lookAtAll() {
  reviewedOnceIs(false);
  scheduleCodef();  // even without neighbours, so that the review ends
  for (auto const& [ifIndex, neighbors] : in.neighborDir->neighborDirByInterface()) lookAt(ifIndex);
}

void ArpStatusNeighborDirCodef::lookAt(InterfaceKey const& ifIndex) {
  if (backlogHas(ifIndex)) {
    walk_.again(ifIndex);
    walk6_.again(ifIndex);
  }
  backlogIs(ifIndex);
  scheduleCodef();
}

void ArpStatusNeighborDirCodef::lookAtOrphan(InputConfigKey const& neighbor) {
  orphans_.insert(orphans_.end(), neighbor);  // they come in order, so the hint fits
  if (timeMin() == Kuv::never) scheduleCodef();
}

std::uint32_t ArpStatusNeighborDirCodef::processBacklog(Kuv::Seconds start) {
  bool const v4 = in.parent->ipv4();
  TRACE(6, "start backlog processing at ifIndex {} in vrf {} with {} items in the backlog",
        v4 ? walk_.bookmark : walk6_.bookmark, in.parent->vrfName(), backlogSize());
  auto done = checkOrphans(start);
  if (orphans_.empty() && (!done || !sliceIsOver(start)))
    done += v4 ? slice(&NeighborDirByInterface::arpChgCount_, walk_, start)
               : slice(&NeighborDirByInterface::neighborChgCount_, walk6_, start);
  TRACE(6, "stop backlog processing in vrf {} with {} items processed and {} items remaining in the backlog",
        in.parent->vrfName(), done, backlogSize());
  if (backlogSize() == 0 && !in.neighborDir->filling() && !reviewedOnce()) {
    reviewedOnceIs(true);
    in.parent->updateReviewedOnce();
  }
  return done;
}

std::uint32_t ArpStatusNeighborDirCodef::checkOrphans(Kuv::Seconds start) {
  std::uint32_t done = 0;
  for (; !orphans_.empty() && !(done && sliceIsOver(start)); ++done) {
    auto const [addr, intfId] = orphans_.extract(orphans_.begin()).value();
    in.parent->handleOrphan(addr, intfId);
  }
  return done;
}

template <class Address>
std::uint32_t ArpStatusNeighborDirCodef::slice(Kuv::Map<Address, U8> NeighborDirByInterface::*neighbors,
                                               NeighborWalk<InterfaceKey, Address>& walk, Kuv::Seconds start) {
  std::uint32_t done = 0;
  walk.slice(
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
      [&] { return sliceIsOver(start); });
  return done;
}

}  // namespace Arp
