// Configured neighbours are added to the kernel again and again, until their manager removes them from the queue.
#include <gtest/gtest.h>

#include <algorithm>

#include "AgentBase/Toggle.h"
#include "Arp/manager/test/RecordingManager.h"
#include "Arp/queue/KernelRetrySm.h"

namespace Arp {

namespace {
using Calls = RecordingManager::Calls;

IntfId intf(int n) { return *IntfId::fromText(Kuv::format("Ethernet{}", n)); }
IpGenAddr addr(int n) { return *IpGenAddr::fromText(Kuv::format("10.0.0.{}", n)); }

// Each test runs with the toggle on, which counts addresses, and off, which counts pairs.
struct KernelRetry : testing::TestWithParam<bool> {
  KernelRetry() {
    clock->nowIs(1000);
    for (int i = 1; i <= 3; ++i) {
      for (int a = 1; a <= 3; ++a) {
        mgr->status->afIntfIs(Kovnet::ipv4(), intf(i))
            ->entryIs({addr(a), intf(i), *EthAddr::fromText("02:00:00:00:00:09"), 50, 0});
      }
    }
    mgr->kernelAnswer = -ENETDOWN;
  }
  // The clock belongs to the global activity manager, so it is set back for the next test.
  ~KernelRetry() override { clock->nowIs(0); }
  // Members are constructed in this order, so the toggle is set before the queue is created.
  ToggleOverride const toggle{"ArpFibRefactor", GetParam()};
  Ptr<Kuv::Clock> const clock = Kuv::activityManager().clock();
  Ptr<RecordingManager> const mgr = Pelmo::make<RecordingManager>();
  Ptr<ArpManagerConfig> const config = Pelmo::make<ArpManagerConfig>();
  Ptr<KernelAddRetrySm> const queue = Pelmo::make<KernelAddRetrySm>(
      KernelRetrySm::Inputs{Kovkit::TaskSchedulerRoot::findOrCreateScheduler(), mgr.get(), config});
  // Calls made before the interval are discarded first, so the immediate try of entryIs isn't
  // counted.
  std::size_t triesIn(Kuv::Seconds time) {
    mgr->takeCalls();
    Kuv::activityManager().pass(time);
    return mgr->takeCalls().size();
  }
};
INSTANTIATE_TEST_SUITE_P(, KernelRetry, testing::Bool(),
                         [](auto const& info) { return info.param ? "ByAddress" : "ByPair"; });

TEST_P(KernelRetry, TriesAtOnceThenQuicklyThenSlowlyUntilThePairIsTakenAway) {
  queue->entryIs(intf(1), addr(1));
  EXPECT_EQ(mgr->takeCalls(), Calls{"add 1 10.0.0.1 02:00:00:00:00:09"});
  EXPECT_EQ(queue->ipNeighBaseErrCount(), 1U);
  // Five quick tries fit into these 20 s. The pair has then moved to the slow schedule, which
  // tries it only twice in the next 60 s.
  EXPECT_EQ(triesIn(20), 5U);
  EXPECT_TRUE(queue->longRetryBacklogHas({addr(1), intf(1)}));
  EXPECT_EQ(triesIn(60), 2U);

  mgr->kernelAnswer = 0;
  queue->entryIs(intf(1), addr(1));  // back on the quick schedule
  EXPECT_TRUE(queue->quickRetryBacklogHas({addr(1), intf(1)}));
  EXPECT_FALSE(queue->longRetryBacklogHas({addr(1), intf(1)}));
  EXPECT_EQ(triesIn(1), 1U);  // the queue doesn't check the result
  EXPECT_TRUE(queue->entryHas(intf(1), addr(1)));
  queue->entryDel(intf(1), addr(1));
  EXPECT_FALSE(queue->entryHas(intf(1), addr(1)));
  EXPECT_EQ(triesIn(100), 0U);
}

TEST_P(KernelRetry, DeletesAllPairsOfAnInterface) {
  for (int i = 1; i <= 3; ++i) queue->entryIs(intf(i), addr(1));
  // This moves the three pairs to the slow schedule. The pairs added next are on the quick one, so
  // delIntfEntries has to clean up both.
  Kuv::activityManager().pass(20);
  queue->entryIs(intf(1), addr(2));
  queue->entryIs(intf(2), addr(2));
  queue->delIntfEntries(intf(1));
  EXPECT_FALSE(queue->entryHas(intf(1), addr(1)) || queue->entryHas(intf(1), addr(2)));
  EXPECT_TRUE(queue->entryHas(intf(2), addr(1)) && queue->entryHas(intf(2), addr(2)) &&
              queue->entryHas(intf(3), addr(1)));
  queue->entryIs(intf(3), addr(1));
  // Ethernet2 and Ethernet3 remain for this address. Ethernet3 has just changed its schedule and
  // must still be listed once.
  EXPECT_EQ(queue->getIntfsByAddr(addr(1))->retryIntf().size(), GetParam() ? 2U : 0U);
}

TEST_P(KernelRetry, AnInterruptedPassGoesOnWhereItWas) {
  for (int i = 1; i <= 3; ++i) {
    for (int a = 1; a <= 3; ++a) queue->entryIs(intf(i), addr(a));
  }
  mgr->takeCalls();
  queue->quickRetryTask()->taskForceYieldInTestIs(true);
  // By address, an interrupted pass continues after the delay, so each step needs a second. By
  // pair, it continues immediately, so only the first step lets time pass.
  for (int i = 0; i < 9; ++i) Kuv::activityManager().pass(GetParam() ? 1 : i ? 0 : 1), Kuv::activityManager().turn(0);
  auto tried = mgr->takeCalls();
  ASSERT_GE(tried.size(), 9U);
  // The first nine tries must be nine different pairs: none may have a second turn before all have
  // had their first. Sorting puts repeated tries side by side, where unique finds them.
  tried.resize(9);
  std::sort(tried.begin(), tried.end());
  EXPECT_EQ(std::unique(tried.begin(), tried.end()), tried.end());
}

TEST_P(KernelRetry, NothingIsAddedWithoutAMacOrAgainstTheConfiguration) {
  queue->entryIs(intf(4), addr(1));
  queue->entryIs(intf(1), addr(9));
  config->kernelAddEnabledIs(false);
  queue->entryIs(intf(1), addr(1));
  EXPECT_EQ(mgr->takeCalls(), Calls{});
  // A pair that can't be added for now still stays in the queue.
  EXPECT_TRUE(queue->entryHas(intf(1), addr(1)));
}

}  // namespace
}  // namespace Arp
