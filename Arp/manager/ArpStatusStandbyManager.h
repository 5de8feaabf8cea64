// Copies a VRF's neighbours from the kernel to the neighbour table.
//
// This manager is used on a standby supervisor, and on the active one until the VRF has its routes. It publishes all
// neighbours that the kernel has, and writes nothing to the kernel. When an active manager takes over, the published
// neighbours stay.
#pragma once

#include "Arp/manager/ArpManagerCommon.h"
#include "Arp/view/Family.h"

namespace Arp {

template <class Family> class StandbyManager : public ArpManagerCommon {
 public:
  using Inputs = ManagerInputs;
  Inputs const in;
  explicit StandbyManager(Inputs inputs) : ArpManagerCommon(inputs, Family::af), in(std::move(inputs)) {
    TRACE(3, "vrf {} nsId {} vrfId {}", vrfName(), in.nsId, in.vrfId);
  }

 private:
  static inline constinit Pelmo::TraceScope const traceScope{Family::standbyManager, Family::standbyManager};
  void handleKernelNeighbor(IpGenAddr const& addr, IntfId intfId, U32) override { quarmedArpEntryIs(addr, intfId); }
  void handleKernelNeighborDel(IpGenAddr const& addr, IntfId intfId) override { quarmedArpEntryDel(addr, intfId); }
  ArpSource identifyArpSource(ArpGenEntryStatus const&, IntfId) const override { return 1; }
  IpGenPrefix attachedPrefix(IpGenAddr const&, IntfId) const override { return Family::noRoute(); }
};
using ArpStatusStandbyManager = StandbyManager<Ipv4>;
using ArpIp6StatusStandbyManager = StandbyManager<Ipv6>;

}  // namespace Arp
