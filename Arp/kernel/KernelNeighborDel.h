// Deletes a neighbour of a VRF from the kernel. Its manager then removes it from the neighbour table.
#pragma once

#include "Arp/kernel/KernelNetlinkCaller.h"
#include "Arp/kernel/NetlinkSocket.h"
#include "Model/Interface.h"

namespace Arp {
using namespace Model;

struct KernelNeighborDel {
  Ptr<NetlinkSocket const> netlinkSocket;
  Ptr<KernelNetlinkCallerBase> kernelNetlinkCallerV4, kernelNetlinkCallerV6;
  Ptr<Interface::DeviceIntfStatusDir const> deviceIntfStatusDir;
  bool operator==(KernelNeighborDel const&) const = default;

  int operator()(IpGenAddr const& addr, IntfId intfId) const {  // 0, or the negated error number
    auto const ifIndex = deviceIntfStatusDir->intfStatusAndDeviceName(intfId).ifIndex;
    if (ifIndex == 0) return -ENODEV;
    auto const& caller = addr.isV4() ? kernelNetlinkCallerV4 : kernelNetlinkCallerV6;
    return caller->ipNeighDel(netlinkSocket->fd(), ifIndex, addr, NeighState::resolve);
  }
};

}  // namespace Arp
