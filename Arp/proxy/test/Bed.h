// The inputs of a VRF's proxies, for tests and benchmarks that need no network.
#pragma once

#include "Arp/proxy/ProxyArpRxPacketParser.h"
#include "Arp/proxy/ProxyNdSm.h"
#include "Neighbor/Packets.h"

namespace Arp {

inline IntfId const intf1("Ethernet1"), intf2("Ethernet2"), intf3("Ethernet3");
inline EthAddr const asker("02:00:00:00:00:09"), virtualMac("02:00:00:00:aa:01");

// Ethernet1 has 10.0.1.1/24 and secondary 10.0.9.1/24; Ethernet2 has 10.0.2.1/24; Ethernet3 has no address.
struct ProxyArpBed {
  using RouteType = Quarm::Fib::RouteType;
  bool const statusManagers;  // true: the tables of the engine that uses connected routes
  Ptr<ArpIpConfig> const ipConfig = Pelmo::make<ArpIpConfig>();
  Ptr<ArpIpStatus> const ipStatus = Pelmo::make<ArpIpStatus>();
  Ptr<VirtualIp::VirtualIpStatus> const virtualIps = Pelmo::make<VirtualIp::VirtualIpStatus>();
  Ptr<VrfMasksForVirtualIp> const masks = Pelmo::make<VrfMasksForVirtualIp>();
  Ptr<VirtualIpAsReceiveRoute> const asReceiveRoute = Pelmo::make<VirtualIpAsReceiveRoute>();
  Ptr<Routing::TrieGen> const trie = Pelmo::make<Routing::TrieGen>({"trie", Kovnet::ipv4()});
  Ptr<Quarm::Fib::RouteStatus> const routes = Pelmo::make<Quarm::Fib::RouteStatus>();
  Ptr<Quarm::FibGen::ForwardingStatus> const fecs = Pelmo::make<Quarm::FibGen::ForwardingStatus>();
  Ptr<IntfIpToMacV4> const macs = Pelmo::make<IntfIpToMacV4>();
  Ptr<Ip::IpIntfConfig> const config = Pelmo::make<Ip::IpIntfConfig>();

  explicit ProxyArpBed(bool statusManagers = true) : statusManagers(statusManagers) {
    for (auto const intfId : {intf1, intf3}) {
      ipConfig->ipIntfConfigIs(intfId, config);
      macs->macIs({intfId, {}}, {virtualMac, virtualMac});
    }
    auto const status = Pelmo::make<Ip::IpIntfStatus>();
    status->activeAddrWithMaskIs(IpAddrWithMask("10.0.1.1/24"));
    status->activeSecondaryWithMaskIs(IpAddrWithMask("10.0.9.1/24"), true);
    ipStatus->ipIntfStatusIs(intf1, status);
    ipStatus->ipIntfStatusIs(intf3, Pelmo::make<Ip::IpIntfStatus>());
    virtualIps->virtualBackupIpIs(intf1)->ipAddrsIs(IpAddr("10.0.1.200"));

    connected("10.0.1.0/24", intf1);
    connected("10.0.9.0/24", intf1);
    connected("10.0.2.0/24", intf2);
    route("10.0.2.1/32", {}, RouteType::receive);
    route("10.0.1.77/32", {{{}, intf2}});  // a host that has moved
    route("0.0.0.0/0", {{IpGenAddr("10.0.2.254"), intf2}});
    route("10.3.0.0/16", {{IpGenAddr("10.0.2.254"), intf2}});                                    // a gateway
    route("10.4.0.0/16", {{IpGenAddr("10.0.2.254"), intf2}, {IpGenAddr("10.0.1.254"), intf1}});  // two ways out
    route("10.5.0.0/16", {{IpGenAddr("10.0.2.254"), {}}});                                       // no interface
    route("10.6.0.0/16", {{{}, intf2}}, RouteType::unusable);
    route("10.7.0.0/16", {});  // without a forwarding entry
  }
  void connected(char const* prefix, IntfId intfId) {
    trie->routeIs(IpGenPrefix(prefix));
    route(prefix, {{{}, intfId}});
  }
  void route(char const* prefix, std::vector<Quarm::Fib::GenVia> vias, RouteType type = RouteType::forward) {
    if (!statusManagers) trie->routeIs(IpGenPrefix(prefix));  // the other engine's trie has every route
    Quarm::Fib::FecId const fecId = routes->route().size() + 1;
    if (!vias.empty()) fecs->fecDirectIs({fecId, vias});
    routes->routeIs({.key = Prefix(prefix), .fecId = fecId, .routeType = type, .preference = 0});
  }
  // Returns why the request isn't answered, or "" if it is.
  String verdict(char const* target, char const* sender = "10.0.1.9", IntfId intfId = intf1) {
    auto const packet = makeArpPkt(EthAddr("ff:ff:ff:ff:ff:ff"), asker, asker, IpAddr(sender), {}, IpAddr(target),
                                   Kovnet::ArpOpcode::request);
    ProxyArpView const view{ipConfig,       ipStatus,     virtualIps, masks->masksForVirtualIpIs("blue"),
                            asReceiveRoute, trie->trie(), routes,     fecs};
    auto const parser = Pelmo::make<ProxyArpRxPacketParser>(U8(0), packet, VrfName("blue"), intfId, macs, view);
    parser->parsePacket();
    if (!parser->targetRefused) return "";
    return parser->reason.empty() ? "silence" : parser->reason;
  }
  void flags(bool proxy, bool local, bool defaultRoute = false) {
    config->proxyArpEnabledIs(proxy);
    config->localProxyArpEnabledIs(local);
    config->proxyArpAllowDefaultRouteIs(defaultRoute);
  }
};

inline IntfId const vlan10("Vlan10"), vlan20("Vlan20");
inline EthAddr const first("02:00:00:00:00:01"), second("02:00:00:00:00:02"), bridgeMac("02:00:00:00:aa:01");
inline Ip6Addr const wanted("2001:db8::9");

struct CountingPam : Kovnet::Pam {
  CountingPam() : Pam(nullptr, 0) {}
  void txPktIs(Kovnet::Pkt::Ptr const& frame) override { sent.push_back(frame); }
  std::vector<Kovnet::Pkt::Ptr> sent;
};

struct DadProxyBed {
  Ptr<Interface::DeviceIntfStatusDir> const devices = Pelmo::make<Interface::DeviceIntfStatusDir>();
  Ptr<IntfIpToMacV6> const macs = Pelmo::make<IntfIpToMacV6>();
  Ptr<InputConfigVrf> const input = Pelmo::make<InputConfigVrf>();
  Ptr<ArpIp6Status> const ip6Status = Pelmo::make<ArpIp6Status>();
  Ptr<VirtualIp::VirtualIp6Status> const virtualIps = Pelmo::make<VirtualIp::VirtualIp6Status>();
  Ptr<KernelNetInfo::ArpIntfStatus> const kernel = Pelmo::make<KernelNetInfo::ArpIntfStatus>();
  Ptr<KernelNetInfo::ArpIntfStatusManagerRoot> const dirs =
      Pelmo::make<KernelNetInfo::ArpIntfStatusManagerRoot>({kernel});
  Ptr<CountingPam> const pam = Pelmo::make<CountingPam>();
  Ptr<Ipv6DadProxyResponderSm> responder;

