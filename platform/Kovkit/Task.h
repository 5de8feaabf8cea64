// Work in slices: tasks, backlogs, codefs, table walks and wheel timers, all made of runs (Kovkit/Run.h).
//
//   Task         a named run. Its owner watches taskRun and does there what is to be done, asks taskShouldYield()
//                after each item, and schedules the task again while something is left.
//   TaskBacklog  a set of keys that a task works through, each once, however often it is interrupted.
//   CodefBase    a machine with work that is cut by time: one slice a turn while items are left.
//   WalkSmBase   a machine that walks a table on a task of its own. A walk is scheduled, asked whether it may start,
//                walks in as many slices as it takes, and is finished; asked for again meanwhile, it begins once more
//                after its end.
//   TimerWheel   timers that come on whole steps, so that thousands of them cost one step's work at a time.
#pragma once

#include <set>

#include "Kovkit/Run.h"
#include "Kuv/StateMachine.h"

// Which operation met a backlog that is being worked through.
namespace Kuv::Impl {
enum class BacklogMethod : std::uint8_t { del, delAll, has };
}

namespace Kovkit {
using TaskPriority = std::uint8_t;  // kept and readable, without effect
using TaskGroupPriorityEnforcement = std::uint8_t;

// What tasks are made on.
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
    Ptr<TaskScheduler> scheduler;  // whose queue it shares
    bool operator==(Inputs const&) const = default;
  } const in;
  explicit TaskGroup(Inputs inputs)
      : TaskScheduler(inputs.scheduler ? inputs.scheduler->clock : nullptr), in(std::move(inputs)) {}
};

// KUV_CHILD(Kovkit::Task, task): taskIs({scheduler, 3, "entryIntfStatusTask"}), then
// watch(task(), &Kovkit::Task::taskRun, &ThisSm::handleTaskRun).
class Task : public Kuv::Entity {
 public:
  struct Inputs {
    Ptr<TaskScheduler> scheduler;
    TaskPriority priority;
    String name;
    bool operator==(Inputs const&) const = default;
  } in;
  explicit Task(Inputs inputs);
  void inputsIs(Inputs next);  // another name or scheduler: no longer scheduled

  Ptr<TaskScheduler> const& taskScheduler() const { return in.scheduler; }
  TaskPriority taskPriority() const { return in.priority; }
  void taskPriorityIs(TaskPriority priority) { in.priority = priority; }

  void scheduleTask() { run_.timeMinIs(0); }
  void unscheduleTask() { run_.timeMinIs(Kuv::never); }
  bool taskScheduled() const { return run_.timeMin() != Kuv::never; }
  Kuv::Signal<> const& taskRun() const { return run_.due(); }
  bool taskCurrentlyRunning() const { return run_.running(); }
  // True once the run has lasted 10 ms, and always outside the task's own run: a scan that begins in a constructor or
  // in a reaction handles one item and leaves the rest to its task.
  bool taskShouldYield() const { return taskForceYieldInTest() || run_.shouldYield(); }

  KUV_ATTRIBUTE(String, taskName)  // for dumps, which tell the tasks by it
  KUV_ATTRIBUTE(bool, taskForceYieldInTest)
  KUV_ATTRIBUTE(std::uint64_t, taskWorkCount)    // done so far
  KUV_ATTRIBUTE(std::uint64_t, taskWorkPending)  // left, as last told

 protected:
  Run run_;
};

class TimerTask : public Task {
 public:
  using Task::Task;
  void scheduleTaskDelay(Seconds delay) { run_.timeMinIs(Kuv::System::currentTime() + delay); }
  void scheduleTaskLowestDelay(Seconds delay) {  // an earlier due time stays
    run_.timeMinIs(std::min(run_.timeMin(), Kuv::System::currentTime() + delay));
  }
  Seconds currentExpirationTime() const { return run_.timeMin(); }
};

namespace Impl {
[[noreturn]] void refuseDuringDrain(char const* attribute, Kuv::Impl::BacklogMethod method);
void reportLost(char const* attribute, String const& key, std::exception const& failure);
}  // namespace Impl

// A drain takes the present keys aside and works through them in their order, from the bookmark round the end and back
// to it. When the task should yield, the key in hand becomes the bookmark. What is added meanwhile waits for a later
// run, and nothing may be removed or tested. A key whose handler throws is lost, and only that one.
template <class Key> class TaskBacklog {
 public:
  struct Progress {
    std::size_t done, left;
    KUV_FIELDS(done, left)
  };
  explicit TaskBacklog(char const* attribute) : attribute_(attribute) {}
  bool add(Key const& key) {
    auto const before = keys_.size();
    keys_.insert(keys_.end(), key);  // many at once come in their order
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
    if (keys_.size() < present_.size()) keys_.swap(present_);  // the few go to the many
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
  std::set<Key> keys_, present_;  // present: during a drain, what it has still to do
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

// A codef is armed when it is made: the first slice comes on a later turn, also without items. It is armed during a
// slice, too; after it an empty backlog parks the codef, otherwise the next slice follows, unless the slice itself has
// parked it.
class CodefBase : public Kuv::StateMachine {
 public:
  explicit CodefBase(Ptr<Kuv::Clock const> clock);
  virtual std::uint32_t backlogSize() const = 0;  // items left
  // One slice, begun at start: at least one item, then on until sliceIsOver(start). Gives the work done.
  virtual std::uint32_t processBacklog(Seconds start) = 0;
  bool sliceIsOver(Seconds start) const;  // backlogQuantum() has gone by

  Seconds timeMin() const { return run_.timeMin(); }  // when the next slice is due; infinity: parked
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
  bool stoppedEarly;  // with work left
  std::uint32_t entries;
};

class WalkSmBase : public Kuv::StateMachine {
 public:
  enum class TraceEvent : std::uint8_t { started, skipped, yielded, finished };
  WalkSmBase(Ptr<TaskScheduler> scheduler, TaskPriority priority, String name);
  void scheduleWalk();  // during a walk: one further walk follows it
  bool walkScheduled() const { return scheduled_; }
  void abortWalk();  // the scheduled and the running one; nobody is told

 protected:
  bool mustYield() const { return walkTask()->taskShouldYield(); }
  virtual bool untilNoMoreWork() const { return false; }  // a further walk follows each one, until a start is refused
  virtual bool walkStartedNotification() = 0;             // false: there is nothing to walk for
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

// One wheel an agent. Made as {clock, 100, 256, false, 1024}; only the clock and the steps a second have a meaning.
struct TimerWheel : Kuv::Entity {
  struct Inputs {
    Ptr<Kuv::Clock const> clock;
    unsigned stepsPerSecond, slots;
    bool flag;
    unsigned size;
    bool operator==(Inputs const&) const = default;
  } const in;
  explicit TimerWheel(Inputs inputs) : in(std::move(inputs)) {}

  // Silent until a time is set, then once, at the first step from that time on. On a null wheel it never comes.
  struct NotifieeConst : Run {
    explicit NotifieeConst(Ptr<TimerWheel const> const& wheel)
        : Run(wheel ? wheel->in.clock : nullptr, wheel ? wheel->in.stepsPerSecond : 0) {}
  };
};

}  // namespace Kovkit
