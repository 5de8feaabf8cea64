// Every resolved neighbour has a host route in its own VRF, and a copy in each VRF into which its connected route is
// leaked. This is the same with both neighbour engines.
#include <algorithm>

#include "Arp/test/HostRoutes.h"

namespace Arp {
namespace {
using ConnectedRoutes = Quarm::Fib::ConnectedAndUnderRouteStatus;
String const mac2 = "02:00:00:00:00:02", mac3 = "02:00:00:00:00:03";
IntfId const e1("Ethernet1"), e2("Ethernet2"), e3("Ethernet3");

// The parameter sets the toggle that selects the engine: true for connected routes, false for the
// FIB. The order of the members matters. The toggle is set before the switch is built and outlives
// it, while routes and leaks come after the switch because their initializers use it.
struct HostRoute : testing::TestWithParam<bool> {
  ToggleOverride const engine{"ArpFibRefactor", GetParam()};
  Switch sw;
  HostRoutes routes{sw};

  void forget(VrfName const& vrf, String const& addr, String const& device) {
    sw.in(vrf).ip("neigh del " + addr + " dev " + device);
  }
  // Adds a route without a gateway to the tables of both engines.
  void routeIs(VrfName const& vrf, char const* prefix, std::vector<IntfId> const& intfs) {
    // Each interface becomes a via with an empty gateway, and an empty list gives a route that
    // leads nowhere. Routes made here share FEC 1 of their VRF, so a second call with other
    // interfaces also changes where the earlier routes of that VRF lead.
    std::vector<Quarm::Fib::GenVia> vias;
    for (auto const intfId : intfs) vias.push_back({{}, intfId});
    fecIs(vrf, 1, vias);
    fibRouteIs(vrf, prefix, 1);
    connected(vrf)->routeIs({Prefix(prefix), intfs});
  }
  // Adds the same offset of 2^40 to the id as fibRouteIs() does, so that a small number links the
  // two: 1 becomes 1099511627777 in both tables. The tests write the route and its FEC in either
  // order.
  void fecIs(VrfName const& vrf, U64 fecId, std::vector<Quarm::Fib::GenVia> const& vias) {
    sw.mounted<Quarm::FibGen::ForwardingStatus>(vrfPath("forwardingGen", "status", vrf))
        ->fecDirectIs({(1ull << 40) + fecId, vias});
  }
  void fibRouteIs(VrfName const& vrf, char const* prefix, U64 fecId) {
    fib(vrf)->routeIs({Prefix(prefix), (1ull << 40) + fecId, Quarm::Fib::RouteType::forward, 200});
  }
  // The FEC stays behind. This does no harm, since routeIs() writes FEC 1 anew before it adds a
  // route.
  void routeDel(VrfName const& vrf, char const* prefix) {
    fib(vrf)->routeDel(Prefix(prefix));
    connected(vrf)->routeDel(Prefix(prefix));
  }
  Ptr<Quarm::Fib::RouteStatus> fib(VrfName const& vrf) {
    return sw.mounted<Quarm::Fib::RouteStatus>(vrfPath("routing", "status", vrf));
  }
  Ptr<ConnectedRoutes> connected(VrfName const& vrf) {
    return sw.mounted<ConnectedRoutes>(vrfPath("routing", "connectedAndUnderRouteStatus", vrf));
  }
  // The row of an interface may appear some time after the port was added, so this waits for it
  // before a test reads or changes the setting.
  Ptr<Ip::IpIntfStatus> intf(IntfId intfId) {
    auto const all = sw.at<Ip::Status>("ip/status");
    EXPECT_TRUE(sw.eventually([&] { return all->ipIntfStatusHas(intfId); }));
    return all->ipIntfStatus(intfId);
  }
  // The key is the destination with the prefix, and the source is the value. So a prefix has one
  // source per destination, and a second leak of it to the same VRF replaces the first.
  void leak(VrfName const& source, char const* prefix, VrfName const& destination) {
    leaks->routeLeakedToVrfIs({{routes.idOf(destination), Prefix(prefix)}, routes.idOf(source)});
  }
  void leakDel(char const* prefix, VrfName const& destination) {
    leaks->routeLeakedToVrfDel({routes.idOf(destination), Prefix(prefix)});
  }
  Ptr<Routing::ConnectedRouteLeakStatus> const leaks =
      sw.mounted<Routing::ConnectedRouteLeakStatus>("routing/connectedRouteLeakStatus");
};

TEST_P(HostRoute, ComesAndGoesWithTheNeighbour) {
  sw.vrfIs("blue");
  sw.port("blue", "Ethernet2", "10.0.2.1/24 2001:db8::1/64");
  sw.port("blue", "Management1", "10.0.9.1/24");
  sw.start();
  struct {
    String addr, device;
  } const neighbors[] = {
      {"10.0.2.9", "Ethernet2"}, {"2001:db8::9", "Ethernet2"}, {"fe80::9", "Ethernet2"}, {"10.0.9.9", "Management1"}};
  Lines all;
  for (auto const& [addr, device] : neighbors) {
    sw.learn("blue", addr, device, mac2);
    all.push_back("blue " + addr + " " + device + " from blue host");
  }
  ASSERT_TRUE(routes.shows(all));
  sw.pass(10);
  // No write is expected from here on. A new MAC address changes neither the key nor the values of
  // a host route, and the restarted agent finds rows that are already right.
  routes.written.clear();
  for (auto const& [addr, device] : neighbors) sw.learn("blue", addr, device, mac3);
  // mac3 ends in 03. This wait makes sure that the agent has handled a new address before it is
  // stopped, otherwise the empty list below would prove little.
  ASSERT_TRUE(sw.eventually([&] { return sw.shown().front().ends_with("03 learned"); }));
  sw.stop();
  sw.start();
  sw.pass(60);
  EXPECT_EQ(routes.written, Lines());
  for (auto const& [addr, device] : neighbors) forget("blue", addr, device);
  EXPECT_TRUE(routes.shows({}));
}

// A host route is written after its neighbour, and the agent may be killed in between.
TEST_P(HostRoute, IsAddedByTheNextAgentIfItIsMissing) {
  sw.port("default", "Ethernet1", "10.0.1.1/24 2001:db8::1/64");
  sw.port("default", "Management1", "10.0.9.1/24");
  sw.start();
  sw.learn("default", "10.0.1.9", "Ethernet1", mac2);
  sw.learn("default", "fe80::9", "Ethernet1", mac2);
  sw.learn("default", "10.0.9.9", "Management1", mac2);
  Lines const all{"default 10.0.1.9 Ethernet1 from default host", "default 10.0.9.9 Management1 from default host",
                  "default fe80::9 Ethernet1 from default host"};
  ASSERT_TRUE(routes.shows(all));
  sw.stop();
  // Deletes the rows but leaves the neighbours, which is the state after an agent was killed
  // between the two writes.
  routes.v4->attachedRouteDelAll();
  routes.v6->attachedRouteDelAll();
  // These deletions were made by the test while the neighbours were there. Without this line, the
  // destructor of HostRoutes would report them as a failure.
  routes.removedTooEarly.clear();
  sw.start();
  EXPECT_TRUE(routes.shows(all));
}

TEST_P(HostRoute, StaysWhenTheAgentEndsUnlessItsVrfIsRemoved) {
  sw.vrfIs("blue");
  sw.port("blue", "Ethernet2", "10.0.2.1/24");
  sw.port("default", "Ethernet1", "10.0.1.1/24");
  sw.learn("blue", "10.0.2.9", "Ethernet2", mac2);
  sw.learn("default", "10.0.1.9", "Ethernet1", mac2);
  String const inDefault = "default 10.0.1.9 Ethernet1 from default host";
  sw.start();
  ASSERT_TRUE(routes.shows({inDefault, "blue 10.0.2.9 Ethernet2 from blue host"}));
  sw.vrfDel("blue");
  sw.stop();
  // This looks once and doesn't wait. The rows of blue must be gone by the time the agent has
  // ended, and no later agent is there to remove them.
  EXPECT_EQ(routes.shown(), Lines{inDefault});
}

TEST_P(HostRoute, IsUsedIfItsInterfaceIsConfiguredForHostRoutes) {
  sw.port("default", "Ethernet1", "10.0.1.1/24");
  sw.port("default", "Ethernet2", "10.0.2.1/24");
  auto const setting = intf(e1);
  setting->attachedRoutesIs(false);
  routeIs("default", "10.0.1.8/32", {e1});
  sw.start();
  for (auto const* addr : {"10.0.1.8", "10.0.1.9"}) sw.learn("default", addr, "Ethernet1", mac2);
  sw.learn("default", "10.0.2.9", "Ethernet2", mac2);
  auto const showsFlag = [&](String const& host) {
    return routes.shows({"default 10.0.1.8 Ethernet1 from default no host",
                         "default 10.0.1.9 Ethernet1 from default " + host,
                         "default 10.0.2.9 Ethernet2 from default host"});
  };
  ASSERT_TRUE(showsFlag("no host"));
  sw.pass(10);
  routes.written.clear();
  setting->attachedRoutesIs(true);
  EXPECT_TRUE(showsFlag("host"));
  setting->attachedRoutesIs(false);
  EXPECT_TRUE(showsFlag("no host"));
  // There is one write for each of the two changes of the setting, both for 10.0.1.9. Rows whose
  // flag stays the same must not be written again.
  EXPECT_EQ(routes.written, Lines(2, "default 10.0.1.9 Ethernet1"));
}

TEST_P(HostRoute, IsCopiedIntoEachVrfIntoWhichItsPrefixIsLeaked) {
  for (VrfName const vrf : {"blue", "green", "red"}) sw.vrfIs(vrf);
  sw.port("red", "Ethernet2", "10.0.2.1/24");
  // Green uses the same subnet as red. So the prefix alone can't decide what is copied, and
  // green's neighbour must stay out of the copies while red is the source.
  sw.port("green", "Ethernet3", "10.0.2.1/24");
  sw.start();
  sw.learn("red", "10.0.2.2", "Ethernet2", mac2);
  sw.learn("green", "10.0.2.3", "Ethernet3", mac2);
  Lines const own{"red 10.0.2.2 Ethernet2 from red host", "green 10.0.2.3 Ethernet3 from green host"};
  // Adds the rows of the neighbours' own VRFs to the expected copies, so each check also proves
  // that changes to the leaks leave those rows alone.
  auto const showsCopies = [&](Lines copies) {
    copies.insert(copies.end(), own.begin(), own.end());
    return routes.shows(copies);
  };
  ASSERT_TRUE(showsCopies({}));
  for (VrfName const vrf : {"blue", "default"}) leak("red", "10.0.2.0/24", vrf);
  // The copies name red as their source. They are marked "no host" as long as the destination has
  // no route of its own for the prefix. Below, copies[0] is the one in blue and copies[1] the one
  // in the default VRF.
  Lines const copies{"blue 10.0.2.2 Ethernet2 from red no host", "default 10.0.2.2 Ethernet2 from red no host"};
  EXPECT_TRUE(showsCopies(copies));
  sw.learn("red", "10.0.2.4", "Ethernet2", mac2);
  EXPECT_TRUE(showsCopies({copies[0], copies[1], "red 10.0.2.4 Ethernet2 from red host",
                           "blue 10.0.2.4 Ethernet2 from red no host", "default 10.0.2.4 Ethernet2 from red no host"}));
  forget("red", "10.0.2.4", "Ethernet2");
  EXPECT_TRUE(showsCopies(copies));

  // Blue now has its own route for the prefix. So there is a copy only if this route leads to the neighbour's
  // interface.
  for (auto const& intfs : {std::vector<IntfId>(), {e3}}) {
    // Neither an empty list nor Ethernet3 alone leads to Ethernet2, so blue loses its copy. The
    // default VRF has no such route and keeps the other one.
    routeIs("blue", "10.0.2.0/24", intfs);
    EXPECT_TRUE(showsCopies({copies[1]}));
  }
  // It is enough that one of the two interfaces is the neighbour's. The copy now belongs to a
  // route of blue itself, so it is marked "host".
  routeIs("blue", "10.0.2.0/24", {e3, e2});
  EXPECT_TRUE(showsCopies({"blue 10.0.2.2 Ethernet2 from red host", copies[1]}));
  routeDel("blue", "10.0.2.0/24");
  EXPECT_TRUE(showsCopies(copies));

  // When a VRF is added again, it gets copies for the neighbours that were learned in the meantime. This works even
  // while another VRF has no routes yet.
  sw.fibReadyIs("late", false);
  sw.vrfIs("late");
  sw.fibReadyIs("late", false);
  sw.vrfDel("blue");
  ASSERT_TRUE(sw.eventually([&] { return !sw.agent->vrfRootSm()->vrfRootHas("blue"); }));
  sw.learn("red", "10.0.2.4", "Ethernet2", mac2);
  sw.pass(1);
  sw.vrfIs("blue");
  EXPECT_TRUE(showsCopies({copies[0], copies[1], "red 10.0.2.4 Ethernet2 from red host",
                           "blue 10.0.2.4 Ethernet2 from red no host", "default 10.0.2.4 Ethernet2 from red no host"}));
  forget("red", "10.0.2.4", "Ethernet2");
  EXPECT_TRUE(showsCopies(copies));

  leak("green", "10.0.2.0/24", "blue");
  EXPECT_TRUE(showsCopies({"blue 10.0.2.3 Ethernet3 from green no host", copies[1]}));
  for (VrfName const vrf : {"blue", "default"}) leakDel("10.0.2.0/24", vrf);
  EXPECT_TRUE(showsCopies({}));

  // Leaks are ignored if their prefix is invalid, or belongs to the other address family.
  leaks->routeLeakedToVrfIs({{routes.idOf("blue"), Prefix({}, Prefix::noRoute)}, routes.idOf("red")});
  leaks->routeLeakedToVrfIs({{routes.idOf("blue"), Ip6Prefix("2001:db8::/64")}, routes.idOf("red")});
  // The expected rows are already there before the leaks are handled, so the check would succeed
  // at once. The wait gives a wrong copy time to appear.
  sw.pass(10);
  EXPECT_TRUE(showsCopies({}));
}

TEST_P(HostRoute, OfIpv6IsCopiedAccordingToItsOwnLeakTable) {
  for (VrfName const vrf : {"blue", "red"}) sw.vrfIs(vrf);
  sw.port("red", "Ethernet2", "2001:db8::1/64");
  auto const leaks6 = sw.mounted<Routing::ConnectedRouteLeakStatus>("routing6/connectedRouteLeakStatus");
  sw.start();
  sw.learn("red", "2001:db8::2", "Ethernet2", mac2);
  // The key has the same form as for IPv4, but the row goes into the table under routing6. The
  // member leaks is the table under routing, where the test above expects an IPv6 prefix to be
  // ignored.
  Routing::DestVrfPrefix const leaked{routes.idOf("blue"), Ip6Prefix("2001:db8::/64")};
  leaks6->routeLeakedToVrfIs({leaked, routes.idOf("red")});
  String const own = "red 2001:db8::2 Ethernet2 from red host";
  EXPECT_TRUE(routes.shows({"blue 2001:db8::2 Ethernet2 from red no host", own}));
  leaks6->routeLeakedToVrfDel(leaked);
  EXPECT_TRUE(routes.shows({own}));
}

TEST_P(HostRoute, OutlivesTheAgentWhileItsNeighbourDoes) {
  for (VrfName const vrf : {"blue", "green", "red"}) sw.vrfIs(vrf);
  sw.port("default", "Ethernet1", "10.0.1.1/24");
  sw.port("blue", "Ethernet2", "10.0.2.1/24");
  sw.port("green", "Ethernet3", "10.0.3.1/24");
  sw.port("red", "Ethernet4", "10.0.4.1/24");
  for (VrfName const vrf : {"default", "red"}) leak("blue", "10.0.2.0/24", vrf);
  sw.start();
  for (auto const* host : {"2", "3"}) {
    sw.learn("default", String("10.0.1.") + host, "Ethernet1", mac2);
    sw.learn("blue", String("10.0.2.") + host, "Ethernet2", mac2);
  }
  sw.learn("green", "10.0.3.2", "Ethernet3", mac2);
  sw.learn("red", "10.0.4.2", "Ethernet4", mac2);
  sw.configure("Ethernet1", "10.0.1.7", mac3);
  ASSERT_TRUE(sw.eventually([&] { return routes.shown().size() == 11; }));
  // From here on, left collects just what is removed around the restart, which is compared with an
  // exact list below.
  routes.left.clear();
  sw.stop();

  // While no agent is running, one host leaves, one is new, and one is no longer configured. There is a host route
  // without a neighbour, and an interface moves to another VRF. When the next agent starts, blue has no routes yet, and
  // green has no id.
  forget("default", "10.0.1.3", "Ethernet1");
  sw.unconfigure("Ethernet1", "10.0.1.7");
  routes.v4->attachedRouteIs({{VrfId(0), IpGenAddr("10.0.1.99"), e1}, VrfId(0), true});
  sw.learn("default", "10.0.1.4", "Ethernet1", mac2);
  sw.in("red").ip("link set Ethernet4 netns blue");
  sw.in("blue").ip("link set Ethernet4 up");
  sw.fibReadyIs("blue", false);
  auto const names = sw.at<Vrf::VrfIdMap::NameToIdMapWrapper>(Cell::path("vrf/vrfNameStatus", 0))->nameToIdMap();
  names->vrfNameToIdDel("green");
  sw.pass(2);
  sw.start();
  // During this wait, blue has no routes and green has no id. The agent must not take their rows
  // for leftovers, although it can't serve these VRFs yet. A removal would show up in left and in
  // removedTooEarly.
  sw.pass(100);
  // idOf() searches the table of ids, not the one of names, so it still finds green after the name
  // entry was deleted.
  names->vrfNameToIdIs("green", routes.idOf("green"));
  sw.pass(100);
  sw.fibReadyIs("blue", true);
  EXPECT_TRUE(
      routes.shows({"blue 10.0.2.2 Ethernet2 from blue host", "blue 10.0.2.3 Ethernet2 from blue host",
                    "default 10.0.1.2 Ethernet1 from default host", "default 10.0.1.4 Ethernet1 from default host",
                    "default 10.0.2.2 Ethernet2 from blue no host", "default 10.0.2.3 Ethernet2 from blue no host",
                    "green 10.0.3.2 Ethernet3 from green host", "red 10.0.2.2 Ethernet2 from blue no host",
                    "red 10.0.2.3 Ethernet2 from blue no host"}));
  // The order in which the rows are removed is not part of what is tested.
  std::sort(routes.left.begin(), routes.left.end());
  EXPECT_EQ(routes.left, (Lines{"default 10.0.1.3 Ethernet1", "default 10.0.1.7 Ethernet1",
                                "default 10.0.1.99 Ethernet1", "red 10.0.4.2 Ethernet4"}));
  forget("blue", "10.0.2.2", "Ethernet2");
  // One neighbour of blue takes three rows with it, its own and the copies in the default VRF and
  // red, so nine become six.
  EXPECT_TRUE(sw.eventually([&] { return routes.shown().size() == 6; }));
}

TEST_P(HostRoute, IsRemovedWithItsVrfEvenIfNoAgentServesIt) {
  sw.vrfIs("blue");
  sw.vrfIs("red");
  sw.port("blue", "Ethernet2", "10.0.2.1/24 2001:db8::1/64");
  leak("blue", "10.0.2.0/24", "red");
  Lines const all{"blue 10.0.2.2 Ethernet2 from blue host", "blue fe80::2 Ethernet2 from blue host",
                  "red 10.0.2.2 Ethernet2 from blue no host"};
  // Learns the neighbours anew on each call, because they don't survive the removal of blue
  // between the calls. The link-local neighbour has a row in blue but no copy in red.
  auto const showsAll = [&] {
    for (auto const* addr : {"10.0.2.2", "fe80::2"}) sw.learn("blue", addr, "Ethernet2", mac2);
    return routes.shows(all);
  };
  sw.start();
  ASSERT_TRUE(showsAll());
  sw.stop();
  sw.vrfDel("blue");
  sw.pass(1);
  // With no agent running, the rows stay. Just their number is compared, since shown() takes the
  // names from the table of ids, where blue need not be found any more.
  EXPECT_EQ(routes.shown().size(), 3u);
  sw.start();
  EXPECT_TRUE(routes.shows({}));

  sw.vrfIs("blue");
  ASSERT_TRUE(showsAll());
  auto const namespaces = sw.mounted<KernelNetInfo::NsIdMap>("kni/global/nsMap");
  // Takes away the namespace entry while the VRF still exists. The rows must stay until the VRF
  // itself is deleted. The entry is kept in ns, so that it can be put back for the last round.
  auto const ns = namespaces->nsMapDel({"blue"});
  sw.pass(1);
  EXPECT_TRUE(routes.shows(all));
  sw.vrfDel("blue");
  EXPECT_TRUE(routes.shows({}));
  sw.vrfIs("blue");
  namespaces->nsMapIs(ns);
  EXPECT_TRUE(showsAll());
}

TEST_P(HostRoute, IsTracedIfItsPrefixIsTracked) {
  sw.vrfIs("blue");
  sw.port("blue", "Ethernet2", "10.1.1.1/24");
  auto const config = sw.at<Routing::General::Config>("routing/general/config/global");
  config->trackedVrfIs("blue");
  config->trackedPrefixIs(IpGenPrefix("10.1.1.5/32"));
  sw.start();
  Pelmo::TraceCapture const traces;
  for (auto const* addr : {"10.1.1.5", "10.1.1.6"}) sw.learn("blue", addr, "Ethernet2", mac2);
  // Waits for both rows, so that the untracked host has really been added before its neighbour is
  // forgotten.
  EXPECT_TRUE(sw.eventually([&] { return routes.shown().size() == 2; }));
  for (auto const* addr : {"10.1.1.5", "10.1.1.6"}) forget("blue", addr, "Ethernet2");
  EXPECT_TRUE(routes.shows({}));
  Lines events;
  for (auto const& trace : traces.records) {
    // Cuts off what a record has before the phrase, so that the rest can be compared word for
    // word. Records without the phrase are skipped.
    if (auto const event = trace.text.find("Attached route"); event != String::npos)
      events.push_back(trace.text.substr(event));
  }
  EXPECT_EQ(events, (Lines{"Attached route configured", "Attached route deleted"}));
}

INSTANTIATE_TEST_SUITE_P(ByConnectedRoutes, HostRoute, testing::Values(true));
INSTANTIATE_TEST_SUITE_P(ByFib, HostRoute, testing::Values(false));

// An instantiation applies to a whole suite, so the tests that need the FIB engine have a suite of
// their own, which is run with false alone.
struct HostRouteByFib : HostRoute {};

TEST_P(HostRouteByFib, FollowsItsNeighbourToAnotherRoute) {
  sw.port("default", "Ethernet1", "10.0.1.1/24");
  sw.start();
  sw.learn("default", "10.0.1.9", "Ethernet1", mac2);
  Lines const all{"default 10.0.1.9 Ethernet1 from default host"};
  ASSERT_TRUE(routes.shows(all));
  struct {
    char const* prefix;
    IntfId via;
    String flag;
  } const others[] = {{"10.0.1.8/29", e1, "host"},
                      {"10.0.1.9/32", e1, "no host"},
                      {"10.0.1.9/32", IntfId("DynamicTunnel1"), "no host"}};  // the neighbour stays under the /24
  for (auto const& [prefix, via, flag] : others) {
    routeIs("default", prefix, {via});
    // With the /29, the expected row is the same before and after the change. Without this pause,
    // the check could succeed before the agent has seen the route.
    sw.pass(1);
    EXPECT_TRUE(routes.shows({"default 10.0.1.9 Ethernet1 from default " + flag}))
        << prefix << " " << via.stringValue();
    routeDel("default", prefix);
    sw.pass(1);
    EXPECT_TRUE(routes.shows(all));
  }
  forget("default", "10.0.1.9", "Ethernet1");
  EXPECT_TRUE(routes.shows({}));
}

TEST_P(HostRouteByFib, IsNotWrittenAgainWhenTheRouteAboveItChanges) {
  sw.port("default", "Ethernet1", "10.0.1.1/24");
  sw.configure("Ethernet1", "10.0.1.10", mac3);
  sw.start();
  sw.learn("default", "10.0.1.9", "Ethernet1", mac2);
  ASSERT_TRUE(
      routes.shows({"default 10.0.1.9 Ethernet1 from default host", "default 10.0.1.10 Ethernet1 from default host"}));
  sw.pass(1);
  routes.written.clear();
  fibRouteIs("default", "10.0.1.8/29", 2);
  sw.pass(1);
  fecIs("default", 2, {{{}, e1}});
  sw.pass(1);
  fecIs("default", 3, {{{}, e1}});
  fibRouteIs("default", "10.0.1.8/29", 3);
  sw.pass(1);
  routeDel("default", "10.0.1.8/29");
  sw.pass(1);
  EXPECT_EQ(routes.written, Lines());
  // This list was not cleared above, so it covers the whole test and not just the route changes.
  EXPECT_EQ(routes.left, Lines());
}

TEST_P(HostRouteByFib, IsCopiedWhereTheVrfsOwnRouteNeedsTheNeighbour) {
  for (VrfName const vrf : {"blue", "red"}) sw.vrfIs(vrf);
  sw.port("red", "Ethernet2", "10.0.2.1/24");
  auto const kept = sw.at<HostInject::HostInjectConfig>("routing/attached-host/config");
  kept->configIs({{e2, IpGenPrefix("10.0.2.4/32")}, 24, 100});
  leak("red", "10.0.2.0/24", "blue");
  sw.start();
  for (auto const* addr : {"10.0.2.3", "10.0.2.4"}) sw.learn("red", addr, "Ethernet2", mac2);
  IpGenAddr const gateway("10.0.2.254");
  struct {
    std::vector<Quarm::Fib::GenVia> vias;
    Lines copies;
  } const cases[] = {{{{{}, e3}, {{}, e2}}, {"3", "4"}},
                     {{{gateway, e2}, {{}, e2}}, {"4"}},  // the first via of the interface decides
                     {{{{}, e3}}, {"4"}}};
  // The route is written once, and the loop changes just its FEC. So the agent has to follow the
  // vias even though the route itself stays the same.
  fibRouteIs("blue", "10.0.2.0/24", 1);
  for (auto const& [vias, copies] : cases) {
    Lines all{"red 10.0.2.3 Ethernet2 from red host", "red 10.0.2.4 Ethernet2 from red host"};
    for (auto const& host : copies) all.push_back("blue 10.0.2." + host + " Ethernet2 from red host");
    fecIs("blue", 1, vias);
    EXPECT_TRUE(routes.shows(all)) << Kuv::text(vias);
  }
}

TEST_P(HostRouteByFib, IsNotUsedWhereTheVrfHasAMoreSpecificRoute) {
  for (VrfName const vrf : {"blue", "red"}) sw.vrfIs(vrf);
  sw.port("red", "Ethernet2", "10.0.2.1/24");
  leak("red", "10.0.2.0/24", "blue");
  routeIs("blue", "10.0.2.0/24", {e2});
  fib("blue")->routeIs({Prefix("10.0.2.0/26"), {}, Quarm::Fib::RouteType::unusable, 200});
  sw.start();
  sw.learn("red", "10.0.2.3", "Ethernet2", mac2);
  String const own = "red 10.0.2.3 Ethernet2 from red host";
  ASSERT_TRUE(routes.shows({"blue 10.0.2.3 Ethernet2 from red host", own}));
  routeIs("blue", "10.0.2.0/28", {e2});
  EXPECT_TRUE(routes.shows({"blue 10.0.2.3 Ethernet2 from red no host", own}));
}

TEST_P(HostRouteByFib, IsCountedUnderThePriorityOfItsVrf) {
  using Count = Routing::RouteSummary::PriorityCount;
  sw.vrfIs("blue");
  sw.port("blue", "Ethernet2", "10.0.2.1/24 2001:db8::1/64");
  sw.port("blue", "Management1", "10.0.9.1/24");
  auto const summaries = sw.ofAgent<Routing::RouteSummary::AllVrfRouteSummary>("routing/routeSummary/arp");
  // A missing summary means that the agent isn't ready yet, so the wait goes on. A missing row for
  // a prefix length is compared like a count with default values.
  auto const counts = [&](Count const& v4, Count const& v6) {
    return sw.eventually([&] {
      auto const blue = summaries->vrfRouteSummary(routes.idOf("blue"));
      if (!blue) return false;
      auto const four = blue->v4RouteCount(5);
      auto const six = blue->v6RouteCount(3);
      return (four ? four->prioritiesCount() : Count()) == v4 && (six ? six->prioritiesCount() : Count()) == v6;
    });
  };
  sw.start();
  for (int host = 2; host < 12; ++host) sw.learn("blue", "10.0.2." + std::to_string(host), "Ethernet2", mac2);
  sw.learn("blue", "2001:db8::2", "Ethernet2", mac2);
  sw.learn("blue", "10.0.9.9", "Management1", mac2);
  EXPECT_TRUE(counts({.unspecified = 10}, {.unspecified = 1}));
  sw.at<Routing::VrfPrioritizationConfigAll>("routing/general/config/vrfPrioritization")
      ->vrfPriorityIs("blue", Routing::routePriorityHigh);
  // The same rows move to another priority. Fields that aren't named here keep their defaults, so
  // this also fails if the hosts are still counted as unspecified.
  EXPECT_TRUE(counts({.high = 10}, {.high = 1}));
  sw.stop();
  // The neighbour goes while no agent is running, so the next one must arrive at 10 - 1 = 9 from
  // what it finds.
  forget("blue", "10.0.2.3", "Ethernet2");
  sw.start();
  EXPECT_TRUE(counts({.high = 9}, {.high = 1}));
  // The id must be read before the VRF is deleted, because idOf() finds a VRF by its name in the
  // table of ids.
  auto const vrfId = routes.idOf("blue");
  sw.vrfDel("blue");
  EXPECT_TRUE(sw.eventually([&] { return !summaries->vrfRouteSummaryHas(vrfId) && !summaries->summaryHas(vrfId); }));
}
INSTANTIATE_TEST_SUITE_P(ByFib, HostRouteByFib, testing::Values(false));

}  // namespace
}  // namespace Arp
