// Proxy ND and the duplicate-address proxy of a VRF: on which interfaces each of them answers.
//
// Both are settings of an interface in "arp/config", need an IPv6 status there, and answer with the bridge's MAC. The
// two are independent of each other.
//
// The duplicate-address proxy leaves the neighbours behind that it has entered. They are gone over in slices whenever
// its responder has come or gone: the one that is there takes them over, and without one they go.
//
// What is configured at all is told to clients in "arp/proxyNdStatus", by one machine for the whole switch.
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
