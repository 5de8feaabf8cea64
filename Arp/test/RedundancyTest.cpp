// Two supervisors: a standby mirrors the kernel's neighbours, and takes over without a gap.
#include "Arp/test/Switch.h"

namespace Arp {
namespace {
String const mac2 = "02:00:00:00:00:02", mac7 = "02:00:00:00:00:07";

struct Redundancy : WithEitherEngine {
  Switch sw;
  Redundancy() {
    sw.vrfIs("blue");
    sw.port("default", "Ethernet1", "10.0.1.1/24");
    sw.port("blue", "Ethernet2", "10.0.2.1/24");
    sw.learn("default", "10.0.1.2", "Ethernet1", mac2);
    sw.learn("blue", "10.0.2.2", "Ethernet2", mac2);
    sw.configure("Ethernet2", "10.0.2.7", mac7);
  }
  Lines const inDefault{"default 10.0.1.2 Ethernet1 " + mac2 + " learned"};
  Lines const learned{"default 10.0.1.2 Ethernet1 " + mac2 + " learned",
                      "blue 10.0.2.2 Ethernet2 " + mac2 + " learned"};
  Lines const all{"default 10.0.1.2 Ethernet1 " + mac2 + " learned", "blue 10.0.2.2 Ethernet2 " + mac2 + " learned",
                  "blue 10.0.2.7 Ethernet2 " + mac7 + " static"};

