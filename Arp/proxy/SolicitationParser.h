// A neighbour solicitation for somebody else: what proxy ND and the duplicate-address proxy have in common.
//
// The switch answers for its own addresses itself. So neither proxy takes an interest in a solicitation for an address
// of the interface on which it arrives, or for a virtual address of the VRF.
#pragma once

#include "Arp/Responder.h"
#include "Arp/view/IpIntfViews.h"
#include "Model/Virtual.h"

namespace Arp {

// The addresses that the switch has in a VRF.
struct OwnIp6 {
  Ptr<ArpIp6Status const> ip6Status;
  Ptr<VirtualIp::VirtualIp6Status const> virtualIp6Status;
  bool operator==(OwnIp6 const&) const = default;
};

class SolicitationParser : public NdRxPacketParser {
 public:
  SolicitationParser(RxPacketParserOptions options, Kovnet::Pkt::Ptr packet, VrfName vrfName, IntfId intfId,
                     Ptr<IntfIpToMacV6 const> intfIpToMac, OwnIp6 const& own);
  void validateConfig() override;
  void validateTargetIp() override;

  bool isTargetIpMyAddr() const;
  bool isTargetIpMyVirtualAddr() const;

 protected:
  void refuseTarget(String why);
  Ptr<Ip6::IntfStatus const> const ip6IntfStatus_;  // null: no IPv6 there

 private:
  Ptr<VirtualIp::VirtualIp6Status const> const virtualIp6Status_;
};

}  // namespace Arp
