// Brings a VRF's neighbours up to date after a restart of the agent.
//
// The kernel's neighbours and the neighbour table outlive the agent. After a restart they can differ from each other
// and from the current configuration. Two reviews correct this, in slices:
//
//   ArpStatusNeighborDirCodef   passes every neighbour in the kernel to the manager, as if it had just changed
//   ArpManagerDef               withdraws every published neighbour that the kernel no longer has, and adds configured
//                               ones to the kernel again
//
// Neighbours that change during a review are reported to the manager as usual. The VRF's restart is complete when both
// reviews, the first pass of the pending queue and the manager's backlogs are finished (updateReviewedOnce). The
// reviews are repeated when the VRF's routes become ready, and when there is room again for missing rows of the table.
#pragma once

#include "Arp/queue/ManagerWrapperBase.h"
#include "Neighbor/ArpDef.h"

namespace Arp {

class ArpManagerDef : public ArpDef {
 public:
  struct Inputs {
    Ptr<Table::Status const> arpQuarm;
    AddressFamily af;
    Ptr<ArpDefReqList> reqList;
    Ptr<Kuv::Clock const> clock;
    ManagerWrapperBase* mgr;
    bool operator==(Inputs const&) const = default;
  } const in;
  explicit ArpManagerDef(Inputs inputs)
      : ArpDef(inputs.arpQuarm, inputs.af == Kovnet::ipv6(), inputs.reqList, inputs.clock), in(std::move(inputs)) {}

 private:
  void deferredUpdate(Table::ArpEntry const& entry) override;
  void reviewComplete() override;
};
using ArpIp6ManagerDef = ArpManagerDef;

}  // namespace Arp
