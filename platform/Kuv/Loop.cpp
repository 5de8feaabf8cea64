#include "Kuv/Loop.h"

#include <fcntl.h>
#include <malloc.h>
#include <pthread.h>
#include <sys/epoll.h>
#include <unistd.h>

#include <algorithm>
#include <cmath>
#include <ctime>
#include <map>

namespace Kuv {

namespace {
Seconds systemTime() {
  timespec now{};
  clock_gettime(CLOCK_MONOTONIC, &now);
  // Two seconds ahead, so that the time is greater than 1 even just after the machine has booted.
  return 2 + static_cast<Seconds>(now.tv_sec) + static_cast<Seconds>(now.tv_nsec) * 1e-9;
}
}  // namespace

Seconds Clock::now() const {
  if (!stopped_) return systemTime() + at_;
  auto const now = at_;
  at_ += step_;
  return now;
}

bool Clock::reached(Seconds time) const { return time <= at_ + (stopped_ ? 0 : systemTime()); }

void Clock::nowIs(Seconds now) {
  if (now != 0) {
    at_ = now;
  } else if (stopped_) {
    at_ -= systemTime();  // it continues from the time at which it was stopped
  }
  stopped_ = now != 0;
}

void Clock::stepIs(Seconds step) { step_ = step; }

// What the loop waits for. Alarms are ordered by their times, and equal times by the order in which they were set.
struct ActivityManager::Waiting {
  std::map<std::pair<Seconds, std::uint64_t>, Alarm*> alarms;
  std::map<std::uint64_t, FileDescriptor*> descriptors;
  std::uint64_t settings = 0, watches = 0;
  int epoll = epoll_create1(EPOLL_CLOEXEC);
};

ActivityManager::ActivityManager() : waiting_(std::make_unique<Waiting>()) {
  // Otherwise, a single allocation after 100,000 releases may take tenths of a second, because it merges all the
  // released blocks.
  mallopt(M_MXFAST, 0);
  if (waiting_->epoll < 0) throw Errno(errno, "epoll_create1");
  // A forked process gets an epoll instance of its own. It waits for nothing, and doesn't change what the original
  // process waits for.
  pthread_atfork(nullptr, nullptr, [] {
    auto& epoll = activityManager().waiting_->epoll;
    close(epoll);
    epoll = epoll_create1(EPOLL_CLOEXEC);
  });
}

ActivityManager::~ActivityManager() { close(waiting_->epoll); }

ActivityManager& activityManager() {
  static auto* const manager = new ActivityManager;  // never destroyed, because static objects may have alarms
  return *manager;
}

Seconds System::currentTime() { return activityManager().clock()->now(); }

Alarm::Alarm(Ptr<Clock const> clock) : clock_(std::move(clock)) {}

Alarm::~Alarm() { timeMinIs(never); }

void Alarm::timeMinIs(Seconds time) {
  if (!clock_ || (clock_->reached(time_) && clock_->reached(time))) return;
  auto& waiting = *activityManager().waiting_;
  if (time_ != never) waiting.alarms.erase({time_, setting_});
  time_ = std::isnan(time) ? never : time;
  if (time_ == never) return;
  setting_ = ++waiting.settings;
  waiting.alarms.emplace(std::pair(time_, setting_), this);
}

FileDescriptor::~FileDescriptor() { descriptorIs(-1); }

void FileDescriptor::descriptorIs(int descriptor) {
  if (descriptor == descriptor_) return;
  bool const notify = std::exchange(notify_, false);
  updateWatch();
  descriptor_ = descriptor;
  notify_ = notify;
  updateWatch();
}

void FileDescriptor::notifyOnReadableIs(bool on) {
  notify_ = on;
  updateWatch();
}

void FileDescriptor::nonBlockingIs(bool on) {
  int const flags = fcntl(descriptor_, F_GETFL);
  if (flags < 0 || fcntl(descriptor_, F_SETFL, on ? flags | O_NONBLOCK : flags & ~O_NONBLOCK) < 0)
    throw Errno(errno, "fcntl");
}

void FileDescriptor::updateWatch() {
  auto& waiting = *activityManager().waiting_;
  bool const wanted = notify_ && descriptor_ >= 0;
  if (wanted == (watched_ != 0)) return;
  if (!wanted) {
    epoll_ctl(waiting.epoll, EPOLL_CTL_DEL, descriptor_, nullptr);
    waiting.descriptors.erase(std::exchange(watched_, 0));
    return;
  }
  epoll_event event{.events = EPOLLIN, .data = {.u64 = waiting.watches + 1}};
  if (epoll_ctl(waiting.epoll, EPOLL_CTL_ADD, descriptor_, &event) < 0) throw Errno(errno, "epoll_ctl");
  watched_ = ++waiting.watches;
  waiting.descriptors.emplace(watched_, this);
}

Seconds ActivityManager::next() const {
  return waiting_->alarms.empty() ? never : waiting_->alarms.begin()->first.first;
}

void ActivityManager::turn(Seconds most) {
  auto const last = waiting_->settings;  // alarms that are set from now on are for later turns
  if (next() != never) {
    auto const wait = std::max(0.0, next() - clock_->now());
    if (wait == 0 || !clock_->stopped()) most = std::min(most, wait);
  }
  serveDescriptors(most);
  serveAlarms(last);
}

void ActivityManager::serveDescriptors(Seconds most) {
  std::array<epoll_event, 64> ready;
  int const timeout = most == never ? -1 : static_cast<int>(std::min(std::ceil(most * 1000), 1e9));
  int const count = epoll_wait(waiting_->epoll, ready.data(), ready.size(), timeout);
  for (int i = 0; i < count; ++i) {
    auto const known = waiting_->descriptors.find(ready[i].data.u64);
    if (known == waiting_->descriptors.end()) continue;  // removed while another one was served
    Ptr<FileDescriptor> const descriptor(known->second);
    descriptor->readable_();
  }
}

void ActivityManager::serveAlarms(std::uint64_t last) {
  auto const now = clock_->now();
  for (std::pair<Seconds, std::uint64_t> place{-never, 0};;) {
    auto const at = waiting_->alarms.upper_bound(place);
    if (at == waiting_->alarms.end() || at->first.first > now) return;
    place = at->first;
    if (place.second > last) continue;
    auto& alarm = *at->second;
    waiting_->alarms.erase(at);
    alarm.time_ = never;
    alarm.due_();  // may delete the alarm
  }
}

void ActivityManager::run() {
  running_ = true;
  while (running_) turn();
}

void ActivityManager::pass(Seconds time) {
  bool const ran = !clock_->stopped();
  auto now = clock_->now();
  auto const end = now + time;
  do {  // always ends with a turn at the end time, which serves descriptors even if no alarm is due
    now = std::clamp(next(), now, end);
    clock_->nowIs(now);
    turn(0);
  } while (now < end || next() <= end);
  if (ran) clock_->nowIs(0);
}

}  // namespace Kuv
