#include "Arp/proxy/ProxyNdResponderSm.h"

namespace Arp {

void ProxyNdRxPacketParser::validateTargetIp() {
  SolicitationParser::validateTargetIp();
  if (!targetRefused && !isTargetIpNdProxyEnabled())
    refuseTarget(Kuv::format("vrf {} neighbor {} is not ND-Proxy enabled on {}", vrfName, targetIp, intfId));
}

bool ProxyNdRxPacketParser::isTargetIpNdProxyEnabled() const {
  if (!arpIntfConfig_) return false;
  if (arpIntfConfig_->localProxyNdEnabled() && isTargetIpLocalAddr()) return true;
  for (auto const& prefix : arpIntfConfig_->proxyNdPrefix()) {
    if (prefix.contains(targetIp.v6Addr())) return true;
  }
  return false;
}

bool ProxyNdRxPacketParser::isTargetIpLocalAddr() const {
  for (auto const& [own, info] : ip6IntfStatus_->addr()) {
    if (own.contains(targetIp.v6Addr())) return true;
  }
  return false;
}

Ptr<RxPacketParser> ProxyNdResponderSm::makeRxPacketParser(Kovnet::Pkt::Ptr const& packet, IntfId intfId) {
  TRACE(8, "vrf {} on {}", in.vrfName, intfId);
  return Pelmo::make<ProxyNdRxPacketParser>(U8(1), packet, in.vrfName, intfId, in.intfIpToMac, in.own,
                                            in.arpConfig->arpIntfConfig(intfId.stringValue()));
}

void ProxyNdResponderSm::dumpHeader(Kovkit::DumpContext& context, unsigned indent) const {
  context.print(indent, "ProxyNdResponderSm for vrf {}", in.vrfName);
}

void ProxyNdResponderSm::dumpNdResponderBaseSmDerived(Kovkit::DumpContext& context, unsigned indent) const {
  std::vector<IpGenAddr> virtualIps;
  for (auto const& [pair, status] : in.own.virtualIp6Status->virtualIp().from({in.vrfName, {}})) {
    if (pair.vrfName != in.vrfName) break;
    virtualIps.push_back(pair.ipGenAddr);
  }
  context.print(indent, "Bridge MAC: {}", in.bridgingConfig->bridgeMacAddr());
  context.print(indent, "Count of Virtual IPs {}", virtualIps.size());
  for (auto const& virtualIp : virtualIps) context.print(indent, "virtual ip={}", virtualIp);
}

}  // namespace Arp
