// Hosts request the addresses of other hosts, and the switch answers as configured.
#include <dirent.h>
#include <sys/resource.h>

#include <algorithm>

#include "Arp/test/Switch.h"

namespace Arp {
namespace {

EthAddr const virtualMac("02:00:00:00:aa:01"), otherMac("02:00:00:00:aa:02"), bridgeMac("02:00:00:00:bb:01");
IntfId const ethernet1("Ethernet1"), ethernet2("Ethernet2");

struct Proxies : testing::Test {
  ToggleOverride const engine;
  Switch sw;
  Ptr<Ip::Config> const ipConfig = sw.at<Ip::Config>("ip/config");
  Ptr<ProxyArp::VirtualMacStatus> const virtualMacs =
      sw.at<ProxyArp::VirtualMacStatus>("routing/proxyArp/virtualMacStatus");
  Ptr<Config> const arpConfig = sw.at<Config>("arp/config");
  Ptr<Bridging::Config> const bridging = sw.at<Bridging::Config>("bridging/config");

  explicit Proxies(bool byFib = false) : engine("ArpFibRefactor", !byFib) { sw.vrfIs("blue"); }
  void proxyArpIs(IntfId intfId, bool enabled, EthAddr mac = virtualMac) {
    ipConfig->ipIntfConfigIs(intfId)->proxyArpEnabledIs(enabled);
    virtualMacs->virtualMacIs(intfId, {true, mac, mac});
  }
  // Deletes what the host knows about the address, and lets the host request it until there is an answer. Returns the
  // MAC.
  String answer(Host const& host, String const& addr) {
    String lladdr;
    auto const forget = [&] { host.in.ip("neigh replace " + addr + " dev eth0 nud none"); };
    forget();
    sw.eventually([&] {
      host.in.ip("neigh replace " + addr + " dev eth0 use");
      auto const line = host.in.ip("neigh show " + addr);
      auto const at = line.find("lladdr ");
      if (at != String::npos) lladdr = line.substr(at + 7, 17);
      return !lladdr.empty();
    });
    return lladdr;
  }
  // Lets the host check an address with a request to the MAC that it knows. True if it gets an answer.
  bool isConfirmed(Host const& host, String const& addr, EthAddr mac) {
    host.in.ip("neigh replace " + addr + " lladdr " + mac.stringValue() + " dev eth0 nud probe");
    return sw.eventually([&] { return host.in.ip("neigh show " + addr).find("REACHABLE") != String::npos; });
  }
  // True if the proxy receives the host's request, but doesn't answer it.
  template <class Responder> bool ignored(Responder const& responder, Host const& host, String const& addr) {
    auto const& counters = *responder();
    auto const before = counters.numIntfIgnored(ethernet1), sent = counters.numSent();
    host.in.ip("neigh replace " + addr + " dev eth0 nud none");
    return sw.eventually([&] {
      host.in.ip("neigh replace " + addr + " dev eth0 use");
      return counters.numIntfIgnored(ethernet1) > before;
    }) && counters.numSent() == sent;
  }
  Ptr<VrfRoot> vrf(VrfName const& name) { return sw.agent->vrfRootSm()->vrfRoot(name); }
  Ptr<ProxyArpSm> proxyArp(VrfName const& name = "blue") {
    auto const proxies = vrf(name)->proxies();
    auto const reactor = proxies->proxyArpConfigReactor();
    return reactor ? reactor->proxyArpSm() : proxies->proxyArpSm();
  }
  auto arpResponder() {
    return [this] { return proxyArp()->proxyArpResponderSm(); };
  }
  auto ndResponder() {
    return [this] { return vrf("blue")->proxies()->proxyNdSm()->proxyNdResponderSm(); };
  }
  void gateway(char const* prefix, IntfId intfId, U64 fecId) {
    auto const fecs = sw.mounted<Quarm::FibGen::ForwardingStatus>("forwardingGen/vrf/status/blue");
    fecs->fecDirectIs({fecId, {{IpGenAddr("10.0.2.254"), intfId}}});
    sw.mounted<Quarm::Fib::RouteStatus>("routing/vrf/status/blue")
        ->routeIs(
            {.key = Prefix(prefix), .fecId = fecId, .routeType = Quarm::Fib::RouteType::forward, .preference = 0});
  }
  bool runs(VrfName const& name) {
    return sw.eventually([&] { return vrf(name) && vrf(name)->proxies(); });
  }
};

struct ProxyArpOfEitherEngine : Proxies, testing::WithParamInterface<bool> {
  ProxyArpOfEitherEngine() : Proxies(GetParam()) {}
};
INSTANTIATE_TEST_SUITE_P(ByFib, ProxyArpOfEitherEngine, testing::Bool());

TEST_P(ProxyArpOfEitherEngine, AnswersForHostsBehindAnotherPort) {
  Host& host = sw.host("blue", "Ethernet1", "10.0.1.1/24", "10.0.1.9/8");
  sw.host("blue", "Ethernet2", "10.0.2.1/24", "10.0.2.9/24");
  gateway("10.3.0.0/16", ethernet2, 1ull << 32);
  gateway("10.4.0.0/16", ethernet1, (1ull << 32) + 1);
  virtualMacs->virtualMacIs(ethernet1, {true, virtualMac, otherMac});
  ipConfig->ipIntfConfigIs(ethernet1)->proxyArpEnabledIs(true);
  sw.start();
  ASSERT_TRUE(runs("blue"));
  Recorder wire(host.port);
  EXPECT_EQ(answer(host, "10.0.2.9"), otherMac.stringValue());
  auto const reply = wire.sent(Frame::reply);
  ASSERT_FALSE(reply.empty());
  EXPECT_EQ(std::pair(reply[0].source, reply[0].mac), std::pair(virtualMac, otherMac));
  EXPECT_TRUE(isConfirmed(host, "10.0.2.9", otherMac));
  EXPECT_EQ(answer(host, "10.3.0.9"), otherMac.stringValue());

  virtualMacs->virtualMacIs(ethernet1, {true, otherMac, virtualMac});
  EXPECT_EQ(answer(host, "10.0.2.9"), virtualMac.stringValue());
  EXPECT_TRUE(ignored(arpResponder(), host, "10.4.0.9"));
  EXPECT_TRUE(ignored(arpResponder(), host, "10.0.2.1")) << "the kernel answers for the switch itself";

  for (auto const& off : {ProxyArp::VirtualMac{false, virtualMac, virtualMac}, {true, virtualMac, {}}}) {
    virtualMacs->virtualMacIs(ethernet1, off);
    EXPECT_FALSE(proxyArp()->proxyArpResponderSm());
    virtualMacs->virtualMacIs(ethernet1, {true, virtualMac, virtualMac});
    EXPECT_EQ(answer(host, "10.0.2.9"), virtualMac.stringValue());
  }
}

std::size_t openDescriptors() {
  std::size_t open = 0;
  auto* const all = opendir("/proc/self/fd");
  while (readdir(all)) ++open;
  closedir(all);
  return open;
}

struct NoFreeDescriptor {
  rlimit before{};
  NoFreeDescriptor() {
    getrlimit(RLIMIT_NOFILE, &before);
    rlimit const none{0, before.rlim_max};
    setrlimit(RLIMIT_NOFILE, &none);
  }
  ~NoFreeDescriptor() { setrlimit(RLIMIT_NOFILE, &before); }
};

TEST_F(Proxies, AVrfOpensTablesAndSocketsOnlyWhileProxyArpIsConfigured) {
  sw.at<L3::Config>("l3/config")->fecModeIs(2);  // one forwarding table for all VRFs
  sw.mirrorIs();
  sw.vrfIs("red");
  Host& host = sw.host("blue", "Ethernet1", "10.0.1.1/24", "10.0.1.9/8");
  Host& redHost = sw.host("red", "Ethernet3", "10.0.1.1/24", "10.0.1.9/8");
  Host& defaultHost = sw.host("default", "Ethernet5", "10.0.1.1/24", "10.0.1.9/8");
  sw.host("blue", "Ethernet2", "10.0.2.1/24", "10.0.2.9/24");
  sw.host("red", "Ethernet4", "10.0.2.1/24", "10.0.2.9/24");
  sw.host("default", "Ethernet6", "10.0.2.1/24", "10.0.2.9/24");
  for (auto const* port : {"Ethernet3", "Ethernet5"}) proxyArpIs(IntfId(port), true);
  sw.start();
  ASSERT_TRUE(runs("blue") && runs("red"));
  auto const others = [&] { return answer(redHost, "10.0.2.9") + answer(defaultHost, "10.0.2.9"); };
  auto const both = virtualMac.stringValue() + virtualMac.stringValue();
  EXPECT_EQ(others(), both);

  auto const open = openDescriptors();
  for (int round = 0; round < 2; ++round) {
    proxyArpIs(ethernet1, true);
    EXPECT_EQ(answer(host, "10.0.2.9"), virtualMac.stringValue());
    proxyArpIs(ethernet1, false);
    EXPECT_FALSE(proxyArp());
    EXPECT_EQ(openDescriptors(), open);
    EXPECT_EQ(others(), both);
  }

  {
    NoFreeDescriptor const none;
    proxyArpIs(ethernet1, true);
    sw.pass(1);
  }
  EXPECT_FALSE(proxyArp() && proxyArp()->proxyArpResponderSm());
  sw.learn("blue", "10.0.2.7", "Ethernet2", "02:00:00:00:00:07");
  EXPECT_TRUE(sw.eventually([&] {
    auto const all = sw.shown();
    return std::count(all.begin(), all.end(), "blue 10.0.2.7 Ethernet2 02:00:00:00:00:07 learned") == 1;
  }));
  sw.pass(5);
  EXPECT_EQ(answer(host, "10.0.2.9"), virtualMac.stringValue());
}

TEST_F(Proxies, SolicitationsAreAnsweredForPrefixesAndTheLocalSubnet) {
  auto const status = sw.at<ProxyNdStatus>("arp/proxyNdStatus");
  status->proxyNdIntfStatusIs("Ethernet7")->proxyNdEnabledIs(true);  // left by an earlier agent
  auto const config = arpConfig->arpIntfConfigIs("Ethernet1");
  arpConfig->arpIntfConfigIs("no such port")->localProxyNdEnabledIs(true);
  arpConfig->arpIntfConfigIs("Ethernet2")->dadProxyEnabledIs(true);
  config->proxyNdPrefixIs(Ip6AddrWithMask("2001:db8:2::/64"));
  Host& host = sw.host("blue", "Ethernet1", "2001:db8:1::1/64", "2001:db8:1::9/32");
  sw.at<VirtualIp::VirtualIp6Status>("routing6/fhrp/virtualIpStatus")
      ->virtualIpIs({"blue", IpGenAddr("2001:db8:2::5")});
  sw.start();
  ASSERT_TRUE(runs("blue"));
  EXPECT_FALSE(ndResponder()()) << "the bridge's MAC is not known yet";
  EXPECT_EQ(status->json(), R"({"proxyNdIntfStatus":{"Ethernet1":{"proxyNdEnabled":true},)"
                            R"("Ethernet2":{"proxyNdEnabled":false}}})");

  bridging->bridgeMacAddrIs(bridgeMac);
  EXPECT_EQ(answer(host, "2001:db8:2::9"), bridgeMac.stringValue());
  bridging->bridgeMacAddrIs(otherMac);
  EXPECT_EQ(answer(host, "2001:db8:2::9"), otherMac.stringValue());
  for (auto const* addr : {"2001:db8:1::1", "2001:db8:2::5", "2001:db8:1::7", "2001:db8:3::9"})
    EXPECT_TRUE(ignored(ndResponder(), host, addr)) << addr;

  config->proxyNdPrefixDelAll();
  EXPECT_FALSE(ndResponder()());
  EXPECT_FALSE(status->proxyNdIntfStatus("Ethernet1")->proxyNdEnabled());
  config->localProxyNdEnabledIs(true);
  EXPECT_EQ(answer(host, "2001:db8:1::7"), otherMac.stringValue());
  EXPECT_TRUE(ignored(ndResponder(), host, "2001:db8:2::9"));
  EXPECT_TRUE(ignored(ndResponder(), host, "2001:db8:1::1"));
  arpConfig->arpIntfConfigDel("Ethernet1");
  EXPECT_FALSE(ndResponder()() || status->proxyNdIntfStatusHas("Ethernet1"));
}

// Two hosts that are isolated from each other. Their kernels check whether an address is already in use.
struct Vlan : Proxies {
  Host *first = nullptr, *second = nullptr;
  void start() {
    Kuv::activityManager().clock()->nowIs(0);  // the hosts' kernels wait in real time
    auto const& blue = sw.in("blue");
    blue.ip("link add Vlan10 type bridge mcast_snooping 0");
    blue.settingIs("ipv6/conf/Vlan10/accept_dad", "0");
    blue.ip("link set Vlan10 up");
    blue.ip("addr add 2001:db8::1/64 dev Vlan10 nodad");
    first = &sw.host("blue", "et1", "", "");
    second = &sw.host("blue", "et2", "", "");
    for (auto* host : {first, second}) {
      blue.ip("link set " + host->port.device + " master Vlan10");
      blue.ip("link set " + host->port.device + " type bridge_slave isolated on");
      host->in.settingIs("ipv6/conf/eth0/accept_dad", "1");
    }
    arpConfig->arpIntfConfigIs("Vlan10")->dadProxyEnabledIs(true);
    bridging->bridgeMacAddrIs(bridgeMac);
    sw.start();
    ASSERT_TRUE(sw.eventually([&] { return vrf("blue") && vrf("blue")->proxies() && dad(); }));
  }
  Ptr<Ipv6DadProxyResponderSm> dad() { return vrf("blue")->proxies()->proxyNdSm()->ipv6DadProxyResponderSm(); }
  // Adds the address to the host. True if the host's kernel finds that it isn't in use yet.
  bool acceptsAddress(Host const& host, String const& addr) {
    host.in.ip("addr add " + addr + "/64 dev eth0");
    String state;
    EXPECT_TRUE(sw.eventually([&] {
      state = host.in.ip("addr show dev eth0 to " + addr);
      return state.find("tentative") == String::npos || state.find("dadfailed") != String::npos;
    })) << state;
    return state.find("dadfailed") == String::npos;
  }
  void deleteAddress(Host const& host, String const& addr) { host.in.ip("addr del " + addr + "/64 dev eth0"); }
  bool hasNeighbor(String const& addr) {
    for (auto const& line : sw.shown()) {
      if (line.find(" " + addr + " ") != String::npos) return true;
    }
    return false;
  }
};

TEST_F(Vlan, TheSecondHostLearnsThatAnAddressIsTaken) {
  start();
  String const addr = "2001:db8::9";
  EXPECT_TRUE(acceptsAddress(*first, addr));
  EXPECT_TRUE(sw.eventually([&] { return hasNeighbor(addr); }));
  EXPECT_FALSE(acceptsAddress(*second, addr));
  deleteAddress(*second, addr);
  deleteAddress(*first, addr);
  EXPECT_TRUE(acceptsAddress(*first, addr));

  deleteAddress(*first, addr);
  sw.in("blue").ip("neigh del " + addr + " dev Vlan10");
  EXPECT_TRUE(sw.eventually([&] { return !hasNeighbor(addr); }));
  EXPECT_TRUE(acceptsAddress(*first, addr));
  EXPECT_FALSE(acceptsAddress(*second, addr));
}

TEST_F(Vlan, AProbeForAnAddressOfTheSwitchCreatesNoNeighbour) {
  sw.at<VirtualIp::VirtualIp6Status>("routing6/fhrp/virtualIpStatus")->virtualIpIs({"blue", IpGenAddr("2001:db8::5")});
  start();
  auto const addresses = sw.in("blue").ip("-6 -o addr show dev Vlan10 scope link");
  auto const at = addresses.find("fe80::");
  ASSERT_NE(at, String::npos);
  auto const linkLocal = addresses.substr(at, addresses.find('/', at) - at);
  EXPECT_FALSE(acceptsAddress(*first, "2001:db8::1"));
  EXPECT_FALSE(acceptsAddress(*first, linkLocal));
  EXPECT_TRUE(acceptsAddress(*first, "2001:db8::5"));
  EXPECT_TRUE(sw.eventually([&] { return dad()->numIntfIgnored(IntfId("Vlan10")) >= 3; }));
  sw.pass(0.1);
  for (auto const& own : {String("2001:db8::1"), linkLocal, String("2001:db8::5")}) {
    EXPECT_FALSE(hasNeighbor(own)) << own;
    EXPECT_FALSE(sw.inKernel("blue", own, "lladdr")) << own;
  }
}

// When its inputs are replaced, the input pipeline restarts a few turns later. Meanwhile, a VRF may be processed.
TEST_F(Proxies, ANewInputConfigurationIsUsedOnceThePipelineHasIt) {
  sw.start();
  ASSERT_TRUE(runs("blue"));
  auto const blue = vrf("blue");
  auto const before = blue->proxies()->proxyNdSm();
  auto const path = Cell::path("arp/input/config/local/proxy", 0);
  sw.services.stateDatabase->entityDel(path);
  sw.at<InputConfig>(path);
  sw.runner->mountsComplete(Statehub::mountSuccess_);
  blue->handleReadiness(*blue->nsId(), false);
  EXPECT_EQ(blue->proxies()->proxyNdSm(), before);
  EXPECT_TRUE(sw.eventually([&] { return blue->proxies() && blue->proxies()->proxyNdSm() != before; }));
}

TEST_F(Proxies, APortIsServedInItsNewVrfAndADeletedVrfIsReleased) {
  sw.vrfIs("red");
  Host& host = sw.host("blue", "Ethernet1", "10.0.1.1/24 2001:db8:1::1/64", "10.0.1.9/8");
  Host& other = sw.host("blue", "Ethernet2", "10.0.2.1/24", "10.0.2.9/24");
  sw.host("red", "Ethernet3", "10.0.3.1/24", "10.0.3.9/24");
  bridging->bridgeMacAddrIs(bridgeMac);
  auto const config = arpConfig->arpIntfConfigIs("Ethernet1");
  config->localProxyNdEnabledIs(true);
  config->dadProxyEnabledIs(true);
  proxyArpIs(ethernet1, true);
  sw.start();
  ASSERT_TRUE(runs("blue") && runs("red"));
  EXPECT_EQ(answer(host, "10.0.2.9"), virtualMac.stringValue());

  sw.in("blue").ip("link set Ethernet1 netns red");
  sw.in("red").ip("link set Ethernet1 up");
  sw.in("red").ip("addr add 10.0.1.1/24 dev Ethernet1");
  EXPECT_EQ(answer(host, "10.0.3.9"), virtualMac.stringValue());
  EXPECT_FALSE(proxyArp("blue"));
  EXPECT_TRUE(proxyArp("red"));

  arpConfig->arpIntfConfigIs("Ethernet2")->localProxyNdEnabledIs(true);
  arpConfig->arpIntfConfigIs("Ethernet2")->dadProxyEnabledIs(true);
  proxyArpIs(ethernet2, true);
  EXPECT_TRUE(sw.eventually([&] {
    auto const nd = vrf("blue")->proxies()->proxyNdSm();
    return proxyArp("blue") && nd->proxyNdResponderSm() && nd->ipv6DadProxyResponderSm();
  }));
  sw.vrfDel("blue");
  sw.namespaces.erase("blue");
  EXPECT_TRUE(sw.eventually([&] { return other.in.ip("-br link show").find("eth0") == String::npos; }));
}

}  // namespace
}  // namespace Arp
