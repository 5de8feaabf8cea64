// After a restart three stores may disagree: the kernel's neighbours, which outlive the agent, the neighbour table,
// which does too, and what is configured by now. Two reviews bring them in line, each in slices:
//
//   ArpStatusNeighborDirCodef   shows every neighbour of the VRF's kernel to its manager, as if it had just changed
//   ArpManagerDef               shows the manager every published neighbour that the kernel has no more
//
// What changes meanwhile the manager hears of anyway. Each review reports when it is through; together with the first
// pass of the pending queue that ends the VRF's restart.
#pragma once

#include "Arp/ArpDef.h"
#include "Arp/queue/ManagerWrapperBase.h"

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
