// Tests next-hop requests with the whole agent, from the tables of other agents to the network and back.
#include <fmt/format.h>

#include <algorithm>

#include "Arp/test/Switch.h"

namespace Arp {
namespace {

// The VRF "blue" has Ethernet2 with a host.
struct Nexthops : testing::Test {
  // The switch under test, with the simulated hosts, the kernel namespaces and the agent that each
  // test starts itself, so a test can prepare state before the agent first sees it.
  Switch sw;
  Ptr<KuvSharedMem::EntityManager> const clients = Pelmo::make<KuvSharedMem::EntityManager>("/run/switch");
  // Both are addresses of the one host that blueIs() connects. host6 takes its interface from
  // host, so host must be declared first.
  NexthopEntry const host{IpGenAddr("10.0.2.9"), IntfId("Ethernet2")}, host6{IpGenAddr("2001:db8::9"), host.intfId};

  // A link-local next hop, in its plain form and with the kernel's index of its interface.
  NexthopEntry const plain{IpGenAddr("fe80::9"), host.intfId};
  // A copy of the plain form until the constructor puts the index in, which is known only once the
  // host is connected.
  NexthopEntry indexed = plain;

  // blueIs() must come first, because hosts.back() is the host that it adds.
  Nexthops() {
    blueIs();
    // With ifIndex 26 this gives fe80:0:1a::9. The index fills the third group in hexadecimal, so
    // it must fit in 16 bits.
    indexed.ipGenAddr = IpGenAddr(fmt::format("fe80:0:{:x}::9", sw.hosts.back().port.ifIndex));
  }
  // Stands apart from the constructor because one test deletes the VRF and builds it a second
  // time. The first list holds the switch's addresses, the second the host's.
  void blueIs() {
    sw.vrfIs("blue");
    sw.host("blue", "Ethernet2", "10.0.2.1/24 2001:db8::1/64", "10.0.2.9/24 2001:db8::9/64 fe80::9/64");
  }
  Ptr<ProactiveArp::ClientConfig> client(String const& app) {  // as its own process writes it
    auto const path = "arp/proactive/config/" + app;
    // Mounted at the first call for a client; later calls return the same table, so requests of
    // one test add up.
    if (!clients->getEntity(path)) clients->doMount(path, "Arp::ProactiveArp::ClientConfig", {true, {}});
    return boost::static_pointer_cast<ProactiveArp::ClientConfig>(clients->getEntity(path));
  }
  bool isKnown(NexthopEntry const& nexthop, String const& vrf = "blue") {
    // The space at the end closes the interface name, so that Ethernet2 doesn't match a line for
    // Ethernet20.
    auto const start = Kuv::format("{} {} {} ", vrf, nexthop.ipGenAddr, nexthop.intfId);
    auto const lines = sw.shown();
    return std::any_of(lines.begin(), lines.end(), [&](String const& line) { return line.find(start) == 0; });
  }
  // Waits until the agent shows the neighbour. On a timeout it records the kernel's neighbours and
  // the agent's lines itself, so callers need only ASSERT_TRUE to stop.
  bool isResolved(NexthopEntry const& nexthop, String const& vrf = "blue") {
    if (sw.eventually([&] { return isKnown(nexthop, vrf); })) return true;
    ADD_FAILURE() << sw.in(vrf).ip("neigh show") << testing::PrintToString(sw.shown());
    return false;
  }
  Ptr<MonitoredNexthop::VrfStatusDir> statuses() {
    return sw.at<MonitoredNexthop::VrfStatusDir>("arp/monitorednexthop/vrf/status");
  }
  // The result is null while the VRF has no set of responses, and tests use that as a condition.
  Ptr<RibNextHop::ResponseSet> answers(String const& vrf) {
    return sw.at<RibNextHop::ResponseDir>("arp/ribNextHop/response")->vrf(vrf);
  }
  // Goes through the running agent's root for "blue", so it may be called only after the VRF is
  // being served.
  U32 sent() { return sw.agent->vrfRootSm()->vrfRoot("blue")->monitoredNexthopSm()->sent(); }
};

TEST_F(Nexthops, AreResolvedAlsoWhileTheVrfWaitsForItsRoutes) {
  for (bool const ready : {false, true}) {
    SCOPED_TRACE(ready);
    sw.fibReadyIs("blue", ready);
    sw.start();
    for (auto const& nexthop : {host, host6}) {
      client("bfd")->requestIs({nexthop, 0});
      ASSERT_TRUE(isResolved(nexthop));
      EXPECT_TRUE(statuses()->vrfStatus("blue")->nextHop(nexthop)->clientHas("bfd"));
    }
    // Both neighbours are known now, so the count must stand still: a resolved next hop isn't
    // asked for again without a reason.
    auto const before = sent();
    sw.pass(200);
    EXPECT_EQ(sent(), before);
    for (auto const& nexthop : {host, host6}) {
      // Emptied before the deletion, so that a line in it proves that the agent has noticed.
      // Otherwise isResolved() could succeed at once on the old entry.
      sw.left.clear();
      sw.in("blue").ip("neigh del " + nexthop.ipGenAddr.stringValue() + " dev Ethernet2");
      ASSERT_TRUE(sw.eventually([&] { return !sw.left.empty(); }));
      ASSERT_TRUE(isResolved(nexthop));
      client("bfd")->requestDel(nexthop);
    }
    sw.stop();
    // Flushed only after the agent has stopped, so the second round begins without neighbours and
    // must resolve them itself.
    sw.in("blue").ip("neigh flush all");
  }
}

TEST_F(Nexthops, ARaisedTriggerRefreshesTheNeighbourOnTheWire) {
  sw.start();
  for (auto const& nexthop : {host, host6, indexed}) {
    // A request in the indexed form shows up under the plain address, both in the agent's output
    // and on the wire.
    auto const neighbor = nexthop == indexed ? plain : nexthop;
    client("bfd")->requestIs({nexthop, 0});
    ASSERT_TRUE(isResolved(neighbor));
    // Recording starts after the first resolution, whose frames would otherwise be counted as
    // refreshes.
    Recorder wire(sw.hosts.back().port);
    client("bfd")->requestIs({nexthop, 1});
    auto const refreshes = [&] {
      auto frames = wire.sent(nexthop.ipGenAddr.isV4() ? Frame::request : Frame::solicitation);
      // Keeps only frames that ask for this address and go to the broadcast MAC, for IPv6 too. The
      // kernel's own probes of a neighbour it already knows go to that neighbour's MAC and drop
      // out.
      std::erase_if(frames, [&](Frame const& frame) {
        return frame.target != neighbor.ipGenAddr || frame.destination != EthAddr("ff:ff:ff:ff:ff:ff");
      });
      return frames.size();
    };
    EXPECT_TRUE(sw.eventually([&] { return refreshes() == 1; }));
    sw.pass(30);
    // One frame comes first and four more follow while the time passes, five in total. A sixth
    // would fail as well as a missing one.
    EXPECT_EQ(refreshes(), 5u) << Kuv::text(wire.frames());
  }
}

TEST_F(Nexthops, AConfiguredNeighbourKeepsItsMac) {
  String const mac = "02:00:00:00:00:07";
  // No host has this address, so the kernel's entry stays INCOMPLETE for as long as the agent
  // tries to resolve it.
  NexthopEntry const silent{IpGenAddr("10.0.2.7"), host.intfId};
  sw.start();
  client("bfd")->requestIs({silent, 0});
  ASSERT_TRUE(sw.eventually([&] { return sw.inKernel("blue", "10.0.2.7", "INCOMPLETE"); }));
  sw.configure("Ethernet2", "10.0.2.7", mac);
  ASSERT_TRUE(sw.eventually([&] { return sw.inKernel("blue", "10.0.2.7", mac + " PERMANENT"); }));
  // The request still stands during this time, so the agent has every occasion to overwrite the
  // permanent entry and must not.
  sw.pass(100);
  EXPECT_TRUE(sw.inKernel("blue", "10.0.2.7", mac + " PERMANENT"));
  sw.unconfigure("Ethernet2", "10.0.2.7");
  EXPECT_TRUE(sw.eventually([&] { return sw.inKernel("blue", "10.0.2.7", "INCOMPLETE"); }));
}

TEST_F(Nexthops, AreResolvedInTheVrfOfTheirInterfaceWhicheverPartComesLast) {
  auto const names = sw.at<Vrf::VrfIdMap::NameToIdMapWrapper>(Cell::path("vrf/vrfNameStatus", 0))->nameToIdMapIs();
  auto const namespaces = sw.mounted<KernelNetInfo::NsIdMap>("kni/global/nsMap");
  // The id and the namespace entry are saved before they are removed, so that each round can put
  // back exactly the same values.
  auto const vrfId = names->vrfNameToId("blue");
  auto const ns = namespaces->nsMap({"blue"});
  // The indexes used in the orders below: 0 is the VRF's id, 1 its namespace, 2 the switch's
  // address on the interface, 3 the client's request.
  std::vector<std::function<void(bool there)>> const parts{
      [&](bool there) { there ? names->vrfNameToIdIs("blue", vrfId) : void(names->vrfNameToIdDel("blue")); },
      [&](bool there) { there ? void(namespaces->nsMapIs(ns)) : void(namespaces->nsMapDel(ns.key)); },
      [&](bool there) {
        sw.in("blue").ip(String("address ") + (there ? "add" : "del") + " 10.0.2.1/24 dev Ethernet2");
      },
      [&](bool there) {
        there ? void(client("bfd")->requestIs({host, 0})) : void(client("bfd")->requestDel(host));
      }};
  for (auto const part : {0, 1, 2}) parts[part](false);
  sw.start();
  // Six of the 24 possible orders, chosen so that each of the four parts comes last at least once.
  for (auto const& order : std::vector<std::vector<int>>{
           {0, 1, 2, 3}, {1, 2, 3, 0}, {2, 3, 0, 1}, {3, 0, 1, 2}, {3, 2, 1, 0}, {2, 0, 3, 1}}) {
    SCOPED_TRACE(testing::PrintToString(order));
    for (int const part : order) {
      // Checked before each part is added, the last included: three parts of four must not be
      // enough.
      EXPECT_FALSE(isKnown(host));
      parts[part](true);
      sw.pass(0.1);
    }
    ASSERT_TRUE(isResolved(host));
    for (int const part : order) parts[part](false);
    sw.vrfs()->vrf("blue")->stateIs({});  // otherwise the VRF would stay served without these parts
    ASSERT_TRUE(sw.eventually([&] { return !sw.agent->vrfRootSm()->vrfRoot("blue"); }));
    // Set back only once the agent has dropped its root for the VRF, so that the next round starts
    // from nothing.
    sw.vrfs()->vrf("blue")->stateIs(Ip::active);
    sw.in("blue").ip("neigh flush all");
    ASSERT_TRUE(sw.eventually([&] { return !isKnown(host); }));
  }
}

TEST_F(Nexthops, FollowTheirInterfaceToAnotherVrfAndHoldNoNamespace) {
  sw.vrfIs("red");
  sw.start();
  client("bfd")->requestIs({host, 0});
  ASSERT_TRUE(isResolved(host));
  sw.in("blue").ip("link set Ethernet2 netns red");
  // Linux drops the addresses of an interface and takes it down when it moves to another
  // namespace, so both are set again.
  sw.in("red").ip("address add 10.0.2.1/24 dev Ethernet2");
  sw.in("red").ip("link set Ethernet2 up");
  ASSERT_TRUE(isResolved(host, "red"));
  EXPECT_TRUE(statuses()->vrfStatus("blue")->nextHop().empty());

  sw.vrfDel("red");
  sw.namespaces.erase("red");
  // Linux destroys a namespace when its last user lets go, and with it the virtual link whose
  // other end is the host's eth0. If the agent still held the namespace, eth0 would stay.
  ASSERT_TRUE(sw.eventually([&] { return sw.hosts.back().in.ip("-br link show").find("eth0") == String::npos; }));
  EXPECT_FALSE(statuses()->vrfStatusHas("red"));
  sw.vrfDel("blue");
  sw.namespaces.erase("blue");
  sw.hosts.clear();
  blueIs();
  // The request of bfd was never withdrawn, so the rebuilt interface must be resolved without a
  // new one.
  EXPECT_TRUE(isResolved(host));
}

TEST_F(Nexthops, ARestartedAgentFindsWhatHasChangedMeanwhile) {
  auto const requests = sw.at<Kuv::Dir>("arp/ribNextHop/request");
  auto const set = Pelmo::make<RibNextHop::RequestSet>();
  requests->entityPtrIs("blue", set);
  requests->entityPtrIs("red", Pelmo::make<RibNextHop::RequestSet>());
  sw.vrfIs("red");
  sw.start();
  NexthopEntry const removed{IpGenAddr("10.0.2.3"), host.intfId}, silent{IpGenAddr("10.0.2.4"), host.intfId};
  for (auto const& nexthop : {host, removed, silent}) {
    sw.learn("blue", nexthop.ipGenAddr.stringValue(), "Ethernet2", "02:00:00:00:00:03");
    set->requestIs(nexthop, 1);
  }
  ASSERT_TRUE(sw.eventually([&] { return answers("blue") && answers("blue")->response().size() == 3; }));
  EXPECT_TRUE(answers("red") && statuses()->vrfStatusHas("red"));

  Lines left;
  // Watches only from here on, after all three answers are there, so that the list holds just what
  // the restart changes.
  auto const watch = answers("blue")->responseChanged().watch(
      [&](NexthopEntry const& nexthop) { left.push_back(nexthop.ipGenAddr.stringValue()); });
  sw.stop();
  EXPECT_EQ(statuses()->vrfStatus("blue")->nextHop().size(), 3u);
  // While the agent is down, one request goes, one comes, one neighbour disappears and one VRF is
  // deleted. No notification reaches it, so it must compare the state at its start.
  set->requestDel(removed);
  set->requestIs(host6, 1);
  sw.in("blue").ip("neigh del 10.0.2.4 dev Ethernet2");
  sw.vrfDel("red");
  sw.start();
  ASSERT_TRUE(isResolved(host6));
  EXPECT_TRUE(sw.eventually([&] { return !answers("blue")->responseHas(silent); }));
  // Answers remain for host and host6. The statuses below number three, because silent is still
  // requested although it has no neighbour any more.
  EXPECT_EQ(answers("blue")->response().size(), 2u);
  EXPECT_EQ(statuses()->vrfStatus("blue")->nextHop().size(), 3u);
  EXPECT_FALSE(answers("red") || statuses()->vrfStatusHas("red"));
  EXPECT_EQ(std::count(left.begin(), left.end(), "10.0.2.9"), 0);
}

TEST_F(Nexthops, ALinkLocalNextHopIsResolvedAgainInEitherForm) {
  sw.start();
  for (auto const& nexthop : {plain, indexed}) {
    SCOPED_TRACE(nexthop.ipGenAddr.stringValue());
    client("bfd")->requestIs({nexthop, 0});
    ASSERT_TRUE(isResolved(plain));
    sw.left.clear();
    sw.in("blue").ip("neigh del fe80::9 dev Ethernet2");
    ASSERT_TRUE(sw.eventually([&] { return !sw.left.empty(); }));
    ASSERT_TRUE(isResolved(plain));
    client("bfd")->requestDel(nexthop);
    // Lets the agent see the withdrawal before the neighbour goes. Otherwise it could resolve the
    // address once more and the wait below might not end.
    sw.pass(0.1);
    sw.in("blue").ip("neigh del fe80::9 dev Ethernet2");
    ASSERT_TRUE(sw.eventually([&] { return !isKnown(plain); }));
  }
}

}  // namespace
}  // namespace Arp
