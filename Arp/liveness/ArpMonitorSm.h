// The neighbour monitor of a VRF: no learned neighbour stays in the neighbour table unless it is heard of.
//
// The kernel learns neighbours and would never forget them. The monitor has each of them age on its interface
// (ArpMonitorIntfSm.h), and takes from the kernel whoever stays silent; the neighbour table follows the kernel. Static
// neighbours do not age.
//
// Aging reaches the world through three calls, which tests replace: when did the kernel last hear of a neighbour
// (ConfirmationChannel.h), probe it (ArpRefresh.h), and delete it from the kernel.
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
    Ptr<Arp::DispatchArpEntry const> refreshDispatcher;  // entries to be handled as if they were added
    Ptr<Arp::ArpRefresh> arpRefresh;
    Arp::KernelNeighborDel neighborDel;
    bool operator==(Inputs const&) const = default;
  } const in;
  explicit ArpMonitorSm(Inputs inputs);

  // The neighbour table has this entry, perhaps changed, or no longer.
  void handleArpGenEntryAdd(Arp::Table::ArpEntry const& entry);
  void handleArpGenEntryDel(Arp::Table::ArpKey const& key);

  // Neighbours are to be heard of from now on; the default value of a family is both, that of an interface any.
  void doTriggerArpRefresh();  // everybody, if that was ever asked for
  void doRefreshArpForVrf(AddressFamily af);
  void doRefreshArpForIntf(AddressFamily af, IntfId intfId);
  void doRefreshArpForIpAddr(IntfId intfId, IpGenAddr const& addr);

  // The kernel's answers.
  void processNeighborConfirmed(IpGenAddr const& addr, U32 ifIndex, Seconds confirmed, U32 kernelState, U64 query);
  void nlSentToArpNeeded(AddressFamily af, U64 query);

  // What a writer of configured neighbours wants to have refreshed.
  U32 getQuickRefreshTimeout(IpGenAddr const& addr, IntfId intfId) const;
  void updateQuickRefreshStatus(IpGenAddr const& addr, IntfId intfId, Arp::QuickRefreshStatus status);

  virtual U64 sendArpGenGetConfirmTime(ArpGenEntryStatus const& entry, IntfId intfId);  // the number of the query
  virtual ProbeResult sendArpGenRefresh(ArpGenEntryStatus const& entry, IntfId intfId);
  virtual void deleteArpGenEntry(ArpGenEntryStatus const& entry, IntfId intfId);

  KUV_CHILDREN(IntfId, ArpMonitorIntfSm, arpMonitorIntfSm)  // of interfaces with neighbours
  KUV_CHILD(ConfirmationChannel, ip4Channel)
  KUV_CHILD(ConfirmationChannel, ip6Channel)
  KUV_ATTRIBUTE(U32, rawTxFailCount)
  KUV_ATTRIBUTE(U32, arpRefreshCount)  // neighbours of whom the kernel had heard
  KUV_ATTRIBUTE(U32, neighborRefreshCount)
  void refreshCountInc(AddressFamily af) { af == Kovnet::ipv4() ? arpRefreshCountInc() : neighborRefreshCountInc(); }

 private:
  void handleArpIntfConfig(String const& name);
};

}  // namespace ArpMonitor
