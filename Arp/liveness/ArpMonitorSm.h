// The neighbour monitor of a VRF: removes learned neighbours that no longer answer.
//
// On the active supervisor, the kernel never ages its neighbours. The monitor does it instead: it gives each learned
// neighbour a timeout (ArpMonitorIntfSm.h), and deletes silent ones from the kernel. The neighbour table follows the
// kernel. Static neighbours don't age.
//
// Three virtual functions connect aging with the kernel and the network. Tests replace them. They query when the kernel
// last confirmed a neighbour (ConfirmationChannel.h), probe a neighbour (ArpRefresh.h), and delete it from the kernel.
#pragma once

#include "Arp/kernel/KernelNeighborDel.h"
#include "Arp/liveness/ArpMonitorIntfSm.h"
#include "Arp/liveness/ArpRefresh.h"
#include "Arp/liveness/ConfirmationChannel.h"
#include "Arp/view/CommonData.h"
#include "Arp/view/DispatchArpEntry.h"
#include "Arp/view/IpIntfViews.h"

namespace ArpMonitor {

class ArpMonitorSm : public Kuv::StateMachine {
 public:
  struct Inputs {
    NamespaceName netNs;
    VrfName vrfName;
    VrfId vrfId;
    Ptr<Arp::Config const> arpConfig;
    Ptr<Arp::ArpRouterAdvtStatus const> routerAdvtStatus;
    Ptr<Ip::Status const> ipStatus;
    Ptr<Ip6::Status const> ip6Status;
    Ptr<Arp::CommonData const> arpCommonData;
    Ptr<Kovkit::TimerWheel const> timerWheel;
    Ptr<Arp::InputStatusVrf> arpInputStatusVrf;
    Ptr<ArpRefreshRateLimit> arpRefreshRateLimit;
    Ptr<Arp::DispatchArpEntry const> refreshDispatcher;  // reports entries that must be handled like new ones
    Ptr<Arp::ArpRefresh> arpRefresh;
    Arp::KernelNeighborDel neighborDel;
    bool operator==(Inputs const&) const = default;
  } const in;
  explicit ArpMonitorSm(Inputs inputs);

  // Called when an entry was added to the neighbour table or changed, and when it was removed.
  void handleArpGenEntryAdd(Arp::Table::ArpEntry const& entry);
  void handleArpGenEntryDel(Arp::Table::ArpKey const& key);

  // Refresh neighbours. The default value of an address family means both, that of an interface means any.
  void doTriggerArpRefresh();  // all, if a refresh of all was ever requested
  void doRefreshArpForVrf(AddressFamily af);
  void doRefreshArpForIntf(AddressFamily af, IntfId intfId);
  void doRefreshArpForIpAddr(IntfId intfId, IpGenAddr const& addr);

  // The kernel's answers.
  void processNeighborConfirmed(IpGenAddr const& addr, U32 ifIndex, Seconds confirmed, U32 kernelState, U64 query);
  void nlSentToArpNeeded(AddressFamily af, U64 query);

  // The quick refreshes that writers of configured neighbours request.
  U32 getQuickRefreshTimeout(IpGenAddr const& addr, IntfId intfId) const;
  void updateQuickRefreshStatus(IpGenAddr const& addr, IntfId intfId, Arp::QuickRefreshStatus status);

  virtual U64 sendArpGenGetConfirmTime(ArpGenEntryStatus const& entry, IntfId intfId);  // returns the query's number
  virtual ProbeResult sendArpGenRefresh(ArpGenEntryStatus const& entry, IntfId intfId);
  virtual void deleteArpGenEntry(ArpGenEntryStatus const& entry, IntfId intfId);

  KUV_CHILDREN(IntfId, ArpMonitorIntfSm, arpMonitorIntfSm)  // one for each interface with neighbours
  KUV_CHILD(ConfirmationChannel, ip4Channel)
  KUV_CHILD(ConfirmationChannel, ip6Channel)
  KUV_ATTRIBUTE(U32, rawTxFailCount)
  KUV_ATTRIBUTE(U32, arpRefreshCount)       // how often a check found an IPv4 neighbour alive
  KUV_ATTRIBUTE(U32, neighborRefreshCount)  // the same for IPv6
  void refreshCountInc(AddressFamily af) { af == Kovnet::ipv4() ? arpRefreshCountInc() : neighborRefreshCountInc(); }

 private:
  void handleArpIntfConfig(String const& name);
};

}  // namespace ArpMonitor
