// Proxy ARP of a VRF: on which interfaces it answers, and with which MAC.
//
// An interface answers for others while it is configured to (ProxyArpRxPacketParser.h says for whom) and the routing
// agent has an active virtual MAC for it, which the replies carry.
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
