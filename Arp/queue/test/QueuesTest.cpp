// Two queues of a manager: neighbours that wait for a route, and configured neighbours to be added to the kernel again.
#include <gtest/gtest.h>

#include <algorithm>

#include "Arp/manager/test/RecordingManager.h"
#include "Arp/queue/PendingCodef.h"
#include "Arp/queue/ProcessInputStatusSm.h"

namespace Arp {

namespace {
using Calls = RecordingManager::Calls;

IntfId intf(int n) {
  IntfId id;
  id.handleInitialized(Kuv::format("Ethernet{}", n));
  return id;
}
IpGenAddr addr(int n) { return *IpGenAddr::fromText(Kuv::format("10.0.0.{}", n)); }

struct Queues : testing::Test {
  Queues() { clock->nowIs(1000); }
  // Both the time and the step belong to the shared clock, and one of the tests changes the step.
  ~Queues() override {
    clock->stepIs(0);
    clock->nowIs(0);
  }
  Ptr<Kuv::Clock> const clock = Kuv::activityManager().clock();
  Ptr<RecordingManager> const mgr = Pelmo::make<RecordingManager>();
};

struct Pending : Queues {
  struct Owner : Kuv::Entity {
    KUV_CHILD(PendingCodef, queue)
  };
  Ptr<Owner> const owner = Pelmo::make<Owner>();
  Ptr<PendingCodef> const queue = owner->queueIs({.clock = clock, .mgr = mgr.get()});
  void pass() {
    queue->addBacklog({});
    queue->timerStart(false);
    Kuv::activityManager().pass(0);
  }
};

TEST_F(Pending, ReportsItsFirstPassAlsoWithNothingToDo) {
  // The queue has scheduled its first pass by itself, but nothing is reported before the loop
  // runs.
  EXPECT_EQ(mgr->takeCalls(), Calls{});
  Kuv::activityManager().pass(0);
  // The report comes from the end of the pass. The manager's timer is then stopped, because no
  // interface has a pending neighbour.
  EXPECT_EQ(mgr->takeCalls(), (Calls{"reviewed", "stop"}));
  EXPECT_TRUE(queue->reviewedOnce());
  EXPECT_FALSE(queue->isTimerRunning());
}

TEST_F(Pending, OffersANeighbourUntilItIsAcceptedOrThirtySecondsOld) {
  // Gets the queue's own first pass out of the way, so that its report doesn't mix with the calls
  // checked below.
  Kuv::activityManager().pass(0);
  queue->addPendingNeighbor(addr(1), intf(1));
  clock->nowIs(1029);
  queue->addPendingNeighbor(addr(1), intf(1));  // keeps its age
  queue->addPendingNeighbor(addr(2), intf(1));
  queue->addPendingNeighbor(addr(3), intf(2));
  mgr->takeCalls();
  mgr->accepts = [&](IpGenAddr const& a, IntfId i) {
    // Removes the neighbour, and with it the last one of Ethernet2, while the walk is visiting
    // that interface.
    if (a == addr(3)) queue->delPendingNeighbor(a, i);  // managers do this during the call
    return a == addr(3);
  };
  pass();
  // The first neighbour has waited 29 s and is kept despite the second add. There is no "stop",
  // because Ethernet1 still has pending neighbours.
  EXPECT_EQ(mgr->takeCalls(),
            (Calls{"offer Ethernet1 10.0.0.1", "offer Ethernet1 10.0.0.2", "offer Ethernet2 10.0.0.3", "reviewed"}));
  EXPECT_FALSE(queue->isIntfPending(intf(2)));
  // The first neighbour is now exactly 30 s old and is deleted. The second one has waited for 1 s
  // only.
  clock->nowIs(1030);
  pass();
  EXPECT_EQ(mgr->takeCalls(),
            (Calls{"offer Ethernet1 10.0.0.1", "delete Ethernet1 10.0.0.1", "offer Ethernet1 10.0.0.2", "reviewed"}));
  // The second neighbour, added at 1029, reaches 30 s. Nothing is pending after its deletion, so
  // the manager's timer stops too.
  clock->nowIs(1059);
  pass();
  EXPECT_EQ(mgr->takeCalls(), (Calls{"offer Ethernet1 10.0.0.2", "delete Ethernet1 10.0.0.2", "reviewed", "stop"}));
  EXPECT_EQ(queue->deleteFromKernel(), 2U);
}

TEST_F(Pending, ChecksAllNeighboursInSlicesWhileOthersAreDeleted) {
  Kuv::activityManager().pass(0);
  for (int i = 1; i <= 4; ++i) {
    for (int a = 1; a <= 3; ++a) queue->addPendingNeighbor(addr(10 * i + a), intf(i));
  }
  mgr->takeCalls();
  clock->stepIs(0.03);  // a few neighbours in each slice
  queue->addBacklog({});
  queue->timerStart(false);
  int slices = 0;
  for (; !queue->backlog().empty(); ++slices) {
    Kuv::activityManager().turn(0);
    if (slices == 0) queue->delPendingNeighbor(addr(13), intf(1));
    if (slices == 1) {
      // Removing its last neighbour also takes Ethernet3 off the backlog in the middle of the
      // pass.
      for (int a = 1; a <= 3; ++a) queue->delPendingNeighbor(addr(30 + a), intf(3));
    }
  }
  EXPECT_GT(slices, 2);
  auto const calls = mgr->takeCalls();
  // Only the eight neighbours that are never removed are checked. Each must be offered exactly
  // once, so no slice may skip or repeat one.
  for (int a : {11, 12, 21, 22, 23, 41, 42, 43}) {
    auto const offer = Kuv::format("offer Ethernet{} 10.0.0.{}", a / 10, a);
    EXPECT_EQ(std::count(calls.begin(), calls.end(), offer), 1) << offer;
  }
  // Slices that yield report nothing; only the end of the whole pass does.
  EXPECT_EQ(std::count(calls.begin(), calls.end(), "reviewed"), 1);
}

TEST_F(Pending, ContinuesAfterAnExceptionForOneNeighbour) {
  Kuv::activityManager().pass(0);
  for (int a = 1; a <= 3; ++a) queue->addPendingNeighbor(addr(a), intf(1));
  mgr->takeCalls();
  // The exception leaves the manager's call and is caught by the walk, which then goes on to the
  // other two neighbours.
  mgr->accepts = [](IpGenAddr const& a, IntfId) { return a == addr(1) ? throw std::runtime_error("bad") : false; };
  pass();
  EXPECT_EQ(mgr->takeCalls(),
            (Calls{"offer Ethernet1 10.0.0.1", "offer Ethernet1 10.0.0.2", "offer Ethernet1 10.0.0.3", "reviewed"}));
  EXPECT_FALSE(queue->isTimerRunning());
}

TEST_F(Pending, ResetNotSyncAbandonsOnlyPassesWithoutSync) {
  Kuv::activityManager().pass(0);
  queue->addPendingNeighbor(addr(1), intf(1));
  queue->addBacklog(intf(1));
  queue->timerStart(true);
  mgr->takeCalls();
  queue->resetNotSync();
  // The pass was started with sync, so the reset left its backlog alone.
  EXPECT_EQ(queue->backlogSize(), 1U);
  // The latest start decides: it replaces the sync flag, and the same pass can now be abandoned.
  queue->timerStart(false);
  queue->resetNotSync();
  EXPECT_EQ(queue->backlogSize(), 0U);
  // Abandoning a pass empties only the backlog. The neighbour itself keeps waiting for a later
  // pass.
  EXPECT_TRUE(queue->isIntfPending(intf(1)));
  EXPECT_EQ(mgr->takeCalls(), Calls{"reviewed"});
}

TEST_F(Queues, AnInterfacesNeighboursAreHandedBackOneByOne) {
  auto const queue = Pelmo::make<ProcessInputStatusSm>(
      ProcessInputStatusSm::Inputs{mgr.get(), intf(1), Kovkit::TaskSchedulerRoot::findOrCreateScheduler()});
  for (int a = 1; a <= 3; ++a) queue->backlogIs(addr(a));
  mgr->look = [&](IpGenAddr const& a, IntfId) {
    // Puts the address back while it is being handled. It must get another turn instead of being
    // lost when this one ends.
    if (a == addr(1)) queue->backlogIs(addr(1));
    if (a != addr(2)) return;
    // An address can't be taken off the backlog while the backlog is being drained.
    EXPECT_THROW(queue->backlogDel(addr(3)), Pelmo::BrokenInvariant);
    // From here on the callback does nothing. Otherwise the first address would put itself back in
    // each turn, and the queue would never finish.
    mgr->look = [](auto&&...) {};
  };
  queue->task()->scheduleTask();
  Kuv::activityManager().turn(0);
  EXPECT_EQ(mgr->takeCalls(), (Calls{"look Ethernet1 10.0.0.1", "look Ethernet1 10.0.0.2", "look Ethernet1 10.0.0.3"}));
  Kuv::activityManager().turn(0);
  // The manager is told to delete the queue only now, because the first turn left the repeated
  // address on the backlog.
  EXPECT_EQ(mgr->takeCalls(), (Calls{"look Ethernet1 10.0.0.1", "done Ethernet1"}));
}

}  // namespace
}  // namespace Arp
