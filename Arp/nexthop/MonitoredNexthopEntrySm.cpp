/*
 * Probes one next hop until its neighbour is known, and sends a short series of refreshes when the
 * trigger changes. The constructor connects the handlers and then makes the first probe due; from
 * there, each expiry sets the next one. The handlers ask the owning MonitoredNexthopSm for the
 * neighbour's state and leave the sending to it. A stopped monitor keeps its timer at Kuv::never
 * until restartTimer.
 */
#include "Arp/nexthop/MonitoredNexthopEntrySm.h"

#include "Arp/nexthop/MonitoredNexthopSm.h"

namespace MonitoredNexthopAgent {
using Arp::MonitoredNexthop::NexthopAggEntry;

MonitoredNexthopEntrySm::MonitoredNexthopEntrySm(Inputs inputs)
    : in(std::move(inputs)), monitorTimer_(in.monitoredNexthopSm->in.timerWheel) {
  watch(in.nhAggEntry, &NexthopAggEntry::clientChanged, &MonitoredNexthopEntrySm::handleClient);
  watch(in.nhAggEntry, &NexthopAggEntry::triggerResolutionChanged, &MonitoredNexthopEntrySm::restartForcedArpTimer);
  watch(&monitorTimer_, &Timer::due, &MonitoredNexthopEntrySm::monitorTimerExpired);
  restartTimer();
}

void MonitoredNexthopEntrySm::handleClient(String const& name) {
  auto const [addr, intf] = nexthop();
  if (!in.nhAggEntry->clientHas(name)) return TRACE(9, "removed nexthop {} on {} from app {}", addr, intf, name);
  TRACE(9, "adding nexthop {} on {} from app {}", addr, intf, name);
  restartTimer();
}

void MonitoredNexthopEntrySm::restartTimer() {
  auto const [addr, intf] = nexthop();
  TRACE(8, "nexthop {} on {}", addr, intf);
  retryTimeout_ = Constants::retryTimeoutResetVal;
  monitorTimer_.timeMinIs(Kuv::System::currentTime());
}

void MonitoredNexthopEntrySm::monitorTimerStop() {
  auto const [addr, intf] = nexthop();
  TRACE(9, "nexthop {} on {} stopping monitor timer", addr, intf);
  monitorTimer_.timeMinIs(Kuv::never);
}

void MonitoredNexthopEntrySm::monitorTimerExpired() {
  auto const [addr, intf] = nexthop();
  TRACE(8, "nexthop {} on {}", addr, intf);
  bool const first = retryTimeout_ == Constants::retryTimeoutResetVal;
  // The delay goes 4, 8, 16, 32, 32, so the expiries come 0, 4, 12, 28 and 60 seconds after a
  // restart.
  retryTimeout_ =
      first ? Constants::retryTimeoutFirstVal : std::min(2 * retryTimeout_, Constants::retryTimeoutMaximumVal);
  // Set before the checks, so that an attempt that fails to send is repeated. The branches for a
  // known or permanent neighbour cancel it again.
  monitorTimer_.timeMinIs(Kuv::System::currentTime() + retryTimeout_);

  auto& vrf = *in.monitoredNexthopSm;
  if (auto const mac = vrf.neighbor(nexthop()).ethAddr; !mac.isZero()) {
    TRACE(9, "nexthop {} on {} mac {}", addr, intf, mac);
    monitorTimerStop();
  } else if (vrf.isNexthopCacheEntryPermanent(nexthop())) {
    TRACE(9, "nexthop {} on {} is permanent", addr, intf);
    monitorTimerStop();
  } else {
    vrf.resolve(nexthop());
  }
}

void MonitoredNexthopEntrySm::restartForcedArpTimer() {
  TRACE(8, "");
  auto const& vrf = *in.monitoredNexthopSm;
  if (vrf.neighbor(nexthop()).isStatic) return;
  if (!forcedArpTimer_) {
    forcedArpTimer_ = std::make_unique<Timer>(vrf.in.timerWheel);
    watch(forcedArpTimer_.get(), &Timer::due, &MonitoredNexthopEntrySm::forcedArpTimerExpired);
  }
  // A trigger during a running series reuses the timer and starts the series over.
  forcedArpRetryTimeout_ = Constants::forcedArpRetryTimeoutFirstVal;
  forcedArpTimer_->timeMinIs(Kuv::System::currentTime() + forcedArpRetryTimeout_);
}

void MonitoredNexthopEntrySm::forcedArpTimerExpired() {
  auto const [addr, intf] = nexthop();
  TRACE(8, "nexthop {} on {} timeout {}", addr, intf, forcedArpRetryTimeout_);
  forcedArpRetryTimeout_ *= 2;
  // The waits are 0.5, 1, 2, 4 and 8 seconds; the fifth expiry doubles 8 to 16, which ends the
  // series. The refresh at the end of the function is still sent then.
  if (forcedArpRetryTimeout_ > Constants::forcedArpRetryTimeoutMaximumVal) {
    unwatch(forcedArpTimer_.get());
    forcedArpTimer_ = nullptr;
  } else {
    forcedArpTimer_->timeMinIs(Kuv::System::currentTime() + forcedArpRetryTimeout_);
  }
  in.monitoredNexthopSm->refresh(nexthop());
}

}  // namespace MonitoredNexthopAgent
