// Checks when the host routes are reconciled after a restart.
#include <gtest/gtest.h>

#include <sstream>

#include "Arp/view/ReconcileSm.h"

namespace Arp {
namespace {
using Kuv::String, Kovnet::ipv4, Kovnet::ipv6;
using Mode = AgentRunMode::Mode;

// "+5/4" starts VRF 5's IPv4 review, "-5/4" ends it, "|" lets the tasks run.
TEST(ReconcileSm, RunsTheTasksWhenTheLastReviewEnds) {
  struct {
    char const* name;
    Mode mode;
    char const *steps, *runs;
  } const cases[] = {
      {"both families of a VRF", Mode::active, "+5/4 +5/6 -5/4 | -5/6", "|46"},
      {"two VRFs", Mode::active, "+1/4 +2/4 -1/4 | -2/4", "|46"},
      {"a VRF that comes later", Mode::active, "+1/4 -1/4 | +2/6 -2/6", "46|46"},
      {"twice before the tasks run", Mode::active, "+1/4 -1/4 +1/4 -1/4", "46"},
      {"started twice", Mode::active, "+1/4 +1/4 -1/4", "46"},
      {"ended without a start", Mode::active, "-1/4 -1/6", ""},
      {"of no family", Mode::active, "+1/0 -1/0", ""},
      {"standby", Mode::standby, "+1/4 -1/4", ""},
      {"role not known yet", Mode::unknown, "+1/4 -1/4", ""},
  };
  for (auto const& [name, mode, steps, runs] : cases) {
    SCOPED_TRACE(name);
    // Collects the digit of each task that runs and a "|" for each pass in the steps, so it shows
    // in which pass a task ran.
    String ran;
    auto const scheduler = Kovkit::TaskSchedulerRoot::findOrCreateScheduler();
    auto const task4 = Pelmo::make<Kovkit::Task>({.scheduler = scheduler, .priority = 3, .name = "4"});
    auto const task6 = Pelmo::make<Kovkit::Task>({.scheduler = scheduler, .priority = 3, .name = "6"});
    auto const run4 = task4->taskRun().watch([&] { ran += "4"; }), run6 = task6->taskRun().watch([&] { ran += "6"; });
    auto const runMode = Pelmo::make<AgentRunMode>();
    runMode->modeIs(mode);
    auto const reconcile = Pelmo::make<ReconcileSm>({.agentRunMode = runMode, .reconcileTasks = {task4, task6}});

    std::istringstream words(steps);
    for (String step; words >> step;) {
      auto const before = ran;
      // The last character selects the family. A 0 gives an address family that is neither IPv4
      // nor IPv6, and its reviews must not start the tasks.
      auto const af = step.back() == '4' ? ipv4() : step.back() == '6' ? ipv6() : Kovnet::AddressFamily();
      // The VRF id is a single character, so the steps can only use the ids 0 to 9.
      if (step[0] == '+') reconcile->startVrfReconcile(step[1] - '0', af);
      if (step[0] == '-') reconcile->endVrfReconcile(step[1] - '0', af);
      EXPECT_EQ(ran, before);  // never inside the call
      // The bar is added after the pass, behind the tasks that ran in it.
      if (step == "|") Kuv::activityManager().pass(1), ran += "|";
    }
    // Runs what the steps after the last "|" have scheduled.
    Kuv::activityManager().pass(1);
    EXPECT_EQ(ran, runs);
  }
}

}  // namespace
}  // namespace Arp
