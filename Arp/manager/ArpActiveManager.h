// A neighbour manager that also tells the kernel what to hold. Both neighbour engines are made on it.
//
// The input status says which neighbours that are: for each interface an entry with the MAC, permanent or learned.
// Whoever wants a neighbour in the kernel writes it there; whoever wants it gone deletes it there and in the kernel.
// This class hands every entry that is written over to the kernel, and again whenever the interface comes back:
//
//   learned     is written at once, and not again
//   permanent   goes through the retry queue, which repeats it until the kernel is seen to hold it
//
// When the kernel reports a neighbour that disagrees with its permanent entry, the report is not believed and the entry
// is handed over again (validateKniEntry).
//
// A neighbour that the engine does not want to publish yet waits in the pending queue, which offers it again every few
// seconds. After a start, and whenever the VRF's routes are declared ready, kernel and neighbour table are compared
// entry by entry (RestartReview.cpp).
//
// What concerns many neighbours, as a route does, only puts their addresses into the backlog of addresses to be
// settled. Each is decided there by what is true then, in slices. Until the backlog is empty the VRF's review is not
// complete.
#pragma once

#include "Arp/input/InputTypes.h"
#include "Arp/kernel/KernelNetlinkCaller.h"
#include "Arp/kernel/NetlinkSocket.h"
#include "Arp/liveness/ArpReviewed.h"
#include "Arp/manager/ArpManagerCommon.h"
#include "Arp/manager/RestartReview.h"
#include "Arp/queue/KernelRetrySm.h"
#include "Arp/queue/PendingCodef.h"
#include "Arp/queue/ProcessInputStatusSm.h"
#include "Arp/view/DispatchArpEntry.h"
#include "Arp/view/FibReady.h"
#include "Arp/view/ReconcileSm.h"
#include "Model/Virtual.h"
#include "Model/Vrf.h"

namespace Arp {

struct ActiveManagerInputs {
  Ptr<NetlinkSocket const> netlinkSocket;  // in the VRF's namespace
  Ptr<KernelNetlinkCallerBase> kernelNetlinkCaller;
  Ptr<HostInject::HostInjectConfig const> hostInjectConfig;
  Ptr<ArpManagerConfig const> arpManagerConfig;
  Ptr<DispatchQuarmArpEntry> refreshDispatcher;
  Ptr<Kovkit::TaskScheduler> scheduler;
  Ptr<InputStatusVrf> inputStatusVrf;             // may be null
  Ptr<Input::InputPerAfVrf const> inputPerAfVrf;  // may be null
  Ptr<FibReadyVrf const> fibReadyVrf;             // may be null
  Ptr<ReconcileSm> reconcileSm;                   // may be null
  Ptr<Vrf::VrfIdMap::Status const> vrfIdMap;
  Ptr<ArpReviewedVrf> arpReviewedVrf;
  bool operator==(ActiveManagerInputs const&) const = default;
};

class ArpActiveManager : public ArpManagerCommon {
 public:
  ArpActiveManager(ManagerInputs manager, ActiveManagerInputs active, AddressFamily af, char const* name,
                   Ptr<ManagerWrapperBase> mgrWrapper);
  String managerName() const { return name_; }
  ManagerWrapperBase* getMgrWrapper() const { return mgrWrapper.get(); }
  U32 nsId() const { return common.nsId; }
  Ptr<Interface::DeviceIntfStatusDir const> deviceIntfStatusDir() const { return common.deviceIntfStatusDir; }
  Ptr<KernelNetInfo::ArpIntfStatus const> kniArpStatus() const { return common.kniArpStatus; }
  InputStatusVrf* inputStatusVrf() const { return active.inputStatusVrf.get(); }

