// Tests the aging of living and silent hosts with the whole agent.
//
// The kernel reports ages in real time, not in the time of the test's clock. So a silent neighbour is added to the
// kernel in the state "stale", which counts as never confirmed. The agent must have set the device's timers before
// that.
#include <fcntl.h>
#include <sys/resource.h>

#include <algorithm>

#include "Arp/test/Switch.h"

namespace Arp {
namespace {
String const silentMac = "02:00:00:00:00:66";

struct Aging : WithEitherEngine {
  Switch sw;
  Aging() { sw.vrfIs("blue"); }
  Ptr<Config> config() { return sw.at<Config>("arp/config"); }
  void timeoutsAre(U32 seconds) {
    for (auto const* device : {"Ethernet2", "Management1"}) {
      config()->arpIntfConfigIs(device)->timeoutV4Is(seconds);
      config()->arpIntfConfig(device)->timeoutV6Is(seconds);
    }
  }

  void silent(VrfName const& vrf, String const& addr, String const& device) {
    sw.in(vrf).ip("neigh replace " + addr + " lladdr " + silentMac + " dev " + device + " nud stale");
  }
  void resolve(VrfName const& vrf, String const& addr, String const& device) {
    sw.in(vrf).ip("neigh replace " + addr + " dev " + device + " nud none");
    sw.in(vrf).ip("neigh replace " + addr + " dev " + device + " use");
  }
  bool agentIsReady(String const& device) {  // blue has its monitors, and the device's timers are set
    return sw.eventually([&] {
      auto const blue = sw.agent->vrfRootSm() ? sw.agent->vrfRootSm()->vrfRoot("blue") : nullptr;
      if (!blue || !blue->arpMonitorSm()) return false;
      Kovnet::InNetNs const inside("blue");
      String value;
      std::ifstream("/proc/sys/net/ipv4/neigh/" + device + "/gc_stale_time") >> value;
      return value == ActiveProcSetting().gcStaleTime;
    });
  }
};

TEST_P(Aging, SilentNeighboursAreDeletedAndLivingOnesAreNotProbed) {
  Host& host = sw.host("blue", "Ethernet2", "10.0.2.1/24 2001:db8::1/64", "10.0.2.9/24 2001:db8::9/64");
  timeoutsAre(10);
  sw.start();
  ASSERT_TRUE(agentIsReady("Ethernet2"));
  resolve("blue", "10.0.2.9", "Ethernet2");
  resolve("blue", "2001:db8::9", "Ethernet2");
  auto const itsMac = host.eth0.mac.stringValue();
  Lines const living{"blue 10.0.2.9 Ethernet2 " + itsMac + " learned",
                     "blue 2001:db8::9 Ethernet2 " + itsMac + " learned"};
  ASSERT_TRUE(sw.shows(living));

  Recorder wire(host.port);
  silent("blue", "10.0.2.66", "Ethernet2");
  silent("blue", "2001:db8::66", "Ethernet2");
  ASSERT_TRUE(sw.eventually([&] { return sw.shown().size() == 4; }));
  sw.records.clear();
  sw.pass(9);
  EXPECT_EQ(wire.sent(Frame::request).size() + wire.sent(Frame::solicitation).size(), 0u);
  sw.pass(91);
  EXPECT_TRUE(sw.shows(living));
  std::sort(sw.left.begin(), sw.left.end());
  EXPECT_EQ(sw.left, (Lines{"blue 10.0.2.66 Ethernet2", "blue 2001:db8::66 Ethernet2"}));
  EXPECT_EQ(sw.records.size(), 2u) << testing::PrintToString(sw.records);

  EthAddr const its(silentMac), everybody("ff:ff:ff:ff:ff:ff");
  std::vector<EthAddr> asked, solicited;
  for (auto const& frame : wire.sent(Frame::request)) {
    EXPECT_EQ(frame.target, IpGenAddr("10.0.2.66"));
    asked.push_back(frame.destination);
  }
  for (auto const& frame : wire.sent(Frame::solicitation)) {
    EXPECT_EQ(std::pair(frame.target, frame.mac), std::pair(IpGenAddr("2001:db8::66"), host.port.mac));
    solicited.push_back(frame.destination);
  }
  EXPECT_EQ(asked, (std::vector{its, everybody, everybody}));
  EXPECT_EQ(solicited, (std::vector{its, its, its}));
  EXPECT_EQ(sw.in("blue").ip("neigh show nud all").find("66 dev"), String::npos)
      << sw.in("blue").ip("neigh show nud all");
}

// The kernel keeps the neighbours of an interface that loses its addresses.
TEST_P(Aging, NeighboursAreDeletedWhenTheInterfaceLosesItsAddresses) {
  sw.host("blue", "Ethernet2", "10.0.2.1/24 2001:db8::1/64", "10.0.2.9/24");
  timeoutsAre(10);
  sw.start();
  ASSERT_TRUE(agentIsReady("Ethernet2"));
  for (String const flushed : {"-6 address flush dev Ethernet2", "address flush dev Ethernet2"}) {
    silent("blue", "fe80::66", "Ethernet2");
    ASSERT_TRUE(sw.eventually([&] { return sw.shown().size() == 1; }));
    sw.in("blue").ip(flushed);
    sw.pass(60);
    EXPECT_TRUE(sw.shows({}));
  }
}

// The time slice for reading the kernel's answers can end after any of them. Here it ends after each one, also the
// last. The socket is closed before the first answers are read, so the query must be repeated.
TEST_P(Aging, ContinuesWhereverReadingStops) {
  sw.host("blue", "Ethernet2", "10.0.2.1/24", "10.0.2.9/24");
  timeoutsAre(10);
  sw.start();
  ASSERT_TRUE(agentIsReady("Ethernet2"));
  silent("blue", "10.0.2.66", "Ethernet2");
  ASSERT_TRUE(sw.eventually([&] { return sw.shown().size() == 1; }));
  auto const blue = sw.agent->vrfRootSm()->vrfRoot("blue");
  auto const channel = blue->arpMonitorSm()->ip4Channel();
  channel->maxProcessTime = -1;
  ASSERT_TRUE(Net::eventually([&] {
    Kuv::activityManager().clock()->nowIs(Kuv::System::currentTime() + 0.1);
    Kuv::activityManager().turn(0);
    return channel->busy();
  }));
  blue->netlinkSocket()->close();
  blue->netlinkSocket()->open("blue");
  sw.pass(60);
  EXPECT_TRUE(sw.shows({}));
}

// A host that answers its probes stays, also after its MAC has changed.
TEST_P(Aging, ForcedPeriodicRefreshProbesALivingNeighbourOncePerTimeout) {
  Host& host = sw.host("blue", "Ethernet2", "10.0.2.1/24 2001:db8::1/64", "10.0.2.9/24 2001:db8::9/64");
  timeoutsAre(10);
  config()->arpIntfConfig("Ethernet2")->forcedPeriodicRefreshV4Is(true);
  config()->arpIntfConfig("Ethernet2")->forcedPeriodicRefreshV6Is(true);
  sw.start();
  ASSERT_TRUE(agentIsReady("Ethernet2"));
  Recorder wire(host.port);
  for (auto const* mac : {"02:00:00:00:00:09", "02:00:00:00:00:0a"}) {
    host.macIs(mac);
    sw.learn("blue", "10.0.2.9", "Ethernet2", mac);
    sw.learn("blue", "2001:db8::9", "Ethernet2", mac);
    ASSERT_TRUE(sw.shows({Kuv::format("blue 10.0.2.9 Ethernet2 {} learned", mac),
                          Kuv::format("blue 2001:db8::9 Ethernet2 {} learned", mac)}));
    wire.clear();
    sw.pass(65);  // 12 s for each probe: the timeout, and two seconds until the kernel's answer
    EXPECT_EQ(sw.left, Lines());
    for (auto const kind : {Frame::request, Frame::solicitation}) {
      auto const sent = wire.sent(kind);
      EXPECT_TRUE(sent.size() == 5 || sent.size() == 6) << Kuv::text(sent);
      for (auto const& frame : sent) EXPECT_EQ(frame.destination, EthAddr(mac));
    }
  }
}

// Queries and probes need a socket each, and so a free descriptor.
TEST_P(Aging, NoNeighbourIsDeletedWhileNoDescriptorIsFree) {
  Host& host = sw.host("blue", "Ethernet2", "10.0.2.1/24", "10.0.2.9/24 10.0.2.10/24");
  timeoutsAre(10);
  sw.start();
  ASSERT_TRUE(agentIsReady("Ethernet2"));
  auto const itsMac = host.eth0.mac.stringValue();
  for (auto const* addr : {"10.0.2.9", "10.0.2.10"})  // alive, but never confirmed
    sw.in("blue").ip(Kuv::format("neigh add {} lladdr {} dev Ethernet2 nud stale", addr, itsMac));
  silent("blue", "10.0.2.66", "Ethernet2");
  ASSERT_TRUE(sw.eventually([&] { return sw.shown().size() == 3; }));
  {
    rlimit all{};
    getrlimit(RLIMIT_NOFILE, &all);
    Kovnet::Descriptor const next(open("/dev/null", O_RDONLY));
    rlimit const none{rlim_t(next.get()) + 1, all.rlim_max};
    setrlimit(RLIMIT_NOFILE, &none);
    sw.pass(60);
    setrlimit(RLIMIT_NOFILE, &all);
  }
  EXPECT_EQ(sw.left, Lines());
  sw.pass(30);
  EXPECT_TRUE(
      sw.shows({"blue 10.0.2.9 Ethernet2 " + itsMac + " learned", "blue 10.0.2.10 Ethernet2 " + itsMac + " learned"}));
}

// A standby's kernel may have outdated neighbours, so all of them are checked.
TEST_P(Aging, ASupervisorThatTakesOverProbesEveryNeighbourOnce) {
  Host& host = sw.host("blue", "Ethernet2", "10.0.2.1/24 2001:db8::1/64", "10.0.2.9/24 2001:db8::9/64");
  host.answersForAll("10.0.2.128/25");
  sw.at<InputStatus>("arp/input/status")->vrfIs("blue");
  sw.supervisor(3, 3);
  sw.start();
  std::set<IpGenAddr> const all{IpGenAddr("10.0.2.9"), IpGenAddr("10.0.2.200"), IpGenAddr("2001:db8::9")};
  for (auto const& addr : all) resolve("blue", addr.stringValue(), "Ethernet2");
  ASSERT_TRUE(sw.eventually([&] { return sw.shown().size() == all.size(); }));
  sw.left.clear();

  Recorder wire(host.port);
  sw.supervisor(3, 5);
  sw.pass(30);
  std::multiset<IpGenAddr> probed;
  for (auto const& frame : wire.frames()) {
    if (frame.sent && (frame.kind == Frame::request || frame.kind == Frame::solicitation)) probed.insert(frame.target);
  }
  EXPECT_EQ(probed, std::multiset<IpGenAddr>(all.begin(), all.end())) << Kuv::text(wire.frames());
  EXPECT_EQ(sw.left, Lines());
}

TEST_P(Aging, AWriterCanRequestAnImmediateRefresh) {
  Host& host = sw.host("blue", "Ethernet2", "10.0.2.1/24", "10.0.2.9/24");
  sw.start();
  ASSERT_TRUE(agentIsReady("Ethernet2"));
  sw.pass(10);
  resolve("blue", "10.0.2.9", "Ethernet2");
  ASSERT_TRUE(sw.eventually([&] { return sw.shown().size() == 1; }));
  Recorder wire(host.port);
  IpGenAddr const addr("10.0.2.9");
  IntfId const ethernet2("Ethernet2");
  auto const writer = Pelmo::make<InputConfig>();
  writer->sourceIs(50);
  writer->vrfIs("blue")->ipv4Is(
      InputConfigEntry{addr, ethernet2, host.eth0.mac, 50, ArpType::dynamic(), QuickRefreshTime::immediate()});
  sw.at<Kuv::Dir>("arp/input/config")->entityPtrIs("writer", writer);
  sw.pass(1);
  EXPECT_EQ(wire.sent(Frame::request).size(), 1u);
  auto const status = sw.at<InputStatus>("arp/input/status")->vrf("blue");
  auto const done = [&] {
    return status->afIntf(Kovnet::ipv4(), ethernet2)->immediateRefreshStatus(addr) == QuickRefreshStatus::completed();
  };
  EXPECT_TRUE(sw.eventually(done));
  EXPECT_EQ(wire.sent(Frame::request).size(), 1u);
}

// The table reports no change of the neighbours that the agent finds in it when it starts. They must age all the same.
TEST_P(Aging, GoesOnAfterARestart) {
  sw.host("blue", "Ethernet2", "10.0.2.1/24 2001:db8::1/64", "10.0.2.9/24");
  sw.host("blue", "Management1", "10.0.3.1/24", "10.0.3.9/24");
  timeoutsAre(10);
  sw.start();
  ASSERT_TRUE(agentIsReady("Ethernet2") && agentIsReady("Management1"));
  resolve("blue", "10.0.2.9", "Ethernet2");
  ASSERT_TRUE(sw.eventually([&] { return sw.shown().size() == 1; }));
  auto const living = sw.shown();
  enum { agentRestarts, routesComeLate, configurationIsReplaced, routesStayAway };
  for (int const when : {agentRestarts, routesComeLate, configurationIsReplaced, routesStayAway}) {
    if (when == routesStayAway && !byFib) break;  // with this engine, the VRF waits for its routes
    SCOPED_TRACE(when);
    if (when == routesComeLate) {
      sw.stop();
      sw.fibReadyIs("blue", false);
      sw.start();
    }
    silent("blue", "10.0.2.66", "Ethernet2");
    silent("blue", "2001:db8::66", "Ethernet2");
    silent("blue", "fe80::66", "Ethernet2");
    silent("blue", "10.0.3.66", "Management1");
    ASSERT_TRUE(sw.eventually([&] { return sw.shown().size() == 5; })) << testing::PrintToString(sw.shown());
    if (when == agentRestarts) {
      sw.stop();
      sw.start();
    } else if (when == routesComeLate) {
      sw.fibReadyIs("blue", true);
    } else if (when == routesStayAway) {
      sw.stop();
      sw.fibReadyIs("blue", false);
      sw.start();
    } else {
      sw.services.stateDatabase->entityDel("arp/config");
      timeoutsAre(10);
      sw.runner->mountsComplete(Statehub::mountSuccess_);
    }
    sw.pass(40);
    EXPECT_TRUE(sw.shows(living));
  }
}

INSTANTIATE_TEST_SUITE_P(Engine, Aging, testing::Bool(), engineName);

}  // namespace
}  // namespace Arp
