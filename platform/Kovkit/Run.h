// Cuts long work into runs, so that it never blocks the event loop.
//
// A Run calls its watchers when its due time has come. Tasks, timer tasks, codefs, table walks and wheel timers are all
// built on it. The RunQueue starts one run in each turn of the event loop: the one that has been due longest, and among
// equal times the one that was scheduled first. Descriptors and ordinary alarms are served between any two runs.
//
// timeMinIs(time) schedules a run. A new time replaces the old one, and infinity cancels the run. If the time is 0,
// past or present, the run starts in a later turn, never inside the call. If a due run is scheduled for "now" again, it
// isn't postponed, so it starts even if it is scheduled in every turn. When a run starts, its time is reset to
// infinity, so its handler can schedule it again. A handler may delete its own run and the owner of that run. A deleted
// run never starts.
#pragma once

#include <map>

#include "Kuv/Loop.h"

namespace Kovkit {
using Kuv::Seconds;
using Pelmo::Ptr, Pelmo::String;
class Run;

class RunQueue : public Pelmo::Node {
 public:
  RunQueue();
  static Ptr<RunQueue> on(Ptr<Kuv::Clock const> const& clock);  // the only queue; null without a clock

  Seconds quantum = 0.01;             // after this time, shouldYield() returns true
  std::function<bool()> yieldInTest;  // decides instead of the time

 private:
  friend class Run;
  using Runs = std::multimap<Seconds, Run*>;
  void setAlarm();
  void serve();

  Runs runs_;
  Kuv::Alarm next_;
  Kuv::Watch const watch_;
  Run* serving_ = nullptr;
  Seconds start_ = 0;  // of the current run
};

// Is watched like an alarm: watch(&run, &Kovkit::Run::due, &ThisSm::handleRun). Without a clock, it never starts.
class Run {
 public:
  // stepsPerSecond: if it isn't 0, the run starts only at whole steps, and not before the next one.
  explicit Run(Ptr<Kuv::Clock const> const& clock, unsigned stepsPerSecond = 0);
  Run(Run const&) = delete;
  ~Run();
  Seconds timeMin() const { return time_; }
  void timeMinIs(Seconds time);
  bool running() const { return queue_ && queue_->serving_ == this; }
  bool shouldYield() const;  // always true outside the run
  Kuv::Signal<> const& due() const { return due_; }

 private:
  friend class RunQueue;
  Seconds place(Seconds time) const;
  void disarm();

  Ptr<RunQueue> const queue_;
  unsigned const stepsPerSecond_;
  Seconds time_ = Kuv::never;
  RunQueue::Runs::iterator place_;   // in the queue, while the run is scheduled
  RunQueue::Runs::node_type spare_;  // otherwise: the run's node, kept so that scheduling needs no new memory
  Kuv::Signal<> due_;
};

}  // namespace Kovkit