  DadProxyBed() {
    U32 ifIndex = 10;
    for (auto const intfId : {vlan10, vlan20}) {
      auto const status = Pelmo::make<Interface::IntfStatus>();
      status->kuvKey = intfId;
      devices->intfStatusAndDeviceNameIs(intfId, {status, intfId.stringValue(), ifIndex});
      devices->intfStatusByIfIndexIs(ifIndex, {status, intfId.stringValue(), ifIndex});
      ifIndex += 10;
      macs->macIs({intfId, {}}, bridgeMac);
      auto const ip6 = Pelmo::make<Ip6::IntfStatus>();
      ip6->addrIs(Ip6AddrWithMask("2001:db8::1/64"), {true});
      ip6Status->ip6IntfStatusIs(intfId, ip6);
    }
    ResponderInputs<NdFamily> const common{.deviceIntfStatusDir = devices,
                                           .pamCollection = Pelmo::make<Interface::EthDevPamCollection>({"test"}),
                                           .config = {.source = 93},
                                           .vrfName = "blue",
                                           .netNsName = "blue",
                                           .inputConfigVrf = input,
                                           .taskScheduler = Kovkit::TaskSchedulerRoot::findOrCreateScheduler(),
                                           .intfIpToMac = macs};
    responder =
        Pelmo::make<Ipv6DadProxyResponderSm>({common, {ip6Status, virtualIps}, {dirs->neighborDirIs(7), kernel}});
  }
  static Ip6Addr numbered(U32 n) {
    auto bytes = wanted;
    bytes.b[11] = 1;
    for (int i = 0; i < 4; ++i) bytes.b[12 + i] = U8(n >> (24 - 8 * i));
    return bytes;
  }
  // True if the responder answers the probe, because another host has the address.
  bool taken(EthAddr prober, Ip6Addr const& target = wanted, IntfId intfId = vlan10) {
    pam->sent.clear();
    auto const group = Ip6Addr("ff02::1:ff00:9");
    responder->handleRx(pam, intfId, makeIp6NsPkt(prober, EthAddr("33:33:ff:00:00:09"), {}, group, target, {}));
    return !pam->sent.empty();
  }
  void learned(Ip6Addr const& addr, EthAddr mac, U32 ifIndex = 10) {
    kernel->neighborEntryIs({{ifIndex, addr, 7}, mac, false});
  }
  void lost(Ip6Addr const& addr, U32 ifIndex = 10) { kernel->neighborEntryDel({ifIndex, addr, 7}); }
  static void pass(Kuv::Seconds time) { Kuv::activityManager().pass(time); }
};

// The same with the responder of ProxyNdSm, which starts and ends with the configuration.
struct ConfiguredDadProxyBed : DadProxyBed {
  Ptr<Config> const config = Pelmo::make<Config>();
  Ptr<Bridging::Config> const bridging = Pelmo::make<Bridging::Config>();
  Ptr<ProxyNdSm> proxies;

  ConfiguredDadProxyBed() {
    bridging->bridgeMacAddrIs(bridgeMac);
    enabledIs(true);
    start();
  }
  void start() {  // again, with the neighbours that are still there
    auto const in = responder->in;
    proxies = {};
    proxies = Pelmo::make<ProxyNdSm>({in, in.own, in.kernel, config, bridging});
    responder = proxies->ipv6DadProxyResponderSm();
  }
  void enabledIs(bool enabled) {
    config->arpIntfConfigIs(vlan10.stringValue())->dadProxyEnabledIs(enabled);
    if (proxies && enabled) responder = proxies->ipv6DadProxyResponderSm();
  }
  void enter(U32 neighbors) {
    for (U32 n = 0; n < neighbors; ++n) {
      taken(first, numbered(n));
      learned(numbered(n), first);
    }
  }
};

}  // namespace Arp
