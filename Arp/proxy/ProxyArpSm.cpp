#include "Arp/proxy/ProxyArpSm.h"

namespace Arp {

Ptr<RxPacketParser> ProxyArpResponderSm::makeRxPacketParser(Kovnet::Pkt::Ptr const& packet, IntfId intfId) {
  TRACE(8, "vrf {} on {}", in.vrfName, intfId);
  return Pelmo::make<ProxyArpRxPacketParser>(U8(0), packet, in.vrfName, intfId, in.intfIpToMac, in.view);
}

void ProxyArpResponderSm::dumpHeader(Kovkit::DumpContext& context, unsigned indent) const {
  context.print(indent, "ProxyArpResponderSm for vrf {}", in.vrfName);
}

ProxyArpSm::ProxyArpSm(Inputs inputs) : in(std::move(inputs)) {
  serviceIs(in.responder);
  watch(in.proxyArpVirtualMacStatus, &ProxyArp::VirtualMacStatus::virtualMacChanged, &ProxyArpSm::evaluateInterface);
  follow(in.responder.view.ipConfig);
}

void ProxyArpSm::evaluateInterface(IntfId intfId) {
  auto const& vrfName = in.responder.vrfName;
  TRACE(8, "vrf {} on {}", vrfName, intfId);
  auto const config = in.responder.view.ipConfig->ipIntfConfig(intfId);
  auto const [active, mac, arpMac] = in.proxyArpVirtualMacStatus->virtualMac(intfId);
  bool const enabled = active && config && (config->proxyArpEnabled() || config->localProxyArpEnabled());
  if (!service()->replyMacIs(intfId, enabled ? Kuv::Optional<ArpMacAddrPair>({mac, arpMac}) : std::nullopt)) return;
  if (enabled) {
    TRACE(2, "vrf {} enabling proxy ARP handling on {} with mac {} arp {}", vrfName, intfId, mac, arpMac);
  } else {
    TRACE(2, "vrf {} disabling proxy ARP handling on {}", vrfName, intfId);
  }
}

}  // namespace Arp
