// When the host routes may be reconciled after a restart.
#include <gtest/gtest.h>

#include "Arp/view/ReconcileSm.h"

namespace Arp {
namespace {
using Kuv::String, Kovnet::ipv4, Kovnet::ipv6;
using Mode = AgentRunMode::Mode;

struct Step {
  enum { start, end, run } what;
  int vrf = 0;
  Kovnet::AddressFamily af = {};
};

TEST(ReconcileSm, RunsTheTasksWhenTheLastReviewEnds) {
  struct {
    char const* name;
    Mode mode;
    std::vector<Step> steps;
    String runs;
  } const cases[] = {
      {"both families of a VRF",
       Mode::active,
       {{Step::start, 5, ipv4()},
        {Step::start, 5, ipv6()},
        {Step::end, 5, ipv4()},
        {Step::run},
        {Step::end, 5, ipv6()}},
       "|46"},
      {"two VRFs",
       Mode::active,
       {{Step::start, 1, ipv4()},
        {Step::start, 2, ipv4()},
        {Step::end, 1, ipv4()},
        {Step::run},
        {Step::end, 2, ipv4()}},
       "|46"},
      {"a VRF that comes later",
       Mode::active,
       {{Step::start, 1, ipv4()},
        {Step::end, 1, ipv4()},
        {Step::run},
        {Step::start, 2, ipv6()},
        {Step::end, 2, ipv6()}},
       "46|46"},
      {"twice before the tasks' turn",
       Mode::active,
       {{Step::start, 1, ipv4()}, {Step::end, 1, ipv4()}, {Step::start, 1, ipv4()}, {Step::end, 1, ipv4()}},
       "46"},
      {"started twice",
       Mode::active,
       {{Step::start, 1, ipv4()}, {Step::start, 1, ipv4()}, {Step::end, 1, ipv4()}},
       "46"},
      {"ended without a start", Mode::active, {{Step::end, 1, ipv4()}, {Step::end, 1, ipv6()}}, ""},
      {"no family", Mode::active, {{Step::start, 1, {}}, {Step::end, 1, {}}}, ""},
      {"standby", Mode::standby, {{Step::start, 1, ipv4()}, {Step::end, 1, ipv4()}}, ""},
      {"not told yet", Mode::unknown, {{Step::start, 1, ipv4()}, {Step::end, 1, ipv4()}}, ""},
  };
  for (auto const& [name, mode, steps, runs] : cases) {
    SCOPED_TRACE(name);
    String ran;
    auto const scheduler = Kovkit::TaskSchedulerRoot::findOrCreateScheduler();
    auto const task4 = Pelmo::make<Kovkit::Task>({.scheduler = scheduler, .priority = 3, .name = "4"});
    auto const task6 = Pelmo::make<Kovkit::Task>({.scheduler = scheduler, .priority = 3, .name = "6"});
    auto const run4 = task4->taskRun().watch([&] { ran += "4"; }), run6 = task6->taskRun().watch([&] { ran += "6"; });
    auto const runMode = Pelmo::make<AgentRunMode>();
    runMode->modeIs(mode);
    auto const reconcile = Pelmo::make<ReconcileSm>({.agentRunMode = runMode, .reconcileTasks = {task4, task6}});

    for (auto const& step : steps) {
      auto const before = ran;
      if (step.what == Step::start) reconcile->startVrfReconcile(step.vrf, step.af);
      if (step.what == Step::end) reconcile->endVrfReconcile(step.vrf, step.af);
      EXPECT_EQ(ran, before);  // on a later turn
      if (step.what == Step::run) Kuv::activityManager().pass(1), ran += "|";
    }
    Kuv::activityManager().pass(1);
    EXPECT_EQ(ran, runs);
  }
}

}  // namespace
}  // namespace Arp
