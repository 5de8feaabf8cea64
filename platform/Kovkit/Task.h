// Does long work in slices, so that it never blocks the event loop. For example, a state machine processes a set of
// keys like this:
//
//   KUV_CHILD(Kovkit::Task, task)
//   KOVKIT_BACKLOG(String, changed)
//
//   taskIs({in.scheduler, 3, "changedTask"});  // in the constructor
//   watch(task(), &Kovkit::Task::taskRun, &ThisSm::handleTaskRun);
//
//   changedIs(key);  // when there is something to do
//   task()->scheduleTask();
//
//   void handleTaskRun() {
//     changedDrain(task(), [this](String const& key) { ... });  // stops after 10 ms; the task goes on later
//   }
//
//   Task         calls its watchers in a later turn of the event loop. A handler without a backlog calls
//                taskShouldYield() after each item. When this returns true, the handler stops, and schedules the task
//                again if something is left.
//   TaskBacklog  a set of keys that a task processes, each of them once, in as many runs as it takes.
//   CodefBase    a state machine that processes its items in slices of limited time, one in each turn while items are
//                left.
//   WalkSmBase   a state machine that walks through a table, on a task of its own. If a walk is scheduled while another
//                one is in progress, it begins after that.
//   TimerWheel   timers that fire only at whole steps, so that thousands of them wake the event loop only once in each
//                step.
//
// All of them are built on runs (Kovkit/Run.h).
#pragma once

#include <set>

#include "Kovkit/Run.h"
#include "Kuv/StateMachine.h"

// The operations that are not allowed while a backlog is being processed.
namespace Kuv::Impl {
enum class BacklogMethod : std::uint8_t { del, delAll, has };
}

namespace Kovkit {
using TaskPriority = std::uint8_t;  // stored, but without effect
using TaskGroupPriorityEnforcement = std::uint8_t;

// Needed to create tasks. Provides their clock.
struct TaskScheduler : Kuv::Entity {
  explicit TaskScheduler(Ptr<Kuv::Clock const> clock) : clock(std::move(clock)) {}
  Ptr<Kuv::Clock const> const clock;
};

struct TaskSchedulerRoot : TaskScheduler {
  using TaskScheduler::TaskScheduler;
  static Ptr<TaskSchedulerRoot> findOrCreateScheduler();  // the same one on every call
};

struct TaskGroup : TaskScheduler {
  struct Inputs {
    String name;
    TaskPriority priority;
    TaskGroupPriorityEnforcement enforcement;
    Ptr<TaskScheduler> scheduler;  // uses the same queue
    bool operator==(Inputs const&) const = default;
  } const in;
  explicit TaskGroup(Inputs inputs)
      : TaskScheduler(inputs.scheduler ? inputs.scheduler->clock : nullptr), in(std::move(inputs)) {}
};

// A named run, used as in the example above. Its name appears in dumps.
class Task : public Kuv::Entity {
 public:
  struct Inputs {
    Ptr<TaskScheduler> scheduler;
    TaskPriority priority;
    String name;
    bool operator==(Inputs const&) const = default;
  } in;
  explicit Task(Inputs inputs);
  void inputsIs(Inputs next);  // another name or scheduler cancels the scheduled run

  Ptr<TaskScheduler> const& taskScheduler() const { return in.scheduler; }
  TaskPriority taskPriority() const { return in.priority; }
  void taskPriorityIs(TaskPriority priority) { in.priority = priority; }

  void scheduleTask() { run_.timeMinIs(0); }
  void unscheduleTask() { run_.timeMinIs(Kuv::never); }
  bool taskScheduled() const { return run_.timeMin() != Kuv::never; }
  Kuv::Signal<> const& taskRun() const { return run_.due(); }
  bool taskCurrentlyRunning() const { return run_.running(); }
  // True when the run has lasted 10 ms, and always outside the task's own run. So a scan that begins in a constructor
  // or in another handler processes one item, and leaves the rest to its task.
  bool taskShouldYield() const { return taskForceYieldInTest() || run_.shouldYield(); }

