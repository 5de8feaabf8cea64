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
#include "Arp/queue/NeighborWalk.h"

namespace Arp {

class ArpActiveManager;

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

class ArpStatusNeighborDirCodef : public Kovkit::CodefBase {
 public:
  struct Inputs {
    Ptr<Kuv::Clock const> clock;
    Ptr<KernelNetInfo::NeighborDir const> neighborDir;
    ArpActiveManager* parent;
    bool operator==(Inputs const&) const = default;
  } const in;
  explicit ArpStatusNeighborDirCodef(Inputs inputs);
  std::uint32_t backlogSize() const override { return backlog().size(); }
  std::uint32_t processBacklog(Kuv::Seconds start) override;

  KUV_SET(KernelNetInfo::InterfaceKey, backlog)  // interfaces not reviewed yet
  KUV_ATTRIBUTE(bool, reviewedOnce)

 private:
  template <class Address> std::uint32_t slice(Kuv::Map<Address, U8> KernelNetInfo::NeighborDirByInterface::*neighbors,
                                               NeighborWalk<KernelNetInfo::InterfaceKey, Address>& place,
                                               Kuv::Seconds deadline);
  NeighborWalk<KernelNetInfo::InterfaceKey, IpAddr> place_;
  NeighborWalk<KernelNetInfo::InterfaceKey, Ip6Addr> place6_;
};
using ArpIp6StatusNeighborDirCodef = ArpStatusNeighborDirCodef;

}  // namespace Arp
