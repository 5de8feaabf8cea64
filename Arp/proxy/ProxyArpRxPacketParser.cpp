#include "Arp/proxy/ProxyArpRxPacketParser.h"

#include "Arp/view/Toggles.h"

namespace Arp {
using Quarm::Fib::Route, Quarm::Fib::RouteType;

// ---- routes

bool isInvalidRoute(Route const& route) { return route.isInvalid(); }

bool isReceiveRoute(Route const& route) {
  return route.routeType >= RouteType::receive && route.routeType <= RouteType::receiveVirtual;
}

bool fecRoutable(IpAddr ipAddr, IntfId ingressIntfId, Quarm::FibGen::ForwardingStatus const& forwardingStatus,
                 Quarm::Fib::FecId fecId) {
  bool found = false;
  unsigned index = 0;
  for (auto const& via : forwardingStatus.fecDirect(fecId).via) {
    if (via.intfId == IntfId()) {
      TRACE(3, "fecId {} via index {} doesn't have a valid intfId for ip {}", fecId, index, ipAddr);
    } else if (via.intfId == ingressIntfId) {
      TRACE(3, "fecId {} via for {} matches the ingress port for ip {}", fecId, via.intfId, ipAddr);
      return false;
    } else {
      TRACE(3, "found via {} to use for ip {}", via.intfId, ipAddr);
      found = true;
    }
    ++index;
  }
  if (!found) TRACE(3, "no valid route found for ip {}", ipAddr);
  return found;
}

// With "ArpFibRefactor" on, the trie has only connected routes. If none of them covers the address, each shorter prefix
// is looked up in the route table.
Prefix ProxyArpRxPacketParser::getLongestMatch(IpAddr ipAddr) const {
  Prefix const host(ipAddr, 32);
  if (!toggleArpFibRefactorEnabled()) return view_.trie->longestMatch(host);
  auto const& routes = *view_.routeStatus;
  if (routes.routeHas(host)) return host;
  auto const connected = view_.trie->longestMatch(host);
  if (!connected.isDefaultRoutePrefix()) return connected;
  for (auto prefix = host.parent(); !prefix.isNullPrefix(); prefix = prefix.parent()) {
    if (!routes.routeHas(prefix)) continue;
    TRACE(3, "matched prefix {}", prefix);
    return prefix;
  }
  return Prefix({}, Prefix::noRoute);
}

bool ProxyArpRxPacketParser::isRoutable(IpAddr ipAddr, IntfId ingressIntfId, bool includeDefaultRoute) const {
  TRACE(3, "Testing routability of {}", ipAddr);
  auto const prefix = getLongestMatch(ipAddr);
  if (prefix.isNullPrefix()) {
    TRACE(3, "no matching route found in trie for ip {}", ipAddr);
    return false;
  }
  if (prefix.isDefaultRoutePrefix() && !includeDefaultRoute) {
    TRACE(3, "default route returned for ip {}", ipAddr);
    return false;
  }
  auto const route = view_.routeStatus->route(prefix);
  if (route == Route()) {
    TRACE(3, "no route for ip {}", ipAddr);
    return false;
  }
  if (isInvalidRoute(route) || isReceiveRoute(route)) {
    TRACE(3, "invalid route type {} for ip {}", route.routeType, ipAddr);
    return false;
  }
  if (!view_.forwardingStatus || !view_.forwardingStatus->fecDirectHas(route.fecId)) {
    TRACE(3, "fecId {} has no adjacency for ip {}", route.fecId, ipAddr);
    return false;
  }
  return fecRoutable(ipAddr, ingressIntfId, *view_.forwardingStatus, route.fecId);
}

bool ProxyArpRxPacketParser::inReceiveRoutesMultiAgent() const {
  TRACE(8, "vrf {} neighbor {} on {}", vrfName, targetIp, intfId);
  auto const prefix = getLongestMatch(targetIp.v4Addr());
  if (prefix.isNullPrefix()) {
    TRACE(3, "no matching route found in trie for ip {}", targetIp);
    return false;
  }
  auto const route = view_.routeStatus->route(prefix);
  if (route == Route()) TRACE(3, "no route for ip {}", targetIp);
  if (!isReceiveRoute(route)) return false;
  TRACE(3, "route type {} for ip {}", route.routeType, targetIp);
  return true;
}

// ---- addresses

// An interface without an address has 0.0.0.0/0, which doesn't count as a subnet.
bool ProxyArpRxPacketParser::inPrimarySubnet() const {
  auto const status = view_.ipStatus->ipIntfStatus(intfId);
  if (!status) {
    TRACE(2, "ipIntfStatus for {} doesn't exist.", intfId);
    return false;
  }
  auto const primary = status->activeAddrWithMask();
  if (targetIp.v4Addr() == primary.addr()) {
    TRACE(2, "The target ip is in the primary address.");
    return false;
  }
  if (primary == IpAddrWithMask() || !primary.contains(targetIp.v4Addr())) return false;
  TRACE(2, "The target ip is in the subnet of primary address.");
  return true;
}

bool ProxyArpRxPacketParser::inSecondarySubnet() const {
  auto const status = view_.ipStatus->ipIntfStatus(intfId);
  if (!status) {
    TRACE(2, "ipIntfStatus for {} doesn't exist.", intfId);
    return false;
  }
  for (auto const& [secondary, active] : status->activeSecondaryWithMask()) {
    if (targetIp.v4Addr() == secondary.addr()) {
      TRACE(2, "The target ip is the secondary address.");
      return false;
    }
    if (!secondary.contains(targetIp.v4Addr())) continue;
    TRACE(2, "The target ip is in the subnet of one of secondary addresses.");
    return true;
  }
  return false;
}

bool ProxyArpRxPacketParser::inActiveVirtualIpRibd() const {
  TRACE(8, "vrf {} neighbor {} on {}", vrfName, targetIp, intfId);
  if (!view_.masksForVirtualIp->entryHas(targetIp)) return false;
  TRACE(2, "The target ip is an active virtual address.");
  return true;
}

bool ProxyArpRxPacketParser::inBackupVrrpIp() const {
  TRACE(8, "vrf {} neighbor {} on {}", vrfName, targetIp, intfId);
  auto const backup = view_.virtualIpStatus->virtualBackupIp(intfId);
  if (!backup || !backup->ipAddrsHas(targetIp.v4Addr())) return false;
  TRACE(2, "The target ip is a vrrp backup ip");
  return true;
}

// ---- the decision

ProxyArpRxPacketParser::ProxyArpRxPacketParser(RxPacketParserOptions options, Kovnet::Pkt::Ptr packet, VrfName vrfName,
                                               IntfId intfId, Ptr<IntfIpToMacV4 const> intfIpToMac, ProxyArpView view)
    : ArpRxPacketParser(options, std::move(packet), std::move(vrfName), intfId, std::move(intfIpToMac)),
      view_(std::move(view)) {}

void ProxyArpRxPacketParser::validateSenderIp() {
  ArpRxPacketParser::validateSenderIp();
  if (senderIp.isUnspecified()) reason = Kuv::format("vrf {} proxy arp sender's IP is zero on {}", vrfName, intfId);
}

void ProxyArpRxPacketParser::validateTargetIp() {
  TRACE(8, "vrf {} neighbor {} on {}", vrfName, targetIp, intfId);
  ArpRxPacketParser::validateTargetIp();
  if (targetRefused) return;
  auto const config = view_.ipConfig->ipIntfConfig(intfId);
  targetRefused = !config || !(config->proxyArpEnabled() || config->localProxyArpEnabled());
  if (targetRefused) return;
  reason = refusal(*config);
  targetRefused = !reason.empty();
}

String ProxyArpRxPacketParser::refusal(Ip::IpIntfConfig const& config) const {
  auto const because = [&](Pelmo::Message<3> text) {
    auto const refusal = Kuv::format(text, vrfName, targetIp, intfId);
    TRACE(2, "{}", refusal);
    return refusal;
  };
  if (view_.virtualIpAsReceiveRoute->enabled() && inReceiveRoutesMultiAgent())
    return because("vrf {} neighbor {} on {} matches a receive route");
  if (inActiveVirtualIpRibd() || inBackupVrrpIp()) return because("vrf {} neighbor {} on {} is handled by vrrp");

  bool const routable =
      !config.proxyArpEnabled() || isRoutable(targetIp.v4Addr(), intfId, config.proxyArpAllowDefaultRoute());
  if (config.localProxyArpEnabled() && !inPrimarySubnet() && !inSecondarySubnet())
    return because("localProxyArp and vrrp is enabled but vrf {} neighbor {} on {} is not in the same subnet");
  if (targetIp == senderIp) return because("packet is ARP announce for vrf {} neighbor {} on {}");
  return routable ? "" : because("vrf {} neighbor {} on {} is not routable");
}

}  // namespace Arp