  // The kernel's neighbours. A permanent one is added through the retry queue. The two calls give 0, or a failure with
  // its cause in errno.
  void processIpNeigh(IntfId intfId, IpGenAddr const& addr, EthAddr const& ethAddr, bool add, ArpType type,
                      NeighState state);
  int ipNeighAddBase(U32 ifIndex, IpGenAddr const& addr, EthAddr const& ethAddr, NeighState const& state);
  int ipNeighDelBase(U32 ifIndex, IpGenAddr const& addr, ArpType type);
  String intfIdToDeviceName(IntfId intfId) const;

  // The input status.
  Kuv::Optional<InputStatusEntry> inputStatusEntry(IpGenAddr const& addr, IntfId intfId) const;
  void processInputStatusEntryAdd(IpGenAddr const& addr, IntfId intfId);  // hands an entry over
  void handleGenEntryInputStatus(IpGenAddr const& addr, IntfId intfId) { processInputStatusEntryAdd(addr, intfId); }
  void processAllInputStatusEntries(IntfId intfId);  // all permanent ones of an interface, in slices
  void deleteInputStatusEntry(IpGenAddr const& addr, IntfId intfId);

  // The backlog. Settling an address puts it right on all its interfaces: first as configured, then as learned.
  void settleLater(IpGenAddr const& addr);
  virtual void settleAddress(IpGenAddr const& addr) = 0;

  // The clock of the pending queue.
  Kuv::Seconds pendingCodefRetryTime() const { return 5; }
  void timerStart();
  void timerStop();
  void handleClock();

  void reconcileKernelAndStatus();     // starts both reviews from the beginning
  void updateReviewedOnce() override;  // one of them, the pending queue's first pass or the backlog has ended

  Ptr<ManagerWrapperBase> const mgrWrapper;  // what the queues below call; they end first
  KUV_CHILD(KernelAddRetrySm, kernelAddRetrySm)
  KUV_CHILD(PendingCodef, pendingCodef)
  KUV_CHILDREN(IntfId, ProcessInputStatusSm, processInputStatusSm)
  KUV_CHILD(ArpManagerDef, arpDef)
  KOVKIT_BACKLOG(InputConfigKey, unheard)  // what is configured when the manager begins
  KOVKIT_BACKLOG(IpGenAddr, unsettled)
  KUV_CHILD(Kovkit::Task, settleTask)
  KUV_SET(InputConfigKey, permanentStatus)  // where the input status has a permanent entry
  KUV_ATTRIBUTE(U32, kniReviewedCount)      // passes of the pending queue
  KUV_ATTRIBUTE(U32, reconcileDone)         // reviews started
  KUV_ATTRIBUTE(bool, reviewedOnce)

 protected:
  ActiveManagerInputs const active;  // with an empty status or input for one that was null

  virtual void handleConfigured(InputConfigKey const& key) = 0;  // an entry of `unheard`
  bool isConfiguredPermanent(IpGenAddr const& addr, IntfId intfId) const;
  bool kernelHolds(InputStatusEntry const& entry, IntfId intfId) const;  // exactly that
  bool validateKniEntry(IpGenAddr const& addr, IntfId intfId, U32 ifIndex);
  ArpSource identifyArpSource(ArpGenEntryStatus const& kernel, IntfId intfId) const override;
  bool isRunning(IntfId intfId) const;
  void processEntriesOnIntf(U32 ifIndex) override;
  void handleRunning(IntfId intfId) override { processAllInputStatusEntries(intfId); }
  void handleDeviceDel(IntfId intfId, U32 ifIndex) override;

 private:
  void handleSettleTask();
  void handleInputStatusIntf(IntfId const& intfId, Ptr<InputStatusIntf> const& old);
  void followInputStatus(IntfId intfId);
  void handleInputStatusEntry(IntfId intfId, IpGenAddr const& addr);
  void permanentStatusAre(IpGenAddr const& addr, IntfId intfId, bool permanent);

  char const* const name_;
  Kuv::Alarm retry_;
  Kuv::Seconds retrySince_ = 0;  // when it was armed, or last came
};

}  // namespace Arp
