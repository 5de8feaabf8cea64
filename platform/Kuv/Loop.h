// The event loop: descriptors that become readable, and times that come.
//
// There is one loop and one clock. A turn serves the readable descriptors once each, then the alarms that were due when
// it looked. An alarm sleeps until a time is set; a time that is 0, past or present means the next turn, never inside
// the call. Each setting wakes once. An alarm that is due and is set to "now" again keeps its place: it also comes when
// every turn does that. Time is monotonic seconds, above 1 from the start; tests stop it and move it by hand.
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
  bool reached(Seconds time) const;  // not a reading
  void nowIs(Seconds now);           // tests: time stands still and moves only by hand; 0 lets it run again
  void stepIs(Seconds step);         // tests: each reading of a standing clock moves it on by this
  bool standing() const { return standing_; }

 private:
  mutable Seconds at_ = 0;  // of a standing clock; else what it is ahead of the system's
  Seconds step_ = 0;
  bool standing_ = false;
};

// A member of its machine: watch(&alarm, &Kuv::Alarm::due, &ThisSm::handleTime). Without a clock it never wakes.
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
  std::uint64_t setting_ = 0;  // which setting of all alarms this is
  Signal<> due_;
};

// KUV_CHILD(Kuv::FileDescriptor, netlinkNeighFd). Its user opens and closes the descriptor, and sets -1 before closing.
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
  void notifyOnReadableIs(bool on);  // on at first
  Signal<> const& readable() const { return readable_; }

 private:
  friend class ActivityManager;
  void follow();
  int descriptor_ = -1;
  std::uint64_t watched_ = 0;  // as the loop knows it; 0: it does not
  bool notify_ = true;
  Signal<> readable_;
};

class ActivityManager {
 public:
  ActivityManager();
  ActivityManager(ActivityManager const&) = delete;
  ~ActivityManager();
  Ptr<Clock> const& clock() const { return clock_; }  // the one clock, always the same object
  void turn(Seconds most = never);                    // waits for something to do, at most so long, and does it
  void run();
  void stop() { running_ = false; }
  void pass(Seconds time);  // tests: as if so much time went by, alarm by alarm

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
