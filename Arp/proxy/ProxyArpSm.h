// Decides on which interfaces of a VRF proxy ARP answers, and with which MAC.
//
// It answers on an interface that is configured for proxy ARP and has an active virtual MAC from the routing agent. The
// replies contain this MAC. ProxyArpRxPacketParser.h decides which requests are answered.
#pragma once

#include "Arp/proxy/ProxyArpFlags.h"
#include "Arp/proxy/ProxyArpRxPacketParser.h"
#include "Arp/proxy/ProxyService.h"

namespace Arp {

class ProxyArpResponderSm : public ArpResponderBaseSm {
 public:
  using Family = ArpFamily;
  static constexpr char service[] = "proxy ARP";
  struct Inputs : ResponderInputs<ArpFamily> {
    ProxyArpView view;
    bool operator==(Inputs const&) const = default;
  } const in;
  explicit ProxyArpResponderSm(Inputs inputs) : ArpResponderBaseSm(inputs), in(std::move(inputs)) {}
  Ptr<RxPacketParser> makeRxPacketParser(Kovnet::Pkt::Ptr const& packet, IntfId intfId) override;
  void dumpHeader(Kovkit::DumpContext& context, unsigned indent) const override;
};

class ProxyArpSm : public ProxyArpFlags {
 public:
  struct Inputs {
    Ptr<ProxyArp::VirtualMacStatus const> proxyArpVirtualMacStatus;
    ProxyArpResponderSm::Inputs responder;
    bool operator==(Inputs const&) const = default;
  } const in;
  explicit ProxyArpSm(Inputs inputs);
  void evaluateInterface(IntfId intfId);

  KUV_CHILD(ProxyService<ProxyArpResponderSm>, service)
  Ptr<IntfIpToMacV4> proxyArpCol() { return service()->macs(); }
  Ptr<ProxyArpResponderSm> proxyArpResponderSm() { return service()->responder(); }

 private:
  void handleProxyArpEnabled(IntfId intfId) override { evaluateInterface(intfId); }
};

}  // namespace Arp
