// Decides whether proxy ARP answers a request, and gives the reason if it doesn't.
//
// Two settings of the interface on which the request arrives make the switch answer for other hosts:
//
//   proxyArpEnabled        for addresses to which it can forward packets through another interface
//   localProxyArpEnabled   for addresses in the interface's own subnets, whose hosts may be isolated from each other
//
// With both settings, the address must be in a subnet and routable. Virtual addresses are refused here, because they
// belong to the switch and are answered elsewhere. ARP announcements are always refused, because their sender asks for
// its own address.
#pragma once

#include "Arp/view/IpIntfViews.h"
#include "Arp/view/MasksForVirtualIp.h"
#include "Model/Routing.h"
#include "Neighbor/Responder.h"

namespace Arp {

// The tables from which a VRF's proxy ARP decides. Their contents come from other agents, and don't all change at the
// same moment. So each lookup is independent, and an address isn't routable while its route or the route's FEC is
// missing.
struct ProxyArpView {
  Ptr<ArpIpConfig const> ipConfig;
  Ptr<ArpIpStatus const> ipStatus;
  Ptr<VirtualIp::VirtualIpStatus const> virtualIpStatus;
  Ptr<MasksForVirtualIp const> masksForVirtualIp;
  Ptr<VirtualIpAsReceiveRoute const> virtualIpAsReceiveRoute;
  Ptr<Routing::Trie const> trie;  // the connected routes and 0.0.0.0/0, or all routes of the FIB
  Ptr<Quarm::Fib::RouteStatus const> routeStatus;
  Ptr<Quarm::FibGen::ForwardingStatus const> forwardingStatus;  // null: nothing is routable
  bool operator==(ProxyArpView const&) const = default;
};

bool isInvalidRoute(Quarm::Fib::Route const& route);
bool isReceiveRoute(Quarm::Fib::Route const& route);  // it leads to the switch itself
// True if at least one via has an interface, and none leads back to the interface on which the request arrived.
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
  Prefix getLongestMatch(IpAddr ipAddr) const;  // length 255: no route

 private:
  String refusal(Ip::IpIntfConfig const& config) const;  // why the request isn't answered; empty if it is

  ProxyArpView const view_;
};

}  // namespace Arp
