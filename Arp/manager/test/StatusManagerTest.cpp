#include <algorithm>
#include <filesystem>
#include <fstream>

#include "Arp/input/test/Core.h"
#include "Arp/manager/test/Bed.h"

namespace Arp {
namespace {
using Lines = Bed::Lines;

String const mac6 = "02:00:00:00:00:06", mac7 = "02:00:00:00:00:07", mac8 = "02:00:00:00:00:08";

struct StatusManagers : testing::Test {
  Ptr<Bed> const bed = Pelmo::make<Bed>();
  Net::Port port1 = bed->cable("Ethernet1", "10.1.0.1/24");
  Net::Namespace const& blue = bed->blue;

  void learn(String const& addr, String const& device, String const& mac) {
    blue.ip("neigh replace " + addr + " lladdr " + mac + " dev " + device + " nud reachable");
  }
  bool publishes(Lines const& wanted) {
    if (eventually([&] { return bed->published() == wanted; })) return true;
    ADD_FAILURE() << testing::PrintToString(bed->published());
    return false;
  }
  bool pending(IntfId intfId) { return bed->arpStatusManager()->pendingCodef()->isIntfPending(intfId); }
};

TEST_F(StatusManagers, ANeighbourIsPublishedAsLongAsTheKernelHasIt) {
  bed->host.ip("address add 10.1.0.2/24 dev toEthernet1");
  auto const mac = bed->host.mac("toEthernet1").stringValue();
  bed->routeIs("10.1.0.0/24", {e1});
  bed->startActive();
  ipNeighAdd(bed->socket->fd(), port1.ifIndex, IpAddr("10.1.0.2"), {}, NeighState::resolve);
  ASSERT_TRUE(publishes({"10.1.0.2 Ethernet1 " + mac + " learned 1"}));
  EXPECT_EQ(bed->takeEvents(), (Lines{"+ 10.1.0.2 Ethernet1 10.1.0.0/24"}));
  bed->arpStatusManager()->handleIntf(e1);
  EXPECT_EQ(bed->takeEvents(), Lines());
  blue.ip("neigh del 10.1.0.2 dev Ethernet1");
  ASSERT_TRUE(publishes({}));
  EXPECT_EQ(bed->takeEvents(), (Lines{"- 10.1.0.2 Ethernet1 10.1.0.0/24"}));
}

TEST_F(StatusManagers, ADirectChangeOfTheTableAffectsOnlyThisRow) {
  bed->routeIs("10.1.0.0/24", {e1});
  bed->startActive();
  learn("10.1.0.2", "Ethernet1", mac6);
  ASSERT_TRUE(publishes({"10.1.0.2 Ethernet1 " + mac6 + " learned 1"}));
  bed->takeEvents();
  auto const manager = bed->arpStatusManager();
  auto entry = manager->getQuarmEntry(IpGenAddr("10.1.0.2"), e1);
  entry.source = 50;
  manager->updateQuarmEntry(entry);
  EXPECT_EQ(manager->arpQuarmEntryDel({2, entry.key.addr, e1}), Table::ArpEntry()) << "another VRF has no such row";
  EXPECT_EQ(bed->published(), (Lines{"10.1.0.2 Ethernet1 " + mac6 + " learned 50"}));
  EXPECT_EQ(manager->arpQuarmEntryDel(entry.key), entry);
  EXPECT_EQ(bed->published(), Lines());
  EXPECT_EQ(bed->takeEvents(), Lines()) << "the host routes are not changed";
}

TEST_F(StatusManagers, ALearnedNeighbourWaitsHalfAMinuteForItsRoute) {
  bed->startActive();
  learn("10.9.0.5", "Ethernet1", mac7);
  ASSERT_TRUE(eventually([&] { return pending(e1); }));
  pass(10);
  // Meanwhile, a neighbour with the same address is configured and removed again.
  bed->configure("10.9.0.5", e1, mac7, 150, ArpType::dynamic());
  bed->unconfigure("10.9.0.5", e1);
  bed->routeIs("10.9.0.0/24", {e1});
  EXPECT_TRUE(publishes({"10.9.0.5 Ethernet1 " + mac7 + " learned 1"}));
  pass(60);
  EXPECT_EQ(bed->published().size(), 1u);

  bed->routeDel("10.9.0.0/24");
  EXPECT_TRUE(publishes({}));
  blue.ip("neigh add 10.9.0.6 lladdr " + mac6 + " dev Ethernet1");
  ASSERT_TRUE(eventually([&] { return !bed->inKernel("10.9.0.6", "Ethernet1", "PERMANENT"); }));
  pass(28);
  EXPECT_TRUE(bed->inKernel("10.9.0.5", "Ethernet1", mac7));
  pass(7);
  EXPECT_FALSE(bed->inKernel("10.9.0.5", "Ethernet1", mac7));
  EXPECT_EQ(bed->published(), Lines());
}

// Host routes may have been checked while the route was missing.
TEST_F(StatusManagers, NeighboursAreReportedAgainWhenTheirRouteIsReplaced) {
  bed->routeIs("10.1.0.0/24", {e1});
  bed->startActive();
  learn("10.1.0.2", "Ethernet1", mac6);
  ASSERT_TRUE(publishes({"10.1.0.2 Ethernet1 " + mac6 + " learned 1"}));
  pass(1);
  bed->takeEvents();
  bed->routeDel("10.1.0.0/24");
  bed->routeIs("10.1.0.0/24", {e1});
  pass(1);
  EXPECT_EQ(bed->takeEvents(), (Lines{"+ 10.1.0.2 Ethernet1 10.1.0.0/24"}));
}

TEST_F(StatusManagers, APendingNeighbourExpiresEvenIfOthersKeepChanging) {
  bed->startActive();
  learn("10.9.0.5", "Ethernet1", mac7);
  for (int i = 0; i < 30; ++i) {
    auto const mac = Kuv::format("02:00:00:00:01:{}", 10 + i);
    learn("10.9.0.8", "Ethernet1", mac);
    ASSERT_TRUE(eventually([&] {
      return bed->neighborRoot()->in.kniArpStatus->arpEntry({port1.ifIndex, IpAddr("10.9.0.8"), bed->nsId()}).ethAddr ==
             EthAddr(mac);
    }));
    pass(2);
  }
  EXPECT_FALSE(bed->inKernel("10.9.0.5", "Ethernet1", mac7));
}

TEST_F(StatusManagers, AConfiguredNeighbourStaysAsItIsConfigured) {
  bed->routeIs("10.1.0.0/24", {e1});
  bed->startActive();
  std::set<String> seen;
  auto const watch = bed->arpQuarm->arpEntryChanged().watch(
      [&](Table::ArpKey const& key) { seen.insert(bed->arpQuarm->arpEntry(key).ethAddr.stringValue()); });
  bed->configure("10.1.0.7", e1, mac7);
  Lines const configured{"10.1.0.7 Ethernet1 " + mac7 + " static 50"};
  ASSERT_TRUE(publishes(configured));
  EXPECT_TRUE(bed->inKernel("10.1.0.7", "Ethernet1", mac7 + " PERMANENT"));

  for (auto const* change :
       {"replace 10.1.0.7 lladdr 02:00:00:00:00:66 dev Ethernet1",
        "replace 10.1.0.7 lladdr 02:00:00:00:00:07 dev Ethernet1 nud reachable", "del 10.1.0.7 dev Ethernet1"}) {
    SCOPED_TRACE(change);
    int const adds = bed->caller->adds;
    blue.ip(String("neigh ") + change);
    ASSERT_TRUE(eventually([&] { return bed->caller->adds > adds; }));
    ASSERT_TRUE(publishes(configured));
    EXPECT_TRUE(bed->inKernel("10.1.0.7", "Ethernet1", mac7 + " PERMANENT"));
  }
  learn("10.9.0.7", "Ethernet1", "02:00:00:00:00:66");  // still pending when this address is configured
  ASSERT_TRUE(eventually([&] { return pending(e1); }));
  bed->configure("10.9.0.7", e1, mac7);
  bed->routeIs("10.9.0.0/24", {e1});
  ASSERT_TRUE(eventually([&] { return bed->published().size() == 2; }));
  bed->unconfigure("10.9.0.7", e1);
  ASSERT_TRUE(publishes(configured));
  EXPECT_EQ(seen, (std::set<String>{mac7, "00:00:00:00:00:00"}));  // the zero MAC: removed

  bed->configure("10.1.0.7", e1, mac7, 60);
  EXPECT_EQ(bed->published(), (Lines{"10.1.0.7 Ethernet1 " + mac7 + " static 60"}));
  ASSERT_TRUE(eventually([&] { return bed->arpStatusManager()->kernelAddRetrySm()->quickRetryBacklog().empty(); }));
  bed->unconfigure("10.1.0.7", e1);
  ASSERT_TRUE(publishes({}));
  EXPECT_FALSE(bed->inKernel("10.1.0.7", "Ethernet1", mac7));
}

// If a writer configures a learned neighbour as dynamic, the neighbour gets the writer's source and is refreshed.
TEST_F(StatusManagers, ASourceBelow100DoesNotReplaceAnotherOne) {
  bed->routeIs("10.1.0.0/24", {e1});
  bed->startActive();
  learn("10.1.0.2", "Ethernet1", mac6);
  ASSERT_TRUE(publishes({"10.1.0.2 Ethernet1 " + mac6 + " learned 1"}));
  struct {
    U8 source;
    String published;
    U32 refreshed;
  } const steps[] = {{40, "40", 1}, {41, "40", 1}, {100, "100", 2}, {99, "100", 2}};
  for (auto const& step : steps) {
    SCOPED_TRACE(int(step.source));
    bed->configure("10.1.0.2", e1, mac6, step.source, ArpType::dynamic());
    EXPECT_EQ(bed->published(), (Lines{"10.1.0.2 Ethernet1 " + mac6 + " learned " + step.published}));
    EXPECT_EQ(bed->refreshDispatcher->dispatch(), step.refreshed);
  }
  bed->configure("10.1.0.2", e1, mac7);  // now a permanent one
  ASSERT_TRUE(publishes({"10.1.0.2 Ethernet1 " + mac7 + " static 50"}));
  bed->configure("10.1.0.2", e1, mac7, 100, ArpType::dynamic());
  ASSERT_TRUE(publishes({"10.1.0.2 Ethernet1 " + mac7 + " learned 100"}));
}

// The kernel reports the removal of the permanent neighbour when the learned one has already been written.
TEST_F(StatusManagers, ALearnedNeighbourThatReplacesAPermanentOneHasItsWritersSource) {
  bed->routeIs("10.1.0.0/24", {e1});
  bed->startActive();
  bed->configure("10.1.0.2", e1, mac7);
  ASSERT_TRUE(publishes({"10.1.0.2 Ethernet1 " + mac7 + " static 50"}));
  bed->unconfigure("10.1.0.2", e1);
  bed->configure("10.1.0.2", e1, mac7, 50, ArpType::dynamic());
  EXPECT_TRUE(publishes({"10.1.0.2 Ethernet1 " + mac7 + " learned 50"}));
}

TEST_F(StatusManagers, ANeighbourWithoutInterfaceFollowsItsRoute) {
  auto const port2 = bed->cable("Ethernet2", "10.1.0.3/24");
  bed->startActive();
  bed->configure("10.1.0.7", {}, mac7);
  auto const on = [&](IntfId intfId, String const& mac) {
    return "10.1.0.7 " + intfId.stringValue() + " " + mac + " static 50";
  };
  bed->routeIs("10.1.0.0/24", {e1, e2});
  ASSERT_TRUE(publishes({on(e1, mac7), on(e2, mac7)}));
  bed->routeIs("10.1.0.0/24", {e1});
  ASSERT_TRUE(publishes({on(e1, mac7)}));
  EXPECT_FALSE(bed->inKernel("10.1.0.7", "Ethernet2", mac7));
  bed->routeDel("10.1.0.0/24");
  ASSERT_TRUE(publishes({}));
  bed->routeIs("10.1.0.0/24", {e1, e2});
  ASSERT_TRUE(publishes({on(e1, mac7), on(e2, mac7)}));

  blue.ip("link delete Ethernet2");
  ASSERT_TRUE(publishes({on(e1, mac7)}));
  EXPECT_TRUE(bed->inputStatus->ipv4Has(e2));
  bed->routeIs("10.1.0.0/24", {e1});
  EXPECT_TRUE(eventually([&] { return !bed->inputStatus->ipv4Has(e2); }));
  bed->routeIs("10.1.0.0/24", {e1, e2});
  bed->unconfigure("10.1.0.7", {});
  ASSERT_TRUE(publishes({}));
  bed->cable("Ethernet2", "10.1.0.3/24");
  pass(60);
  EXPECT_EQ(bed->published(), Lines());
  EXPECT_FALSE(bed->inKernel("10.1.0.7", "Ethernet2", mac7));

  bed->configure("10.1.0.7", e1, mac7);
  bed->configure("10.1.0.7", e2, mac8);
  ASSERT_TRUE(publishes({on(e1, mac7), on(e2, mac8)}));
  bed->configure("10.1.0.7", e1, mac6);
  ASSERT_TRUE(publishes({on(e1, mac6), on(e2, mac8)}));
  bed->configure("10.1.0.7", {}, mac7);  // for interfaces without an entry of their own
  bed->unconfigure("10.1.0.7", e2);
  ASSERT_TRUE(publishes({on(e1, mac6), on(e2, mac7)}));
}

TEST_F(StatusManagers, ConfiguredNeighboursComeBackWithTheirInterface) {
  bed->routeIs("10.1.0.0/24", {e1});
  bed->startActive();
  bed->configure("10.1.0.7", e1, mac7);
  bed->configure("fe80::7", e1, mac7);
  Lines const all{"10.1.0.7 Ethernet1 " + mac7 + " static 50", "fe80::7 Ethernet1 " + mac7 + " static 50"};
  ASSERT_TRUE(publishes(all));
  auto const quiet = [&] {  // the manager sends no more requests to the kernel
    int const adds = bed->caller->adds + bed->caller6->adds;
    pass(120);
    return bed->caller->adds + bed->caller6->adds == adds;
  };
  EXPECT_TRUE(quiet());
  blue.ip("link set Ethernet1 down");
  ASSERT_TRUE(publishes({}));
  blue.ip("link set Ethernet1 up");
  ASSERT_TRUE(eventually([&] { return pass(1), bed->published() == all; })) << testing::PrintToString(bed->published());
  EXPECT_TRUE(quiet());

  blue.ip("link delete Ethernet1");
  ASSERT_TRUE(publishes({}));
  EXPECT_NE(bed->cable("Ethernet1", "10.1.0.1/24").ifIndex, port1.ifIndex);
  ASSERT_TRUE(eventually([&] { return pass(1), bed->published() == all; })) << testing::PrintToString(bed->published());
  EXPECT_TRUE(quiet());
}

TEST_F(StatusManagers, ARenamedDeviceKeepsItsLearnedNeighbours) {
  bed->routeIs("10.1.0.0/24", {e1, IntfId("Ethernet3")});
  bed->startActive();
  bed->configure("10.1.0.7", e1, mac7);
  learn("fe80::2", "Ethernet1", mac6);
  ASSERT_TRUE(publishes({"10.1.0.7 Ethernet1 " + mac7 + " static 50", "fe80::2 Ethernet1 " + mac6 + " learned 1"}));
  ASSERT_TRUE(eventually([&] { return bed->reviewEnded(); }));
  auto const keepsThem = blue.rename("Ethernet1", "Ethernet3");
  ASSERT_TRUE(publishes(keepsThem ? Lines{"fe80::2 Ethernet3 " + mac6 + " learned 1"} : Lines()));
}

// The manager doesn't know the new names yet, so it adds the neighbour to the kernel under the old index.
TEST_F(StatusManagers, ANeighbourConfiguredWhileDevicesSwapNamesIsOnTheRightInterface) {
  bed->cable("Ethernet2", "10.1.0.3/24");
  bed->routeIs("10.1.0.0/24", {e1, e2});
  bed->routeIs("2001:db8::/64", {e1, e2});
  bed->startActive();
  ASSERT_TRUE(eventually([&] { return bed->reviewEnded(); }));
  blue.rename("Ethernet1", "other");
  blue.rename("Ethernet2", "Ethernet1");
  blue.rename("other", "Ethernet2");
  bed->configure("10.1.0.7", e1, mac7);
  bed->configure("2001:db8::7", e1, mac7);
  Lines const all{"10.1.0.7 Ethernet1 " + mac7 + " static 50", "2001:db8::7 Ethernet1 " + mac7 + " static 50"};
  ASSERT_TRUE(publishes(all));
  pass(10);
  EXPECT_TRUE(publishes(all));
}

// Link-local and management neighbours need no route, so no change of a route would remove them.
TEST_F(StatusManagers, AnInterfaceWithoutDeviceHasNoNeighbours) {
  bed->cable("Management1", "10.7.0.1/24");
  bed->startActive();
  bed->configure("fe80::7", e1, mac7);
  learn("fe80::2", "Ethernet1", mac6);
  learn("10.7.0.2", "Management1", mac6);
  ASSERT_TRUE(eventually([&] { return bed->published().size() == 3; }));
  auto const keepsThem = blue.rename("Ethernet1", "other");
  blue.rename("Management1", "Ethernet1");
  blue.rename("other", "Management1");
  Lines all{"fe80::7 Ethernet1 " + mac7 + " static 50"};
  if (keepsThem) all.insert(all.begin(), "fe80::2 Management1 " + mac6 + " learned 1");
  ASSERT_TRUE(publishes(all));
  EXPECT_FALSE(bed->inKernel("fe80::7", "Management1", mac7));
  blue.rename("Management1", "other");
  ASSERT_TRUE(publishes({"fe80::7 Ethernet1 " + mac7 + " static 50"}));
  learn("fe80::3", "other", mac6);  // this device has no interface
  pass(1);
  EXPECT_EQ(bed->published().size(), 1u);
}

TEST_F(StatusManagers, ANeighbourIsResolvedOnTheOtherInterfacesOfItsRoute) {
  bed->cable("Ethernet2", "10.1.0.3/24");
  bed->host.ip("address add 10.1.0.2/24 dev toEthernet2");
  bed->routeIs("10.1.0.0/24", {e1, e2});
  bed->startActive();
  learn("10.1.0.2", "Ethernet1", mac6);
  ASSERT_TRUE(publishes({"10.1.0.2 Ethernet1 " + mac6 + " learned 1",
                         "10.1.0.2 Ethernet2 " + bed->host.mac("toEthernet2").stringValue() + " learned 1"}));
}

// Each neighbour is added to the kernel and deleted from it only once, whatever happens to routes and interfaces.
TEST_F(StatusManagers, TheKernelGetsNoRequestTwice) {
  bed->routeIs("10.1.0.0/24", {e1});
  bed->startActive();
  bed->configure("10.1.0.2", e1, mac6, 150, ArpType::dynamic());
  ASSERT_TRUE(publishes({"10.1.0.2 Ethernet1 " + mac6 + " learned 150"}));
  bed->arpStatusManager()->handleIntf(e1);
  bed->routeIs("10.1.0.0/25", {e1});
  bed->endManagers();
  bed->startActive();
  pass(10);
  EXPECT_EQ(bed->caller->adds, 1);

  bed->configure("10.1.0.7", e1, mac7);
  ASSERT_TRUE(eventually([&] { return bed->published().size() == 2; }));
  bed->routeDel("10.1.0.0/25");
  bed->routeDel("10.1.0.0/24");
  ASSERT_TRUE(eventually([&] { return !bed->inKernel("10.1.0.7", "Ethernet1", mac7); }));
  pass(10);
  EXPECT_EQ(bed->caller->deletes, 1);
}

TEST_F(StatusManagers, APermanentNeighbourThatIsNotConfiguredIsDeletedWithItsRoute) {
  bed->cable("Ethernet2", "10.1.0.3/24");
  bed->routeIs("10.1.0.0/24", {e1});
  bed->startActive();
  blue.ip("neigh add 10.1.0.6 lladdr " + mac6 + " dev Ethernet1");
  ASSERT_TRUE(publishes({"10.1.0.6 Ethernet1 " + mac6 + " static 1"}));
  bed->routeIs("10.1.0.0/24", {e2});
  ASSERT_TRUE(publishes({}));
  EXPECT_TRUE(eventually([&] { return !bed->inKernel("10.1.0.6", "Ethernet1", mac6); }));
}

TEST_F(StatusManagers, ANeighbourThatTheKernelRefusesIsRetried) {
  bed->routeIs("2001:db8::/64", {e1});
  bed->startActive();
  auto const setIpv6Disabled = [&](int value) {
    Kovnet::InNetNs const inside("blue");
    std::ofstream("/proc/sys/net/ipv6/conf/Ethernet1/disable_ipv6") << value;
  };
  setIpv6Disabled(1);
  bed->configure("2001:db8::7", e1, mac7);
  int const first = bed->caller6->adds;
  pass(5);
  int const quick = bed->caller6->adds - first;
  pass(115);
  EXPECT_GE(quick, 4);
  EXPECT_LE(bed->caller6->adds - first - quick, 6);
  int const slow = bed->caller6->adds;
  bed->routeIs("2001:db8::/64", {e1, e2});
  EXPECT_TRUE(eventually([&] { return bed->caller6->adds == slow + 1; }));
  setIpv6Disabled(0);
  ASSERT_TRUE(eventually([&] { return pass(1), bed->published().size() == 1; }));
  EXPECT_TRUE(bed->inKernel("2001:db8::7", "Ethernet1", mac7 + " PERMANENT"));
}

TEST_F(StatusManagers, NeighboursMoveBetweenRoutesAndTheirHostRoutesWithThem) {
  auto const port2 = bed->cable("Ethernet2", "10.1.1.1/24");
  bed->routeIs("10.1.0.0/16", {e1});
  bed->startActive();
  learn("10.1.0.2", "Ethernet1", mac6);
  learn("10.1.1.2", "Ethernet1", mac7);
  bed->configure("10.1.1.8", e1, mac8);
  ASSERT_TRUE(eventually([&] { return bed->published().size() == 3; }));
  bed->takeEvents();

  std::size_t fewest = 3;
  auto const watch =
      bed->arpQuarm->arpEntryChanged().watch([&] { fewest = std::min(fewest, bed->arpQuarm->arpEntry().size()); });
  bed->routeIs("10.1.1.0/24", {e1});
  pass(1);
  EXPECT_EQ(bed->takeEvents(), (Lines{"+ 10.1.1.2 Ethernet1 10.1.1.0/24", "+ 10.1.1.8 Ethernet1 10.1.1.0/24"}));
  bed->routeDel("10.1.1.0/24");
  pass(1);
  EXPECT_EQ(bed->takeEvents(), (Lines{"+ 10.1.1.2 Ethernet1 10.1.0.0/16", "+ 10.1.1.8 Ethernet1 10.1.0.0/16"}));
  EXPECT_EQ(fewest, 3u);

  bed->routeIs("10.1.1.0/24", {e2});
  EXPECT_TRUE(publishes({"10.1.0.2 Ethernet1 " + mac6 + " learned 1"}));
  std::map<String, String> last;
  for (auto const& event : bed->takeEvents()) last[event.substr(2, 8)] = event;
  EXPECT_EQ(last["10.1.1.2"], "- 10.1.1.2 Ethernet1 10.1.1.0/24");
  EXPECT_EQ(last["10.1.1.8"], "- 10.1.1.8 Ethernet1 10.1.1.0/24");
  ASSERT_TRUE(eventually([&] { return !bed->inKernel("10.1.1.8", "Ethernet1", mac8); }));
  bed->takeEvents();
  bed->routeDel("10.1.1.0/24");
  ASSERT_TRUE(eventually([&] { return bed->published().size() == 3; }));
  auto events = bed->takeEvents();
  std::sort(events.begin(), events.end());
  EXPECT_EQ(events, (Lines{"+ 10.1.1.2 Ethernet1 10.1.0.0/16", "+ 10.1.1.8 Ethernet1 10.1.0.0/16"}))
      << "each neighbour is reported once";
}

// The interface gets its IPv6 status, the manager starts, a neighbour is configured, and another one is learned, in
// every order.
TEST_F(StatusManagers, LinkLocalNeighboursArePublishedInAnyOrder) {
  auto const status = Pelmo::make<Ip6::IntfStatus>();
  status->kuvKey = e1;
  Lines const all{"fe80::2 Ethernet1 " + mac6 + " learned 1", "fe80::9 Ethernet1 " + mac7 + " static 50"};
  std::array steps{0, 1, 2, 3};
  do {
    SCOPED_TRACE(testing::PrintToString(steps));
    auto inputs = bed->inputs<Ipv6>();
    auto const statuses = Pelmo::make<ArpIp6Status>();
    inputs.ipStatus = statuses;
    for (int const step : steps) {
      if (step == 0) statuses->ip6IntfStatusIs(status);
      if (step == 1) bed->arpIp6StatusManagerIs(inputs);
      if (step == 2) bed->configure("fe80::9", e1, mac7);
      if (step == 3) {
        learn("fe80::2", "Ethernet1", mac6);
        ASSERT_TRUE(eventually([&] { return bed->neighborRoot()->in.kniArpStatus->neighborEntry().size() > 0; }));
      }
    }
    ASSERT_TRUE(publishes(all));

    // Removed neighbours don't come back, even if the interface has no status when they are unconfigured.
    if (steps[0] % 2) {
      statuses->ip6IntfStatusDel(e1);
      ASSERT_TRUE(eventually([&] { return !bed->inKernel("fe80::9", "Ethernet1", mac7); }));
    }
    bed->unconfigure("fe80::9", e1);
    bed->configure("fe80::8", e1, mac8);
    bed->unconfigure("fe80::8", e1);
    statuses->ip6IntfStatusIs(status);
    blue.ip("neigh del fe80::2 dev Ethernet1");
    ASSERT_TRUE(publishes({}));
    EXPECT_EQ(blue.ip("-6 neigh show nud permanent"), "");
    EXPECT_TRUE(bed->inputStatus->ipv4().empty() && bed->inputStatus->ipv6().empty());
    bed->endManagers();
  } while (std::next_permutation(steps.begin(), steps.end()));
}

TEST_F(StatusManagers, ARestartAppliesChangesThatWereMissed) {
  bed->routeIs("10.1.0.0/24", {e1});
  bed->startActive();
  ASSERT_TRUE(eventually([&] { return bed->reviewEnded(); }));  // with no neighbour at all
  EXPECT_TRUE(bed->reviewed->v4Reviewed() && bed->reviewed->v6Reviewed());
  for (int i = 2; i < 6; ++i) learn(Kuv::format("10.1.0.{}", i), "Ethernet1", mac6);
  bed->configure("10.1.0.7", e1, mac7);
  bed->configure("10.1.0.8", e1, mac8);
  bed->configure("fe80::8", e1, mac8);
  bed->configure("10.1.0.5", e1, mac6, 150, ArpType::dynamic());
  ASSERT_TRUE(eventually([&] { return bed->published().size() == 7; }));

  bed->endManagers();
  EXPECT_EQ(bed->published().size(), 7u);
  blue.ip("neigh del 10.1.0.2 dev Ethernet1");
  learn("10.1.0.9", "Ethernet1", mac6);
  bed->unconfigure("10.1.0.7", e1);
  bed->unconfigure("10.1.0.5", e1);
  bed->routeDel("10.1.0.0/24");
  bed->routeIs("10.1.0.0/16", {e1});
  ASSERT_TRUE(eventually([&] {
    return bed->neighborRoot()->in.kniArpStatus->arpEntryHas({port1.ifIndex, IpAddr("10.1.0.9"), bed->nsId()});
  }));
  bed->takeEvents();
  bed->startActive();
  EXPECT_FALSE(bed->reviewEnded());
  int changes = 0;
  ASSERT_TRUE(eventually([&] {
    learn("10.1.0.3", "Ethernet1", Kuv::format("02:00:00:00:01:{}", 10 + ++changes % 80));
    return bed->reviewEnded();
  }));
  learn("10.1.0.3", "Ethernet1", mac6);
  ASSERT_TRUE(publishes({"10.1.0.3 Ethernet1 " + mac6 + " learned 1", "10.1.0.4 Ethernet1 " + mac6 + " learned 1",
                         "10.1.0.5 Ethernet1 " + mac6 + " learned 1", "10.1.0.8 Ethernet1 " + mac8 + " static 50",
                         "10.1.0.9 Ethernet1 " + mac6 + " learned 1", "fe80::8 Ethernet1 " + mac8 + " static 50"}));
  EXPECT_FALSE(bed->inKernel("10.1.0.7", "Ethernet1", mac7));
  std::set<String> gone;
  for (auto const& event : bed->takeEvents()) {
    if (event[0] == '-') gone.insert(event);
  }
  EXPECT_EQ(gone, (std::set<String>{"- 10.1.0.2 Ethernet1 10.1.0.0/16", "- 10.1.0.7 Ethernet1 10.1.0.0/16"}));
  bed->routeIs("10.1.0.0/24", {e1});  // must not report neighbours that were removed without a manager
  bed->routeDel("10.1.0.0/24");
  for (auto const& event : bed->takeEvents()) EXPECT_NE(event.substr(0, 10), "+ 10.1.0.2");
}

// The kernel lost the neighbour while no manager was running. It is added again, but the kernel's table shows that only
// after the review of the neighbour table.
TEST_F(StatusManagers, ALearnedNeighbourThatARestartAddsAgainKeepsItsSource) {
  bed->routeIs("10.1.0.0/24", {e1});
  bed->startActive();
  bed->configure("10.1.0.2", e1, mac6, 150, ArpType::dynamic());
  Lines const expected{"10.1.0.2 Ethernet1 " + mac6 + " learned 150"};
  ASSERT_TRUE(publishes(expected));
  bed->endManagers();
  blue.ip("neigh del 10.1.0.2 dev Ethernet1");
  ASSERT_TRUE(eventually([&] { return bed->neighborRoot()->in.kniArpStatus->arpEntry().empty(); }));
  auto const late = Pelmo::make<KernelNetInfo::ArpIntfStatus>();
  auto inputs = bed->inputs<Ipv4>();
  inputs.manager.kniArpStatus = late;
  bed->arpStatusManagerIs(inputs);
  ASSERT_TRUE(eventually([&] { return bed->inKernel("10.1.0.2", "Ethernet1", mac6); }));
  ASSERT_TRUE(publishes({}));
  ASSERT_TRUE(eventually([&] { return bed->reviewed->v4Reviewed(); }));
  late->arpEntryIs({{port1.ifIndex, IpAddr("10.1.0.2"), bed->nsId()}, EthAddr(mac6), false});
  bed->arpStatusManager()->handleKernelArp(port1.ifIndex, IpGenAddr("10.1.0.2"));
  EXPECT_EQ(bed->published(), expected);
}

TEST_F(StatusManagers, AWriterThatWithdrewBeforeTheRestartIsNoLongerTheSource) {
  bed->routeIs("10.1.0.0/24", {e1});
  bed->startActive();
  bed->configure("10.1.0.2", e1, mac6, 150, ArpType::dynamic());
  ASSERT_TRUE(publishes({"10.1.0.2 Ethernet1 " + mac6 + " learned 150"}));
  bed->endManagers();
  bed->routeDel("10.1.0.0/24");
  bed->configure("10.1.0.2", e1, mac7);  // by another writer, as permanent
  bed->startActive();
  pass(1);
  bed->unconfigure("10.1.0.2", e1);
  bed->routeIs("10.1.0.0/24", {e1});
  EXPECT_TRUE(publishes({"10.1.0.2 Ethernet1 " + mac6 + " learned 1"}));
}

TEST_F(StatusManagers, StandbyManagersMirrorAndActiveOnesTakeOver) {
  bed->cable("Management1", "10.7.0.1/24");
  bed->routeIs("10.1.0.0/24", {e1});
  bed->startStandby();
  bed->configure("10.1.0.7", e1, mac7);
  learn("10.1.0.2", "Ethernet1", mac6);
  learn("10.9.0.2", "Ethernet1", mac6);  // no route covers it
  learn("10.7.0.2", "Management1", mac6);
  learn("fe80::2", "Ethernet1", mac6);
  Lines const expected{"10.1.0.2 Ethernet1 " + mac6 + " learned 1", "10.7.0.2 Management1 " + mac6 + " learned 1",
                       "fe80::2 Ethernet1 " + mac6 + " learned 1"};
  auto all = expected;
  all.insert(all.begin() + 2, "10.9.0.2 Ethernet1 " + mac6 + " learned 1");
  ASSERT_TRUE(publishes(all));
  EXPECT_EQ(bed->caller->adds + bed->caller->deletes, 0);
  bed->unconfigure("10.1.0.7", e1);
  bed->endManagers();
  bed->takeEvents();
  bed->configure("10.1.0.5", e1, mac7, 150, ArpType::dynamic());
  bed->inputStatus->afIntfIs(Kovnet::ipv4(), e1)
      ->entryIs({IpGenAddr("10.1.0.5"), e1, EthAddr(mac7), 150, ArpType::dynamic()});
  all = expected;
  all.insert(all.begin() + 1, "10.1.0.5 Ethernet1 " + mac7 + " learned 150");  // the other supervisor had installed it
  bed->startActive();
  ASSERT_TRUE(publishes(all));
  auto events = bed->takeEvents();
  std::erase_if(events, [](String const& event) { return event[0] == '+'; });  // the others are reported once more
  EXPECT_EQ(events, (Lines{"- 10.9.0.2 Ethernet1 0.0.0.0/0"}));
}

TEST_F(StatusManagers, ACleanupRemovesOnlyTheNeighboursOfItsVrf) {
  bed->cable("Management1", "10.7.0.1/24");
  bed->routeIs("10.1.0.0/24", {e1});
  bed->startActive();
  ASSERT_TRUE(eventually([&] { return bed->reviewEnded(); }));  // the review may report a neighbour once more
  for (auto* rows : {&bed->arpQuarm->arpEntry_, &bed->arpQuarm->neighborEntry_})
    rows->set({{2, IpGenAddr("10.1.0.2"), e1}, EthAddr(mac6), false, 1});
  learn("10.1.0.2", "Ethernet1", mac6);
  learn("10.7.0.2", "Management1", mac6);
  learn("fe80::2", "Ethernet1", mac6);
  ASSERT_TRUE(eventually([&] { return bed->published().size() == 5; }));
  auto added = bed->takeEvents();
  bed->arpStatusManager()->doArpQuarmCleanup();
  bed->arpIp6StatusManager()->doArpQuarmCleanup();
  EXPECT_EQ(bed->published().size(), 2u);
  auto removed = bed->takeEvents();
  for (auto& event : removed) event[0] = '+';
  std::sort(added.begin(), added.end());
  std::sort(removed.begin(), removed.end());
  EXPECT_EQ(removed, added);
  EXPECT_EQ(added, (Lines{"+ 10.1.0.2 Ethernet1 10.1.0.0/24", "+ 10.7.0.2 Management1 0.0.0.0/255",
                          "+ fe80::2 Ethernet1 0.0.0.0/255"}));
}

// The manager reads the kernel's neighbours from a file that gets damaged.
TEST_F(StatusManagers, NeighboursStayWhileTheKernelsTableIsDamaged) {
  bed->routeIs("10.1.0.0/24", {e1});
  auto const reader = Pelmo::make<KernelNetInfo::ArpIntfStatus>();
  String const file = "/run/bed/kni+global+arpIntfStatus.arpEntry", damaged = "/run/damaged";
  auto const copy = [&] { std::ofstream(damaged) << std::ifstream(file).rdbuf(); };
  learn("10.1.0.2", "Ethernet1", mac6);
  auto const key = KernelNetInfo::ArpEntryKey{port1.ifIndex, IpAddr("10.1.0.2"), bed->nsId()};
  ASSERT_TRUE(eventually([&] { return bed->neighborRoot()->in.kniArpStatus->arpEntryHas(key); }));
  copy();
  reader->arpEntry_.attach(damaged);
  bed->neighborRootIs({reader});
  bed->startActive();
  Lines const all{"10.1.0.2 Ethernet1 " + mac6 + " learned 1"};
  ASSERT_TRUE(publishes(all));
  ASSERT_TRUE(eventually([&] { return bed->reviewEnded(); }));
  bed->takeEvents();

  auto const size = std::filesystem::file_size(damaged);
  std::ofstream(damaged, std::ios::in).write(String(size, 'x').data(), static_cast<std::streamsize>(size));
  KernelNetInfo::ArpEntryStatus row;
  ASSERT_EQ(reader->arpEntryFind(key, row), Quarm::Found::unreadable);
  bed->arpStatusManager()->handleIntf(e1);
  bed->fibReady->readyIs(true);  // reviews everything again
  pass(1);
  EXPECT_TRUE(bed->arpStatusManager()->reviewedOnce());
  EXPECT_EQ(bed->published(), all);
  EXPECT_EQ(bed->takeEvents(), Lines());
}

// The neighbour table itself is damaged, and its rows are lost. Nothing else has changed.
TEST_F(StatusManagers, LostRowsAreWrittenAgain) {
  bed->routeIs("10.1.0.0/24", {e1});
  bed->startActive();
  learn("10.1.0.2", "Ethernet1", mac6);
  learn("fe80::2", "Ethernet1", mac6);
  Lines const all{"10.1.0.2 Ethernet1 " + mac6 + " learned 1", "fe80::2 Ethernet1 " + mac6 + " learned 1"};
  ASSERT_TRUE(publishes(all));
  ASSERT_TRUE(eventually([&] { return bed->reviewEnded(); }));
  for (auto const* rows : {"arpEntry", "neighborEntry"}) {
    auto const file = String("/run/bed/arp+status.") + rows;
    auto const size = std::filesystem::file_size(file);
    std::ofstream(file, std::ios::in).write(String(size, 'x').data(), static_cast<std::streamsize>(size));
  }
  EXPECT_EQ(bed->published(), Lines());
  EXPECT_TRUE(eventually([&] { return pass(1), bed->published() == all; }));
}

TEST_F(StatusManagers, NeighboursThatCannotBePublishedAreNotReported) {
  bed->routeIs("10.1.0.0/24", {e1});
  bed->arpQuarm->arpEntry_.resign();  // refuses every write
  bed->startActive();
  bed->config.v4->afEntryIs({IpGenAddr(), e1, EthAddr(mac8), 50, 0});  // no address at all
  learn("10.1.0.2", "Ethernet1", mac6);
  bed->configure("fe80::7", e1, mac7);
  ASSERT_TRUE(publishes({"fe80::7 Ethernet1 " + mac7 + " static 50"}));
  EXPECT_EQ(bed->takeEvents(), (Lines{"+ fe80::7 Ethernet1 0.0.0.0/255"}));
  bed->routeIs("10.1.0.0/25", {e1});  // unpublished neighbours aren't reported under a new route
  EXPECT_EQ(bed->takeEvents(), Lines());
}

// Two writers configure the same neighbour. The kernel must have the entry that the input pipeline prefers at the
// moment.
TEST_F(StatusManagers, TheInputPipelinesChoiceIsInTheKernel) {
  Input::Core core;
  core.create();
  pass(1);
  core.root->makeVrf("blue", "blue");
  auto const writer = [&](String const& name, ArpSource source, String const& mac, IntfId intfId) {
    auto const config = Pelmo::make<InputConfig>();
    config->sourceIs(source);
    config->vrfIs("blue")->ipv4Is({IpGenAddr("10.1.0.7"), intfId, EthAddr(mac), source, 0});
    core.writers->entityPtrIs(name, Ptr<Kuv::Entity>(config));
    pass(1);
  };
  bed->input.v4 = core.root->inputPerAfIp4()->vrf("blue");
  bed->routeIs("10.1.0.0/24", {e1});
  bed->startActive();
  writer("static", 50, mac7, {});
  ASSERT_TRUE(publishes({"10.1.0.7 Ethernet1 " + mac7 + " static 50"}));
  writer("preferred", 60, mac8, e1);
  ASSERT_TRUE(publishes({"10.1.0.7 Ethernet1 " + mac8 + " static 60"}));
  core.writers->entityPtrDel("preferred");
  pass(1);
  ASSERT_TRUE(publishes({"10.1.0.7 Ethernet1 " + mac7 + " static 50"}));
  core.writers->entityPtrDel("static");
  pass(1);
  ASSERT_TRUE(publishes({}));
  EXPECT_EQ(blue.ip("neigh show nud permanent"), "");
}

}  // namespace
}  // namespace Arp
