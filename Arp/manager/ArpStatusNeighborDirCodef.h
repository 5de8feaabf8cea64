// Shows a neighbour manager what the kernel holds, in slices.
//
// The kernel may hold hundreds of thousands of neighbours on one interface. They are looked at as a whole when a
// manager begins, and one interface's when it gets a device or an address. Each neighbour is shown as if it had just
// changed; what does change meanwhile the manager hears of anyway, so it need not be in step with the walk.
//
// An interface that has lost its device to another one has left neighbours behind, under its own name. They are looked
// at first: the device's neighbours are then shown again, as those of the interface that has it now.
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
  explicit ArpStatusNeighborDirCodef(Inputs inputs);  // begins with all interfaces
  void lookAt(KernelNetInfo::InterfaceKey const& ifIndex);
  void lookAtAll();
  void lookAtLeft(InputConfigKey const& neighbor);
  std::uint32_t backlogSize() const override { return backlog().size() + left_.size(); }
  std::uint32_t processBacklog(Kuv::Seconds start) override;

  KUV_SET(KernelNetInfo::InterfaceKey, backlog)  // interfaces not reviewed yet
  KUV_ATTRIBUTE(bool, reviewedOnce)

 private:
  std::uint32_t takeBackLeft(Kuv::Seconds start);
  std::set<InputConfigKey> left_;  // neighbours of interfaces that have lost their device

  template <class Address> std::uint32_t slice(Kuv::Map<Address, U8> KernelNetInfo::NeighborDirByInterface::*neighbors,
                                               NeighborWalk<KernelNetInfo::InterfaceKey, Address>& place,
                                               Kuv::Seconds start);
  NeighborWalk<KernelNetInfo::InterfaceKey, IpAddr> place_;
  NeighborWalk<KernelNetInfo::InterfaceKey, Ip6Addr> place6_;
};
using ArpIp6StatusNeighborDirCodef = ArpStatusNeighborDirCodef;
using ArpNeighborDirCodef = ArpStatusNeighborDirCodef;
using ArpIp6NeighborDirCodef = ArpStatusNeighborDirCodef;

}  // namespace Arp
