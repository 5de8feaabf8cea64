// Decides on which interfaces of a VRF proxy ND and the duplicate-address proxy answer.
//
// The two proxies are independent of each other. Both are configured for each interface in "arp/config". They need an
// IPv6 status of the interface, and answer with the bridge's MAC.
//
// The neighbours that the duplicate-address proxy has entered outlive its responder. So whenever the responder starts
// or ends, they are processed in slices: a running responder takes them over; otherwise they are removed.
//
// ProxyNdStatusSm exists once for the whole switch. It publishes in "arp/proxyNdStatus" which interfaces are configured
// for proxy ND.
#pragma once

#include "Arp/proxy/Ipv6DadProxyResponderSm.h"
#include "Arp/proxy/ProxyNdResponderSm.h"
#include "Arp/proxy/ProxyService.h"
#include "Kovkit/Passes.h"

namespace Arp {

class ProxyNdSm : public Kuv::StateMachine {
 public:
  struct Inputs {
    ResponderInputs<NdFamily> responder;
    OwnIp6 own;
    KernelNeighbors6 kernel;
    Ptr<Config const> arpConfig;
    Ptr<Bridging::Config const> bridgingConfig;
    bool operator==(Inputs const&) const = default;
  } const in;
  explicit ProxyNdSm(Inputs inputs);
  void evaluateInterface(IntfId intfId);

  KUV_CHILD(ProxyService<ProxyNdResponderSm>, proxyNd)
  KUV_CHILD(ProxyService<Ipv6DadProxyResponderSm>, dadProxy)
  Ptr<IntfIpToMacV6> proxyNdCol() { return proxyNd()->macs(); }
  Ptr<ProxyNdResponderSm> proxyNdResponderSm() { return proxyNd()->responder(); }
  Ptr<IntfIpToMacV6> proxyNdDadCol() { return dadProxy()->macs(); }
  Ptr<Ipv6DadProxyResponderSm> ipv6DadProxyResponderSm() { return dadProxy()->responder(); }

 private:
  void handleInterface(IntfId intfId);
  void handleBridgeMacAddr();
  void handleDadResponder();
  std::map<IntfId, Ptr<ArpIntfConfig const>> followed_;  // of the VRF's interfaces
  KUV_CHILD(Kovkit::Task, dadNeighborsTask)
  Kovkit::Passes dadNeighbors_;
};

class ProxyNdStatusSm : public Kuv::StateMachine {
 public:
  struct Inputs {
    Ptr<Config const> arpConfig;
    Ptr<ProxyNdStatus> proxyNdStatus;
    bool operator==(Inputs const&) const = default;
  } const in;
  explicit ProxyNdStatusSm(Inputs inputs);

 private:
  void handleArpIntfConfig(String const& name, Ptr<ArpIntfConfig> const& old);
  void handleProxyNdEnabled(String const& name);
};

}  // namespace Arp
