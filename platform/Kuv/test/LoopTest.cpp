/*
 * Tests when alarms fire, how a stopped clock moves, and when file descriptors report that they
 * can be read. The tests share the clock of the one activityManager(): the fixture stops it at 100
 * and lets it run again afterwards. Setting an alarm or a descriptor calls no watcher by itself;
 * turn() and pass() do that, so each test sets something, drives the loop and counts the calls.
 */
#include <gtest/gtest.h>
#include <sys/socket.h>
#include <unistd.h>

#include "Kuv/Loop.h"

namespace {
using Kuv::activityManager, Kuv::Alarm;

struct Loop : testing::Test {
  Loop() { activityManager().clock()->nowIs(100); }
  ~Loop() override {
    // Clears the step and lets the clock run again, as the clock outlives the test.
    clock->stepIs(0);
    clock->nowIs(0);
  }
  Kuv::Ptr<Kuv::Clock> const clock = activityManager().clock();
};

TEST_F(Loop, AnAlarmFiresOnceForEachSettingAndNeverWithinTheSettingCall) {
  Alarm alarm(clock);
  int woken = 0;
  auto const watch = alarm.due().watch([&] {
    ++woken;
    // The time is back to `never` before the watcher runs, so a time set inside the handler is a
    // new setting and isn't lost.
    EXPECT_EQ(alarm.timeMin(), Kuv::never);
    if (woken < 3) alarm.timeMinIs(0);
  });
  activityManager().pass(1000);
  EXPECT_EQ(woken, 0);
  alarm.timeMinIs(5);
  EXPECT_EQ(woken, 0);
  activityManager().turn(0);
  EXPECT_EQ(woken, 1);  // the time that the handler has set is for the next turn
  activityManager().turn(0);
  activityManager().turn(0);
  activityManager().turn(0);
  EXPECT_EQ(woken, 3);

  alarm.timeMinIs(clock->now() + 300);
  // Replaces the first time. The two passes add up to 399 seconds, beyond both 200 and 300, yet
  // the alarm fires once.
  alarm.timeMinIs(clock->now() + 200);
  activityManager().pass(199);
  EXPECT_EQ(woken, 3);
  activityManager().pass(200);
  EXPECT_EQ(woken, 4);
  alarm.timeMinIs(0);
  // Cancels the time that was already due.
  alarm.timeMinIs(Kuv::never);
  activityManager().pass(1);
  EXPECT_EQ(woken, 4);
}

TEST_F(Loop, AnAlarmFiresEvenIfEveryTurnSetsItAgain) {
  int pair[2];
  ASSERT_EQ(socketpair(AF_UNIX, SOCK_DGRAM | SOCK_CLOEXEC, 0, pair), 0);
  ASSERT_EQ(write(pair[1], "x", 1), 1);  // never read, so the descriptor stays readable
  Alarm zero(clock), present(clock);
  std::string order;
  auto const watchZero = zero.due().watch([&] { order += '0'; });
  auto const watchPresent = present.due().watch([&] { order += 'p'; });
  auto const flood = Pelmo::make<Kuv::FileDescriptor>(Kuv::FileDescriptor::Inputs{"flood"});
  auto const watchFlood = flood->readable().watch([&] {
    order += ' ';
    zero.timeMinIs(0);
    present.timeMinIs(clock->now());
  });
  flood->descriptorIs(pair[0]);
  clock->stepIs(0.01);
  for (int i = 0; i < 4; ++i) activityManager().turn(0);
  // Each of the four turns serves the descriptor once, hence four spaces. Both alarms fire after
  // every second one although each turn sets them again.
  EXPECT_EQ(order, "  0p  0p");
  flood->descriptorIs(-1);
  close(pair[0]);
  close(pair[1]);
}

TEST_F(Loop, AlarmsFireInTheOrderOfTheirTimesAndMayBeDeletedByAHandler) {
  auto one = std::make_unique<Alarm>(clock), two = std::make_unique<Alarm>(clock),
       three = std::make_unique<Alarm>(clock);
  std::string order;
  // Deletes the alarm whose handler is running, and one that is due but hasn't fired yet. All
  // three times lie before 100, so the order is 50, 60, 90: "2", then "1", and "3" is gone.
  auto const watchOne = one->due().watch([&] { order += '1', one = nullptr, three = nullptr; });
  auto const watchTwo = two->due().watch([&] { order += '2'; });
  auto const watchThree = three->due().watch([&] { order += '3'; });
  three->timeMinIs(90);
  two->timeMinIs(50);
  one->timeMinIs(60);
  activityManager().turn(0);
  EXPECT_EQ(order, "21");
  // Without a clock an alarm takes no time at all.
  Alarm silent(nullptr);
  silent.timeMinIs(0);
  EXPECT_EQ(silent.timeMin(), Kuv::never);
}

TEST_F(Loop, TimeNeverGoesBackWhenAStoppedClockRunsAgain) {
  // Each reading moves the stopped clock on by 2: it gives 100, then 102, and stands at 104. Once
  // it runs again it goes on from there and doesn't jump to some other time.
  clock->stepIs(2);
  EXPECT_EQ(clock->now(), 100);
  Alarm alarm(clock);
  alarm.timeMinIs(50);
  alarm.timeMinIs(60);  // doesn't read the clock
  EXPECT_EQ(clock->now(), 102);
  clock->stepIs(0);
  clock->nowIs(0);
  EXPECT_GE(clock->now(), 104);
  EXPECT_LT(clock->now(), 200);
}

TEST_F(Loop, ADescriptorIsReadableUntilItIsDrainedAndSilentOnceItIsRemoved) {
  int pair[2];
  ASSERT_EQ(socketpair(AF_UNIX, SOCK_DGRAM | SOCK_CLOEXEC, 0, pair), 0);
  auto const fd = Pelmo::make<Kuv::FileDescriptor>(Kuv::FileDescriptor::Inputs{"pair"});
  int reads = 0;
  auto const watch = fd->readable().watch([&] {
    char byte;
    ++reads;
    EXPECT_EQ(read(fd->descriptor(), &byte, 1), 1);
  });
  fd->descriptorIs(pair[0]);
  fd->nonBlockingIs(true);
  // Three messages, of which each call of the watcher reads one. The first turn, pass() and the
  // turn after notification is back on take one each, so the last turn finds nothing.
  for (int i = 0; i < 3; ++i) ASSERT_EQ(write(pair[1], "x", 1), 1);
  activityManager().turn(0);
  EXPECT_EQ(reads, 1);
  activityManager().pass(1);  // serves descriptors even without an alarm
  fd->notifyOnReadableIs(false);
  activityManager().turn(0);
  EXPECT_EQ(reads, 2);
  fd->notifyOnReadableIs(true);
  activityManager().turn(0);
  activityManager().turn(0);
  EXPECT_EQ(reads, 3);
  ASSERT_EQ(write(pair[1], "x", 1), 1);
  // Removed while a message is waiting, which must not be reported any more.
  fd->descriptorIs(-1);
  activityManager().turn(0);
  EXPECT_EQ(reads, 3);
  close(pair[0]);
  close(pair[1]);
}
}  // namespace
