#include "Arp/proxy/SolicitationParser.h"

namespace Arp {

SolicitationParser::SolicitationParser(RxPacketParserOptions options, Kovnet::Pkt::Ptr packet, VrfName vrfName,
                                       IntfId intfId, Ptr<IntfIpToMacV6 const> intfIpToMac, OwnIp6 const& own)
    : NdRxPacketParser(options, std::move(packet), std::move(vrfName), intfId, std::move(intfIpToMac)),
      ip6IntfStatus_(own.ip6Status->ip6IntfStatus(intfId)),
      virtualIp6Status_(own.virtualIp6Status) {}

void SolicitationParser::validateConfig() {
  NdRxPacketParser::validateConfig();
  if (ip6IntfStatus_) return;
  configRefused = true;
  reason = Kuv::format("vrf {} not configured with IPv6 on {}", vrfName, intfId);
}

void SolicitationParser::validateTargetIp() {
  TRACE(8, "vrf {} validating target {} on {}", vrfName, targetIp, intfId);
  NdRxPacketParser::validateTargetIp();
  if (targetRefused) return;
  if (isTargetIpMyAddr()) {
    refuseTarget(Kuv::format("vrf {} neighbor {} is my address on {}", vrfName, targetIp, intfId));
  } else if (isTargetIpMyVirtualAddr()) {
    refuseTarget(Kuv::format("vrf {} neighbor {} is my virtual address on {}", vrfName, targetIp, intfId));
  }
}

void SolicitationParser::refuseTarget(String why) {
  targetRefused = true;
  reason = std::move(why);
}

bool SolicitationParser::isTargetIpMyAddr() const {
  auto const from = ip6IntfStatus_->addr().from({targetIp.v6Addr(), 0});
  auto const own = from.begin();
  return own != from.end() && (*own).first.addr() == targetIp.v6Addr();
}

bool SolicitationParser::isTargetIpMyVirtualAddr() const {
  return virtualIp6Status_->virtualIpHas({vrfName, targetIp});
}

}  // namespace Arp
