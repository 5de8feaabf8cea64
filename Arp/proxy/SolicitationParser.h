// Checks a neighbour solicitation for another host's address. This is the common base class of proxy ND and the
// duplicate-address proxy.
//
// Both proxies ignore solicitations for the switch's own addresses, which the switch answers elsewhere. These are the
// addresses of the interface on which the solicitation arrives, and the virtual addresses of the VRF.
#pragma once

#include "Arp/view/IpIntfViews.h"
#include "Model/Virtual.h"
#include "Neighbor/Responder.h"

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
  Ptr<Ip6::IntfStatus const> const ip6IntfStatus_;  // null: the interface has no IPv6

 private:
  Ptr<VirtualIp::VirtualIp6Status const> const virtualIp6Status_;
};

}  // namespace Arp
