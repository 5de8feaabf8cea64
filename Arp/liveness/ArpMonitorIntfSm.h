// The aging of an interface's neighbours.
//
// A tick of the timer wheel takes the seconds since the last one off every neighbour and sees to those whose time is up
// (the states: Aging.h). It works for a tenth of a second at most, or until no more probes may go out, and goes on
// there later. The more time the neighbours have, the rarer the ticks; while a refresh is going on there is one each
// second.
//
// What makes a neighbour count anew, whatever the reason, is count(); what ends its refresh is endRefresh().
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
  bool arpGenEntryDel(IpGenAddr const& addr);  // false: it was the last one

  // Everybody of a family, or of both, or one neighbour is to be heard of from now on.
  void refreshArpEntries(AddressFamily af);
  bool refreshOneArpEntry(IpGenAddr const& addr);  // false: nobody has that address

  // The kernel has heard of a neighbour so long ago, and holds it in this state (NUD_...).
  void processNeighborConfirmed(IpGenAddr const& addr, Seconds confirmed, U32 kernelState, U64 query);
  void nlSentToArpNeeded(AddressFamily af, U64 query);  // there are no more answers to this query

  // What is configured for the interface; the times in seconds.
  U32 timeout(AddressFamily af) const;
  U32 responseTimeout() const;  // from tick to tick
  bool forceProbeOnTimeout(AddressFamily af) const;
  KUV_ATTRIBUTE(U32, reachableTime)  // of IPv6 neighbours; 0: does not count
  void handleArpIntfConfig();        // the entry has come, gone or been replaced
  void handleGlobalArpTimeout();
  void handleRouterAdvt();

  U32 forceRefreshCount() const { return counts_[0].forced + counts_[1].forced; }  // neighbours in such a refresh
  KUV_ATTRIBUTE(U32, quickRefreshCount)
  KUV_ATTRIBUTE(U32, arpRefreshesSent)
  KUV_ATTRIBUTE(U32, arpGenEntryDeleted)
  Seconds maxProcessTime = 0.1;

 private:
  struct TimerWheelContext {  // one slice of a pass
    Seconds startTime;
    U32 decrement;
    U32 sentBefore, deletedBefore;  // as the counters stood at its start
    U32 decrementedEntries = 0;
    U32 minQuickRefreshTime = ~0u;
    bool heldBack = false;  // no more probes may go out
  };
  void handleTimerWheel();
  void pause(TimerWheelContext const& slice, AgingEntries::Place at);
  void finish(TimerWheelContext const& slice);
  void step(ArpGenEntryStatus& entry, TimerWheelContext& slice);
  void handleStateInit(ArpGenEntryStatus& entry, TimerWheelContext& slice);
  void handleStateQuickRefresh(ArpGenEntryStatus& entry, TimerWheelContext& slice);
  void handleStateArpNeeded(ArpGenEntryStatus& entry, U32 decrement, TimerWheelContext& slice);
  void ask(ArpGenEntryStatus& entry);

  // False: no more probes may go out now.
  bool probe(ArpGenEntryStatus& entry, U32 decrement);
  bool probeOrEnd(ArpGenEntryStatus& entry, U32 decrement);
  void deleteArpGenEntry(ArpGenEntryStatus& entry);
  void count(ArpGenEntryStatus& entry, U32 timeLeft);
  void endRefresh(ArpGenEntryStatus& entry);
  void updateArpGenTimeout(ArpGenEntryStatus& entry, Seconds timeout);
  void forceRefresh(ArpGenEntryStatus& entry, Seconds startTime);
  void handleTimeout(AddressFamily af);
  void handleBaseReachableTime();
  void updateReachableTimeLeft();
  void tickWithin(Seconds time);

  struct Counts {  // of a family
    U32 entries = 0, forced = 0;
  } counts_[2];
  Counts& countsOf(AddressFamily af) { return counts_[af == Kovnet::ipv6()]; }

  Ptr<Arp::ArpIntfConfig const> config_;
  Ptr<Arp::RouterAdvt::IntfStatus const> routerAdvt_;
  Kovkit::TimerWheel::NotifieeConst timerWheel_;
  Seconds lastProcessTime_;           // the end of the last whole pass
  AgingEntries::Place bookmark_ = 0;  // where the pass goes on
};

}  // namespace ArpMonitor
