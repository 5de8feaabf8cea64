// Passes the kernel's neighbours to a neighbour manager, in slices.
//
// The kernel can have hundreds of thousands of neighbours on one interface. All interfaces are walked when a manager
// starts, and a single one when it gets a device or an address. The manager handles each neighbour as if it had just
// changed. Neighbours that really change during the walk are reported to the manager anyway, so the walk may miss them.
//
// When an interface loses its device, perhaps to another interface, its neighbours are still published under it. The
// manager checks these first. After that, the device's neighbours are passed to the manager again, now under the
// interface that has the device.
#pragma once

#include <set>

#include "Arp/queue/NeighborWalk.h"
#include "Kovkit/Task.h"
#include "Model/ArpTable.h"
#include "Model/KernelNetInfo.h"

namespace Arp {

class ArpManagerCommon;

class ArpStatusNeighborDirCodef : public Kovkit::CodefBase {
 public:
  struct Inputs {
    Ptr<Kuv::Clock const> clock;
    Ptr<KernelNetInfo::NeighborDir const> neighborDir;
    ArpManagerCommon* parent;
    bool operator==(Inputs const&) const = default;
  } const in;
  explicit ArpStatusNeighborDirCodef(Inputs inputs);  // starts with all interfaces
  void lookAt(KernelNetInfo::InterfaceKey const& ifIndex);
  void lookAtAll();
  void lookAtOrphan(InputConfigKey const& neighbor);
  std::uint32_t backlogSize() const override { return backlog().size() + orphans_.size(); }
  std::uint32_t processBacklog(Kuv::Seconds start) override;

  KUV_SET(KernelNetInfo::InterfaceKey, backlog)  // interfaces not reviewed yet
  KUV_ATTRIBUTE(bool, reviewedOnce)

 private:
  std::uint32_t checkOrphans(Kuv::Seconds start);
  std::set<InputConfigKey> orphans_;  // neighbours of interfaces that have lost their device

  template <class Address> std::uint32_t slice(Kuv::Map<Address, U8> KernelNetInfo::NeighborDirByInterface::*neighbors,
                                               NeighborWalk<KernelNetInfo::InterfaceKey, Address>& walk,
                                               Kuv::Seconds start);
  NeighborWalk<KernelNetInfo::InterfaceKey, IpAddr> walk_;
  NeighborWalk<KernelNetInfo::InterfaceKey, Ip6Addr> walk6_;
};
using ArpIp6StatusNeighborDirCodef = ArpStatusNeighborDirCodef;
using ArpNeighborDirCodef = ArpStatusNeighborDirCodef;
using ArpIp6NeighborDirCodef = ArpStatusNeighborDirCodef;

}  // namespace Arp
