// Tests the capacity limits with the whole agent on a test switch.
#include <filesystem>

#include "Arp/test/Switch.h"
#include "Kovkit/test/Slices.h"

namespace Arp {
namespace {

// A switch with the VRFs red and blue, and the port Ethernet1 in red with a capacity of 3. A host
// number is the last byte of the IPv4 address and the last digit of the MAC address, so it must
// have one digit when it is passed to learn; 1 is the port itself.
struct LimitedPort : testing::Test {
  LimitedPort() {
    Kuv::logSinkIs([this](int, std::string_view line) { log.emplace_back(line); });
    for (auto const* vrf : {"red", "blue"}) sw.vrfIs(vrf);
    sw.port("red", "Ethernet1", "10.0.1.1/24");
    sw.at<Config>("arp/config")->arpIntfConfigIs("Ethernet1")->arpCacheCapacityIs(ArpCacheCapacity{3});
  }
  ~LimitedPort() override {
    // The members are destroyed after this body, log before sw. A line logged while the switch
    // goes down must no longer reach the first sink, which writes to log.
    Kuv::logSinkIs([](int, std::string_view) {});
  }
  void learn(VrfName const& vrf, int host) {
    sw.learn(vrf, address(host), "Ethernet1", "02:00:00:00:00:0" + std::to_string(host));
  }
  static String address(int host) { return "10.0.1." + std::to_string(host); }
  std::size_t counted() {
    auto const status = sw.agent->mounts()->cacheCapacityStatus()->arpIntfStatus(IntfId("Ethernet1"));
    // Without a status for the port, the count is 0, so the tests can poll this from the start.
    return status ? status->cacheEntry().size() : 0;
  }
  bool inKernel(VrfName const& vrf, int host) { return sw.inKernel(vrf, address(host), "lladdr"); }
  Switch sw;
  Lines log;
};

TEST_F(LimitedPort, TheFourthHostDoesNotStay) {
  sw.start();
  for (int host = 2; host <= 4; ++host) learn("red", host);
  ASSERT_TRUE(sw.eventually([&] { return counted() == 3; }));
  // The host comes back after its deletion, and must be deleted a second time.
  for (int again = 0; again < 2; ++again) {
    learn("red", 5);
    EXPECT_TRUE(sw.eventually([&] { return !inKernel("red", 5) && sw.shown().size() == 3; }));
  }
  EXPECT_EQ(counted(), 3u);
  // One line for the whole run, although host 5 exceeded the capacity twice.
  ASSERT_EQ(log.size(), 1u) << testing::PrintToString(log);
  EXPECT_NE(log[0].find("ARP_CACHE_CAPACITY_REACHED"), String::npos);

  // A requested next hop stays.
  auto const nexthops = Pelmo::make<RibNextHop::RequestSet>();
  // Requested before host 6 is learned: the three places are taken, so it can stay only as a next
  // hop.
  nexthops->requestIs({IpGenAddr(address(6)), IntfId("Ethernet1")}, 1);
  sw.at<Kuv::Dir>("arp/ribNextHop/request")->entityPtrIs("red", nexthops);
  learn("red", 6);
  // Long enough for several retries at ten-second intervals, so a wrong deletion would show.
  sw.pass(30);
  EXPECT_TRUE(inKernel("red", 6));
  // What is recorded from here on belongs to the next agent.
  sw.left.clear();

  // The next agent counts again, and logs again that the capacity is reached.
  sw.stop();
  sw.start();
  ASSERT_TRUE(sw.eventually([&] { return counted() == 3; }));
  sw.pass(30);
  // The log is not cleared in between, so this is one line from each agent.
  EXPECT_EQ(log.size(), 2u);
  EXPECT_EQ(sw.left, Lines()) << "the neighbour stays, because it is still a next hop";
}

TEST_F(LimitedPort, TheNextAgentKnowsTheNextHopsBeforeItCounts) {
  // Tasks yield after each item, which pulls the reading of next hops and the counting of
  // neighbours as far apart as possible.
  Kovkit::SlicesOfOne const slices;
  auto const nexthops = Pelmo::make<RibNextHop::RequestSet>();
  sw.at<Kuv::Dir>("arp/ribNextHop/request")->entityPtrIs("red", nexthops);
  for (int host = 2; host <= 4; ++host) {
    nexthops->requestIs({IpGenAddr(address(host)), IntfId("Ethernet1")}, 1);
    learn("red", host);
  }
  sw.start();
  ASSERT_TRUE(sw.eventually([&] { return sw.shown().size() == 3; }));
  sw.pass(30);
  sw.stop();
  sw.start();
  sw.pass(30);
  // Three neighbours fill the capacity of 3. Had either agent counted them before it knew that
  // they are next hops, it would have logged that the capacity is reached.
  EXPECT_EQ(log, Lines());
}

// The namespace disappears while the next hops are still being read, which takes several turns of the event loop.
TEST_F(LimitedPort, NoLimitStartsInANamespaceThatIsGone) {
  Kovkit::SlicesOfOne const slices;
  auto const nexthops = Pelmo::make<RibNextHop::RequestSet>();
  sw.at<Kuv::Dir>("arp/ribNextHop/request")->entityPtrIs("red", nexthops);
  for (int host = 2; host <= 20; ++host) nexthops->requestIs({IpGenAddr(address(host)), IntfId("Ethernet1")}, 1);
  sw.start();
  auto const red = [&] { return sw.agent->vrfRootSm() ? sw.agent->vrfRootSm()->vrfRoot("red") : nullptr; };
  // Advances turn by turn, to stop as soon as the state machine exists and before it has read all
  // 19 requests.
  ASSERT_TRUE(Net::eventually([&] {
    Kuv::activityManager().turn(0);
    return red() && red()->monitoredNexthopSm();
  }));
  sw.mounted<KernelNetInfo::NsIdMap>("kni/global/nsMap")->nsMapDel({"red"});
  sw.pass(1);
  // The next hops have been read to the end, so the vrfCtx isn't missing merely because the
  // reading is unfinished.
  EXPECT_TRUE(red()->monitoredNexthopSm()->ribNexthopSm()->reviewedOnce());
  EXPECT_FALSE(sw.agent->cacheCapacitySm()->all()->vrfCtxHas(red()->in.vrf.vrfId));
}

TEST_F(LimitedPort, RestoresRowsOnceMemoryIsFree) {
  auto const config = sw.at<Config>("arp/config")->arpIntfConfig("Ethernet1");
  // The hosts are learned without a limit, so that all three are waiting in the table when the
  // limit comes back.
  config->arpCacheCapacityIs({});
  sw.start();
  for (int host = 2; host <= 4; ++host) learn("red", host);
  ASSERT_TRUE(sw.eventually([&] { return sw.shown().size() == 3; }));
  Net::run("mount -o remount,size=100M tmpfs /run");  // without "tmpfs", mount repeats options that a user may not set
  // Writing 200M into 100M fails once the file system is full, which is intended; "true" hides the
  // exit status.
  Net::run("sh -c 'head -c 200M /dev/zero > /run/ballast; true'");
  config->arpCacheCapacityIs(ArpCacheCapacity{3});
  ASSERT_TRUE(sw.eventually([&] { return counted() == 3; }));
  auto const rows = [&] { return sw.agent->mounts()->cacheCapacityStatus()->arpCacheEntry().size(); };
  // The neighbours are counted, but their rows find no room.
  EXPECT_EQ(rows(), 0u);
  std::filesystem::remove("/run/ballast");
  // Neither the neighbours nor the configuration change after the file is removed, so the agent
  // has to write the rows on its own initiative.
  EXPECT_TRUE(sw.eventually([&] { return rows() == 3; }));
}

TEST_F(LimitedPort, TheLimitMovesWithThePort) {
  sw.fibReadyIs("red", false);  // the VRF still waits for its routes
  sw.start();
  for (int host = 2; host <= 4; ++host) learn("red", host);
  ASSERT_TRUE(sw.eventually([&] { return counted() == 3; }));
  learn("red", 5);
  EXPECT_TRUE(sw.eventually([&] { return !inKernel("red", 5); }));

  sw.in("red").ip("link set Ethernet1 netns blue");
  // Linux drops the addresses of a device and takes it down when it moves to another namespace, so
  // both are set again.
  sw.in("blue").ip("address add 10.0.1.1/24 dev Ethernet1");
  sw.in("blue").ip("link set Ethernet1 up");
  // Must be seen before hosts are learned in blue; otherwise the next wait for 3 could be
  // satisfied by the old count.
  ASSERT_TRUE(sw.eventually([&] { return counted() == 0; }));
  for (int host = 2; host <= 4; ++host) learn("blue", host);
  ASSERT_TRUE(sw.eventually([&] { return counted() == 3; }));
  learn("blue", 5);
  EXPECT_TRUE(sw.eventually([&] { return !inKernel("blue", 5); }));
  sw.vrfDel("blue");
  EXPECT_TRUE(sw.eventually([&] { return counted() == 0; }));
}

TEST_F(LimitedPort, TheLimitFollowsTheVrfAndTheConfiguration) {
  sw.start();
  sw.pass(1);
  sw.vrfDel("red");
  // Waits until the agent has noticed the deletion, so that the VRF isn't deleted and created
  // again unseen.
  ASSERT_TRUE(sw.eventually([&] { return !sw.agent->vrfRootSm()->vrfRootHas("red"); }));
  sw.vrfIs("red");
  for (int host = 2; host <= 4; ++host) learn("red", host);
  ASSERT_TRUE(sw.eventually([&] { return counted() == 3; }));

  // The configuration is replaced by a new object with a capacity of 4, as if it had been mounted
  // again.
  sw.services.stateDatabase->entityDel("arp/config");
  sw.at<Config>("arp/config")->arpIntfConfigIs("Ethernet1")->arpCacheCapacityIs(ArpCacheCapacity{4});
  sw.runner->mountsComplete(Statehub::mountSuccess_);
  ASSERT_TRUE(sw.eventually([&] { return counted() == 3; }));
  learn("red", 5);
  // The count was 3 before the replacement too; only the fourth host shows that the new limit is
  // in force.
  ASSERT_TRUE(sw.eventually([&] { return counted() == 4; }));
  learn("red", 6);
  EXPECT_TRUE(sw.eventually([&] { return !inKernel("red", 6); }));
}

}  // namespace
}  // namespace Arp
