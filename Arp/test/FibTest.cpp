// Tests the managers that use the FIB's own routes, from the tables of routes and FECs to the kernel.
//
// The mirror writes the connected routes of blue's three ports; the tests write all others.
#include <linux/neighbour.h>
#include <linux/rtnetlink.h>
#include <net/if.h>
#include <sys/socket.h>

#include <algorithm>

#include "Arp/test/HostRoutes.h"

namespace Arp {
namespace {
String const mac2 = "02:00:00:00:00:02", mac7 = "02:00:00:00:00:07";
IntfId const ethernet1("Ethernet1"), ethernet2("Ethernet2"), ethernet3("Ethernet3"), ethernet5("Ethernet5");

// Counts the neighbour events of a VRF's kernel on each interface. "ip monitor neigh" shows the same events.
class KernelEvents {
 public:
  explicit KernelEvents(VrfName const& vrf) : vrf_(vrf) {
    // A netlink socket stays bound to the network namespace in which it was created, so it has to
    // be opened inside the VRF's namespace.
    Kovnet::InNetNs const inside(vrf.c_str());
    socket_ = socket(AF_NETLINK, SOCK_RAW | SOCK_CLOEXEC | SOCK_NONBLOCK, NETLINK_ROUTE);
    sockaddr_nl address{};
    address.nl_family = AF_NETLINK;
    // Joins the group for neighbour events. Only events after the bind arrive, so a test creates
    // this object once the kernel has settled.
    address.nl_groups = RTMGRP_NEIGH;
    if (bind(socket_, reinterpret_cast<sockaddr*>(&address), sizeof address)) throw std::runtime_error("bind");
  }
  KernelEvents(KernelEvents const&) = delete;
  ~KernelEvents() { close(socket_); }
  int on(char const* device) {
    alignas(nlmsghdr) char message[4096];
    // The socket doesn't block, so the loop takes what has arrived since the last call and ends
    // when recv finds nothing more. The counts accumulate over calls.
    while (recv(socket_, message, sizeof message, 0) > 0)
      ++count_[static_cast<ndmsg*>(NLMSG_DATA(reinterpret_cast<nlmsghdr*>(message)))->ndm_ifindex];
    // Interface indexes are valid within one namespace, so the name must be looked up in the VRF's
    // own.
    Kovnet::InNetNs const inside(vrf_.c_str());
    return count_[static_cast<int>(if_nametoindex(device))];
  }

