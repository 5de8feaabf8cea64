// The event loop, which serves readable descriptors and alarms.
//
// There is one loop and one clock. Each turn of the loop serves the readable descriptors once each, and then the alarms
// that are due. If more than 64 descriptors are readable, the others are served in the next turns.
//
// An alarm fires once after a time is set. A new time replaces the old one. A time that is 0, past or present means the
// next turn: an alarm never fires inside the call that sets it. If a due alarm is set to "now" again, it isn't
// postponed, so it fires even if it is set in every turn.
//
// Times are monotonic seconds, and always greater than 1. Tests can stop the clock and set it by hand.
#pragma once

#include <functional>
#include <limits>

#include "Kuv/Entity.h"

namespace Kuv {

using Seconds = double;
inline constexpr Seconds never = std::numeric_limits<Seconds>::infinity();

class Clock : public Pelmo::Node {
 public:
  Seconds now() const;
  bool reached(Seconds time) const;  // unlike now(), never advances a stopped clock
  void nowIs(Seconds now);           // tests: stops the clock at this time; 0 lets it run again
  void stepIs(Seconds step);         // tests: each reading of a stopped clock advances it by this
  bool stopped() const { return stopped_; }

 private:
  mutable Seconds at_ = 0;  // the time of a stopped clock; otherwise the difference to the system's clock
  Seconds step_ = 0;
  bool stopped_ = false;
};

// A timer, as a member of a state machine: watch(&alarm_, &Kuv::Alarm::due, &ThisSm::handleTime), then
// alarm_.timeMinIs(Kuv::System::currentTime() + 5). Without a clock, it never fires.
class Alarm {
 public:
  explicit Alarm(Ptr<Clock const> clock);
  Alarm(Alarm const&) = delete;
  ~Alarm();
  Seconds timeMin() const { return time_; }
  void timeMinIs(Seconds time);
  Signal<> const& due() const { return due_; }

 private:
  friend class ActivityManager;
  Ptr<Clock const> const clock_;
  Seconds time_ = never;
  std::uint64_t setting_ = 0;  // the number of this setting, counted over all alarms
  Signal<> due_;
};

// Notifies its watchers when a file descriptor is readable: KUV_CHILD(Kuv::FileDescriptor, netlinkNeighFd). The owner
// opens and closes the descriptor, and must call descriptorIs(-1) before closing it.
class FileDescriptor : public Entity {
 public:
  struct Inputs {
    String name;
    bool operator==(Inputs const&) const = default;
  } const in;
  explicit FileDescriptor(Inputs inputs) : in(std::move(inputs)) {}
  ~FileDescriptor() override;
  int descriptor() const { return descriptor_; }  // -1: none
  void descriptorIs(int descriptor);
  void nonBlockingIs(bool on);
  void notifyOnReadableIs(bool on);  // initially on
  Signal<> const& readable() const { return readable_; }

 private:
  friend class ActivityManager;
  void updateWatch();
  int descriptor_ = -1;
  std::uint64_t watched_ = 0;  // its id in the loop; 0: not watched
  bool notify_ = true;
  Signal<> readable_;
};

class ActivityManager {
 public:
  ActivityManager();
  ActivityManager(ActivityManager const&) = delete;
  ~ActivityManager();
  Ptr<Clock> const& clock() const { return clock_; }  // the one clock, always the same object
  void turn(Seconds most = never);                    // waits for something to do, at most this long, and does it
  void run();
  void stop() { running_ = false; }
  void pass(Seconds time);  // tests: advances the clock by this, from one alarm to the next

 private:
  friend class Alarm;
  friend class FileDescriptor;
  struct Waiting;
  void serveDescriptors(Seconds most);
  void serveAlarms(std::uint64_t last);
  Seconds next() const;

  Ptr<Clock> const clock_ = Pelmo::make<Clock>();
  std::unique_ptr<Waiting> const waiting_;
  bool running_ = false;
};
ActivityManager& activityManager();

namespace System {
Seconds currentTime();
}

}  // namespace Kuv
