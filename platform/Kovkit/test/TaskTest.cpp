/*
 * Drives tasks, codefs, walks and wheel timers with a clock that the tests set by hand, so the
 * expected orders and times are exact. The Runs fixture supplies the clock, the run queue and the
 * scheduler, and turns() or pass() lets the event loop advance. Small helper classes own or extend
 * the tested types and record their runs and slices, as letters in a string or as counts. The
 * tests compare these records with a sequence worked out beforehand.
 */
#include <gtest/gtest.h>
#include <sys/socket.h>
#include <unistd.h>

#include "Kovkit/Task.h"

namespace {
using Kovkit::Task;
using Kuv::activityManager, Kuv::Ptr, Kuv::Seconds, Kuv::String;

struct Runs : testing::Test {
  Runs() { clock->nowIs(100); }
  ~Runs() override {
    // The clock and the queue are shared with the other tests. A step of 0.5, or a yieldInTest
    // that refers to the locals of a finished test, would otherwise reach the next one.
    clock->stepIs(0);
    clock->nowIs(0);
    queue->yieldInTest = nullptr;
  }
  static void turns(int count) {
    while (count--) activityManager().turn(0);
  }
  Ptr<Kuv::Clock> const clock = activityManager().clock();
  Ptr<Kovkit::RunQueue> const queue = Kovkit::RunQueue::on(clock);
  Ptr<Kovkit::TaskScheduler> const scheduler = Kovkit::TaskSchedulerRoot::findOrCreateScheduler();
};

// Owns a task. The test decides what the task does in a run.
struct Worker : Kuv::StateMachine {
  explicit Worker(Ptr<Kovkit::TaskScheduler> scheduler, std::function<void()> work) : work(std::move(work)) {
    taskIs({std::move(scheduler), 3, "worker"});
    watch(task(), &Task::taskRun, [this] {
      // Counted before the work, so that the work can ask which run it is in.
      ++runs;
      // Without this->, the name would mean the constructor's parameter, which has been moved
      // from.
      this->work();
    });
  }
  KUV_CHILD(Kovkit::TimerTask, task)
  std::function<void()> work;
  int runs = 0;
};

TEST_F(Runs, ATaskScheduledTwiceRunsOnceOnALaterTurn) {
  // The lambda refers to worker before it is assigned. This works because the task runs in a later
  // turn at the earliest, when make() has returned.
  Ptr<Worker> worker = Pelmo::make<Worker>(scheduler, [&] {
    EXPECT_TRUE(worker->task()->taskCurrentlyRunning());
    EXPECT_FALSE(worker->task()->taskScheduled());
    // Only the first run schedules again. Its two requests become one, so the count ends at 2, not
    // 3.
    if (worker->runs == 1) worker->task()->scheduleTask(), worker->task()->scheduleTask();
  });
  turns(2);
  EXPECT_EQ(worker->runs, 0);
  worker->task()->scheduleTask();
  worker->task()->scheduleTask();
  EXPECT_EQ(worker->runs, 0);
  turns(1);
  EXPECT_EQ(worker->runs, 1);  // scheduled again inside its run: runs once more, later
  turns(3);
  EXPECT_EQ(worker->runs, 2);
  EXPECT_FALSE(worker->task()->taskCurrentlyRunning());
}

struct Endless : Kovkit::CodefBase {
  explicit Endless(Ptr<Kuv::Clock const> clock, String& order) : CodefBase(std::move(clock)), order(order) {}
  // One item is left however many are processed, so this codef always wants another slice.
  std::uint32_t backlogSize() const override { return 1; }
  std::uint32_t processBacklog(Seconds) override {
    order += 'c';
    return 1;
  }
  String& order;
};

TEST_F(Runs, EndlessWorkTakesTurnsAndDoesNotBlockDescriptors) {
  int pair[2];
  ASSERT_EQ(socketpair(AF_UNIX, SOCK_DGRAM | SOCK_CLOEXEC, 0, pair), 0);
  String order;
  auto const fd = Pelmo::make<Kuv::FileDescriptor>(Kuv::FileDescriptor::Inputs{"pair"});
  auto const reader = fd->readable().watch([&] {
    char byte;
    EXPECT_EQ(read(pair[0], &byte, 1), 1);
    order += 'd';
  });
  fd->descriptorIs(pair[0]);

  Ptr<Worker> a = Pelmo::make<Worker>(scheduler, [&] {
    // The size is 3 after the first a, b and c, so the byte is written in the second run of a. The
    // reader gets it before b has its next run.
    if (order.size() == 3) {
      EXPECT_EQ(write(pair[1], "x", 1), 1);
    }
    order += 'a';
    a->task()->scheduleTask();
  });
  Ptr<Worker> b = Pelmo::make<Worker>(scheduler, [&] { order += 'b', b->task()->scheduleTask(); });
  a->task()->scheduleTask();
  b->task()->scheduleTask();
  auto const codef = Pelmo::make<Endless>(clock, order);
  // Seven turns give the seven runs a b c a b c a. The d of the descriptor comes on top and takes
  // no run's place.
  turns(7);
  EXPECT_EQ(order, "abcadbca");

  // The task that has been due longest runs first, however often the others are scheduled for "now".
  order.clear();
  Ptr<Worker> late = Pelmo::make<Worker>(scheduler, [&] { order += 'l'; });
  late->task()->scheduleTaskDelay(1);
  clock->nowIs(101);
  // Four contenders are due: a, b, the codef and late. Four turns are enough if each gets one.
  turns(4);
  EXPECT_NE(order.find('l'), String::npos);

  // A task also keeps its place in the queue if it is scheduled again in every turn.
  order.clear();
  for (int i = 0; i < 4; ++i) {
    late->task()->scheduleTask();
    turns(1);
  }
  EXPECT_NE(order.find('l'), String::npos);
  // The event loop lets go of the descriptor before its number is closed and can be used for
  // another file.
  fd->descriptorIs(-1);
  close(pair[0]);
  close(pair[1]);
}

TEST_F(Runs, ATaskYieldsAfterTenMillisecondsAndAlwaysOutsideItsRun) {
  Ptr<Worker> worker = Pelmo::make<Worker>(scheduler, [&] {
    auto const task = worker->task();
    EXPECT_FALSE(task->taskShouldYield());
    // The run began at 100 and may last 10 ms: 9 ms is within that, 11 ms is past it.
    clock->nowIs(100.009);
    EXPECT_FALSE(task->taskShouldYield());
    clock->nowIs(100.011);
    EXPECT_TRUE(task->taskShouldYield());
    // With the clock back at the start of the run, only the forced flag can cause the yield.
    clock->nowIs(100);
    task->taskForceYieldInTestIs(true);
    EXPECT_TRUE(task->taskShouldYield());
    task->taskForceYieldInTestIs(false);
  });
  EXPECT_TRUE(worker->task()->taskShouldYield());
  worker->task()->scheduleTask();
  turns(1);
  EXPECT_EQ(worker->runs, 1);
  EXPECT_TRUE(worker->task()->taskShouldYield());
}

struct Workers : Kuv::Entity {
  KUV_CHILDREN(String, Worker, worker)
};

TEST_F(Runs, ARunMayDeleteItsTaskItsOwnerAndScheduledTasks) {
  auto const owner = Pelmo::make<Workers>();
  // Counted in the test, because a Worker and its own count may be gone when the run ends.
  int runs = 0;
  auto const add = [&](String const& name, std::function<void()> work) {
    owner->workerIs(name, Pelmo::make<Worker>(scheduler, [&runs, work] { ++runs, work(); }));
    owner->worker(name)->task()->scheduleTask();
  };
  add("ends its task", [&] {
    auto const worker = owner->worker("ends its task");
    worker->task()->scheduleTask();
    worker->taskDel();
  });
  add("ends its owner", [&] {
    owner->worker("ends its owner")->task()->scheduleTask();
    owner->workerDel("ends its owner");
    // This worker is already scheduled. Its deletion must also take it out of the queue, so only
    // two of the three workers run.
    owner->workerDel("never runs");
  });
  add("never runs", [] {});
  turns(6);
  EXPECT_EQ(runs, 2);
}

TEST_F(Runs, ATimerTaskKeepsTheEarlierOrTakesTheNewTime) {
  auto const worker = Pelmo::make<Worker>(scheduler, [] {});
  auto const task = worker->task();
  task->scheduleTaskLowestDelay(5);
  // The earlier time wins: 100 + 5 = 105 stays when 9 asks for 109, and then 3 brings it forward
  // to 103.
  task->scheduleTaskLowestDelay(9);
  EXPECT_EQ(task->currentExpirationTime(), 105);
  task->scheduleTaskLowestDelay(3);
  EXPECT_EQ(task->currentExpirationTime(), 103);
  // Replaces the time even by a later one, 100 + 7 = 107. So nothing runs up to 106, and the next
  // second brings the run.
  task->scheduleTaskDelay(7);
  EXPECT_EQ(task->currentExpirationTime(), 107);
  activityManager().pass(6);
  EXPECT_EQ(worker->runs, 0);
  activityManager().pass(1);
  EXPECT_EQ(worker->runs, 1);
}

TEST_F(Runs, ATaskThatChangesItsNameIsNoLongerScheduledAndStillWatched) {
  auto const worker = Pelmo::make<Worker>(scheduler, [] {});
  auto const task = worker->task();
  task->scheduleTask();
  EXPECT_EQ(worker->taskIs({scheduler, 5, "worker"}), task);
  EXPECT_TRUE(task->taskScheduled());
  EXPECT_EQ(task->taskPriority(), 5);
  // A new name keeps the object, and with it the watch that Worker has set up, but drops the
  // pending run.
  EXPECT_EQ(worker->taskIs({scheduler, 5, "another"}), task);
  EXPECT_NE(worker->json().find(R"("taskName":"another")"), String::npos);
  EXPECT_FALSE(task->taskScheduled());
  task->scheduleTask();
  turns(2);
  EXPECT_EQ(worker->runs, 1);
}

struct BacklogOwner : Kuv::Entity {
  KUV_CHILD(Task, task)
  KOVKIT_BACKLOG(int, backlog)
};

TEST_F(Runs, ABacklogProcessesEachKeyOnceInSeveralRuns) {
  auto const owner = Pelmo::make<BacklogOwner>();
  owner->taskIs({scheduler, 3, "backlog"});
  std::vector<int> seen;
  int slice = 0;
  queue->yieldInTest = [&] { return ++slice % 2 == 0; };  // called before each key but the first: two keys in each run
  auto const run = owner->task()->taskRun().watch([&] {
    // Makes each run stop at the same place: the first call counts to 1 and goes on, the second
    // counts to 2 and yields.
    slice = 0;
    auto const progress = owner->backlogDrain(owner->task(), [&](int key) {
      seen.push_back(key);
      EXPECT_THROW(owner->backlogDel(7), Pelmo::BrokenInvariant);
      EXPECT_THROW(owner->backlogHas(7), Pelmo::BrokenInvariant);
      if (seen.size() == 2) owner->backlogIs(key);  // the current key: processed again in a later run
      // The exception does not end the drain: 4 counts as processed, and 5 follows in the same
      // run.
      if (key == 4) throw std::runtime_error("4 is no good");
    });
    EXPECT_EQ(progress.left, owner->backlogSize());
    // The callback does not schedule the task itself, so backlogDrain() must do it while keys are
    // left.
    EXPECT_EQ(progress.left != 0, owner->task()->taskScheduled());
  });
  for (int key : {5, 1, 2, 3, 4}) EXPECT_TRUE(owner->backlogIs(key));
  EXPECT_FALSE(owner->backlogIs(5));
  owner->task()->scheduleTask();
  turns(1);
  EXPECT_EQ(owner->backlogBookmark(), 3);
  EXPECT_TRUE(owner->backlogDel(3));  // without the bookmark's key, the next greater one follows
  EXPECT_TRUE(owner->backlogIs(0));
  turns(5);
  // The first run takes 1 and 2, and puts 2 back. With 3 deleted, the second goes on from the
  // bookmark to 4 and 5. The third starts over with the new 0, then 2.
  EXPECT_EQ(seen, (std::vector{1, 2, 4, 5, 0, 2}));
  EXPECT_EQ(owner->backlogSize(), 0u);
  EXPECT_EQ(owner->task()->taskWorkCount(), 6u);
}

struct Numbers : Kovkit::CodefBase {
  Numbers(Ptr<Kuv::Clock const> clock, std::uint32_t left) : CodefBase(std::move(clock)), left(left) {}
  std::uint32_t backlogSize() const override { return left; }
  std::uint32_t processBacklog(Seconds start) override {
    EXPECT_NE(timeMin(), Kuv::never);
    std::uint32_t done = 0;
    while (left) {
      --left, ++done;
      // Compared after the decrement, so the default ~0U never matches.
      if (cancelAt == left) unscheduleCodef();
      // The time is checked after an item, not before, so a slice makes progress even with a
      // quantum of 0.
      if (Kuv::System::currentTime() >= start + backlogQuantum()) break;
    }
    slices.push_back(done);
    return done;
  }
  std::uint32_t left, cancelAt = ~0U;
  std::vector<std::uint32_t> slices;
};

TEST_F(Runs, ANewCodefGetsOneSliceAlsoWithoutWork) {
  Numbers codef(clock, 0), without(nullptr, 5);  // the second one has work, but no clock
  EXPECT_TRUE(codef.slices.empty());
  turns(3);
  EXPECT_EQ(codef.slices, (std::vector{0U}));
  EXPECT_EQ(codef.timeMin(), Kuv::never);
  EXPECT_TRUE(without.slices.empty());
}

TEST_F(Runs, ACodefWorksInSlicesUntilItIsDoneOrCancelsItself) {
  auto const codef = Pelmo::make<Numbers>(clock, 7), cancelled = Pelmo::make<Numbers>(clock, 7);
  codef->backlogQuantumIs(1);
  cancelled->backlogQuantumIs(1);
  cancelled->cancelAt = 3;
  clock->stepIs(0.5);
  turns(20);
  // Each look at the clock moves it by 0.5, so the second item of a slice reaches the quantum of
  // 1: 7 = 2 + 2 + 2 + 1.
  EXPECT_EQ(codef->slices, (std::vector{2U, 2U, 2U, 1U}));
  EXPECT_EQ(cancelled->left, 3U);
  EXPECT_EQ(cancelled->timeMin(), Kuv::never);
  codef->left = 3;
  codef->backlogQuantumIs(0);  // at least one item in each slice
  codef->scheduleCodef();
  turns(5);
  EXPECT_EQ(codef->slices, (std::vector{2U, 2U, 2U, 1U, 1U, 1U, 1U}));
}

struct Walker : Kovkit::WalkSmBase {
  explicit Walker(Ptr<Kovkit::TaskScheduler> scheduler) : WalkSmBase(std::move(scheduler), 3, "walk") {
    scheduleWalk();
  }
  bool walkStartedNotification() override {
    EXPECT_FALSE(walkScheduled());
    log += 's';
    left = 3;
    // The s is logged even if the start is refused.
    return starts-- > 0;
  }
  Kovkit::WalkRet walk() override {
    log += 'w';
    if (onWalk) onWalk();
    return {--left > 0, 1};
  }
  void walkFinishedNotification() override { log += 'f'; }
  bool untilNoMoreWork() const override { return goOn; }
  void traceEvent(TraceEvent) override {}
  String log;
  int left = 0, starts = 100;
  bool goOn = false;
  std::function<void()> onWalk;
};

TEST_F(Runs, AWalkRunsInSlicesAndIsRepeatedOnRequest) {
  auto const walker = Pelmo::make<Walker>(scheduler);
  EXPECT_EQ(walker->log, "");
  turns(2);
  EXPECT_EQ(walker->log, "sww");
  // The walk is one slice short of its end. Both requests together lead to one more walk after it.
  walker->scheduleWalk();
  walker->scheduleWalk();
  EXPECT_TRUE(walker->walkScheduled());
  turns(9);
  EXPECT_EQ(walker->log, "swwwfswwwf");

  walker->log.clear();
  walker->goOn = true;
  walker->starts = 2;
  walker->scheduleWalk();
  turns(20);
  EXPECT_EQ(walker->log, "swwwfswwwfs");  // until a start is refused

  walker->log.clear();
  walker->starts = 100;
  walker->scheduleWalk();
  // goOn is still true and a walk has just been requested, yet abortWalk() overrides both: no
  // further w, no f and no new s.
  walker->onWalk = [&] {
    walker->scheduleWalk();
    walker->abortWalk();
  };
  turns(5);
  EXPECT_EQ(walker->log, "sw");
  EXPECT_FALSE(walker->walkScheduled());

  walker->onWalk = [&] {
    walker->onWalk = nullptr;
    walker->scheduleWalk();
    throw std::runtime_error("this walk fails");
  };
  walker->log.clear();
  walker->goOn = false;
  walker->scheduleWalk();
  turns(9);
  EXPECT_EQ(walker->log, "swswwwf");  // the walk that failed ends, and the scheduled one follows
}

TEST_F(Runs, WheelTimersFireOnceForEachSettingAndOnWholeSteps) {
  auto const wheel = Pelmo::make<Kovkit::TimerWheel>({clock, 100, 256, false, 1024});
  using Timer = Kovkit::TimerWheel::NotifieeConst;
  Timer timer(wheel), withoutWheel(nullptr);
  auto deleted = std::make_unique<Timer>(wheel);
  std::vector<Seconds> came;  // when the timer fired
  auto const watch = timer.due().watch([&] { came.push_back(clock->now()); });
  auto const never = deleted->due().watch([&] { FAIL(); });
  activityManager().pass(1);
  EXPECT_TRUE(came.empty());
  EXPECT_EQ(timer.timeMin(), Kuv::never);

  clock->nowIs(200.003);
  // The time 0 is long past, so the timer fires at the next step of 10 ms, which after 200.003 is
  // 200.01.
  timer.timeMinIs(0);
  deleted->timeMinIs(0);
  withoutWheel.timeMinIs(0);
  // A timer that is deleted while it is set must not fire, or its watch fails the test.
  deleted = nullptr;
  activityManager().pass(1);
  ASSERT_EQ(came.size(), 1u);
  EXPECT_NEAR(came[0], 200.01, 1e-6);

  srand48(1);
  for (int i = 0; i < 1000; ++i) {
    auto const time = clock->now() + drand48();
    timer.timeMinIs(time);
    activityManager().pass(1.02);
    // Never early, and at most one step late, with 0.0001 for rounding. The lower bound also shows
    // that the timer fired anew, because older entries lie before this time.
    ASSERT_GE(came.back(), time);
    ASSERT_LE(came.back(), time + 0.0101);
  }

  came.clear();
  // Set to "now" while it fires, the timer waits for the next step instead of firing endlessly: 10
  // s / 0.01 s = 1000 times.
  auto const again = timer.due().watch([&] { timer.timeMinIs(clock->now()); });
  timer.timeMinIs(0);
  activityManager().pass(10);
  EXPECT_NEAR(came.size(), 1000, 1);
}
}  // namespace
