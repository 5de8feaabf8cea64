// Whether proxy ARP answers a request, and why not.
//
// Two settings of the interface on which a request arrives make the switch answer for others:
//
//   proxyArpEnabled        for whom it could forward packets to, but not back out of that interface
//   localProxyArpEnabled   for whom lies in a subnet of that interface; hosts there may not see each other
//
// With both, a target must be in a subnet and routable. Virtual addresses are the switch's own, so they are answered
// for elsewhere; and who announces himself has asked for nobody.
//
// The tables that decide are written by other agents and never in step, so each look-up counts for itself: what is
// missing anywhere makes a target not routable.
#pragma once

#include "Arp/Responder.h"
#include "Arp/view/IpIntfViews.h"
#include "Arp/view/MasksForVirtualIp.h"
#include "Model/Routing.h"

namespace Arp {

// All that a VRF's proxy ARP judges by.
struct ProxyArpView {
  Ptr<ArpIpConfig const> ipConfig;
  Ptr<ArpIpStatus const> ipStatus;
  Ptr<VirtualIp::VirtualIpStatus const> virtualIpStatus;
  Ptr<MasksForVirtualIp const> masksForVirtualIp;
  Ptr<VirtualIpAsReceiveRoute const> virtualIpAsReceiveRoute;
  Ptr<Routing::Trie const> trie;  // of connected routes; 0.0.0.0/0 is always in it
  Ptr<Quarm::Fib::RouteStatus const> routeStatus;
  Ptr<Quarm::FibGen::ForwardingStatus const> forwardingStatus;  // null: nothing is routable
  bool operator==(ProxyArpView const&) const = default;
};

bool isInvalidRoute(Quarm::Fib::Route const& route);
bool isReceiveRoute(Quarm::Fib::Route const& route);  // it ends at the switch itself
// At least one via has an interface, and none leaves through the one on which the request arrived.
bool fecRoutable(IpAddr ipAddr, IntfId ingressIntfId, Quarm::FibGen::ForwardingStatus const& forwardingStatus,
                 Quarm::Fib::FecId fecId);

class ProxyArpRxPacketParser : public ArpRxPacketParser {
 public:
  ProxyArpRxPacketParser(RxPacketParserOptions options, Kovnet::Pkt::Ptr packet, VrfName vrfName, IntfId intfId,
                         Ptr<IntfIpToMacV4 const> intfIpToMac, ProxyArpView view);
  void validateSenderIp() override;
  void validateTargetIp() override;

  bool inPrimarySubnet() const;
  bool inSecondarySubnet() const;
  bool inActiveVirtualIpRibd() const;
  bool inBackupVrrpIp() const;
  bool inReceiveRoutesMultiAgent() const;
  bool isRoutable(IpAddr ipAddr, IntfId ingressIntfId, bool includeDefaultRoute) const;
  Prefix getLongestMatch(IpAddr ipAddr) const;  // length 255: none

 private:
  String refusal(Ip::IpIntfConfig const& config) const;  // empty: the target is answered for

  ProxyArpView const view_;
};

}  // namespace Arp
