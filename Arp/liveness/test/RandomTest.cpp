// Tests aging with random events: the states must always be consistent, silent neighbours must be deleted, and living
// ones must stay.
#include <gtest/gtest.h>

#include <random>

#include "Arp/liveness/test/Bed.h"

namespace ArpMonitor {
namespace {
using enum ArpRefreshState;

// Makes random changes to a bed and checks the monitor's entries after each change, after time has
// passed, and after settle(). The seed is the test's parameter, so a run can be repeated. Whether
// a neighbour is alive depends only on its number, so a wrong deletion is recognised at any
// moment. At the end, the changes stop and the remaining silent neighbours must disappear.
struct Random : testing::TestWithParam<int>, Bed {
  std::mt19937 random{unsigned(GetParam())};
  U32 any(U32 below) { return random() % below; }
  IntfId anyIntf() { return intf(1 + any(3)); }
  IpGenAddr addrOf(U32 number) {
    return IpGenAddr((number % 2 ? "10.0.0." : "2001:db8::") + std::to_string(1 + number));
  }

  void check() {
    for (auto const& [intfId, sm] : monitor->arpMonitorIntfSm()) {
      U32 forced = 0, quick = 0;
      // An interface's state machine must not outlive its last neighbour.
      EXPECT_GT(sm->arpGenEntry_.size(), 0u);
      sm->arpGenEntry_.each({}, [&](ArpGenEntryStatus const& entry) {
        SCOPED_TRACE(Kuv::text(entry));
        forced += entry.forceRefreshStartTime != 0;
        quick += entry.quickRefreshStartTime != 0;
        bool const reachable = entry.ipGenAddr.isV6() && sm->reachableTime() > 0;
        auto const state = entry.state;
        bool const counts = state == init || state == quickRefresh;
        EXPECT_TRUE(!counts || entry.retriesLeft == retries);
        // An entry in "init" has time left, and its reachable time runs exactly if one applies to
        // it.
        EXPECT_TRUE(state != init || (entry.timeLeft > 0 && (entry.reachableTimeLeft > 0) == reachable));
        EXPECT_TRUE((reachable && state != arpSent) || entry.reachableTimeLeft == 0);
        // In the remaining states, at least one of the two times has run out, since that is what
        // ended "init".
        EXPECT_TRUE(counts || state == arpSent || entry.timeLeft == 0 || (reachable && entry.reachableTimeLeft == 0));
      });
      EXPECT_EQ(std::pair(sm->forceRefreshCount(), sm->quickRefreshCount()), std::pair(forced, quick));
    }
  }

  void changeSomething() {
    auto const intfId = anyIntf();
    auto const number = any(30);
    auto const addr = addrOf(number);
    auto const af = AddressFamily{U8(any(3))};
    auto const settings = configOf(intfId);
    switch (any(14)) {
      case 0:
      case 1:
      // Numbers divisible by three are silent on each interface. Three of the 14 cases add a
      // neighbour and only one deletes, so the table fills up.
      case 2: return add(intfId, addr, number % 3, any(2) + 1);
      case 3: return del({intfId, addr});
      case 4: return monitor->doRefreshArpForVrf(af);
      case 5: return monitor->doRefreshArpForIntf(af, intfId);
      case 6: return monitor->doRefreshArpForIpAddr(any(2) ? intfId : IntfId(), addr);
      // Creates the settings if there are none. The next case needs them and otherwise does
      // nothing.
      case 7: return settings ? settings->timeoutV4Is(any(70)) : void(config->arpIntfConfigIs(intfId.stringValue()));
      case 8: return settings ? settings->timeoutV6Is(any(70)) : void();
      case 9:
        if (settings && any(3)) {
          settings->forcedPeriodicRefreshV4Is(any(2));
          return settings->forcedPeriodicRefreshV6Is(any(2));
        }
        return void(config->arpIntfConfigDel(intfId.stringValue()));
      case 10: return config->globalArpTimeoutIs(any(90));
      case 11: {
        if (any(4) == 0) return void(routerAdvt->intfStatusDel(intfId));
        auto status = Pelmo::make<Arp::RouterAdvt::IntfStatus>();
        status->kuvKey = intfId;
        status->baseReachableTimeIs(any(30000));
        return routerAdvt->intfStatusIs(intfId, status);
      }
      case 12: return any(3) ? void(ip->l3IntfIs(intfId, {})) : ip->l3IntfDel(intfId);
      case 13: {
        Arp::InputStatusEntry wanted{addr, intfId, {}, 2, 1};
        wanted.quickRefreshTime = any(60);
        return input->afIntfIs(addr.af(), intfId)->entryIs(wanted);
      }
    }
  }
};

TEST_P(Random, SilentNeighboursAreDeletedAndLivingOnesStay) {
  limit->sentRateLimitMaxIs(GetParam() % 3 ? 20 : 1000);
  // The clock moves a little whenever it is read, so that a process time of zero is used up at
  // once.
  if (GetParam() % 2) clock->stepIs(1e-6);
  for (int i = 0; i < 600 && !HasFailure(); ++i) {
    changeSomething();
    // Repeated in each round, because a change may have created new state machines.
    for (auto const& [intfId, sm] : monitor->arpMonitorIntfSm())
      if (GetParam() % 2) sm->maxProcessTime = 0;  // one slice for each neighbour
    check();
    // Must come before settle(), which removes these neighbours from the kernel, so that at()
    // would throw.
    for (auto const& place : deleted) EXPECT_FALSE(kernel.at(place).alive) << Kuv::text(place.second);
    Kuv::activityManager().pass(any(200) / 100.0);
    check();
    for (auto const& place : deleted) EXPECT_FALSE(kernel.at(place).alive) << Kuv::text(place.second);
    settle();
    check();
  }
  // Brings back interfaces that a change has removed, so that aging goes on there.
  for (U32 number = 1; number <= 3; ++number) ip->l3IntfIs(intf(number), {});
  // The timeouts drawn above are at most 89, so even the slowest neighbours have time to age and
  // be probed.
  pass(300);
  check();
  for (auto const& [place, neighbor] : kernel)
    EXPECT_TRUE(neighbor.alive) << Kuv::text(place.first) << place.second.stringValue();
}
INSTANTIATE_TEST_SUITE_P(Seeds, Random, testing::Range(0, 20));

}  // namespace
}  // namespace ArpMonitor