  String setting(VrfName const& vrf, String const& device, String const& key) {
    // /proc/sys/net shows the reader's own network namespace, so the file must be read while this
    // object lives. An unreadable file gives an empty value.
    Kovnet::InNetNs const inside(vrf.c_str());
    String value;
    std::getline(std::ifstream("/proc/sys/net/ipv4/neigh/" + device + "/" + key), value);
    return value;
  }
  Lines timers() {
    Lines values;
    for (auto const& [vrf, device] : {std::pair("default", "Ethernet1"), std::pair("blue", "Ethernet2")}) {
      for (auto const key : {"base_reachable_time_ms", "delay_first_probe_time", "gc_stale_time"})
        values.push_back(setting(vrf, device, key));
    }
    return values;
  }
};

TEST_P(Redundancy, AStandbyMirrorsAndTakesOverWithoutAGap) {
  Lines const standbyTimers{"720000", "60", "60", "720000", "60", "60"};
  // In the order of timers(): three values for default, then three for blue. The first of each
  // three is in milliseconds: 2147483000 ms are 2147483 s, and one more second would exceed
  // 2147483647, the largest signed 32-bit integer.
  Lines const activeTimers{"2147483000", "2147483", "2147483", "2147483000", "2147483", "2147483"};
  auto const served = sw.at<InputStatus>("arp/input/status");  // written by the active supervisor
  sw.supervisor(3, 3);
  sw.start();
  ASSERT_TRUE(sw.shows(inDefault));
  // The standby shows default without being told, but blue only while this status lists it.
  served->vrfIs("blue");
  ASSERT_TRUE(sw.shows(learned));
  ASSERT_TRUE(sw.eventually([&] { return timers() == standbyTimers; })) << testing::PrintToString(timers());
  served->vrfDel("blue");
  ASSERT_TRUE(sw.shows(inDefault));
  served->vrfIs("blue");
  ASSERT_TRUE(sw.shows(learned));
  EXPECT_FALSE(sw.agent->root());
  EXPECT_EQ(sw.records, Lines());
  EXPECT_FALSE(sw.inKernel("blue", "10.0.2.7", mac7));

  // Withdrawing blue above has put its neighbour here. Once cleared, the list covers only the
  // takeover and what follows.
  sw.left.clear();
  sw.supervisor(3, 5);
  ASSERT_TRUE(sw.shows(all));
  ASSERT_TRUE(sw.eventually([&] { return timers() == activeTimers; })) << testing::PrintToString(timers());
  EXPECT_EQ(sw.agent->arpCommonData()->triggerArpRefresh(), 1u);

  // An active agent never becomes a standby again, not even when all its parts are rebuilt.
  sw.supervisor(3, 3);
  sw.services.stateDatabase->entityDel("arp/config");
  sw.at<Config>("arp/config");
  sw.runner->mountsComplete(Statehub::mountSuccess_);
  // When this new neighbour is shown, the rebuilt agent is processing changes again, so the checks
  // below don't come too early.
  sw.learn("blue", "10.0.2.3", "Ethernet2", mac2);
  auto more = all;
  more.push_back("blue 10.0.2.3 Ethernet2 " + mac2 + " learned");
  ASSERT_TRUE(sw.shows(more));
  EXPECT_TRUE(sw.agent->agentRunMode()->isActive());
  EXPECT_EQ(timers(), activeTimers);
  EXPECT_EQ(sw.left, Lines());
}

TEST_P(Redundancy, AStandbyThatTakesOverMirrorsNeighboursUntilItsRoutesAreReady) {
  sw.learn("blue", "10.9.9.9", "Ethernet2", mac2);  // no route covers it
  String const stray = "blue 10.9.9.9 Ethernet2 ", late = "blue 10.0.2.3 Ethernet2 ";
  auto mirrored = learned, settled = all;
  mirrored.push_back(stray + mac2 + " learned");
  sw.at<InputStatus>("arp/input/status")->vrfIs("blue");
  sw.fibReadyIs("blue", false);
  sw.supervisor(3, 3);
  sw.start();
  ASSERT_TRUE(sw.shows(mirrored));
  sw.supervisor(3, 5);
  // Waits for the takeover, so that the next neighbour is learned after it and not still by the
  // standby.
  ASSERT_TRUE(sw.eventually([&] { return sw.agent->vrfRootSm() && sw.agent->vrfRootSm()->vrfRoot("blue"); }));
  sw.learn("blue", "10.0.2.3", "Ethernet2", mac2);
  for (auto* lines : {&mirrored, &settled}) lines->push_back(late + mac2 + " learned");
  ASSERT_TRUE(sw.shows(mirrored));
  sw.fibReadyIs("blue", true);
  ASSERT_TRUE(sw.shows(settled));
  EXPECT_EQ(sw.left, Lines{"blue 10.9.9.9 Ethernet2"});
}

TEST_P(Redundancy, AnAgentBecomesAStandbyEvenIfItsRoleIsSetLate) {
  sw.supervisor(0, 1);
  sw.start();
  // Active doesn't mean started here: with the same (0, 1), the next test finds an empty table. So
  // the later standby has no installed neighbours to undo.
  ASSERT_TRUE(sw.eventually([&] { return sw.agent->agentRunMode()->isActive(); }));
  sw.services.stateDatabase->entityDel("redundancy/fileReplication/status");
  sw.at<FileReplication::Status>("redundancy/fileReplication/status");
  sw.runner->mountsComplete(Statehub::mountSuccess_);
  sw.supervisor(3, 3);
  ASSERT_TRUE(sw.shows(inDefault));
  EXPECT_TRUE(sw.agent->agentRunMode()->isStandby());
  EXPECT_FALSE(sw.inKernel("blue", "10.0.2.7", mac7));
}

TEST_P(Redundancy, WithoutAStandbyTheAgentStartsWhenItsSupervisorIsActive) {
  sw.supervisor(0, 1);
  sw.start();
  sw.pass(5);
  EXPECT_EQ(sw.shown(), Lines());
  EXPECT_FALSE(sw.agent->startupReadyStatus()->ready());
  sw.supervisor(0, 5);
  ASSERT_TRUE(sw.shows(all));
  EXPECT_TRUE(sw.agent->startupReadyStatus()->ready());
}

INSTANTIATE_TEST_SUITE_P(Engine, Redundancy, testing::Bool(), engineName);

}  // namespace
}  // namespace Arp
