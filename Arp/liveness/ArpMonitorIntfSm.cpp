#include "Arp/liveness/ArpMonitorIntfSm.h"

#include <linux/neighbour.h>

#include <cstdlib>

#include "Arp/liveness/ArpMonitorSm.h"
#include "Arp/liveness/MonitorTrace.h"
#include "Arp/view/Toggles.h"

namespace ArpMonitor {
using enum ArpRefreshState;

namespace {
constexpr Seconds refreshResponseTime = 1, forceRefreshStartDelay = 0.5;
constexpr U32 managementTimeout = 300;
// The kernel counts ages in hundredths of a second, so the answer to a probe can seem this much older than the probe.
constexpr Seconds ageRounding = 0.015;

struct Family {  // the members that contain an address family's settings
  Kuv::Attribute<U32> Arp::Config::*globalTimeout;
  Kuv::Attribute<U32> Arp::ArpIntfConfig::*timeout;
  Kuv::Attribute<bool> Arp::ArpIntfConfig::*forcedPeriodicRefresh;
};
Family const& familyOf(AddressFamily af) {
  using Arp::Config, Arp::ArpIntfConfig;
  static constexpr Family v4{&Config::globalArpTimeout_, &ArpIntfConfig::timeoutV4_,
                             &ArpIntfConfig::forcedPeriodicRefreshV4_},
      v6{&Config::globalNdCacheExpire_, &ArpIntfConfig::timeoutV6_, &ArpIntfConfig::forcedPeriodicRefreshV6_};
  return af == Kovnet::ipv6() ? v6 : v4;
}

// Shortens long timeouts by up to 20 % at random, so that neighbours that were learned together don't expire together.
U32 timeLeftOf(Seconds timeout) {
  if (timeout > 50) return U32(timeout * (0.8 + 0.2 * drand48()));
  return std::max(U32(std::max(timeout, 0.0)), 1u);
}

U32 getResponseTime(U32 timeout) { return timeout <= 50 ? 1 : std::max(U32(timeout * 0.02), 1u); }
}  // namespace

ArpMonitorIntfSm::ArpMonitorIntfSm(Inputs inputs)
    : in(std::move(inputs)), timerWheel_(in.parent->in.timerWheel), lastProcessTime_(Kuv::System::currentTime()) {
  watch(&timerWheel_, &Kovkit::Run::due, &ArpMonitorIntfSm::handleTimerWheel);
  handleArpIntfConfig();
  handleRouterAdvt();
  tickWithin(responseTimeout());
}

// ---- The neighbour table

void ArpMonitorIntfSm::handleArpGenEntryAdd(Arp::Table::ArpEntry const& row) {
  auto const& addr = row.key.addr;
  auto const& vrfName = in.parent->in.vrfName;
  auto* const known = arpGenEntry_.find(addr);
  bool const isNew = !known;
  auto& entry = known ? *known : arpGenEntry_.add(addr);
  entry.ethAddr = row.ethAddr;
  if (isNew) ++countsOf(addr.af()).entries;
  if (!isNew && entry.state != arpSent && forceProbeOnTimeout(addr.af())) return;
  if (!isNew)
    TRACE(3, "vrf {} neighbor {} [{}] on {} updated in quarm, resetting state", vrfName, addr, row.ethAddr, in.intfId);

  bool const wasQuick = entry.quickRefreshStartTime != 0;
  endRefresh(entry);
  U32 const trusted = timeout(addr.af());
  restartTimeout(entry, timeLeftOf(trusted));
  if (row.source != Arp::ArpSource(1)) {
    U32 const quick = in.parent->getQuickRefreshTimeout(addr, in.intfId);
    if (quick < trusted && (entry.reachableTimeLeft == 0 || quick <= entry.reachableTimeLeft)) {
      TRACE_DEBUG(8, "vrf {} neighbor {} [{}] on {} quick refresh set with timeout {}", vrfName, addr, row.ethAddr,
                  in.intfId, quick);
      entry.state = quickRefresh;
      entry.timeLeft = quick + 1;
      entry.reachableTimeLeft = 0;
      timerWheel_.timeMinIs(0);
    }
  }
  if (wasQuick) in.parent->updateQuickRefreshStatus(addr, in.intfId, Arp::QuickRefreshStatus::completed());
}

bool ArpMonitorIntfSm::arpGenEntryDel(IpGenAddr const& addr) {
  if (auto* const entry = arpGenEntry_.find(addr)) {
    endRefresh(*entry);
    --countsOf(addr.af()).entries;
    arpGenEntry_.del(addr);
  }
  return arpGenEntry_.size() > 0;
}

// ---- The tick

void ArpMonitorIntfSm::handleTimerWheel() {
  auto const now = Kuv::System::currentTime();
  TimerWheelContext slice{.startTime = now,
                          .decrement = U32(now - lastProcessTime_ + 0.5),
                          .sentBefore = arpRefreshesSent(),
                          .deletedBefore = arpGenEntryDeleted()};
  TRACE(5, "processing timer for vrf {} on {} with bookmark {} startTime {} last process time {}",
        in.parent->in.vrfName, in.intfId, bookmark_, now, lastProcessTime_);
  std::optional<AgingEntries::Place> last;
  for (auto at = bookmark_; at < arpGenEntry_.end(); ++at) {
    auto* const entry = arpGenEntry_.at(at);
    if (!entry) continue;
    if (slice.heldBack) return pause(slice, *last);
    if (last && Kuv::System::currentTime() - now > maxProcessTime) return pause(slice, at);
    step(*entry, slice);
    last = at;
  }
  finish(slice);
}

void ArpMonitorIntfSm::finish(TimerWheelContext const& slice) {
  auto const now = Kuv::System::currentTime();
  U32 const next = std::min(slice.minQuickRefreshTime, responseTimeout());
  bookmark_ = 0;
  lastProcessTime_ = now;
  timerWheel_.timeMinIs(now + next);
  TRACE(5,
        "vrf {} on {} timer processed {} arp refreshes sent {} entries deleted and {} entries decremented in {} "
        "seconds, new timer value {}",
        in.parent->in.vrfName, in.intfId, arpRefreshesSent() - slice.sentBefore,
        arpGenEntryDeleted() - slice.deletedBefore, slice.decrementedEntries, now - slice.startTime, next);
}

// Several interfaces may wait for the next tenth of a second. Those that couldn't send a probe in this one come first.
void ArpMonitorIntfSm::pause(TimerWheelContext const& slice, AgingEntries::Place at) {
  auto const now = Kuv::System::currentTime();
  U32 const sent = arpRefreshesSent() - slice.sentBefore;
  TRACE(5,
        "vrf {} on {} timer processed {} arp refreshes {} entries deleted and {} entries decremented in {} seconds and "
        "stopping at {}",
        in.parent->in.vrfName, in.intfId, sent, arpGenEntryDeleted() - slice.deletedBefore, slice.decrementedEntries,
        now - slice.startTime, at);
  bookmark_ = at;
  if (!slice.heldBack) return timerWheel_.timeMinIs(0);
  timerWheel_.timeMinIs((ArpRefreshRateLimit::deciSecond(now) + 1) / 10.0 + (sent ? 0.01 : 0));
}

void ArpMonitorIntfSm::step(ArpGenEntryStatus& entry, TimerWheelContext& slice) {
  TRACE_DEBUG(6, "process vrf {} neighbor {} [{}] on {} state {} timeout {} reachableTimeLeft {} retries {}",
              in.parent->in.vrfName, entry.ipGenAddr, entry.ethAddr, in.intfId, entry.state, entry.timeLeft,
              entry.reachableTimeLeft, entry.retriesLeft);
  switch (entry.state) {
    case init: return handleStateInit(entry, slice);
    case quickRefresh: return handleStateQuickRefresh(entry, slice);
    case arpNeeded: return handleStateArpNeeded(entry, slice.decrement, slice);
    case arpSent: entry.timeLeft -= std::min(entry.timeLeft, slice.decrement); return queryKernel(entry);
    case nlSent: return;
  }
}

void ArpMonitorIntfSm::handleStateInit(ArpGenEntryStatus& entry, TimerWheelContext& slice) {
  U32 const decrement = slice.decrement;
  bool const expired = entry.timeLeft <= decrement;
  bool const unreachable = entry.reachableTimeLeft > 0 && entry.reachableTimeLeft <= decrement;
  entry.timeLeft -= std::min(entry.timeLeft, decrement);
  if (!expired && !unreachable) {
    if (entry.reachableTimeLeft > 0) entry.reachableTimeLeft -= decrement;
    ++slice.decrementedEntries;
    return;
  }
  bool const force = forceProbeOnTimeout(entry.ipGenAddr.af());
  TRACE_DEBUG(8, "{} time exceeded, {}", expired ? "cache expiry" : "reachable",
              force ? "probe needed" : "sending netlink request");
  entry.reachableTimeLeft = 0;
  if (!force) return queryKernel(entry);
  entry.state = arpNeeded;
  handleStateArpNeeded(entry, 0, slice);
}

void ArpMonitorIntfSm::handleStateQuickRefresh(ArpGenEntryStatus& entry, TimerWheelContext& slice) {
  U32 const wanted = in.parent->getQuickRefreshTimeout(entry.ipGenAddr, in.intfId);
  U32 const decrement = wanted < entry.timeLeft ? 0 : slice.decrement;
  entry.timeLeft = std::min(entry.timeLeft, wanted);
  if (entry.timeLeft > decrement) {
    entry.timeLeft -= decrement;
    slice.minQuickRefreshTime = std::min(slice.minQuickRefreshTime, entry.timeLeft);
    ++slice.decrementedEntries;
    return;
  }
  TRACE_DEBUG(8, "quick refresh starting");
  entry.timeLeft = entry.reachableTimeLeft = 0;
  entry.quickRefreshStartTime = Kuv::System::currentTime();
  entry.state = arpNeeded;
  quickRefreshCountInc();
  handleStateArpNeeded(entry, 0, slice);
}

void ArpMonitorIntfSm::handleStateArpNeeded(ArpGenEntryStatus& entry, U32 decrement, TimerWheelContext& slice) {
  if (!probeOrEnd(entry, decrement)) slice.heldBack = true;
}

void ArpMonitorIntfSm::queryKernel(ArpGenEntryStatus& entry) {
  entry.query = in.parent->sendArpGenGetConfirmTime(entry, in.intfId);
  entry.state = nlSent;
}

// ---- Probing and deleting a neighbour

// Sends the next probe. If all probes are used up, deletes the neighbour, or lets the rest of its timeout run.
bool ArpMonitorIntfSm::probeOrEnd(ArpGenEntryStatus& entry, U32 decrement) {
  if (entry.retriesLeft > 0) return probe(entry, decrement);
  if (entry.timeLeft > decrement) {  // only its reachable time has expired
    restartTimeout(entry, entry.timeLeft - decrement);
  } else {
    deleteArpGenEntry(entry);
  }
  return true;
}

bool ArpMonitorIntfSm::probe(ArpGenEntryStatus& entry, U32 decrement) {
  switch (in.parent->sendArpGenRefresh(entry, in.intfId)) {
    case ProbeResult::sent:
      if (entry.firstProbeTime == 0) entry.firstProbeTime = Kuv::System::currentTime();
      entry.state = arpSent;
      --entry.retriesLeft;
      entry.timeLeft -= std::min(entry.timeLeft, decrement);
      arpRefreshesSentInc();
      return true;
    case ProbeResult::notNeeded: updateArpGenTimeout(entry, timeout(entry.ipGenAddr.af())); return true;
    case ProbeResult::notSent: return true;
    case ProbeResult::overTheLimit: return false;
  }
  return true;
}

// Deletes the neighbour from the kernel only. The neighbour table follows the kernel, and then the entry here is
// deleted.
void ArpMonitorIntfSm::deleteArpGenEntry(ArpGenEntryStatus& entry) {
  TRACE(3, "vrf {} neighbor {} on {} in state {} deleting neighbor", in.parent->in.vrfName, entry.ipGenAddr, in.intfId,
        entry.state);
  endRefresh(entry);
  arpGenEntryDeletedInc();
  in.parent->deleteArpGenEntry(entry, in.intfId);
  queryKernel(entry);  // the kernel may learn it again before the table changes
}

void ArpMonitorIntfSm::restartTimeout(ArpGenEntryStatus& entry, U32 timeLeft) {
  entry.state = init;
  entry.timeLeft = timeLeft;
  entry.reachableTimeLeft = entry.ipGenAddr.isV6() && reachableTime() > 0 ? reachableTime() + probeDelay : 0;
  entry.retriesLeft = retries;
  entry.firstProbeTime = 0;
  entry.query = 0;
}

void ArpMonitorIntfSm::endRefresh(ArpGenEntryStatus& entry) {
  if (entry.forceRefreshStartTime != 0) --countsOf(entry.ipGenAddr.af()).forced;
  if (entry.quickRefreshStartTime != 0) quickRefreshCountIs(quickRefreshCount() - 1);
  entry.forceRefreshStartTime = entry.quickRefreshStartTime = 0;
}

void ArpMonitorIntfSm::updateArpGenTimeout(ArpGenEntryStatus& entry, Seconds timeout) {
  TRACE_DEBUG(3, "vrf {} neighbor {} on {} updating timeout to {} seconds", in.parent->in.vrfName, entry.ipGenAddr,
              in.intfId, timeout);
  endRefresh(entry);
  restartTimeout(entry, timeLeftOf(timeout));
}

// ---- The kernel's answers

void ArpMonitorIntfSm::processNeighborConfirmed(IpGenAddr const& addr, Seconds confirmed, U32 kernelState, U64 query) {
  auto* const found = arpGenEntry_.find(addr);
  if (!found || found->state == quickRefresh) return;
  auto& entry = *found;
  U32 const trusted = timeout(addr.af()), reachable = reachableTime() + probeDelay;
  TRACE_DEBUG(3, "vrf {} neighbor {} on {} with confirmed {} and kernel state {}", in.parent->in.vrfName, addr,
              in.intfId, confirmed, kernelState);
  U32 threshold = trusted > 50 ? trusted * 0.8 : std::max(trusted, 2u);
  if (addr.isV6() && reachableTime() > 0 && entry.reachableTimeLeft == 0) threshold = std::min(threshold, reachable);

  auto const now = Kuv::System::currentTime();
  auto const since = [&](Seconds time) { return time != 0 && confirmed <= now - time + ageRounding; };
  auto const restart = [&](bool quickRefreshDone = false) {
    updateArpGenTimeout(entry, trusted - confirmed);
    in.parent->refreshCountInc(addr.af());
    if (quickRefreshDone) in.parent->updateQuickRefreshStatus(addr, in.intfId, Arp::QuickRefreshStatus::completed());
  };
  bool const waits = entry.state == nlSent && entry.query <= query;

  if (entry.refreshInProgress()) {
    bool const isQuick = entry.quickRefreshStartTime != 0;
    if (since(entry.forceRefreshStartTime != 0 ? entry.forceRefreshStartTime : entry.quickRefreshStartTime)) {
      if (!isQuick || kernelState & (NUD_REACHABLE | NUD_DELAY)) return restart(isQuick);
      // The refresh that a writer requested isn't complete until the kernel considers the neighbour reachable. An IPv6
      // neighbour is probed again, and deleted if this doesn't help. An IPv4 neighbour has answered, so its timeout
      // just restarts.
      if (waits && addr.isV4()) restart();
      return;
    }
  } else if (since(entry.firstProbeTime)) {
    return restart();
  } else if (confirmed < threshold) {
    if (!forceProbeOnTimeout(addr.af())) return restart();
    return TRACE_DEBUG(
        3, "vrf {} neighbor {} on {} has ignored netlink message because Forced Periodic ARP Refresh is enabled",
        in.parent->in.vrfName, addr, in.intfId);
  }
  if (!waits || (entry.timeLeft > 0 && confirmed < reachable)) return;
  probeOrEnd(entry, 0);
}

void ArpMonitorIntfSm::nlSentToArpNeeded(AddressFamily af, U64 query) {
  arpGenEntry_.each(af, [&](ArpGenEntryStatus& entry) {
    if (entry.state == nlSent && entry.query <= query) entry.state = arpNeeded;
  });
}

// ---- Refresh requests

void ArpMonitorIntfSm::refreshArpEntries(AddressFamily af) {
  bool some = false;
  for (auto const each : {Kovnet::ipv4(), Kovnet::ipv6()})
    some |= (af == AddressFamily() || af == each) && countsOf(each).forced < countsOf(each).entries;
  if (!some) return;  // all are being refreshed already, so repeated requests cost nothing
  bool const first = forceRefreshCount() == 0;
  auto const startTime = Kuv::System::currentTime();
  arpGenEntry_.each(af, [&](ArpGenEntryStatus& entry) { forceRefresh(entry, startTime); });
  if (first) tickWithin(forceRefreshStartDelay);
}

bool ArpMonitorIntfSm::refreshOneArpEntry(IpGenAddr const& addr) {
  auto* const entry = arpGenEntry_.find(addr);
  if (!entry) return false;
  TRACE(1, "vrf {} neighbor {} on {}", in.parent->in.vrfName, addr, in.intfId);
  bool const first = forceRefreshCount() == 0;
  forceRefresh(*entry, Kuv::System::currentTime());
  if (first) tickWithin(forceRefreshStartDelay);
  return true;
}

void ArpMonitorIntfSm::forceRefresh(ArpGenEntryStatus& entry, Seconds startTime) {
  if (entry.forceRefreshStartTime != 0) return;
  entry.forceRefreshStartTime = startTime;
  ++countsOf(entry.ipGenAddr.af()).forced;
  entry.timeLeft = entry.reachableTimeLeft = 0;
  entry.retriesLeft = retries;
  entry.firstProbeTime = 0;
  entry.state = arpNeeded;
}

// ---- Configuration

U32 ArpMonitorIntfSm::timeout(AddressFamily af) const {
  auto const& family = familyOf(af);
  if (U32 const own = config_ ? ((*config_).*family.timeout).get() : 0) return own;
  if (Kovnet::MgmtIntfId::isMgmtIntfId(in.intfId)) return managementTimeout;
  return ((*in.parent->in.arpConfig).*family.globalTimeout).get();
}

bool ArpMonitorIntfSm::forceProbeOnTimeout(AddressFamily af) const {
  return config_ && ((*config_).*familyOf(af).forcedPeriodicRefresh).get() &&
         Arp::toggleForcedPeriodicArpRefreshEnabled();
}

U32 ArpMonitorIntfSm::responseTimeout() const {
  if (forceRefreshCount() > 0 || quickRefreshCount() > 0) return refreshResponseTime;
  U32 const shortest = std::min(timeout(Kovnet::ipv4()), timeout(Kovnet::ipv6()));
  return getResponseTime(reachableTime() > 0 ? std::min(shortest, reachableTime()) : shortest);
}

void ArpMonitorIntfSm::tickWithin(Seconds time) {
  auto const latest = Kuv::System::currentTime() + time;
  if (timerWheel_.timeMin() > latest) timerWheel_.timeMinIs(latest);
}

void ArpMonitorIntfSm::handleArpIntfConfig() {
  auto const old = config_;
  unwatch(old);
  config_ = in.parent->in.arpConfig->arpIntfConfig(in.intfId.stringValue());
  watch(config_, &Arp::ArpIntfConfig::timeoutV4Changed, [this] { handleTimeout(Kovnet::ipv4()); });
  watch(config_, &Arp::ArpIntfConfig::timeoutV6Changed, [this] { handleTimeout(Kovnet::ipv6()); });
  if (!old || !config_) return;  // running timeouts stay as they are
  handleTimeout(Kovnet::ipv4());
  handleTimeout(Kovnet::ipv6());
}

void ArpMonitorIntfSm::handleTimeout(AddressFamily af) {
  U32 const configured = timeout(af);
  TRACE(2, "on {} timeout set to {} seconds for {}", in.intfId, configured, af);
  arpGenEntry_.each(af, [&](ArpGenEntryStatus& entry) {
    if (entry.timeLeft > 0) restartTimeout(entry, timeLeftOf(std::min(entry.timeLeft, configured)));
  });
  timerWheel_.timeMinIs(Kuv::System::currentTime() + getResponseTime(configured));
}

void ArpMonitorIntfSm::handleGlobalArpTimeout() {
  if (Kovnet::MgmtIntfId::isMgmtIntfId(in.intfId) || (config_ && config_->timeoutV4() != 0)) return;
  U32 const configured = timeout(Kovnet::ipv4());
  TRACE(1, "vrf {} on {} timeout {}", in.parent->in.vrfName, in.intfId, configured);
  arpGenEntry_.each(Kovnet::ipv4(), [&](ArpGenEntryStatus& entry) {
    if (U32 const timeLeft = timeLeftOf(configured); timeLeft < entry.timeLeft) restartTimeout(entry, timeLeft);
  });
  timerWheel_.timeMinIs(Kuv::System::currentTime() + responseTimeout());
}

void ArpMonitorIntfSm::handleRouterAdvt() {
  unwatch(routerAdvt_);
  routerAdvt_ = in.parent->in.routerAdvtStatus->intfStatus(in.intfId);
  watch(routerAdvt_, &Arp::RouterAdvt::IntfStatus::baseReachableTimeChanged,
        &ArpMonitorIntfSm::handleBaseReachableTime);
  handleBaseReachableTime();
}

// Chooses a random time between 0.5 and 1.5 times the base, as every host on the link does for itself.
void ArpMonitorIntfSm::handleBaseReachableTime() {
  U32 const base = routerAdvt_ ? routerAdvt_->baseReachableTime() : 0;
  TRACE(1, "vrf {} on {} baseReachableTime changed to {} milliseconds", in.parent->in.vrfName, in.intfId, base);
  reachableTimeIs(base > 999 ? U32(lrand48()) % (base / 1000 + 1) + base / 2000 : 0);
  updateReachableTimeLeft();
}

void ArpMonitorIntfSm::updateReachableTimeLeft() {
  U32 const most = reachableTime() > 0 ? reachableTime() + probeDelay : 0;
  arpGenEntry_.each(Kovnet::ipv6(), [&](ArpGenEntryStatus& entry) {
    if (entry.state == init || entry.state == quickRefresh) {
      entry.reachableTimeLeft = entry.reachableTimeLeft > 0 ? std::min(entry.reachableTimeLeft, most) : most;
    } else if (most == 0) {
      entry.timeLeft = 0;  // the check in progress decides whether it stays
    }
  });
}

}  // namespace ArpMonitor
