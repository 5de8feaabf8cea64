// Tests when neighbours are probed, the rate limit of the probes, and the handling of the kernel's messages.
#include <gtest/gtest.h>
#include <libmnl/libmnl.h>
#include <linux/neighbour.h>
#include <linux/rtnetlink.h>

#include <algorithm>
#include <random>

#include "Arp/liveness/CliConfigSm.h"
#include "Arp/liveness/test/Bed.h"

namespace ArpMonitor {
namespace {
IpGenAddr const v4("10.0.0.1"), v6("2001:db8::1");

// The neighbour never answers. When its timeout expires, the kernel is queried, and a second later the neighbour is
// probed. The expected times allow for the ticks: a tick can be late by 2 % of the shortest timeout, and it subtracts
// all the time since the last tick, even from a timeout that has just been shortened.
TEST(AgingRules, ANeighbourIsProbedWhenItsTimeoutIsOver) {
  using Change = std::function<void(Bed&, IntfId)>;
  auto const nothing = [](Bed&, IntfId) {};
  auto const reachable = [](Bed& bed, IntfId intfId) {
    auto const status = Pelmo::make<Arp::RouterAdvt::IntfStatus>();
    status->kuvKey = intfId;
    status->baseReachableTimeIs(20'000);
    bed.routerAdvt->intfStatusIs(intfId, status);
  };
  auto const own = [](U32 timeout) {
    return [=](Bed& bed, IntfId intfId) {
      bed.configOf(intfId)->timeoutV4Is(timeout);
      bed.configOf(intfId)->timeoutV6Is(timeout);
    };
  };
  auto const raised = [own](Bed& bed, IntfId intfId) {
    own(400)(bed, intfId);
    bed.kernel.at({intfId, v4}).heard = -1e6;  // otherwise the new timeout would keep it
  };
  auto const global = [](U32 timeout) { return [=](Bed& bed, IntfId) { bed.config->globalArpTimeoutIs(timeout); }; };
  struct Case {
    char const *name, *intf;
    IpGenAddr addr;
    Change before, after;  // after: ten seconds after the neighbour was added
    Seconds least, most;
  };
  for (auto const& [name, intf, addr, before, after, least, most] : std::vector<Case>{
           {"the interface's timeout", "Ethernet1", v4, own(20), nothing, 20, 23},
           {"the interface's timeout for IPv6", "Ethernet1", v6, own(20), nothing, 20, 23},
           {"the default of a management interface", "Management1", v4, nothing, nothing, 240, 308},
           {"a management interface's own timeout", "Management1", v4, own(20), nothing, 20, 23},
           {"the global timeout", "Ethernet1", v4, nothing, nothing, 800, 1022},
           {"the interface's timeout is lowered", "Ethernet1", v4, nothing, own(20), 20, 33},
           {"the interface's timeout is raised", "Ethernet1", v4, own(40), raised, 38, 50},
           {"the global timeout is lowered", "Ethernet1", v4, nothing, global(20), 20, 33},
           {"the global timeout is lowered, but the interface has its own", "Ethernet1", v4, own(100), global(20), 80,
            104},
           {"the reachable time is set before the monitor starts", "Ethernet1", v6, reachable, nothing, 15, 38},
           {"the reachable time is set later", "Ethernet1", v6, nothing, reachable, 15, 48}}) {
    SCOPED_TRACE(name);
    Bed bed;
    IntfId const intfId(intf);
    bed.config->globalArpTimeoutIs(1000);
    bed.config->globalNdCacheExpireIs(1000);
    before(bed, intfId);
    auto const start = Kuv::System::currentTime();
    bed.add(intfId, addr, false);
    bed.pass(10);
    after(bed, intfId);
    while (bed.kernel.at({intfId, addr}).probes.empty() && Kuv::System::currentTime() < start + 1100) bed.pass(0.5);
    ASSERT_FALSE(bed.kernel.at({intfId, addr}).probes.empty());
    auto const probed = bed.kernel.at({intfId, addr}).probes[0] - start;
    EXPECT_TRUE(probed >= least && probed <= most + 1) << probed;
  }
}

TEST(AgingRules, TheRateLimitIsSharedByAllVrfsAndStarvesNone) {
  auto const limit = Pelmo::make<ArpRefreshRateLimit>();
  Bed blue(limit), red(limit);
  limit->sentRateLimitMaxIs(50);
  for (auto* const vrf : {&blue, &red}) {
    for (U32 i = 0; i < 500; ++i) {
      IpGenAddr const addr(Kuv::format("10.0.{}.{}", i / 250, 1 + i % 250));
      vrf->add(vrf->intf(1 + i % 3), addr, true);
      vrf->kernel.at({vrf->intf(1 + i % 3), addr}).heard = -1e6;
    }
  }
  for (int i = 0; i < 400; ++i) {
    blue.pass(0.25);
    red.settle();
  }
  std::map<U64, U32> inATenth;
  for (auto const* const vrf : {&blue, &red}) {
    EXPECT_EQ(vrf->kernel.size(), 500u);
    for (auto const& [place, neighbor] : vrf->kernel) {
      EXPECT_FALSE(neighbor.probes.empty()) << place.second.stringValue();
      for (auto const time : neighbor.probes) ++inATenth[ArpRefreshRateLimit::deciSecond(time)];
    }
  }
  for (auto const& [tenth, probes] : inATenth) EXPECT_LE(probes, 5u) << tenth;
}

TEST(AgingRules, ARefreshSendsThreeProbesEvenAfterEarlierOnes) {
  Bed bed;
  bed.add(bed.intf(1), v4, false);
  auto const& probes = bed.kernel.at({bed.intf(1), v4}).probes;
  while (probes.size() < 2) bed.pass(0.5);
  bed.monitor->doRefreshArpForVrf({});
  while (bed.kernel.contains({bed.intf(1), v4}) && probes.size() < 5) bed.pass(0.5);
  EXPECT_TRUE(bed.kernel.contains({bed.intf(1), v4}));
}

// A hitless reload adds its saved neighbours to the kernel as reachable, although none of them has answered since. So
// only confirmations after the request count.
TEST(AgingRules, ARefreshIgnoresEarlierConfirmations) {
  Bed bed;
  bed.pass(0.25);
  bed.add(bed.intf(1), v4, false);
  bed.pass(0.5);
  bed.monitor->doRefreshArpForVrf({});
  bed.pass(10);
  EXPECT_FALSE(bed.kernel.contains({bed.intf(1), v4}));
}

TEST(AgingRules, ANeighbourThatCannotBeProbedDoesNotDelayOthers) {
  Bed bed;
  for (U32 i = 0; i < 100; ++i) bed.add(bed.intf(1), IpGenAddr(Kuv::format("10.0.0.{}", i)), i % 2);
  Bed::Place const first{bed.intf(1), IpGenAddr("10.0.0.0")};
  bed.kernel.at(first).canBeProbed = false;
  bed.pass(100);
  EXPECT_EQ(bed.kernel.size(), 51u);
  EXPECT_TRUE(bed.kernel.contains(first));
  bed.kernel.at(first).canBeProbed = true;
  bed.pass(20);
  EXPECT_FALSE(bed.kernel.contains(first));
}

// The kernel learns the neighbour again before the neighbour table has changed.
TEST(AgingRules, ANeighbourThatReturnsAtOnceIsNotDeletedAgain) {
  Bed bed;
  Bed::Place const place{bed.intf(1), IpGenAddr("10.0.0.1")};
  bed.add(place.first, place.second, false);
  auto const untilDeleted = [&](Seconds most) {
    for (auto const end = Kuv::System::currentTime() + most; bed.deleted.empty() && Kuv::System::currentTime() < end;) {
      Kuv::activityManager().pass(0.25);
      if (bed.queries[0].answerTime <= Kuv::System::currentTime()) bed.answer(false);
    }
    return !bed.deleted.empty();
  };
  ASSERT_TRUE(untilDeleted(100));
  bed.deleted.clear();
  bed.kernel.at(place) = {true, Kuv::System::currentTime()};
  EXPECT_FALSE(untilDeleted(100));
}

// ---- Messages of the kernel

struct Datagram {
  alignas(nlmsghdr) char bytes[4096] = {};
  std::size_t size = 0;
  std::vector<std::size_t> ends;  // of the messages in it

  void neighbor(IpGenAddr const& addr, U32 ifIndex, U32 confirmed) {
    auto* const header = mnl_nlmsg_put_header(bytes + size);
    header->nlmsg_type = RTM_NEWNEIGH;
    auto* const neighbor = static_cast<ndmsg*>(mnl_nlmsg_put_extra_header(header, sizeof(ndmsg)));
    neighbor->ndm_family = AF_INET;
    neighbor->ndm_ifindex = int(ifIndex);
    neighbor->ndm_state = NUD_STALE;
    nda_cacheinfo const info{.ndm_confirmed = confirmed, .ndm_used = 0, .ndm_updated = 0, .ndm_refcnt = 0};
    mnl_attr_put(header, NDA_DST, 4, addr.bytes().b.data());
    mnl_attr_put(header, NDA_CACHEINFO, sizeof info, &info);
    ends.push_back(size += header->nlmsg_len);
  }
};

TEST(Confirmations, AreNeverReadBeyondTheMessage) {
  Datagram datagram;
  Bed bed;
  std::vector<IpGenAddr> const addrs{IpGenAddr("10.0.0.1"), IpGenAddr("10.0.0.2"), IpGenAddr("10.0.0.3")};
  for (auto const& addr : addrs) datagram.neighbor(addr, Bed::ifIndexOf(bed.intf(1)), 200);
  auto const read = [&](std::vector<char> const& bytes) {  // returns how many are reported as confirmed two seconds ago
    std::size_t confirmed = 0;
    for (auto const& addr : addrs) bed.add(bed.intf(1), addr, true);
    bed.monitor->ip4Channel()->read(bytes.data(), bytes.size());
    for (auto const& addr : addrs) confirmed += bed.entry(bed.intf(1), addr).timeLeft == 28;
    return confirmed;
  };
  for (std::size_t size = 0; size <= datagram.size; ++size) {
    auto const whole = std::count_if(datagram.ends.begin(), datagram.ends.end(), [&](auto end) { return end <= size; });
    EXPECT_EQ(read({datagram.bytes, datagram.bytes + size}), std::size_t(whole)) << size;
  }
  std::mt19937 random(7);
  for (int i = 0; i < 20'000; ++i) {
    std::vector<char> bytes(datagram.bytes, datagram.bytes + datagram.size);
    for (int flips = 1 + int(random() % 4); flips-- > 0;) bytes[random() % bytes.size()] = char(random());
    read(bytes);
  }
}

U64 queryFor(Bed& bed, IpGenAddr const& addr) {  // waits until the neighbour needs a query
  while (bed.entry(bed.intf(1), addr).state != ArpRefreshState::nlSent)
    bed.clock->nowIs(Kuv::System::currentTime() + 0.5), Kuv::activityManager().turn(0);
  return bed.entry(bed.intf(1), addr).query;
}

// A neighbour that becomes due while answers are being read waits for the next query: its own answer may already have
// been read.
TEST(Confirmations, AnswersToAnEarlierQueryCauseNoProbe) {
  Bed bed;
  bed.add(bed.intf(1), v4, false);
  bed.kernel.at({bed.intf(1), v4}).heard = -1e6;
  auto const query = queryFor(bed, v4);
  auto const answer = [&](U64 number) {
    bed.monitor->processNeighborConfirmed(v4, Bed::ifIndexOf(bed.intf(1)), 1e6, NUD_STALE, number);
    bed.monitor->nlSentToArpNeeded(Kovnet::ipv4(), number);
    return bed.entry(bed.intf(1), v4).state;
  };
  EXPECT_EQ(answer(query - 1), ArpRefreshState::nlSent);
  EXPECT_EQ(answer(query), ArpRefreshState::arpSent);
}

// While the kernel doesn't consider the neighbour reachable, an IPv6 neighbour is probed again. An IPv4 neighbour has
// answered, so its timeout just restarts.
TEST(Confirmations, ARefreshIsReportedOnlyWhenTheNeighbourIsReachable) {
  for (auto const& addr : {v4, v6}) {
    for (U16 const kernelState : {NUD_STALE, NUD_REACHABLE}) {
      SCOPED_TRACE(Kuv::format("{} {}", addr, kernelState));
      Bed bed;
      auto const status = bed.input->afIntfIs(addr.af(), bed.intf(1));
      Arp::InputStatusEntry wanted{addr, bed.intf(1), {}, 2, 1};
      wanted.quickRefreshTime = 0;
      status->entryIs(wanted);
      bed.add(bed.intf(1), addr, true, 2);
      auto const query = queryFor(bed, addr);
      bed.monitor->processNeighborConfirmed(addr, Bed::ifIndexOf(bed.intf(1)), 0, kernelState, query);
      bool const trusted = kernelState == NUD_REACHABLE;
      EXPECT_EQ(status->immediateRefreshStatus(addr) == Arp::QuickRefreshStatus::completed(), trusted);
      EXPECT_EQ(bed.entry(bed.intf(1), addr).state == ArpRefreshState::init, trusted || addr.isV4());
    }
  }
}

TEST(CliConfig, ShowsTheConfiguredTimersOnly) {
  auto const config = Pelmo::make<Arp::Config>();
  auto const status = Pelmo::make<Arp::CliStatus>();
  status->cliIntfStatusIs("Ethernet9");  // left by an earlier agent
  config->globalArpTimeoutIs(60);
  config->arpIntfConfigIs("Ethernet1")->timeoutV4Is(30);
  auto const sm = Pelmo::make<Arp::CliConfigSm>(Arp::CliConfigSm::Inputs{config, status});
  EXPECT_EQ(status->globalArpTimeout(), 60u);
  EXPECT_EQ(status->cliIntfStatus("Ethernet1")->timeoutV4(), 30u);
  EXPECT_FALSE(status->cliIntfStatusHas("Ethernet9"));
  config->arpIntfConfig("Ethernet1")->timeoutV6Is(40);
  EXPECT_EQ(status->cliIntfStatus("Ethernet1")->timeoutV6(), 40u);
  config->arpIntfConfigDel("Ethernet1");
  EXPECT_FALSE(status->cliIntfStatusHas("Ethernet1"));
}

}  // namespace
}  // namespace ArpMonitor
