// Long work never blocks the event loop: it is cut into runs, and every run comes on a later turn.
//
// Tasks, timer tasks, codefs, table walks and wheel timers are all a Run with a due time. The RunQueue serves them on
// the loop's clock, one a turn: the one that has been due longest, equal times in the order in which they were armed.
// Descriptors and plain alarms are served between any two runs.
//
// A due time of 0, past or present means a later turn, never inside the call that sets it. Setting it again replaces
// it, infinity disarms. A run that is due and is asked for "now" again keeps its place: it also comes when every turn
// does that. The time reads infinity when the run begins, so arming inside the run asks for one further run. What is
// gone is never served; a handler may end its own run and whatever holds it.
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
  static Ptr<RunQueue> on(Ptr<Kuv::Clock const> const& clock);  // the clock's one queue; null without a clock

  Seconds quantum = 0.01;             // of a run that asks whether it should yield
  std::function<bool()> yieldInTest;  // answers in place of the time

 private:
  friend class Run;
  using Runs = std::multimap<Seconds, Run*>;
  void follow();
  void serve();

  Runs runs_;
  Kuv::Alarm next_;
  Kuv::Watch const watch_;
  Run* serving_ = nullptr;
  Seconds start_ = 0;  // of the run in hand
};

// Watched like an alarm: watch(&run, &Kovkit::Run::due, &ThisSm::handleRun). Without a clock it never comes.
class Run {
 public:
  // stepsPerSecond: it comes on whole steps only, at the next one at the earliest.
  explicit Run(Ptr<Kuv::Clock const> const& clock, unsigned stepsPerSecond = 0);
  Run(Run const&) = delete;
  ~Run();
  Seconds timeMin() const { return time_; }
  void timeMinIs(Seconds time);
  bool running() const { return queue_ && queue_->serving_ == this; }
  bool shouldYield() const;  // outside the run always
  Kuv::Signal<> const& due() const { return due_; }

 private:
  friend class RunQueue;
  Seconds place(Seconds time) const;
  void disarm();

  Ptr<RunQueue> const queue_;
  unsigned const stepsPerSecond_;
  Seconds time_ = Kuv::never;
  RunQueue::Runs::iterator place_;   // while armed
  RunQueue::Runs::node_type spare_;  // otherwise: arming again allocates nothing
  Kuv::Signal<> due_;
};

}  // namespace Kovkit
