// Tests the capacity limits without the agent, on tables and entities that the test creates.
#include <gtest/gtest.h>
#include <linux/netlink.h>
#include <sys/socket.h>

#include <algorithm>
#include <random>

#include "AgentBase/Log.h"
#include "Arp/capacity/CacheCapacitySm.h"
#include "Kovkit/test/Slices.h"

namespace Arp::CacheCapacity {
namespace {

// Records the neighbours that would be deleted.
struct NetlinkHelperForTest : NetlinkHelperBase {
  void neighborIgnore(IpGenAddr const& address) override { ignoredNeighbor.insert(address); }
  // A repeated deletion of one address leaves the map as it is, but increases deletions. This is
  // how the tests tell a retry from a new neighbour.
  void neighborDelete(int, U32 ifIndex, IpGenAddr const& address) override {
    deletedNeighbor[address] = ifIndex;
    ++deletions;
  }
  std::map<IpGenAddr, U32> deletedNeighbor;
  std::set<IpGenAddr> ignoredNeighbor;
  int deletions = 0;
};
// The test sets the next hops directly.
struct NexthopHelperForTest : NexthopHelperBase {
  bool isNexthop(Table::ArpEntry const& entry) const override { return nexthopHas(entry.key.addr); }
  KUV_SET(IpGenAddr, nexthop)
};
// Inherits from the real factory, so that the real next-hop helper is used unless a test sets its
// own. The netlink helper is one object for the whole test, and its records outlast a state
// machine that is created anew.
struct HelperFactoryForTest : HelperFactory {
  Ptr<NetlinkHelperBase> createNetlinkHelper() const override { return netlink; }
  Ptr<NexthopHelperBase> createNexthopHelper(Ptr<VrfCtx const> const& vrfCtx, ConfigVrfSm* vrf) const override {
    return nexthops ? nexthops : HelperFactory::createNexthopHelper(vrfCtx, vrf);
  }
  Ptr<NetlinkHelperForTest> const netlink = Pelmo::make<NetlinkHelperForTest>();
  Ptr<NexthopHelperBase> nexthops;  // null: those in the monitored next-hop status
};

IntfId const et1("Ethernet1"), et2("Ethernet2");
VrfId const red = 1, blue = 2;
IpGenAddr ip(int i) { return IpGenAddr("10.0.0." + std::to_string(i)); }

// Both interfaces are in red, and both VRFs have a vrfCtx. The tests change the tables and the
// configuration directly; the tasks react when pass or turn runs them. There is no limit until a
// test calls capacityIs.
struct Capacity : testing::Test {
  Capacity() {
    Kuv::activityManager().clock()->nowIs(1000);
    Kuv::logSinkIs([this](int, std::string_view line) {
      // Shortens each line to one word. Whatever doesn't contain REACHED counts as "normal".
      log.push_back(line.find("REACHED") != line.npos ? "reached" : "normal");
    });
    for (auto const& [intf, vrf] : {std::pair(et1, red), {et2, red}}) l3->intfStatusIs(intf)->vrfIdIs(vrf);
    for (VrfId const vrf : {red, blue}) vrfIs(vrf);
  }
  ~Capacity() override {
    Kuv::logSinkIs([](int, std::string_view) {});
    Kuv::activityManager().clock()->nowIs(0);
  }
  void vrfIs(VrfId vrf) {
    auto const devices = Pelmo::make<Interface::DeviceIntfStatusDir>();
    // The interface index is the number of the VRF, 1 for red and 2 for blue, so a recorded
    // deletion shows whose devices were asked.
    for (auto const& intf : {et1, et2}) devices->intfStatusAndDeviceNameIs(intf, {nullptr, "et", U32(vrf.value)});
    all->vrfCtxIs(vrf, {Pelmo::make<NetlinkSocket>(), devices, nextHops});
  }
  void capacityIs(String const& intf, std::optional<ArpCacheCapacity> capacity) {
    config->arpIntfConfigIs(intf)->arpCacheCapacityIs(capacity);
  }
  void learned(int i, IntfId intf = et1, bool isStatic = false) {
    table->arpEntryIs({{red, ip(i), intf}, EthAddr("02:00:00:00:00:01"), isStatic, 1});
    pass();
  }
  void gone(int i, IntfId intf = et1) {
    table->arpEntryDel({red, ip(i), intf});
    pass();
  }
  // The default runs the tasks that are due but stays far below the retry interval of ten seconds,
  // so learned and gone don't trigger a retry by themselves.
  static void pass(Kuv::Seconds time = 0.1) { Kuv::activityManager().pass(time); }
  std::set<int> counted(IntfId intf = et1) const {
    std::set<int> all;
    if (auto const state = status->arpIntfStatus(intf)) {
      // The last byte is the number given to ip(). This works for IPv4 addresses only.
      for (auto const& address : state->cacheEntry()) all.insert(address.v4Addr().b[3]);
    }
    return all;
  }
  // Empties the log, so each check sees the lines since the previous one.
  std::vector<String> logged() { return std::exchange(log, {}); }

