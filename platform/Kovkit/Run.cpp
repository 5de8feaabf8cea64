#include "Kovkit/Run.h"

#include <cmath>

namespace Kovkit {

RunQueue::RunQueue() : next_(Kuv::activityManager().clock()), watch_(next_.due().watch([this] { serve(); })) {}

Ptr<RunQueue> RunQueue::on(Ptr<Kuv::Clock const> const& clock) {
  static auto const queue = Pelmo::make<RunQueue>();  // there is one clock
  return clock ? queue : nullptr;
}

void RunQueue::setAlarm() {
  if (!runs_.empty() && runs_.begin()->first < next_.timeMin()) next_.timeMinIs(runs_.begin()->first);
}

void RunQueue::serve() {
  auto const now = Kuv::System::currentTime();
  if (runs_.empty() || runs_.begin()->first > now) return setAlarm();  // the run that set the alarm is no longer due
  auto& run = *runs_.begin()->second;
  run.disarm();
  setAlarm();
  serving_ = &run;
  start_ = now;
  run.due_();  // may delete the run
  serving_ = nullptr;
}

Run::Run(Ptr<Kuv::Clock const> const& clock, unsigned stepsPerSecond)
    : queue_(RunQueue::on(clock)), stepsPerSecond_(stepsPerSecond) {
  RunQueue::Runs made{{0, this}};
  spare_ = made.extract(made.begin());
}

Run::~Run() {
  disarm();
  if (running()) queue_->serving_ = nullptr;
}

void Run::disarm() {
  if (time_ == Kuv::never) return;
  time_ = Kuv::never;
  spare_ = queue_->runs_.extract(place_);
}

void Run::timeMinIs(Seconds time) {
  auto const& clock = *Kuv::activityManager().clock();
  if (!queue_ || (clock.reached(time_) && clock.reached(time))) return;
  disarm();
  if (time == Kuv::never || std::isnan(time)) return;
  spare_.key() = place(time);
  place_ = queue_->runs_.insert(std::move(spare_));
  time_ = time;
  queue_->setAlarm();
}

// Returns the run's place in the queue: the time from which it is due. This is never in the past, so a run that is
// scheduled for "now" again and again doesn't overtake those that have waited longer.
Seconds Run::place(Seconds time) const {
  auto const now = Kuv::System::currentTime();
  if (!stepsPerSecond_) return std::max(time, now);
  constexpr double rounding = 1e-6;  // rounding errors must not turn a whole step into the next one
  auto const next = std::floor(now * stepsPerSecond_ + rounding) + 1;
  return std::max(time, std::max(next, std::ceil(time * stepsPerSecond_ - rounding)) / stepsPerSecond_);
}

bool Run::shouldYield() const {
  if (!running()) return true;
  return queue_->yieldInTest ? queue_->yieldInTest() : Kuv::System::currentTime() - queue_->start_ >= queue_->quantum;
}

}  // namespace Kovkit
