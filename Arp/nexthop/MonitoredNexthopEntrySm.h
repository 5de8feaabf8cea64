// Keeps one next hop resolved: the monitor of an address on an interface.
//
// It asks the kernel for the neighbour at once, and again after 4, 8 and 16 seconds, then every 32, until the neighbour
// table has a MAC for it, or somebody configures it:
//
//   probing   the timer is set. Each step looks first whether there is still something to ask for
//   stopped   resolved or configured; restartTimer() begins anew
//
// It begins anew when one more client asks for the next hop. A client that raises the trigger wants the neighbour heard
// again even though it is known: five refreshes leave, the first after half a second, each twice as long after the one
// before. Neither touches the other.
#pragma once

#include <memory>

#include "Arp/nexthop/NexthopTrace.h"
#include "Kovkit/Task.h"
#include "Model/ArpNexthop.h"

namespace MonitoredNexthopAgent {
using Kuv::Ptr, Kuv::Seconds, Kuv::String;
class MonitoredNexthopSm;

struct Constants {
  static constexpr Seconds retryTimeoutResetVal = 0.1;  // never waited for: the next step is the first one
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
  std::unique_ptr<Timer> forcedArpTimer_;  // while refreshes are to leave
  Seconds forcedArpRetryTimeout_ = 0;
};

}  // namespace MonitoredNexthopAgent