  Ptr<Config> const config = Pelmo::make<Config>();
  Ptr<Table::Status> const table = Pelmo::make<Table::Status>("arp/status");
  Ptr<L3::Intf::StatusDir> const l3 = Pelmo::make<L3::Intf::StatusDir>();
  Ptr<StatusDir> const status = Pelmo::make<StatusDir>();
  Ptr<MonitoredNexthop::Status> const nextHops = Pelmo::make<MonitoredNexthop::Status>();
  Ptr<All> const all = Pelmo::make<All>();
  Ptr<HelperFactoryForTest> const factory = Pelmo::make<HelperFactoryForTest>();
  NetlinkHelperForTest& kernel = *factory->netlink;
  std::vector<String> log;
  // Declared last: it is built from the members above, and destroyed before them.
  Ptr<ConfigSm> sm = Pelmo::make<ConfigSm>(ConfigSm::Inputs{config, table, l3, factory, all, status});
};

using Log = std::vector<String>;
using Count = std::set<int>;

TEST_F(Capacity, NeighboursBeyondTheCapacityAreDeletedFromTheKernel) {
  for (int i = 1; i <= 5; ++i) learned(i);
  capacityIs("Ethernet1", {{3}});
  pass();
  EXPECT_EQ(counted(), (Count{1, 2, 3, 4, 5})) << "neighbours that exist before the limit stay";
  EXPECT_EQ(logged(), Log{"reached"});
  EXPECT_EQ(kernel.deletions, 0);

  learned(6);
  // The index 1 is the one from the devices of red.
  EXPECT_EQ(kernel.deletedNeighbor, (std::map<IpGenAddr, U32>{{ip(6), 1}}));
  EXPECT_EQ(counted(), (Count{1, 2, 3, 4, 5}));
  // One retry interval: the first deletion came with learned(6), the second comes now, because the
  // row is still there.
  pass(10);
  EXPECT_EQ(kernel.deletions, 2) << "the deletion is repeated while the neighbour is in the table";
  gone(6);
  // Three intervals without the row, and no further deletion.
  pass(30);
  EXPECT_EQ(kernel.deletions, 2);

  // The count falls from 5 to 4, 3 and 2. At 3 the capacity is still reached, so "normal" may only
  // come after the third removal.
  for (int i = 1; i <= 3; ++i) {
    EXPECT_EQ(logged(), Log());
    gone(i);
  }
  EXPECT_EQ(logged(), Log{"normal"});
  // Takes the free place: the count rises from 2 to 3, which reaches the capacity but doesn't
  // exceed it, so nothing is deleted.
  learned(7);
  EXPECT_EQ(counted(), (Count{4, 5, 7}));
  EXPECT_EQ(logged(), Log{"reached"});
  EXPECT_EQ(kernel.deletions, 2);
}

TEST_F(Capacity, ANewCapacityIsLoggedAndDeletesNoNeighbour) {
  for (int i = 1; i <= 7; ++i) learned(i);
  struct Case {
    std::optional<ArpCacheCapacity> capacity;
    Log log;
  };
  // With seven neighbours throughout, a line appears when the answer to "7 >= capacity" changes: 5
  // reaches, 6 is still reached, 8 is normal, 7 is reached again. Removing the limit logs nothing
  // and forgets the answer, so that 0 is logged as reached anew.
  for (auto const& [capacity, wanted] : std::vector<Case>{{{{10}}, {}},
                                                          {{{5}}, {"reached"}},
                                                          {{{6}}, {}},
                                                          {{{8}}, {"normal"}},
                                                          {{{7}}, {"reached"}},
                                                          {{}, {}},
                                                          {{{0}}, {"reached"}},
                                                          {{{9}}, {"normal"}}}) {
    capacityIs("Ethernet1", capacity);
    pass();
    EXPECT_EQ(logged(), wanted) << (capacity ? int(capacity->capacity) : -1);
    // Even a capacity of 0 keeps all seven in the count, since they were there before it.
    EXPECT_EQ(counted().size(), capacity ? 7u : 0u);
    EXPECT_EQ(status->arpIntfStatusHas(et1), capacity.has_value());
  }
  EXPECT_EQ(kernel.deletions, 0);
}

TEST_F(Capacity, ConfiguredNeighboursAndNextHopsAreNeitherCountedNorDeleted) {
  // Neighbour 1 is configured, 2 is a next hop, and 3 is an ordinary one that fills the capacity
  // of 1.
  learned(1, et1, true);
  nextHops->nextHopIs({ip(2), et1});
  learned(2);
  learned(3);
  capacityIs("Ethernet1", {{1}});
  // No task runs between these lines, so the next-hop changes arrive before the table has been
  // read for the new limit.
  nextHops->nextHopDel({ip(2), et1});  // while the dispatcher is pending
  nextHops->nextHopIs({ip(2), et1});
  pass();
  EXPECT_EQ(counted(), Count{3});
  learned(4);
  EXPECT_EQ(kernel.deletedNeighbor.count(ip(4)), 1u);
  // Neighbour 4 waits in the retry queue at this time. The retry finds that it is a next hop, and
  // the number of deletions stays at 1.
  nextHops->nextHopIs({ip(4), et1});  // it has become a next hop
  pass(30);
  EXPECT_EQ(kernel.deletions, 1);
  nextHops->nextHopDel({ip(4), et1});
  pass();
  EXPECT_EQ(kernel.deletions, 2) << "without its next hop, it is treated like a new neighbour";
  // Now it is configured, which ends the retries in the same way.
  learned(4, et1, true);
  pass(30);
  EXPECT_EQ(kernel.deletions, 2);
  EXPECT_EQ(counted(), Count{3});
}

TEST_F(Capacity, LinkLocalNextHopsAreKnownInBothForms) {
  Kovnet::Ip6Addr const plain("fe80::7");
  // With a capacity of 0, a neighbour not recognised as a next hop would be deleted at once.
  config->arpIntfConfigIs("Ethernet1")->nbrCacheCapacityIs(ArpCacheCapacity{0, false});
  pass();
  for (IpGenAddr const form : {plain, plain.withIfIndex(1)}) {
    nextHops->nextHopIs({form, et1});
    // The table holds the plain address in both rounds; only the form of the next hop differs.
    table->neighborEntryIs({{red, plain, et1}, EthAddr("02:00:00:00:00:07"), false, 1});
    pass();
    EXPECT_EQ(kernel.deletions, 0) << Kuv::text(form);
    // The neighbour goes before its next hop, as it would otherwise exceed the limit. Both are
    // removed, so that each form has to be recognised on its own.
    table->neighborEntryDel({red, plain, et1});
    nextHops->nextHopDel({form, et1});
    pass();
  }
  config->arpIntfConfig("Ethernet1")->nbrCacheCapacityIs(ArpCacheCapacity{0, true});  // excludes link-local neighbours
  pass();
  table->neighborEntryIs({{red, plain, et1}, EthAddr("02:00:00:00:00:07"), false, 1});
  pass();
  // There is no next hop any more, so the neighbour is spared only because link-local addresses
  // are excluded.
  EXPECT_EQ(kernel.deletions, 0);
}

TEST_F(Capacity, NoMoreNeighboursAreDeletedWithoutALimit) {
  capacityIs("Ethernet1", {{0}});
  // The second limit keeps the shared state machines alive when the first one is removed, so the
  // retry for Ethernet1 has to stop for another reason.
  capacityIs("Ethernet2", {{0}});
  pass();
  learned(1);
  EXPECT_EQ(kernel.deletions, 1);
  capacityIs("Ethernet1", {});
  pass(30);
  EXPECT_EQ(kernel.deletions, 1);
  capacityIs("Ethernet2", {});
  // Checked without pass: removing the last limit takes everything down within the configuration
  // change itself.
  EXPECT_FALSE(sm->netlinkCodef() || sm->quarmWaitConfigSm() || sm->l3IntfStatusDirSm());
  EXPECT_TRUE(all->vrfState().empty() && all->intfState().empty() && sm->configVrfSm().empty());
}

TEST_F(Capacity, ThousandsTooManyAreDeletedOneByOne) {
  // Spreads the number over two bytes: 5,000 is 19 * 256 + 136, which gives 10.1.19.136.
  auto const address = [](unsigned i) { return Kovnet::IpAddr(Kovnet::Bytes<4>{{10, 1, U8(i >> 8), U8(i)}}); };
  auto const nexthops = Pelmo::make<NexthopHelperForTest>();
  nexthops->nexthopIs(address(5'000));
  factory->nexthops = nexthops;
  capacityIs("Ethernet1", {{100}});
  pass();
  Kovkit::SlicesOfOne const slices;
  // All rows are written before any task runs, so the tasks face the whole backlog at once.
  for (unsigned i = 0; i < 10'000; ++i)
    table->arpEntryIs({{red, address(i), et1}, EthAddr("02:00:00:00:00:01"), false, 1});
  int most = 0;
  for (int turn = 0; turn < 30'000; ++turn) {
    auto const before = kernel.deletions;
    Kuv::activityManager().turn(0);
    most = std::max(most, kernel.deletions - before);
  }
  EXPECT_EQ(most, 1) << "only one deletion per turn, so that other work can continue";
  // Of 10,000 neighbours, one is a next hop and 100 fit into the capacity, which leaves 9,899.
  EXPECT_EQ(kernel.deletedNeighbor.size(), 9'899u);
  EXPECT_FALSE(kernel.deletedNeighbor.count(address(5'000)));
}

// The configuration, the interface and the VRF appear in every possible order. Then the interface moves to another VRF.
TEST_F(Capacity, TheLimitAppliesWhicheverPartComesLast) {
  // The row is there all the time; what comes and goes are the three parts that a limit needs.
  learned(1);
  std::vector<std::function<void(bool)>> parts{
      [&](bool there) { capacityIs("Ethernet1", there ? std::optional(ArpCacheCapacity{5}) : std::nullopt); },
      [&](bool there) { there ? l3->intfStatusIs(et1)->vrfIdIs(red) : void(l3->intfStatusDel(et1)); },
      [&](bool there) { there ? vrfIs(red) : void(all->vrfCtxDel(red)); }};
  std::vector<int> order{0, 1, 2};
  // Starts without any part. As order is sorted at first, next_permutation then yields all six
  // orders.
  for (auto const& part : parts) part(false);
  do {
    for (int const i : order) {
      // Checked before each part is added, so neither one nor two parts may suffice.
      EXPECT_EQ(counted(), Count());
      parts[i](true);
      pass();
    }
    EXPECT_EQ(counted(), Count{1});
    // The first part to go must already end the count, whichever it is.
    for (int const i : order) {
      parts[i](false);
      pass();
      EXPECT_EQ(counted(), Count());
    }
  } while (std::next_permutation(order.begin(), order.end()));

  for (auto const& part : parts) part(true);
  pass();
  l3->intfStatus(et1)->vrfIdIs(blue);
  pass();
  EXPECT_TRUE(status->arpIntfStatusHas(et1));
  EXPECT_EQ(counted(), Count()) << "the interface has left the VRF of these neighbours";
  // A name that belongs to no interface must not disturb the limit of Ethernet1.
  config->arpIntfConfigIs("nonsense")->arpCacheCapacityIs(ArpCacheCapacity{0});
  EXPECT_TRUE(status->arpIntfStatusHas(et1));
}

// Rows and limits of both families change at random, while the tasks work in slices of one item.
TEST_F(Capacity, EveryCountEqualsTheTable) {
  using Rows = Quarm::QuarmMap<Table::ArpEntry>;
  using Statuses = Kuv::Children<IntfId, Status>;
  // Bundles what differs between IPv4 and IPv6, so that the same loop can change and check both.
  // The capacity is a pointer to a member because each interface has its own attribute.
  struct Family {
    Rows& rows;
    Statuses& statuses;
    Kuv::Attribute<std::optional<ArpCacheCapacity>> ArpIntfConfig::*capacity;
    String prefix;
  };
  Family const families[] = {
      {table->arpEntry_, status->arpIntfStatus_, &ArpIntfConfig::arpCacheCapacity_, "10.0.0."},
      {table->neighborEntry_, status->nbrIntfStatus_, &ArpIntfConfig::nbrCacheCapacity_, "2001:db8::"}};
  Kovkit::SlicesOfOne const slices;
  for (unsigned seed = 0; seed < 60; ++seed) {
    // The fixed seed makes the changes repeatable. Rows and limits stay from one seed to the next,
    // so a failure can depend on the earlier seeds as well.
    std::mt19937 random(seed);
    auto const any = [&](int n) { return int(random() % n); };
    for (int change = 0; change < 200; ++change) {
      auto const intf = any(2) ? et1 : et2;
      auto const& [rows, statuses, capacity, prefix] = families[any(2)];
      // Nine addresses on two interfaces in two families make 36 keys, so 200 changes hit the same
      // rows repeatedly.
      Table::ArpKey const key{red, IpGenAddr(prefix + std::to_string(1 + any(9))), intf};
      // At most nine neighbours per interface and family never reach 100, so none is refused, and
      // the expected count follows from the table alone.
      auto const limit = any(3) ? std::optional(ArpCacheCapacity{100}) : std::nullopt;
      switch (any(5)) {
        case 0: rows.del(key); break;
        case 1: (*config->arpIntfConfigIs(Kuv::text(intf)).*capacity).set(limit); break;
        // A single turn leaves tasks unfinished, so that later changes meet a walk or a backlog
        // halfway.
        case 2: Kuv::activityManager().turn(0); break;
        default: rows.set({key, EthAddr("02:00:00:00:00:01"), any(4) == 0, 1});
      }
    }
    pass(1);
    for (auto const& [rows, statuses, capacity, prefix] : families) {
      std::map<IntfId, std::set<IpGenAddr>> wanted, counted;
      for (auto const& [name, intf] : config->arpIntfConfig()) {
        // Creates an empty set: an interface with a limit must have a status even without
        // neighbours.
        if ((*intf.*capacity).get()) wanted[IntfId(name)];
      }
      for (auto const& [key, entry] : rows.walk()) {
        if (wanted.count(key.intfId) && !entry.isStatic) wanted[key.intfId].insert(key.addr);
      }
      for (auto const& [intf, state] : statuses.walk()) {
        // Likewise, a status without neighbours is recorded, so one left behind after its limit is
        // gone makes the maps differ.
        counted[intf];
        for (auto const& address : state->cacheEntry()) counted[intf].insert(address);
      }
      EXPECT_EQ(counted, wanted) << "seed " << seed;
    }
  }
  // Destroying the top state machine while limits may still be configured must also remove the
  // published statuses.
  sm = nullptr;
  EXPECT_TRUE(status->arpIntfStatus().empty() && status->nbrIntfStatus().empty() && all->vrfState().empty());
}

// The kernel itself deletes neighbours, for example when their link goes down or is deleted.
TEST(NetlinkHelper, ANeighbourThatIsAlreadyGoneIsNoError) {
  Pelmo::Descriptor const socket(::socket(AF_NETLINK, SOCK_RAW | SOCK_CLOEXEC, NETLINK_ROUTE));
  Pelmo::TraceCapture const traces;
  // Two cases in which there is nothing to delete: index 1, in Linux the loopback device, has no
  // such neighbour, and the other index is meant to match no device.
  for (U32 const ifIndex : {1, 999'999}) Pelmo::make<NetlinkHelper>()->neighborDelete(socket.get(), ifIndex, ip(2));
  // The message reads records[0] only when the check fails, and then there is at least one record.
  EXPECT_TRUE(traces.records.empty()) << traces.records[0].text;
}

}  // namespace
}  // namespace Arp::CacheCapacity
