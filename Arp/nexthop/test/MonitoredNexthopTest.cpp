// Tests when next hops are resolved and refreshed, and which responses the routing agent gets.
#include <gtest/gtest.h>

#include "Arp/nexthop/test/Bed.h"

namespace MonitoredNexthopAgent {
namespace {
IntfId const e2("Ethernet2"), e3("Ethernet3");
Entry const host{IpGenAddr("10.0.2.9"), e2};

struct MonitoredNexthops : testing::Test {
  Blue blue;
  // The times at which the kernel was requested to resolve a neighbour, since the last call.
  std::vector<int> steps() {
    std::vector<int> times;
    for (auto const& [time, what] : std::exchange(blue.kernel->requests, {})) times.push_back(time - start);
    start = std::lround(Kuv::System::currentTime() - 1000);
    return times;
  }
  void requestNextHop(Entry const& nexthop, String const& app = "bfd") { blue.client(app)->requestIs({nexthop, 0}); }
  void configure(Entry const& neighbor, bool permanent) {
    Arp::InputConfigEntry entry;
    entry.addr = neighbor.ipGenAddr;
    entry.intfId = neighbor.intfId;
    entry.type = permanent ? Arp::ArpType() : Arp::ArpType::dynamic();
    config->afEntryIs(entry);
  }
  Ptr<Arp::Input::ConfigPerAfVrf> config;
  int start = 0;
  Kovnet::U64 trigger = 0;
};
using Times = std::vector<int>;

TEST_F(MonitoredNexthops, ASilentNextHopIsRetriedLessAndLessOften) {
  requestNextHop(host);
  blue.pass(100);
  EXPECT_EQ(steps(), (Times{0, 4, 12, 28, 60, 92}));
  requestNextHop(host, "urib");
  blue.pass(14);
  EXPECT_EQ(steps(), (Times{0, 4, 12}));
  blue.client("urib")->requestDel(host);
  blue.pass(30);
  EXPECT_EQ(steps(), (Times{14}));
  blue.client("bfd")->requestDel(host);
  blue.pass(100);
  EXPECT_EQ(steps(), Times());
}

TEST_F(MonitoredNexthops, ANextHopIsResolvedAgainWhenItsNeighbourIsRemoved) {
  for (Entry const& nexthop : {host, Entry{IpGenAddr("2001:db8::9"), e2}, Entry{IpGenAddr("fe80::9"), e2},
                               Entry{IpGenAddr("fe80:0:2::9"), e2}}) {
    SCOPED_TRACE(nexthop.ipGenAddr.stringValue());
    requestNextHop(nexthop);
    blue.pass(1);
    auto const expected = Kuv::format("{} on 2", neighborOf(nexthop).ipGenAddr);
    EXPECT_EQ(blue.kernel->requests, (Steps{{start, expected}}));
    blue.neighborIs(neighborOf(nexthop), true);
    blue.pass(100);
    EXPECT_EQ(steps(), Times{0});
    blue.neighborIs(neighborOf(nexthop), false);
    blue.pass(5);
    EXPECT_EQ(steps(), (Times{0, 4}));
    blue.client("bfd")->requestDel(nexthop);
  }
}

TEST_F(MonitoredNexthops, OneLinkLocalAddressOnTwoInterfacesIsTwoHosts) {
  Entry const here{IpGenAddr("fe80:0:2::9"), e2}, there{IpGenAddr("fe80:0:3::9"), e3};
  for (auto const& nexthop : {here, there}) requestNextHop(nexthop);
  blue.neighborIs(neighborOf(here), true);
  blue.pass(1);
  EXPECT_EQ(std::exchange(blue.kernel->requests, {}), (Steps{{0, "fe80::9 on 3"}}));
  blue.neighborIs(neighborOf(there), true);
  blue.pass(9);
  blue.neighborIs(neighborOf(here), false);
  blue.pass(1);
  EXPECT_EQ(blue.kernel->requests, (Steps{{10, "fe80::9 on 2"}}));
}

TEST_F(MonitoredNexthops, AConfiguredNeighbourIsNotMonitored) {
  IntfId const anyIntf;
  struct Case {
    Entry nexthop, neighbor;
  };
  for (auto const& [nexthop, neighbor] : {Case{host, host}, Case{host, {host.ipGenAddr, anyIntf}},
                                          Case{{IpGenAddr("fe80:0:2::9"), e2}, {IpGenAddr("fe80::9"), e2}}}) {
    SCOPED_TRACE(Kuv::text(neighbor));
    auto const& view = nexthop.ipGenAddr.isV4() ? blue.configured : blue.configured6;
    view->configIs(config = Pelmo::make<Arp::Input::ConfigPerAfVrf>());
    requestNextHop(nexthop);
    blue.pass(1);
    configure(neighbor, true);
    blue.pass(100);
    EXPECT_EQ(steps(), Times{0});
    configure(neighbor, false);
    blue.pass(5);
    EXPECT_EQ(steps(), (Times{0, 4}));
    configure(neighbor, true);
    blue.neighborIs(neighborOf(nexthop), false);  // as when its device goes down
    blue.pass(100);
    EXPECT_EQ(steps(), Times());

    view->configIs(Pelmo::make<Arp::Input::ConfigPerAfVrf>());
    blue.pass(5);
    EXPECT_EQ(steps(), (Times{0, 4}));
    view->configIs(config);
    blue.pass(100);
    EXPECT_EQ(steps(), Times());
    blue.client("bfd")->requestDel(nexthop);
  }
}

TEST_F(MonitoredNexthops, AMissingDeviceIsTriedAgainInTheNextStep) {
  auto const device = blue.devices->intfStatusAndDeviceNameDel(e2);
  requestNextHop(host);
  blue.pass(1);
  EXPECT_EQ(blue.monitors->mapFailed(), 1u);
  blue.devices->intfStatusAndDeviceNameIs(e2, device);
  blue.pass(4);
  EXPECT_EQ(steps(), Times{4});
}

TEST_F(MonitoredNexthops, EachClientCountsItsOwnTriggers) {
  for (auto const* const app : {"bfd", "urib"}) requestNextHop(host, app);
  blue.neighborIs(host, true);
  for (auto const* const app : {"bfd", "urib"}) {
    auto const before = blue.refresh->arpRefreshesSent();
    blue.client(app)->requestIs({host, 1});
    blue.pass(100);
    EXPECT_EQ(blue.refresh->arpRefreshesSent() - before, 5u) << app;
  }
}

TEST_F(MonitoredNexthops, ARaisedTriggerSendsFiveRefreshes) {
  std::vector<double> sent;
  auto const watch = blue.refresh->arpRefreshesSentChanged().watch(
      [&] { sent.push_back(std::round(10 * (Kuv::System::currentTime() - start)) / 10); });
  auto const after = [&](std::vector<double> const& raised, bool isStatic = false) {
    blue.neighborIs(host, true, isStatic);
    start = std::lround(Kuv::System::currentTime());
    sent.clear();
    for (auto const time : raised) {
      blue.pass(start + time - Kuv::System::currentTime());
      blue.client("bfd")->requestIs({host, ++trigger});
    }
    blue.pass(100);
    return sent;
  };
  requestNextHop(host);
  EXPECT_EQ(after({0}), (std::vector<double>{0.5, 1.5, 3.5, 7.5, 15.5}));
  EXPECT_EQ(after({0, 2}), (std::vector<double>{0.5, 1.5, 2.5, 3.5, 5.5, 9.5, 17.5}));
  EXPECT_EQ(after({0}, true), std::vector<double>());
}

// ---- the routing agent

struct RibNexthops : MonitoredNexthops {
  Ptr<Arp::RibNextHop::RequestSet> requestSetIs() {
    auto const set = Pelmo::make<Arp::RibNextHop::RequestSet>();
    blue.ribRequests->entityPtrIs("blue", set);
    return set;
  }
  // "10.0.2.9 Ethernet2" for a monitored next hop, "10.0.2.9 Ethernet2 answered" for a response
  Lines seen() {
    Kuv::activityManager().turn(0);  // a request set is processed in slices
    Lines lines;
    for (auto const& line : blue.shown()) {
      EXPECT_EQ(line.substr(line.size() - 4), " rib");
      lines.insert(line.substr(5, line.size() - 9));
    }
    for (auto const& nexthop : blue.answers->response())
      lines.insert(Kuv::format("{} {} answered", nexthop.ipGenAddr, nexthop.intfId));
    return lines;
  }
};

TEST_F(RibNexthops, AreMonitoredAndAnsweredWhileTheirNeighbourIsKnown) {
  Entry const moved{host.ipGenAddr, e3}, loopback{IpGenAddr("127.0.0.9"), e2}, indexed{IpGenAddr("fe80:0:2::9"), e2};
  Entry const linkLocal{IpGenAddr("fe80::9"), e2}, elsewhere{linkLocal.ipGenAddr, e3};
  Ptr<Arp::RibNextHop::RequestSet> set;
  struct Step {
    char const* what;
    std::function<void()> happens;
    Lines seen;
  };
  String const monitored = "10.0.2.9 Ethernet2", answered = monitored + " answered";
  String const monitored3 = "10.0.2.9 Ethernet3", answered3 = monitored3 + " answered";
  for (auto const& [what, happens, seen] : std::vector<Step>{
           {"the set comes after the VRF", [&] { set = requestSetIs(); }, {}},
           {"a next hop is requested", [&] { set->requestIs(host, 1); }, {monitored}},
           {"its neighbour is added", [&] { blue.neighborIs(host, true); }, {monitored, answered}},
           {"the value changes to 0", [&] { set->requestIs(host, 0); }, {monitored}},
           {"the value changes to 1", [&] { set->requestIs(host, 1); }, {monitored, answered}},
           {"the neighbour is removed", [&] { blue.neighborIs(host, false); }, {monitored}},
           {"the neighbour is added again", [&] { blue.neighborIs(host, true); }, {monitored, answered}},
           {"the host moves to Ethernet3, and the new request comes first",
            [&] { set->requestIs(moved, 1); },
            {monitored3, answered}},
           {"then the old request is removed", [&] { set->requestDel(host); }, {monitored3}},
           {"the request for Ethernet2 is added again", [&] { set->requestIs(host, 1); }, {monitored, answered}},
           {"the request for Ethernet2 is removed again", [&] { set->requestDel(host); }, {monitored3}},
           {"the neighbour on Ethernet3 is added", [&] { blue.neighborIs(moved, true); }, {monitored3, answered3}},
           {"the host moves to Ethernet2, and the old request is removed first", [&] { set->requestDel(moved); }, {}},
           {"then the new request is added", [&] { set->requestIs(host, 1); }, {monitored, answered}},
           {"a new state machine", [&] { blue.startMonitors(); }, {monitored, answered}},
           {"the set is replaced", [&] { (set = requestSetIs())->requestIs(moved, 1); }, {monitored3, answered3}},
           {"another entity replaces the set",
            [&] { blue.ribRequests->entityPtrIs("blue", Pelmo::make<Kuv::Entity>()); },
            {}},
           {"the set comes back", [&] { blue.ribRequests->entityPtrIs("blue", set); }, {monitored3, answered3}},
           {"the set is removed", [&] { blue.ribRequests->entityPtrDel("blue"); }, {}},
           {"an address that cannot be monitored",
            [&] {
              set = requestSetIs();
              set->requestIs(loopback, 1);
              blue.neighborIs(loopback, true);
            },
            {"127.0.0.9 Ethernet2 answered"}},
           {"the request for this address is removed", [&] { set->requestDel(loopback); }, {}},
           {"two hosts with one link-local address",
            [&] {
              set->requestIs(linkLocal, 1);
              set->requestIs(elsewhere, 1);
            },
            {"fe80::9 Ethernet2", "fe80::9 Ethernet3"}},
           {"one of them is known",
            [&] { blue.neighborIs(elsewhere, true); },
            {"fe80::9 Ethernet2", "fe80::9 Ethernet3", "fe80::9 Ethernet3 answered"}},
           {"the request for the known one is removed", [&] { set->requestDel(elsewhere); }, {"fe80::9 Ethernet2"}},
           {"the other request is removed, too", [&] { set->requestDel(linkLocal); }, {}},
           {"a link-local address with the kernel's index",
            [&] { set->requestIs(indexed, 1); },
            {"fe80:0:2::9 Ethernet2"}},
           {"the neighbour with the plain address is added",
            [&] { blue.neighborIs(neighborOf(indexed), true); },
            {"fe80:0:2::9 Ethernet2", "fe80:0:2::9 Ethernet2 answered"}},
           {"its device is removed, and then its neighbour",
            [&] {
              blue.devices->intfStatusAndDeviceNameDel(e2);
              blue.neighborIs(neighborOf(indexed), false);
            },
            {"fe80:0:2::9 Ethernet2"}}}) {
    SCOPED_TRACE(what);
    happens();
    EXPECT_EQ(this->seen(), seen);
  }
}

TEST_F(RibNexthops, ANewStateMachineHandlesEarlierChanges) {
  Entry const removed{IpGenAddr("10.0.2.3"), e2}, added{IpGenAddr("10.0.2.4"), e2}, silent{IpGenAddr("10.0.2.5"), e2};
  auto const set = requestSetIs();
  for (auto const& nexthop : {host, removed, silent}) {
    set->requestIs(nexthop, 1);
    blue.neighborIs(nexthop, true);
  }
  blue.monitors = nullptr;
  Lines left;
  auto const watch = blue.answers->responseChanged().watch(
      [&](Entry const& nexthop) { left.insert(nexthop.ipGenAddr.stringValue()); });
  set->requestDel(removed);
  set->requestIs(added, 1);
  blue.table->arpEntryDel({Blue::vrfId, silent.ipGenAddr, e2});
  blue.startMonitors();
  EXPECT_EQ(seen(),
            (Lines{"10.0.2.4 Ethernet2", "10.0.2.5 Ethernet2", "10.0.2.9 Ethernet2", "10.0.2.9 Ethernet2 answered"}));
  EXPECT_EQ(left, (Lines{"10.0.2.3", "10.0.2.5"}));
}

// ---- the agent's own requests

TEST_F(MonitoredNexthops, ANextHopStaysWhileAnyVrfRequestsIt) {
  for (bool const blueFirst : {true, false}) {
    for (bool const redEnds : {true, false}) {
      SCOPED_TRACE(Kuv::format("blue first {} red ends {}", blueFirst, redEnds));
      auto const red = blue.rib->vrfStatusIs("red"), ours = blue.rib->vrfStatus("blue");
      auto const other = blue.aggOpIntfId->vrfStatusIs("red");
      for (auto const& input : {red, ours, other}) input->nextHopIs(host);
      EXPECT_EQ(blue.shown(), (Lines{"blue 10.0.2.9 Ethernet2 aggOpIntfId", "blue 10.0.2.9 Ethernet2 rib"}));
      blue.aggOpIntfId->vrfStatusDel("red");

      std::function<void()> const blueLeaves = [&] { ours->nextHopDel(host); };
      std::function<void()> const redLeaves = [&] {
        redEnds ? void(blue.rib->vrfStatusDel("red")) : void(red->nextHopDel(host));
      };
      blueFirst ? blueLeaves() : redLeaves();
      EXPECT_EQ(blue.shown(), Lines{"blue 10.0.2.9 Ethernet2 rib"});
      blueFirst ? redLeaves() : blueLeaves();
      EXPECT_EQ(blue.shown(), Lines());
    }
  }
}

TEST_F(MonitoredNexthops, EachTriggerChangeAddsOne) {
  auto const nexthop = blue.rib->vrfStatus("blue")->nextHopIs(host);
  for (Kovnet::U64 const value : {7, 3, 9}) nexthop->triggerResolutionIs(value);
  EXPECT_EQ(blue.client("rib")->request(host).triggerResolution, 3u);
  EXPECT_EQ(blue.statusOf("blue")->nextHop(host)->triggerResolution(), 3u);
}

}  // namespace
}  // namespace MonitoredNexthopAgent
