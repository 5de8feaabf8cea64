// The agent is restarted, or its inputs are mounted late, mounted again, or replaced.
#include <algorithm>
#include <filesystem>

#include "Arp/test/Switch.h"

namespace Arp {
namespace {
// Restarts the agent, or replaces the entities it reads, and checks that only neighbours whose
// input really changed are touched. The tables and sw.left belong to the switch and outlive an
// agent, so the next agent finds the rows of the last one. To replace an input, a test deletes the
// entity at its path, creates a new one there, and calls mountsComplete(), which makes the agent
// take it up.
String const mac2 = "02:00:00:00:00:02", mac7 = "02:00:00:00:00:07";

struct Restart : WithEitherEngine {
  Switch sw;
  Restart() {
    sw.vrfIs("blue");
    sw.port("default", "Ethernet1", "10.0.1.1/24");
    sw.port("blue", "Ethernet2", "10.0.2.1/24");
    for (auto const addr : {".2", ".3"}) {
      sw.learn("default", "10.0.1" + String(addr), "Ethernet1", mac2);
      sw.learn("blue", "10.0.2" + String(addr), "Ethernet2", mac2);
    }
    sw.configure("Ethernet1", "10.0.1.7", mac7);
    sw.configure("Ethernet2", "10.0.2.7", mac7);
  }
  // The configured neighbours of both VRFs, and their learned ones, given by the last number of their addresses.
  static Lines neighbors(std::vector<String> const& learned) {
    // Three rows per VRF for two learned numbers: {"2", "3"} gives 2 static and 4 learned rows.
    // Hence the counts below: 6 for both VRFs, 3 once blue's are gone.
    Lines lines{"default 10.0.1.7 Ethernet1 " + mac7 + " static", "blue 10.0.2.7 Ethernet2 " + mac7 + " static"};
    for (auto const& addr : learned) {
      lines.push_back("default 10.0.1." + addr + " Ethernet1 " + mac2 + " learned");
      lines.push_back("blue 10.0.2." + addr + " Ethernet2 " + mac2 + " learned");
    }
    return lines;
  }
};

TEST_P(Restart, TheNextAgentAppliesMissedChangesAndNothingElse) {
  sw.start();
  ASSERT_TRUE(sw.shows(neighbors({"2", "3"})));
  sw.stop();
  EXPECT_EQ(sw.left, Lines());
  sw.in("default").ip("neigh del 10.0.1.3 dev Ethernet1");
  sw.in("blue").ip("neigh del 10.0.2.3 dev Ethernet2");
  sw.learn("default", "10.0.1.4", "Ethernet1", mac2);
  sw.learn("blue", "10.0.2.4", "Ethernet2", mac2);
  sw.pass(2);
  sw.start();
  ASSERT_TRUE(sw.shows(neighbors({"2", "4"})));
  sw.pass(60);
  std::sort(sw.left.begin(), sw.left.end());
  // Only the two neighbours deleted while no agent ran. A row that the new agent had withdrawn and
  // added again would be listed too.
  EXPECT_EQ(sw.left, (Lines{"blue 10.0.2.3 Ethernet2", "default 10.0.1.3 Ethernet1"}));

  // A third agent doesn't know blue's namespace yet when blue is removed.
  sw.stop();
  auto const namespaces = sw.mounted<KernelNetInfo::NsIdMap>("kni/global/nsMap");
  namespaces->nsMapDel({"blue"});
  sw.start();
  ASSERT_TRUE(sw.eventually([&] { return sw.agent->vrfRootSm() && sw.agent->vrfRootSm()->vrfRootHas("blue"); }));
  // As long as blue is active, its neighbours stay, even though its namespace can't be found.
  EXPECT_EQ(sw.shown().size(), 6u);
  sw.vrfs()->vrf("blue")->stateIs({});
  EXPECT_TRUE(sw.eventually([&] { return sw.shown().size() == 3u; }));
}

TEST_P(Restart, InputsThatAreMountedLateOrAgainAreUsed) {
  sw.start();
  // A failed mount must not build the agent. The clock moves on in shows(), and the agent then
  // starts normally.
  sw.runner->mountsComplete(Statehub::mountFailure_);
  EXPECT_FALSE(sw.agent->root());
  ASSERT_TRUE(sw.shows(neighbors({"2", "3"})));

  // The managers are compared by pointer: an additional input must reach the existing ones, not
  // cause new ones.
  auto const managers = [&] {
    auto const blue = sw.agent->vrfRootSm()->vrfRoot("blue");
    return std::vector{sw.agent->root()->manager(Kovnet::ipv4()), blue->manager(Kovnet::ipv4())};
  };
  auto const before = managers();
  auto const proxy = sw.at<InputConfig>(Cell::path("arp/input/config/local/proxy", 0));
  proxy->vrfIs("blue");
  sw.runner->mountsComplete(Statehub::mountSuccess_);
  EXPECT_TRUE(proxy->vrfHas("blue"));
  EXPECT_EQ(managers(), before);

  sw.services.stateDatabase->entityDel("arp/config");
  auto const config = sw.at<Config>("arp/config");
  sw.runner->mountsComplete(Statehub::mountSuccess_);
  sw.pass(60);
  for (auto const& root : {Ptr<VrfRoot>(sw.agent->root()), sw.agent->vrfRootSm()->vrfRoot("blue")}) {
    // Which manager holds the inputs depends on the engine. Both VRFs must refer to the new
    // configuration object, not to the deleted one.
    auto const& inputs = byFib ? root->arpManager()->in.active : root->arpStatusManager()->in.active;
    EXPECT_EQ(inputs.arpManagerConfig, config->arpManagerConfig()) << root->in.vrf.vrfName;
  }
  EXPECT_TRUE(sw.agent->agentRunMode()->isActive());
  EXPECT_EQ(sw.left, Lines());
  ASSERT_TRUE(sw.shows(neighbors({"2", "3"})));
}

TEST_P(Restart, ANewIpv4ManagerKeepsTheIpv6Neighbours) {
  // Link down also drops blue's IPv4 neighbours, so the three rows awaited below are those of
  // default.
  sw.in("blue").ip("link set Ethernet2 down");  // without IPv6 addresses
  sw.configure("Ethernet2", "fe80::7", mac7);
  sw.start();
  ASSERT_TRUE(sw.eventually([&] { return sw.shown().size() == 3; }));
  sw.pass(10);
  sw.services.stateDatabase->entityDel("routing/attached-host/config");  // only IPv4 managers read it
  sw.at<HostInject::HostInjectConfig>("routing/attached-host/config");
  sw.runner->mountsComplete(Statehub::mountSuccess_);
  sw.pass(10);
  sw.in("blue").ip("link set Ethernet2 up");
  // The configuration of fe80::7 hasn't changed since the IPv4 manager was replaced, so it gets
  // here only if the IPv6 side still knows it.
  EXPECT_TRUE(sw.eventually([&] { return sw.inKernel("blue", "fe80::7", mac7); }));
}

TEST_P(Restart, FailedMountsAreRetried) {
  // While this manager holds a path that the agent must write, the agent's own mount of it fails.
  auto const other = Pelmo::make<KuvSharedMem::EntityManager>("/run/switch");  // another process
  auto const path = "routing/attachedRouteStatus";
  ASSERT_TRUE(other->doMount(path, Kuv::typeName<Routing::AttachedRouteStatus>(), {true, {}}));
  auto const summary = "routing/routeSummary/arp";  // needed only with byFib
  ASSERT_TRUE(other->doMount(summary, Kuv::typeName<Routing::RouteSummary::AllVrfRouteSummary>(), {true, {}}));
  sw.start();
  sw.pass(20);
  EXPECT_FALSE(sw.agent->isBuilt());
  other->doUnmount(path);
  // With byFib, two paths are held. Releasing the first one must not be enough to build the agent.
  if (byFib) {
    sw.pass(20);
    EXPECT_FALSE(sw.agent->isBuilt());
    other->doUnmount(summary);
  }
  sw.pass(5);
  ASSERT_TRUE(sw.shows(neighbors({"2", "3"})));
}

TEST_P(Restart, AVrfThatIsMissingInANewListOfVrfsIsRemoved) {
  sw.start();
  ASSERT_TRUE(sw.shows(neighbors({"2", "3"})));
  auto const manager = sw.agent->root()->manager(Kovnet::ipv4());
  auto const blue = sw.agent->vrfRootSm()->vrfRoot("blue")->manager(Kovnet::ipv4());
  auto const list = Cell::path("ip/vrf/status/local", 0);
  // vrfs() looks up the path anew in each call, so the first call after entityDel() creates the
  // new list. It is filled before mountsComplete(), because a VRF that isn't in it by then counts
  // as removed.
  auto const exchangeList = [&](Lines const& vrfs) {
    sw.services.stateDatabase->entityDel(list);
    for (VrfName const vrf : vrfs) {
      sw.vrfs()->vrfIs(vrf)->networkNamespaceIs(vrf);
      sw.vrfs()->vrf(vrf)->stateIs(Ip::active);
    }
    sw.runner->mountsComplete(Statehub::mountSuccess_);
    sw.pass(1);
  };
  exchangeList({"default", "blue"});
  EXPECT_EQ(sw.agent->vrfRootSm()->vrfRoot("blue")->manager(Kovnet::ipv4()), blue);
  EXPECT_EQ(sw.left, Lines());
  exchangeList({"default"});
  EXPECT_TRUE(sw.eventually([&] { return sw.shown().size() == 3; })) << testing::PrintToString(sw.shown());
  EXPECT_TRUE(sw.eventually([&] { return !sw.agent->vrfRootSm()->vrfRootHas("blue"); }));
  EXPECT_FALSE(sw.at<InputStatus>("arp/input/status")->vrfHas("blue"));
  // No VRF may be left waiting for a restart that can't finish, as blue no longer exists.
  EXPECT_TRUE(sw.agent->reconcileSm()->restartingVrfV4().empty());
  EXPECT_EQ(sw.agent->root()->manager(Kovnet::ipv4()), manager);
}

TEST_P(Restart, NeighboursUnderUnusedVrfIdsAreRemoved) {
  // Writes directly into the agent's table, before there is an agent, like a row left by an
  // earlier one.
  auto const entry = [&](VrfId vrfId) {
    sw.table->arpEntryIs({{vrfId, IpAddr("10.0.9.9"), IntfId("Ethernet2")}, EthAddr(mac2), false, 1});
  };
  sw.vrfIds->vrfIs({502, "blue"});   // its former id
  sw.vrfIds->vrfIs({503, "later"});  // a VRF that doesn't exist yet
  for (VrfId const vrfId : {501, 502, 503}) entry(vrfId);
  // Created apart from start(), so that the watch is in place before the agent runs and no message
  // is missed.
  auto const agent = Pelmo::make<Agent>();
  Lines removed;
  auto const watch = agent->attHostV4DelDispatcher()->dispatchChanged().watch(
      [&removed, &host = agent->attHostV4DelDispatcher()->attHost] {
        removed.push_back(Kuv::format("{} {}", host.vrfId, host.prefix));
      });
  sw.start(agent);
  auto wanted = neighbors({"2", "3"});
  // 503 has a name, so its row is kept for a VRF that may still come. 501 has no name, and blue
  // now has another id than 502, so their rows go.
  wanted.push_back("later 10.0.9.9 Ethernet2 " + mac2 + " learned");
  ASSERT_TRUE(sw.shows(wanted));
  std::sort(removed.begin(), removed.end());
  EXPECT_EQ(removed, (Lines{"501 0.0.0.0/255", "502 0.0.0.0/255"}));
}

TEST_P(Restart, AVrfThatIsNoLongerActiveLosesItsNeighbours) {
  sw.start();
  ASSERT_TRUE(sw.shows(neighbors({"2", "3"})));
  sw.stop();
  sw.vrfs()->vrf("blue")->stateIs({});
  sw.start();
  EXPECT_TRUE(sw.eventually([&] { return sw.shown().size() == 3; }));
}

TEST_P(Restart, ARemovedVrfMayKeepItsIdForAMoment) {
  sw.start();
  ASSERT_TRUE(sw.shows(neighbors({"2", "3"})));
  sw.stop();
  sw.vrfDel("blue");  // the mirror withdraws its id a second later
  sw.start();
  // At the start, blue's id still has a name, like "later" in the test above, whose row is kept.
  // Blue's rows must go once the id is withdrawn.
  EXPECT_TRUE(sw.eventually([&] { return sw.shown().size() == 3; }));
}

TEST_P(Restart, ANewDirectoryOfWritersAddsItsNeighboursAndRemovesNone) {
  sw.start();
  ASSERT_TRUE(sw.shows(neighbors({"2", "3"})));
  sw.services.stateDatabase->entityDel("arp/input/config");
  auto const writer = Pelmo::make<InputConfig>();
  writer->sourceIs(50);
  // The new directory holds just this one neighbour. The six known before aren't in it and must
  // stay all the same, which makes seven rows.
  writer->vrfIs("blue")->ipv4Is(InputConfigEntry{IpGenAddr("10.0.2.8"), IntfId("Ethernet2"), EthAddr(mac7), 50, 0});
  sw.at<Kuv::Dir>("arp/input/config")->entityPtrIs("static", writer);
  sw.runner->mountsComplete(Statehub::mountSuccess_);
  auto all = neighbors({"2", "3"});
  all.push_back("blue 10.0.2.8 Ethernet2 " + mac7 + " static");
  ASSERT_TRUE(sw.shows(all));
  EXPECT_EQ(sw.left, Lines());
}

// When its inputs are replaced, the input pipeline restarts a few turns later. Meanwhile, a VRF may be processed.
TEST_P(Restart, ANewTableOfInstalledNeighboursAffectsNoNeighbour) {
  sw.start();
  ASSERT_TRUE(sw.shows(neighbors({"2", "3"})));
  sw.services.stateDatabase->entityDel("arp/input/status");
  auto const inputStatus = sw.at<InputStatus>("arp/input/status");
  // Has blue processed while the new status is still empty. That must not be taken to mean that
  // blue has no neighbours.
  sw.agent->vrfRootSm()->lookAt("blue");
  sw.runner->mountsComplete(Statehub::mountSuccess_);
  EXPECT_TRUE(sw.eventually([&] {
    auto const blue = inputStatus->vrf("blue");
    return blue && blue->ipv4Has(IntfId("Ethernet2"));
  }));
  sw.pass(60);
  EXPECT_TRUE(sw.shows(neighbors({"2", "3"})));
  EXPECT_EQ(sw.left, Lines());
}

// Looks only for open descriptors and tables. Objects that keep each other alive are found by the sanitizers.
TEST_P(Restart, ManyAgentsLeaveNothingOpen) {
  auto const open = [] {  // descriptors, and tables in memory
    std::ifstream maps("/proc/self/maps");
    // Reading the directory takes a descriptor itself. It is counted in each call, so it cancels
    // out in the comparison.
    std::filesystem::directory_iterator const descriptors("/proc/self/fd");
    std::ptrdiff_t tables = 0;
    for (String line; std::getline(maps, line);) tables += line.find("/run/switch/") != String::npos;
    return std::pair(std::distance(begin(descriptors), end(descriptors)), tables);
  };
  auto const openAfter = [&](int agents) {
    while (agents--) {
      sw.start();
      EXPECT_TRUE(sw.shows(neighbors({"2", "3"})));
      sw.stop();
    }
    return open();
  };
  Pelmo::standardError();  // opened now, instead of with the first message
  // The first agent may open things that stay open for the whole process, so the count after it is
  // the baseline. One descriptor lost per agent would then show as 100 more.
  auto const afterTheFirst = openAfter(1);
  EXPECT_EQ(openAfter(100), afterTheFirst);
}

INSTANTIATE_TEST_SUITE_P(Engine, Restart, testing::Bool(), engineName);

}  // namespace
}  // namespace Arp
