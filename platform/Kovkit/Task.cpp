/*
 * Implements tasks, codefs and table walks on top of Run, whose due signal calls their handlers in
 * a later turn. A handler schedules its run again while work is left. For walks, two flags hold
 * the state between slices: scheduled_ asks for a new walk and walking_ marks one in progress, and
 * handleTaskRun uses them to start, continue or finish.
 */
#include "Kovkit/Task.h"

namespace Kovkit {

Ptr<TaskSchedulerRoot> TaskSchedulerRoot::findOrCreateScheduler() {
  static auto const root = Pelmo::make<TaskSchedulerRoot>(Kuv::activityManager().clock());
  return root;
}

Task::Task(Inputs inputs) : in(std::move(inputs)), run_(in.scheduler ? in.scheduler->clock : nullptr) {
  taskNameIs(in.name);
}

void Task::inputsIs(Inputs next) {
  if (next.scheduler != in.scheduler || next.name != in.name) unscheduleTask();
  in = std::move(next);
  taskNameIs(in.name);
}

void Impl::refuseDuringDrain(char const* attribute, Kuv::Impl::BacklogMethod method) {
  throw Pelmo::BrokenInvariant(Kuv::format("{}: {} while the backlog is being processed", attribute, method));
}

void Impl::reportLost(char const* attribute, String const& key, std::exception const& failure) {
  TRACE(0, "{}: {} is lost: {}", attribute, key, failure.what());
}

CodefBase::CodefBase(Ptr<Kuv::Clock const> clock) : clock_(std::move(clock)), run_(clock_) {
  watch(&run_, &Run::due, &CodefBase::slice);
  scheduleCodef();
}

bool CodefBase::sliceIsOver(Seconds start) const {
  auto const queue = RunQueue::on(clock_);
  return queue && queue->yieldInTest ? queue->yieldInTest() : Kuv::System::currentTime() >= start + backlogQuantum();
}

void CodefBase::slice() {
  // Comes before the work, so processBacklog() can still cancel the next slice or choose another
  // time for it, and the next slice stays due if it throws an exception.
  scheduleCodef();
  processBacklog(Kuv::System::currentTime());
  if (backlogSize() == 0) unscheduleCodef();
}

WalkSmBase::WalkSmBase(Ptr<TaskScheduler> scheduler, TaskPriority priority, String name) {
  walkTaskIs({std::move(scheduler), priority, std::move(name)});
  watch(walkTask(), &Task::taskRun, &WalkSmBase::handleTaskRun);
}

void WalkSmBase::scheduleWalk() {
  scheduled_ = true;
  walkTask()->scheduleTask();
}

void WalkSmBase::abortWalk() {
  scheduled_ = walking_ = false;
  walkTask()->unscheduleTask();
}

void WalkSmBase::handleTaskRun() {
  if (!walking_ && !start()) return;
  WalkRet slice{};
  try {
    slice = walk();
  } catch (...) {
    walking_ = false;  // this walk has failed; a scheduled one still follows
    if (scheduled_) scheduleWalk();
    throw;
  }
  walkTask()->taskWorkCountInc(slice.entries);
  if (!walking_) return;  // aborted
  if (!slice.stoppedEarly) return finish();
  traceEvent(TraceEvent::yielded);
  walkTask()->scheduleTask();
}

bool WalkSmBase::start() {
  // Cleared before the notification, so that a scheduleWalk() called from there counts as a
  // request for a further walk.
  scheduled_ = false;
  walking_ = walkStartedNotification();
  traceEvent(walking_ ? TraceEvent::started : TraceEvent::skipped);
  return walking_;
}

void WalkSmBase::finish() {
  walking_ = false;
  traceEvent(TraceEvent::finished);
  // Comes before the notification, so walkFinishedNotification() can still cancel the next walk
  // with abortWalk().
  if (scheduled_ || untilNoMoreWork()) scheduleWalk();
  walkFinishedNotification();
}

}  // namespace Kovkit
