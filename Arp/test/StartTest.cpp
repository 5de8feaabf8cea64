// The start of the agent, and of each VRF when its routes are ready.
#include "Arp/kernel/ProcSys.h"
#include "Arp/test/Switch.h"

namespace Arp {
namespace {
// Starts the agent and checks when each VRF goes from mirroring the kernel's neighbours to
// managing them. sw.fibReadyIs() holds a VRF back or releases it, and has to be called before
// sw.start() to hold it from the beginning. Until the release, configured neighbours stay out of
// the table and the kernel.
String const mac2 = "02:00:00:00:00:02", mac7 = "02:00:00:00:00:07";

struct Start : WithEitherEngine {
  Switch sw;
  String dump() { return ::Agent::agentCommandRequestDirSm()->run("dumpState", ""); }
};

INSTANTIATE_TEST_SUITE_P(Engine, Start, testing::Bool(), engineName);

TEST_P(Start, TheAgentServesTheDefaultVrfAndOthersAndShowsItsState) {
  sw.vrfIs("blue");
  sw.port("default", "Ethernet1", "10.0.1.1/24");
  sw.port("blue", "Ethernet2", "10.0.2.1/24");
  sw.start();
  // Nothing has run since start(), so there is no state to dump yet. pass(0) runs what is due
  // without moving the clock.
  EXPECT_EQ(dump(), "");
  sw.pass(0);
  EXPECT_NE(dump().find("agentRunMode"), String::npos);
  sw.configure("Ethernet1", "10.0.1.7", mac7);
  sw.configure("Ethernet2", "10.0.2.7", mac7);
  sw.learn("blue", "10.0.2.2", "Ethernet2", mac2);
  ASSERT_TRUE(sw.shows({"default 10.0.1.7 Ethernet1 " + mac7 + " static", "blue 10.0.2.7 Ethernet2 " + mac7 + " static",
                        "blue 10.0.2.2 Ethernet2 " + mac2 + " learned"}));
  EXPECT_TRUE(sw.inKernel("default", "10.0.1.7", mac7 + " PERMANENT"));
  EXPECT_TRUE(sw.inKernel("blue", "10.0.2.7", mac7 + " PERMANENT"));
  {
    Kovnet::InNetNs const inside("blue");
    // Four routes per neighbour: 4 * 42,000 = 168,000. The setting is per namespace, so it is read
    // inside blue's.
    EXPECT_EQ(ArpKernel::readProc("/proc/sys/net/ipv6/route/max_size"), "168000") << "room for 42,000 neighbours";
  }
  sw.at<Stage::ProgressDir>(Cell::path("stage/boot/progress", 0))->stageIs("NetworkAgent");
  auto const stages = sw.at<Stage::AgentStatus>(Cell::path("stageAgentStatus/boot/Arp", 0));
  EXPECT_TRUE(sw.eventually([&] { return stages->stageHas("NetworkAgent"); }));
  auto const state = dump();
  EXPECT_NE(state.find("10.0.1.7"), String::npos);
  EXPECT_NE(state.find("blue"), String::npos);
}

struct ByConnectedRoutes : Start {};  // the other engine doesn't wait for the routes
// false selects byConnectedRoutes. The tests of Start itself aren't repeated for this derived
// fixture.
INSTANTIATE_TEST_SUITE_P(Start, ByConnectedRoutes, testing::Values(false));

TEST_P(ByConnectedRoutes, BeforeAVrfHasItsRoutesTheKernelsNeighboursAreMirrored) {
  sw.fibReadyIs("default", false);
  sw.port("default", "Ethernet1", "10.0.1.1/24");
  sw.configure("Ethernet1", "10.0.1.7", mac7);
  sw.learn("default", "10.0.1.2", "Ethernet1", mac2);
  sw.start();
  ASSERT_TRUE(sw.shows({"default 10.0.1.2 Ethernet1 " + mac2 + " learned"}));
  sw.pass(5);
  EXPECT_FALSE(sw.inKernel("default", "10.0.1.7", mac7));
  sw.fibReadyIs("default", true);
  ASSERT_TRUE(
      sw.shows({"default 10.0.1.2 Ethernet1 " + mac2 + " learned", "default 10.0.1.7 Ethernet1 " + mac7 + " static"}));
  EXPECT_TRUE(sw.inKernel("default", "10.0.1.7", mac7 + " PERMANENT"));
  // The learned neighbour was taken over in place, not removed and added again when the mirroring
  // ended.
  EXPECT_EQ(sw.left, Lines());
}

TEST_P(ByConnectedRoutes, AnAddressFamilyIsMirroredUntilItsTrieIsReady) {
  sw.fibReadyIs("default", false);
  sw.start();
  ASSERT_TRUE(sw.eventually([&] { return sw.agent->root() && sw.agent->root()->arpIp6StatusStandbyManager(); }));
  auto const root = sw.agent->root();
  // Set before the VRF becomes ready, so that only IPv4 can switch. Each family has either its
  // standby manager or its real one, not both.
  root->trieContext()->v6ReadyIs(false);
  sw.fibReadyIs("default", true);
  ASSERT_TRUE(sw.eventually([&] { return root->arpStatusManager(); }));
  EXPECT_FALSE(root->arpStatusStandbyManager() || root->arpIp6StatusManager());
  EXPECT_TRUE(root->arpIp6StatusStandbyManager());
  root->trieContext()->v6ReadyIs(true);
  // Checked without waiting: the managers are exchanged within the call of v6ReadyIs().
  EXPECT_TRUE(root->arpIp6StatusManager());
  EXPECT_FALSE(root->arpIp6StatusStandbyManager());
}

}  // namespace
}  // namespace Arp