 private:
  VrfName const vrf_;
  int socket_ = -1;
  std::map<int, int> count_;
};

struct ByFib : testing::Test {
  // Declared before the switch, so that the toggle is set before anything of the switch is
  // constructed.
  ToggleOverride const engine{"ArpFibRefactor", false};
  Switch sw;
  HostRoutes hostRoutes{sw};  // checks that none is removed while its neighbour is there
  ByFib() {
    sw.vrfIs("blue");
    for (String const number : {"1", "2", "3"})
      sw.port("blue", "Ethernet" + number, "10.0." + number + ".1/24 2001:db8:" + number + "::1/64");
  }
  Ptr<Quarm::Fib::RouteStatus> routes(VrfName const& vrf = "blue") {
    return sw.mounted<Quarm::Fib::RouteStatus>(vrfPath("routing", "status", vrf));
  }
  void routeIs(char const* prefix, FecId fecId, VrfName const& vrf = "blue") {
    routes(vrf)->routeIs(
        {.key = Prefix(prefix), .fecId = fecId, .routeType = Quarm::Fib::RouteType::forward, .preference = 0});
  }
  // The default table holds the FECs of blue alone. The test of shared FECs passes the path of the
  // unified table instead.
  void fecIs(FecId fecId, std::vector<Quarm::Fib::GenVia> const& vias,
             char const* table = "forwardingGen/vrf/status/blue") {
    sw.mounted<Quarm::FibGen::ForwardingStatus>(table)->fecDirectIs({fecId, vias});
  }
  Ptr<VrfRoot> blue() { return sw.agent->vrfRootSm()->vrfRoot("blue"); }
  FecId const fec1 = 1ull << 40, fec2 = fec1.value + 1;
};

TEST_F(ByFib, AMoreSpecificRouteChangesNothingInTheKernel) {
  sw.learn("blue", "10.0.1.9", "Ethernet1", mac2);
  sw.configure("Ethernet1", "10.0.1.10", mac7);
  sw.start();
  Lines const both{"blue 10.0.1.9 Ethernet1 " + mac2 + " learned", "blue 10.0.1.10 Ethernet1 " + mac7 + " static"};
  ASSERT_TRUE(sw.shows(both));
  // Created after both neighbours are in place, so their own additions aren't counted.
  KernelEvents events("blue");
  auto const areFiledUnder = [&](char const* prefix, FecId fecId) {
    auto const isFiledUnder = [&](char const* addr) {
      auto const place = blue()->arpManager()->place(IpGenAddr(addr));
      // An empty FEC id as the expected value matches any FEC. It is used for the connected route,
      // whose id the tests don't choose.
      return place.prefix == IpGenPrefix(prefix) && (fecId == FecId() || place.fecId == fecId);
    };
    bool const all = sw.eventually([&] { return isFiledUnder("10.0.1.9") && isFiledUnder("10.0.1.10"); });
    // Gives an unwanted change time to reach the kernel before the events are counted.
    sw.pass(1);
    return all;
  };
  ASSERT_TRUE(areFiledUnder("10.0.1.0/24", {}));
  routeIs("10.0.1.8/29", fec1);
  EXPECT_TRUE(areFiledUnder("10.0.1.8/29", fec1));
  fecIs(fec1, {{{}, ethernet1}});
  sw.pass(1);
  // The new FEC leads to the same interface, so switching the route to it changes where the
  // neighbours are filed, but not where they belong.
  fecIs(fec2, {{{}, ethernet1}});
  routeIs("10.0.1.8/29", fec2);
  EXPECT_TRUE(areFiledUnder("10.0.1.8/29", fec2));
  routes()->routeDel(Prefix("10.0.1.8/29"));
  EXPECT_TRUE(areFiledUnder("10.0.1.0/24", {}));
  // Checking the final state alone wouldn't be enough: a neighbour that was deleted and added
  // again would look the same, but would leave events here.
  EXPECT_EQ(events.on("Ethernet1"), 0);
  EXPECT_EQ(sw.left, Lines());
  EXPECT_TRUE(sw.shows(both));
}

TEST_F(ByFib, ConfiguredNeighboursFollowTheInterfacesOfTheirRoute) {
  auto const writer = Pelmo::make<InputConfig>();
  writer->sourceIs(50);
  // This neighbour is configured without an interface, so it is expected on each interface of its
  // route. The two below name theirs, and are expected only while the route uses it.
  writer->vrfIs("blue")->ipv4Is(InputConfigEntry{IpGenAddr("10.9.0.9"), IntfId(), EthAddr(mac7), 50, 0});
  sw.at<Kuv::Dir>("arp/input/config")->entityPtrIs("static", writer);
  sw.configure("Ethernet1", "10.9.0.7", mac7);
  sw.configure("Ethernet2", "10.9.0.8", mac7);
  routeIs("10.9.0.0/24", fec1);
  fecIs(fec1, {{{}, ethernet1}, {{}, ethernet2}});
  sw.start();
  auto const line = [](String const& neighbor) { return "blue " + neighbor + " " + mac7 + " static"; };
  auto const stay = {line("10.9.0.7 Ethernet1"), line("10.9.0.9 Ethernet1")};
  Lines wanted(stay);
  for (auto const* more : {"10.9.0.8 Ethernet2", "10.9.0.9 Ethernet2"}) wanted.push_back(line(more));
  ASSERT_TRUE(sw.shows(wanted));
  KernelEvents events("blue");
  fecIs(fec1, {{{}, ethernet1}, {{}, ethernet3}});
  wanted = stay;
  wanted.push_back(line("10.9.0.9 Ethernet3"));
  ASSERT_TRUE(sw.shows(wanted));
  EXPECT_FALSE(sw.inKernel("blue", "10.9.0.8", mac7));
  EXPECT_EQ(events.on("Ethernet1"), 0);
  // The order in which the two neighbours are removed doesn't matter here.
  std::sort(sw.left.begin(), sw.left.end());
  EXPECT_EQ(sw.left, (Lines{"blue 10.9.0.8 Ethernet2", "blue 10.9.0.9 Ethernet2"}));
}

TEST_F(ByFib, ANextHopIsMonitoredOnTheInterfacesOfItsRouteAndOfItsClients) {
  IpGenAddr const addr("10.9.0.20");
  auto const client = sw.mounted<ProactiveArp::ClientConfig>("arp/proactive/config/bfd");
  auto const isMonitoredOn = [&](std::set<IntfId> const& wanted) {
    return sw.eventually([&] {
      std::set<IntfId> now;
      // Collects all interfaces of the address and compares the whole set, so a leftover interface
      // fails the check as much as a missing one.
      for (auto const& [nexthop, clients] : blue()->mnhVrfStatus()->nextHop())
        if (nexthop.ipGenAddr == addr) now.insert(nexthop.intfId);
      return now == wanted;
    });
  };
  fecIs(fec1, {{{}, ethernet1}});
  fecIs(fec2, {{{}, ethernet2}});
  routeIs("10.9.0.0/24", fec1);
  // The next hop names no interface, so its interfaces have to come from the route that covers it.
  routes()->nextHopIs({addr, IntfId()});
  sw.start();
  ASSERT_TRUE(sw.eventually([&] { return sw.agent->vrfRootSm() && blue(); }));
  EXPECT_TRUE(isMonitoredOn({ethernet1}));
  routeIs("10.9.0.0/24", fec2);
  EXPECT_TRUE(isMonitoredOn({ethernet2}));
  // A client asks for an interface that the route doesn't use. It is added to the route's
  // interface and doesn't replace it.
  client->requestIs({{addr, ethernet3}, 0});
  EXPECT_TRUE(isMonitoredOn({ethernet2, ethernet3}));
  // Without the route, only the interface requested by the client remains.
  routes()->routeDel(Prefix("10.9.0.0/24"));
  EXPECT_TRUE(isMonitoredOn({ethernet3}));
}

TEST_F(ByFib, AVirtualAddressHasNoNeighbourExceptALinkLocalRouter) {
  sw.learn("blue", "10.0.1.9", "Ethernet1", mac2);
  sw.configure("Ethernet1", "10.0.1.10", mac7);
  sw.learn("blue", "fe80::1", "Ethernet2", mac2);
  String const learned = "blue 10.0.1.9 Ethernet1 " + mac2 + " learned";
  String const configured = "blue 10.0.1.10 Ethernet1 " + mac7 + " static";
  String const router = "blue fe80::1 Ethernet2 " + mac2 + " learned";
  sw.start();
  ASSERT_TRUE(sw.shows({learned, configured, router}));
  auto const virtualIps = sw.at<VirtualIp::VirtualIpStatus>("routing/fhrp/virtualIpStatus");
  auto const virtualIps6 = sw.at<VirtualIp::VirtualIp6Status>("routing6/fhrp/virtualIpStatus");
  auto const asReceiveRoute = sw.at<VirtualIpAsReceiveRoute>("arp/virtualIpAsReceiveRoute");
  VirtualIp::VrfIpWithMaskPair const first{"blue", IpGenAddrWithMask("10.0.1.9/24")},
      second{"blue", IpGenAddrWithMask("10.0.1.10/24")};
  // Both addresses become virtual, so the learned and the configured neighbour must go, from the
  // kernel as well. The link-local router isn't affected.
  virtualIps->virtualIpIs(first);
  virtualIps->virtualIpIs(second);
  ASSERT_TRUE(sw.shows({router}));
  EXPECT_FALSE(sw.inKernel("blue", "10.0.1.9", mac2) || sw.inKernel("blue", "10.0.1.10", mac7));
  asReceiveRoute->enabledIs(true);
  // With this setting, a configured neighbour may have a virtual address. The learned one doesn't
  // come back.
  ASSERT_TRUE(sw.shows({configured, router}));
  // The second address stops being virtual before the setting is turned off, so its configured
  // neighbour stays.
  virtualIps->virtualIpDel(second);
  asReceiveRoute->enabledIs(false);
  // This address is still virtual. The kernel learns it again, and after 5 s it must not be among
  // the neighbours.
  sw.learn("blue", "10.0.1.9", "Ethernet1", mac2);
  sw.pass(5);
  EXPECT_TRUE(sw.shows({configured, router}));

  String const permanent = "blue fe80::1 Ethernet3 " + mac7 + " static";  // not added by the agent
  sw.in("blue").ip("neigh add fe80::1 lladdr " + mac7 + " dev Ethernet3");
  ASSERT_TRUE(sw.shows({configured, router, permanent}));
  // When the router's address becomes virtual, its learned neighbour is removed, but the permanent
  // one on Ethernet3 stays.
  virtualIps6->virtualIpIs({"blue", IpGenAddr("fe80::1")});
  ASSERT_TRUE(sw.shows({configured, permanent}));
  // A link-local address that is learned again is accepted although it is virtual, unlike the IPv4
  // address above.
  sw.learn("blue", "fe80::1", "Ethernet2", mac2);
  EXPECT_TRUE(sw.shows({configured, router, permanent}));
}

TEST_F(ByFib, ASharedFecReachesEachVrfThatUsesIt) {
  sw.at<L3::Config>("l3/config")->fecModeIs(2);
  sw.mirrorIs();
  sw.pass(0);
  sw.port("default", "Ethernet5", "10.0.5.1/24");
  sw.vrfIs("red");
  // The default VRF and blue share one FEC, while red's route uses another. Red must therefore not
  // appear among the users of the first.
  for (VrfName const vrf : {"default", "blue"}) routeIs("10.9.0.0/24", fec1, vrf);
  routeIs("10.9.0.0/24", fec2, "red");
  sw.configure("Ethernet1", "10.9.0.7", mac7);
  sw.configure("Ethernet5", "10.9.0.7", mac7);
  sw.learn("blue", "10.0.1.9", "Ethernet1", mac2);
  sw.start();
  String const learned = "blue 10.0.1.9 Ethernet1 " + mac2 + " learned";
  // The shared FEC doesn't exist yet, so the two configured neighbours have no interface to go to.
  // The learned one uses its connected route.
  ASSERT_TRUE(sw.shows({learned}));
  Lines const all{learned, "blue 10.9.0.7 Ethernet1 " + mac7 + " static",
                  "default 10.9.0.7 Ethernet5 " + mac7 + " static"};
  auto const users = [&] {
    std::set<VrfName> names;
    for (auto const& vrf : sw.agent->allFecsVrfList4()->fecVrfList(fec1)->vrfName()) names.insert(vrf);
    return names;
  };
  // The second round shows that the neighbours also come back after the FEC has led elsewhere.
  for (int round = 0; round < 2; ++round) {
    // The FEC has an interface in each VRF: Ethernet1 belongs to blue, Ethernet5 to the default
    // VRF. Each VRF gets only the neighbour on its own interface.
    fecIs(fec1, {{{}, ethernet1}, {{}, ethernet5}}, "forwardingGen/unifiedStatus");
    ASSERT_TRUE(sw.shows(all));
    EXPECT_EQ(users(), (std::set<VrfName>{"default", "blue"}));
    // Neither configured neighbour is on Ethernet3, so both disappear.
    fecIs(fec1, {{{}, ethernet3}}, "forwardingGen/unifiedStatus");
    ASSERT_TRUE(sw.shows({learned}));
  }
  // Blue no longer has a route with this FEC. When the FEC regains its old interfaces, only the
  // default VRF's neighbour, the last line of the list, may return.
  routes()->routeDel(Prefix("10.9.0.0/24"));
  fecIs(fec1, {{{}, ethernet1}, {{}, ethernet5}}, "forwardingGen/unifiedStatus");
  ASSERT_TRUE(sw.shows({learned, all.back()}));
  EXPECT_EQ(users(), std::set<VrfName>{"default"});
}

}  // namespace
}  // namespace Arp
