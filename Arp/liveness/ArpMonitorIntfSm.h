// Ages the neighbours of an interface.
//
// Each tick of the timer wheel subtracts the seconds since the last one from the timeouts of all neighbours, and
// handles those whose timeout has expired (Aging.h explains the states). A tick ends after a tenth of a second, or when
// the rate limit allows no more probes. Then a later tick continues at the same neighbour. The longer the timeouts are,
// the rarer are the ticks. While a refresh is in progress, there is one each second.
//
// A neighbour's timeout is always restarted by restartTimeout(), and its refresh is always ended by endRefresh().
#pragma once

#include "Arp/liveness/AgingEntries.h"
#include "Kovkit/Task.h"
#include "Model/ArpConfig.h"

namespace ArpMonitor {
class ArpMonitorSm;

class ArpMonitorIntfSm : public Kuv::StateMachine {
 public:
  struct Inputs {
    IntfId intfId;
    ArpMonitorSm* parent;
    bool operator==(Inputs const&) const = default;
  } const in;
  explicit ArpMonitorIntfSm(Inputs inputs);

  KUV_DECLARED(arpGenEntry)
  AgingEntries arpGenEntry_;
  void handleArpGenEntryAdd(Arp::Table::ArpEntry const& row);
  bool arpGenEntryDel(IpGenAddr const& addr);  // false: no neighbours are left

  // Refreshes all neighbours of an address family (the default value: of both), or a single one: they are probed within
  // a second, or as soon as the rate limit allows, and deleted if the kernel doesn't confirm them after that.
  void refreshArpEntries(AddressFamily af);
  bool refreshOneArpEntry(IpGenAddr const& addr);  // false: there is no such neighbour

  // Handles an answer of the kernel: the neighbour was confirmed so many seconds ago, and is in this state (NUD_...).
  void processNeighborConfirmed(IpGenAddr const& addr, Seconds confirmed, U32 kernelState, U64 query);
  void nlSentToArpNeeded(AddressFamily af, U64 query);  // called after the last answer to this query

  // The interface's settings. All times are in seconds.
  U32 timeout(AddressFamily af) const;
  U32 responseTimeout() const;  // between two ticks
  bool forceProbeOnTimeout(AddressFamily af) const;
  KUV_ATTRIBUTE(U32, reachableTime)  // of IPv6 neighbours; 0: not used
  void handleArpIntfConfig();        // its entry was added, removed or replaced
  void handleGlobalArpTimeout();
  void handleRouterAdvt();

  // The number of neighbours that are being refreshed. Quick refreshes are counted separately.
  U32 forceRefreshCount() const { return counts_[0].forced + counts_[1].forced; }
  KUV_ATTRIBUTE(U32, quickRefreshCount)
  KUV_ATTRIBUTE(U32, arpRefreshesSent)
  KUV_ATTRIBUTE(U32, arpGenEntryDeleted)
  Seconds maxProcessTime = 0.1;

 private:
  struct TimerWheelContext {  // one slice of a pass over all neighbours
    Seconds startTime;
    U32 decrement;
    U32 sentBefore, deletedBefore;  // the counters at its start
    U32 decrementedEntries = 0;
    U32 minQuickRefreshTime = ~0u;
    bool heldBack = false;  // the rate limit allows no more probes
  };
  void handleTimerWheel();
  void pause(TimerWheelContext const& slice, AgingEntries::Place at);
  void finish(TimerWheelContext const& slice);
  void step(ArpGenEntryStatus& entry, TimerWheelContext& slice);
  void handleStateInit(ArpGenEntryStatus& entry, TimerWheelContext& slice);
  void handleStateQuickRefresh(ArpGenEntryStatus& entry, TimerWheelContext& slice);
  void handleStateArpNeeded(ArpGenEntryStatus& entry, U32 decrement, TimerWheelContext& slice);
  void queryKernel(ArpGenEntryStatus& entry);

  // Both return false if the rate limit allows no probe now.
  bool probe(ArpGenEntryStatus& entry, U32 decrement);
  bool probeOrEnd(ArpGenEntryStatus& entry, U32 decrement);
  void deleteArpGenEntry(ArpGenEntryStatus& entry);
  void restartTimeout(ArpGenEntryStatus& entry, U32 timeLeft);
  void endRefresh(ArpGenEntryStatus& entry);
  void updateArpGenTimeout(ArpGenEntryStatus& entry, Seconds timeout);
  void forceRefresh(ArpGenEntryStatus& entry, Seconds startTime);
  void handleTimeout(AddressFamily af);
  void handleBaseReachableTime();
  void updateReachableTimeLeft();
  void tickWithin(Seconds time);

  struct Counts {  // of an address family
    U32 entries = 0, forced = 0;
  } counts_[2];
  Counts& countsOf(AddressFamily af) { return counts_[af == Kovnet::ipv6()]; }

  Ptr<Arp::ArpIntfConfig const> config_;
  Ptr<Arp::RouterAdvt::IntfStatus const> routerAdvt_;
  Kovkit::TimerWheel::NotifieeConst timerWheel_;
  Seconds lastProcessTime_;           // the end of the last complete pass
  AgingEntries::Place bookmark_ = 0;  // where the pass continues
};

}  // namespace ArpMonitor
