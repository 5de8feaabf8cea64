// Tests when a machine calls its steps, in which order and with which values, and what the watchers of an output see.
// The tests of the input pipeline (Arp/input/test/) check that machines write the correct outputs after any changes.
#include <gtest/gtest.h>

#include <algorithm>

#include "Kovx/Paths.h"

namespace {
using Kuv::Optional, Kuv::Ptr, Kuv::String;
using Events = std::vector<String>;

// Both maps have the same key and value types, so one event() can serve the two streams of CopySm.
struct Group : Kuv::Entity {
  KUV_MAP(int, String, first)
  KUV_MAP(int, String, second)
};
struct Groups : Kuv::Entity {
  KUV_CHILDREN(String, Group, group)
};
KOVX_MEMBER(first)
KOVX_MEMBER(group)
KOVX_MEMBER(second)

Events steps;

// Copies the groups, and records the calls of its steps.
struct CopySm : Kovx::Machine {
  // The member is const, so the machine works on the same input and output for its whole life.
  struct Inputs {
    Ptr<Groups const> input;
    Ptr<Groups> output;
    Kovx::SmControl control;
  } const in;
  // The order of the queued() calls matters: new entries are reported in it, and removed ones in
  // reverse. start() comes last, when the streams and both Into members are set, so that no step
  // meets an unset one.
  explicit CopySm(Inputs inputs) : Machine("CopySm", Kovx::asynchronous, inputs.control), in(std::move(inputs)) {
    queued("firstStream", from("input", in.input, group, first), &CopySm::eventToFirstStream);
    queued("secondStream", from("input", in.input, group, second), &CopySm::eventToSecondStream);
    first_ = into("output", in.output, group, first);
    second_ = into("output", in.output, group, second);
    start();
  }
  using Maybe = Optional<String>;
  void eventToFirstStream(String const& group, int key, Maybe const& old, Maybe const& now) {
    event(first_, "first", group, key, old, now);
  }
  void eventToSecondStream(String const& group, int key, Maybe const& old, Maybe const& now) {
    event(second_, "second", group, key, old, now);
  }
  // The call is recorded before the throw, so a failing step shows up in steps too, but writes
  // nothing. Without a new value, put() takes the entry out of the output.
  void event(Kovx::Into<String, String, int> const& into, char const* name, String const& group, int key,
             Maybe const& old, Maybe const& now) {
    steps.push_back(Kuv::format("{} {}: {} -> {}", name, key, old, now));
    if (now == "bad") throw std::runtime_error("a bad value");
    into.put(group, key, now);
  }
  Kovx::Into<String, String, int> first_, second_;
};

// Tests change the input, let the machine run and compare the recorded calls. The hook on the
// queue makes a slice end as soon as it asks whether to yield.
struct MachineTest : testing::Test {
  Ptr<Groups> const input = Pelmo::make<Groups>(), output = Pelmo::make<Groups>();
  Ptr<CopySm> sm;
  Ptr<Kovkit::RunQueue> const queue = Kovkit::RunQueue::on(Kuv::activityManager().clock());
  MachineTest() {
    // The list is global, so calls from an earlier test could still be in it.
    steps.clear();
    queue->yieldInTest = [] { return true; };  // the smallest slices
  }
  ~MachineTest() override { queue->yieldInTest = {}; }
  // Whatever the input holds already is copied here, and those calls are dropped. A test then sees
  // just the calls caused by its later changes.
  void start(Kovx::Mode mode) {
    sm = Pelmo::make<CopySm>({input, output, {.mode = mode}});
    rest();
    steps.clear();
  }
  static Events rest() {  // lets the machine process all changes, and returns the calls of its steps
    Kuv::activityManager().pass(1);
    return std::exchange(steps, {});
  }
};

// In synchronous mode the steps run within groupIs(), so no rest() is needed. A new entry is
// reported with its own value as the old one, hence "a -> a".
TEST_F(MachineTest, ReportsNewEntriesInDeclaredOrderAndRemovedOnesInReverse) {
  start(Kovx::synchronous);
  auto const made = Pelmo::make<Group>();
  made->firstIs(1, "a");
  made->secondIs(2, "b");
  input->groupIs("g", made);
  EXPECT_EQ(std::exchange(steps, {}), (Events{"first 1: a -> a", "second 2: b -> b"}));

  auto const next = Pelmo::make<Group>();
  next->firstIs(3, "c");
  // Replacing the group removes the entries of the old one first, "second" before "first", and
  // then adds key 3 of the new one.
  input->groupIs("g", next);
  EXPECT_EQ(steps, (Events{"second 2: b -> None", "first 1: a -> None", "first 3: c -> c"}));
}

TEST_F(MachineTest, AQueueKeepsTheFirstOldAndTheLastNewValue) {
  auto const group = input->groupIs("g");
  group->firstIs(1, "a");
  // The machine has copied "a" before the three changes. They wait as one: "a" from before the
  // first, "d" from the last, and neither "b" nor "c" reaches a step.
  start(Kovx::asynchronous);
  for (auto const* value : {"b", "c", "d"}) group->firstIs(1, value);
  EXPECT_EQ(steps, Events{});
  EXPECT_FALSE(sm->idle());
  EXPECT_EQ(rest(), Events{"first 1: a -> d"});
  EXPECT_TRUE(sm->idle());
}

TEST_F(MachineTest, CallsAtMostOneStepInEachTurn) {
  start(Kovx::asynchronous);
  for (int key = 0; key < 20; ++key) input->groupIs("a")->firstIs(key, "x");
  // The steps are cleared after each turn, so their number is that of a single turn. The 20
  // entries checked at the end show that no change got lost on the way.
  for (std::size_t longest = 0; !sm->idle(); steps.clear()) {
    Kuv::activityManager().turn(0);
    longest = std::max(longest, steps.size());
    ASSERT_LE(longest, 1u);
  }
  EXPECT_EQ(output->group("a")->first().size(), 20u);
}

TEST_F(MachineTest, AFailingStepLosesOnlyItsChange) {
  start(Kovx::asynchronous);
  // The failing change lies between two good ones, so the test covers a step that ran before it
  // and one that runs after it.
  for (auto const* value : {"a", "bad", "c"}) input->groupIs(value)->firstIs(1, value);
  rest();
  EXPECT_TRUE(output->groupHas("a") && !output->groupHas("bad") && output->groupHas("c"));
}

TEST_F(MachineTest, NeverRemovesCorrectEntriesOfAnOutput) {
  // Keys 1 and 9 are equal on both sides and enclose the keys that differ. They must cause no
  // event, nor may group "g" be removed and made again.
  for (auto const& groups : {input, output}) {
    for (int const key : {1, 9}) groups->groupIs("g")->firstIs(key, "stays");
  }
  output->group("g")->firstIs(2, "goes");
  output->group("g")->firstIs(3, "changes");
  output->groupIs("empty");
  output->groupIs("old")->secondIs(1, "goes");
  input->group("g")->firstIs(3, "changed");
  input->group("g")->secondIs(4, "comes");
  for (int const key : {4, 5, 6, 7}) input->group("g")->firstIs(key, "comes");

  Events events;
  auto const record = [&](char const* what) {
    return [&events, what](auto const& key) { events.push_back(what + Kuv::text(key)); };
  };
  auto const groups = output->groupChanged().watch(record("group "));
  auto const first = output->group("g")->firstChanged().watch(record("first "));
  auto const second = output->group("g")->secondChanged().watch(record("second "));
  // The input has eight entries, seven in first and one in second. The first ten questions are
  // answered with false, which leaves room for all of them.
  queue->yieldInTest = [asked = 0]() mutable { return ++asked > 10; };  // reports all before it processes any
  start(Kovx::asynchronous);
  // Only the set of events is tested, not their order. Being complete, the list also proves that
  // "first 1", "first 9" and "group g" never occurred.
  std::sort(events.begin(), events.end());
  EXPECT_EQ(events, (Events{"first 2", "first 3", "first 4", "first 5", "first 6", "first 7", "group empty",
                            "group old", "second 4"}));
  EXPECT_EQ(output->json(), input->json());
}

TEST_F(MachineTest, DeletingAllEmptiesItsOutputs) {
  input->groupIs("g")->firstIs(1, "a");
  start(Kovx::asynchronous);
  // The input keeps its entry, but the step is called as if it were gone. Group "g" leaves the
  // output along with its last entry.
  sm->doDeleteAll();
  EXPECT_EQ(rest(), Events{"first 1: a -> None"});
  EXPECT_TRUE(output->group().empty());
}

TEST_F(MachineTest, KeepsItsOutputsWhenSwitchedOffOrDeleted) {
  auto const group = input->groupIs("g");
  group->firstIs(1, "a");
  start(Kovx::asynchronous);
  auto const left = output->json();
  // This change is still queued when notifications are switched off, and it is dropped: neither
  // "b" nor the later "c" and "d" reach the output, which stays at "a".
  group->firstIs(1, "b");
  sm->hasNotificationActiveIs(false);
  group->firstIs(2, "c");
  EXPECT_EQ(rest(), Events{});
  sm.reset();
  group->firstIs(3, "d");
  EXPECT_EQ(rest(), Events{});
  EXPECT_EQ(output->json(), left);
}

}  // namespace