  KUV_ATTRIBUTE(String, taskName)  // for dumps
  KUV_ATTRIBUTE(bool, taskForceYieldInTest)
  KUV_ATTRIBUTE(std::uint64_t, taskWorkCount)    // items processed so far
  KUV_ATTRIBUTE(std::uint64_t, taskWorkPending)  // items left after the last run

 protected:
  Run run_;
};

class TimerTask : public Task {
 public:
  using Task::Task;
  void scheduleTaskDelay(Seconds delay) { run_.timeMinIs(Kuv::System::currentTime() + delay); }
  void scheduleTaskLowestDelay(Seconds delay) {  // keeps an earlier due time
    run_.timeMinIs(std::min(run_.timeMin(), Kuv::System::currentTime() + delay));
  }
  Seconds currentExpirationTime() const { return run_.timeMin(); }
};

namespace Impl {
[[noreturn]] void refuseDuringDrain(char const* attribute, Kuv::Impl::BacklogMethod method);
void reportLost(char const* attribute, String const& key, std::exception const& failure);
}  // namespace Impl

// A set of keys that a task processes. KOVKIT_BACKLOG(Key, x) declares it, with the operations xIs(key), xDel(key) and
// so on.
//
// xDrain(task, process) processes the keys that are in the set now, in their order. It begins at the bookmark, and
// continues with the smallest key after the greatest one. When the task should yield, the next key becomes the
// bookmark. The task is scheduled again while keys are left. During a drain, keys may be added, and are processed in a
// later run, but not deleted or looked up. If process() throws an exception, only the current key is lost.
template <class Key> class TaskBacklog {
 public:
  struct Progress {
    std::size_t done, left;
    KUV_FIELDS(done, left)
  };
  explicit TaskBacklog(char const* attribute) : attribute_(attribute) {}
  bool add(Key const& key) {
    auto const before = keys_.size();
    keys_.insert(keys_.end(), key);  // the hint makes it fast to add many keys in their order
    return keys_.size() > before;
  }
  bool del(Key const& key) {
    check(Kuv::Impl::BacklogMethod::del);
    return keys_.erase(key) > 0;
  }
  void delAll() {
    check(Kuv::Impl::BacklogMethod::delAll);
    keys_.clear();
    bookmark_.reset();
  }
  bool has(Key const& key) const {
    check(Kuv::Impl::BacklogMethod::has);
    return keys_.contains(key);
  }
  std::size_t size() const { return keys_.size() + present_.size(); }
  Kuv::Optional<Key> const& bookmark() const { return bookmark_; }
  void check(Kuv::Impl::BacklogMethod method) const {
    if (draining_) Impl::refuseDuringDrain(attribute_, method);
  }

  template <class Process> Progress drain(Ptr<Task> task, Process process) {
    draining_ = true;
    present_.swap(keys_);
    std::size_t done = 0;
    auto next = bookmark_ ? present_.lower_bound(*bookmark_) : present_.begin();
    for (bookmark_.reset(); !present_.empty(); ++done) {
      if (next == present_.end()) next = present_.begin();
      if (done && task->taskShouldYield()) {
        bookmark_ = *next;
        break;
      }
      auto const key = present_.extract(next++);
      try {
        process(key.value());
      } catch (std::exception const& failure) {
        Impl::reportLost(attribute_, Kuv::text(key.value()), failure);
      }
    }
    if (keys_.size() < present_.size()) keys_.swap(present_);  // merges the smaller set into the larger one
    keys_.merge(present_);
    present_.clear();
    draining_ = false;
    task->taskWorkCountInc(done);
    task->taskWorkPendingIs(keys_.size());
    if (!keys_.empty()) task->scheduleTask();
    return {done, keys_.size()};
  }

 private:
  char const* const attribute_;
  std::set<Key> keys_, present_;  // present_: during a drain, the keys that it still has to process
  Kuv::Optional<Key> bookmark_;
  bool draining_ = false;
};

#define KOVKIT_BACKLOG(Key, x)                                                                            \
  Kovkit::TaskBacklog<Key> x##_{#x};                                                                      \
  KUV_LAZY bool x##Is(Key const& key) { return x##_.add(key); }                                           \
  KUV_LAZY bool x##Del(Key const& key) { return x##_.del(key); }                                          \
  KUV_LAZY void x##DelAll() { x##_.delAll(); }                                                            \
  KUV_LAZY bool x##Has(Key const& key) const { return x##_.has(key); }                                    \
  KUV_LAZY std::size_t x##Size() const { return x##_.size(); }                                            \
  KUV_LAZY Kuv::Optional<Key> x##Bookmark() const { return x##_.bookmark(); }                             \
  void x##BacklogCheck(Kuv::Impl::BacklogMethod method) const { x##_.check(method); }                     \
  template <class Process>                                                                                \
  typename Kovkit::TaskBacklog<Key>::Progress x##Drain(Kovkit::Ptr<Kovkit::Task> task, Process process) { \
    return x##_.drain(std::move(task), std::move(process));                                               \
  }

