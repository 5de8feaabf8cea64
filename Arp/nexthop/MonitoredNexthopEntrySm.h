// Monitors one next hop, an address on an interface, and keeps it resolved.
//
// It makes the kernel resolve the neighbour immediately, again after 4, 8 and 16 seconds, and then every 32 seconds. It
// stops when the neighbour table has a MAC for the neighbour, or when the neighbour is configured:
//
//   probing   the timer is running. At each step, the monitor first checks whether the neighbour is still unresolved
//   stopped   the neighbour is resolved or configured. restartTimer() starts from the beginning
//
// The monitor also starts from the beginning when another client requests the next hop.
//
// A client can raise the trigger to have the neighbour refreshed even though it is known, unless it is a configured
// one. The monitor then sends five probes, the first after half a second, and doubles the delay after each. The two
// timers don't affect each other.
#pragma once

#include <memory>

#include "Arp/nexthop/NexthopTrace.h"
#include "Kovkit/Task.h"
#include "Model/ArpNexthop.h"

namespace MonitoredNexthopAgent {
using Kuv::Ptr, Kuv::Seconds, Kuv::String;
class MonitoredNexthopSm;

struct Constants {
  static constexpr Seconds retryTimeoutResetVal = 0.1;  // not a delay: marks that the next step is the first one
  static constexpr Seconds retryTimeoutFirstVal = 4, retryTimeoutMaximumVal = 32;
  static constexpr Seconds forcedArpRetryTimeoutFirstVal = 0.5, forcedArpRetryTimeoutMaximumVal = 8;
};

class MonitoredNexthopEntrySm : public Kuv::StateMachine {
 public:
  struct Inputs {
    MonitoredNexthopSm* monitoredNexthopSm;
    Ptr<Arp::MonitoredNexthop::NexthopAggEntry const> nhAggEntry;
    bool operator==(Inputs const&) const = default;
  } const in;
  explicit MonitoredNexthopEntrySm(Inputs inputs);

  Arp::MonitoredNexthop::Entry nexthop() const { return in.nhAggEntry->key(); }
  void restartTimer();
  void monitorTimerStop();
  bool isStopped() const { return monitorTimer_.timeMin() == Kuv::never; }

 private:
  using Timer = Kovkit::TimerWheel::NotifieeConst;
  void handleClient(String const& name);
  void monitorTimerExpired();
  void restartForcedArpTimer();
  void forcedArpTimerExpired();

  Timer monitorTimer_;
  Seconds retryTimeout_ = Constants::retryTimeoutResetVal;
  std::unique_ptr<Timer> forcedArpTimer_;  // null: no refreshes are left to send
  Seconds forcedArpRetryTimeout_ = 0;
};

}  // namespace MonitoredNexthopAgent