// A codef is scheduled when it is created: its first slice begins in a later turn, even if there are no items. The next
// slice is scheduled before each slice begins. It is cancelled if no items are left after the slice, and the slice
// itself may cancel it, too.
class CodefBase : public Kuv::StateMachine {
 public:
  explicit CodefBase(Ptr<Kuv::Clock const> clock);
  virtual std::uint32_t backlogSize() const = 0;  // items left
  // Processes one slice, which began at `start`: at least one item, and further ones until sliceIsOver(start). Returns
  // the number of items processed.
  virtual std::uint32_t processBacklog(Seconds start) = 0;
  bool sliceIsOver(Seconds start) const;  // backlogQuantum() seconds have passed

  Seconds timeMin() const { return run_.timeMin(); }  // when the next slice is due; infinity: none is scheduled
  void timeMinIs(Seconds time) { run_.timeMinIs(time); }
  void scheduleCodef() { timeMinIs(0); }
  void scheduleCodefDelay(Seconds delay) { timeMinIs(Kuv::System::currentTime() + delay); }
  void unscheduleCodef() { timeMinIs(Kuv::never); }
  Ptr<Kuv::Clock const> const& clock() const { return clock_; }
  KUV_ATTRIBUTE(Seconds, backlogQuantum, 0.1)

 private:
  void slice();
  Ptr<Kuv::Clock const> const clock_;
  Run run_;
};

struct WalkRet {
  bool stoppedEarly;  // work is left
  std::uint32_t entries;
};

class WalkSmBase : public Kuv::StateMachine {
 public:
  enum class TraceEvent : std::uint8_t { started, skipped, yielded, finished };
  WalkSmBase(Ptr<TaskScheduler> scheduler, TaskPriority priority, String name);
  void scheduleWalk();  // during a walk: another one follows it
  bool walkScheduled() const { return scheduled_; }
  void abortWalk();  // both the scheduled and the current one; without notification

 protected:
  bool mustYield() const { return walkTask()->taskShouldYield(); }
  virtual bool untilNoMoreWork() const { return false; }  // true: repeats the walk until a start is refused
  virtual bool walkStartedNotification() = 0;             // false: refuses the start, because there is nothing to do
  virtual WalkRet walk() = 0;                             // one slice
  virtual void walkFinishedNotification() = 0;
  virtual void traceEvent(TraceEvent event) = 0;

 private:
  KUV_CHILD(Task, walkTask)
  void handleTaskRun();
  bool start();
  void finish();
  bool scheduled_ = false, walking_ = false;
};

// An agent has one wheel. It is created with {clock, 100, 256, false, 1024}, of which only the clock and stepsPerSecond
// have an effect.
struct TimerWheel : Kuv::Entity {
  struct Inputs {
    Ptr<Kuv::Clock const> clock;
    unsigned stepsPerSecond, slots;
    bool flag;
    unsigned size;
    bool operator==(Inputs const&) const = default;
  } const in;
  explicit TimerWheel(Inputs inputs) : in(std::move(inputs)) {}

  // A timer. It fires once after a time is set, at the first step from that time on. A new time replaces the old one.
  // With a null wheel, it never fires.
  struct NotifieeConst : Run {
    explicit NotifieeConst(Ptr<TimerWheel const> const& wheel)
        : Run(wheel ? wheel->in.clock : nullptr, wheel ? wheel->in.stepsPerSecond : 0) {}
  };
};

}  // namespace Kovkit
