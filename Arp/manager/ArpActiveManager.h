// A neighbour manager that also tells the kernel what to hold. Neighbour engines are made on it.
//
// It follows the kernel, the configuration and the interfaces, and knows what is to be done with a neighbour that comes
// from there. Where a neighbour belongs it does not know. That says the engine, when it is asked two questions: may a
// neighbour stand on this interface (mayStandOn), and: put this address right (settleAddress). The concerns have files
// of their own:
//
//   KernelNeighbors.cpp      the kernel reports a neighbour, or has lost it
//   ConfiguredNeighbors.cpp  somebody configures one
//   LinkLocalNeighbors.cpp   IPv6 link-local ones belong to an interface, whatever the engine says
//   RestartReview.cpp        after a start, kernel and neighbour table are compared entry by entry
//
// The input status says what the kernel is to hold: for each interface an entry with the MAC, permanent or learned.
// Whoever wants a neighbour in the kernel writes it there; whoever wants it gone deletes it there and in the kernel.
// Every entry that is written is handed over to the kernel, and again whenever the interface comes back:
//
//   learned     is written at once, and not again
//   permanent   goes through the retry queue, which repeats it until the kernel is seen to hold it
//
// When the kernel reports a neighbour that disagrees with its permanent entry, the report is not believed and the entry
// is handed over again (validateKniEntry).
//
// A neighbour that the engine does not want to publish yet waits in the pending queue, which offers it again every few
// seconds.
//
// What concerns many neighbours, as a route does, only puts their addresses into the backlog of addresses to be
// settled. Each is decided there by what is true then, in slices. Until the backlog is empty the VRF's review is not
// complete.
#pragma once

#include <algorithm>

#include "Arp/input/InputTypes.h"
#include "Arp/kernel/KernelNetlinkCaller.h"
#include "Arp/kernel/NetlinkSocket.h"
#include "Arp/manager/ArpManagerCommon.h"
#include "Arp/manager/RestartReview.h"
#include "Arp/queue/KernelRetrySm.h"
#include "Arp/queue/PendingCodef.h"
#include "Arp/queue/ProcessInputStatusSm.h"
#include "Arp/view/AddrSet.h"
#include "Arp/view/ArpReviewed.h"
#include "Arp/view/DispatchArpEntry.h"
#include "Arp/view/Family.h"
#include "Arp/view/FibReady.h"
#include "Arp/view/LinkLocalSet.h"
#include "Arp/view/PrefixAddrSet.h"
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
  Ptr<InputStatusVrf> inputStatusVrf;
  Ptr<Input::InputPerAfVrf const> inputPerAfVrf;
  Ptr<FibReadyVrf const> fibReadyVrf;
  Ptr<ReconcileSm> reconcileSm;
  Ptr<Vrf::VrfIdMap::Status const> vrfIdMap;
  Ptr<ArpReviewedVrf> arpReviewedVrf;
  Ptr<IntfLinkLocalSet> dynamicLinkLocalsPerIntf;  // IPv6 only: published link-local neighbours of the VRF
  Ptr<IntfLinkLocalSet> staticLinkLocalsPerIntf;   // IPv6 only: configured ones
  bool operator==(ActiveManagerInputs const&) const = default;
};

class ArpActiveManager : public ArpManagerCommon {
 public:
  using Intfs = AddrIntfSet::Intfs;
  ArpActiveManager(ManagerInputs manager, ActiveManagerInputs active, AddressFamily af, char const* name);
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

  // ---- The engine
  virtual IpGenPrefix getLongestMatch(IpGenAddr const& addr) const = 0;  // the route below which it stands
  virtual bool mayStandOn(IpGenAddr const& addr, IntfId intfId) const = 0;
  // Puts it right on all its interfaces, by what is configured, routed and learned now.
  virtual void settleAddress(IpGenAddr const& addr) = 0;
  void settleLater(IpGenAddr const& addr);  // in the backlog
  // Those whom a change of a route concerns may be hundreds of thousands. Some at a time enter the backlog.
  struct Below {
    IpGenPrefix prefix;
    IpGenAddr next;  // the first one that has not
    KUV_VALUE(Below, prefix, next)
  };
  void settleBelowLater(IpGenPrefix const& prefix);
  virtual void settleSomeBelow(Below const&) {}
  // The kernel has this neighbour, and it needs a route: publishes it, or lets it wait, and gives false then.
  virtual bool processKniEntryAdd(IpGenAddr const& addr, IntfId intfId) = 0;

  // ---- KernelNeighbors.cpp
  bool processKniEntryDelete(IpGenAddr const& addr, IntfId intfId);

  // ---- ConfiguredNeighbors.cpp
  void handleInputConfigEntry(InputConfigKey const& key, Kuv::Optional<InputConfigEntry> const& old,
                              Kuv::Optional<InputConfigEntry> const& now);
  bool shouldKeepStaticOnInterface(IpGenAddr const& addr, IntfId intfId) const;
  bool shouldIgnoreChangeToDynamic(InputConfigEntry const& config, InputStatusEntry const& status) const;

  // The clock of the pending queue.
  Kuv::Seconds pendingCodefRetryTime() const { return 5; }
  void timerStart();
  void timerStop();
  void handleClock();

  virtual void handleFibReadyVrf();
  KUV_ATTRIBUTE(bool, fibCheck)        // the VRF's routes have been declared ready, or no longer
  void reconcileKernelAndStatus();     // starts both reviews from the beginning
  void updateReviewedOnce() override;  // one of them, the pending queue's first pass or the backlog has ended

  Ptr<ManagerWrapperBase> const mgrWrapper;  // what the queues below call; they end first
  KUV_CHILD(KernelAddRetrySm, kernelAddRetrySm)
  KUV_CHILD(PendingCodef, pendingCodef)
  KUV_CHILDREN(IntfId, ProcessInputStatusSm, processInputStatusSm)
  KUV_CHILD(ArpManagerDef, arpDef)
  KOVKIT_BACKLOG(InputConfigKey, unheard)  // what is configured when the manager begins
  KOVKIT_BACKLOG(Below, unsettledBelow)
  KOVKIT_BACKLOG(IpGenAddr, unsettled)
  virtual bool isSettled() const { return unheardSize() + unsettledBelowSize() + unsettledSize() == 0; }
  KUV_CHILD(Kovkit::Task, settleTask)
  KUV_SET(InputConfigKey, permanentStatus)  // where the input status has a permanent entry
  KUV_ATTRIBUTE(U32, kniReviewedCount)      // passes of the pending queue
  KUV_ATTRIBUTE(U32, reconcileDone)         // reviews started
  KUV_ATTRIBUTE(bool, reviewedOnce)

 protected:
  ActiveManagerInputs const active;

  static bool contains(Intfs const& intfs, IntfId intfId) {
    return std::find(intfs.begin(), intfs.end(), intfId) != intfs.end();
  }

  // ---- For the engine. Its constructor takes up its routes, then calls these two.
  void handleInitialized();
  template <class Family> void followInterfaces(Ptr<typename Family::IntfStatuses const> const& statuses);
  virtual bool ipIntfHas(IntfId intfId) const = 0;           // it has addresses of this family in the VRF
  virtual void handleWithdrawn(IpGenAddr const&, IntfId) {}  // it is about to leave the table
  virtual void settleChanges() {}  // some of what the engine has put off besides, in a run of settleTask
  // Learned neighbours of writers. One that is not taken, since another source came first: does the first one go, too?
  // And does a link-local one wait for its interface's IPv6 status?
  virtual bool refusedEndsFirst() const { return false; }
  virtual bool learnedLinkLocalWaits() const { return true; }
  Intfs configuredIntfs(IpGenAddr const& addr) const;  // permanent entries; the empty one: without interface
  Intfs permanentIntfs(IpGenAddr const& addr) const;   // where it is installed
  void settleStatic(IpGenAddr const& addr, IntfId intfId, bool reachable);
  void withdrawStatic(IpGenAddr const& addr, IntfId intfId);
  bool maybeAddBackStaticNeighbor(IpGenAddr const& addr, IntfId intfId);
  void withdraw(IpGenAddr const& addr, IntfId intfId) override;  // from the table
  void announceAgain(IpGenAddr const& addr, IntfId intfId);      // one that the table has already
  bool installsFirst(IpGenAddr const& addr, IntfId intfId);      // a configured one that has not had its turn yet
  void resolveArpOnInterfaces(Intfs const& intfs, IpGenAddr const& addr);
  Kuv::Optional<InputConfigEntry> permanentConfig(IpGenAddr const& addr, IntfId intfId) const;
  bool isConfiguredPermanent(IpGenAddr const& addr, IntfId intfId) const;

 private:
  bool kernelHolds(InputStatusEntry const& entry, IntfId intfId) const;  // exactly that
  bool validateKniEntry(IpGenAddr const& addr, IntfId intfId, U32 ifIndex);
  ArpSource identifyArpSource(ArpGenEntryStatus const& kernel, IntfId intfId) const override;
  IpGenPrefix attachedPrefix(IpGenAddr const& addr, IntfId intfId) const override;
  bool isRunning(IntfId intfId) const;
  void processEntriesOnIntf(U32 ifIndex) override;
  void reviewAll() override { reconcileKernelAndStatus(); }
  void handleRunning(IntfId intfId) override { processAllInputStatusEntries(intfId); }
  void handleDeviceDel(IntfId intfId, U32 ifIndex) override;
  template <class Family> void followAddresses(IntfId intfId, Ptr<typename Family::IntfStatus const> const& status);

  void handleKernelNeighbor(IpGenAddr const& addr, IntfId intfId, U32 ifIndex) override;
  void handleKernelNeighborDel(IpGenAddr const& addr, IntfId intfId) override { processKniEntryDelete(addr, intfId); }

  void handleInputConfig(Ptr<Input::ConfigPerAfVrf const> const& old);
  void followInputConfig();
  void handleInputConfigEntryAll();
  void handleConfigured(InputConfigKey const& key);  // an entry of `unheard`
  void processStaticInputConfigAdd(InputConfigKey const& key, Kuv::Optional<InputConfigEntry> const& old,
                                   InputConfigEntry const& now);
  void processStaticInputConfigDel(InputConfigKey const& key, InputConfigEntry const& old);
  void processDynamicInputConfigAdd(InputConfigKey const& key, Kuv::Optional<InputConfigEntry> const& old,
                                    InputConfigEntry const& now);
  bool shouldIgnoreDynamicEntry(Kuv::Optional<InputConfigEntry> const& old, InputConfigEntry const& now) const;
  void setInputStatusForDynamic(InputConfigEntry const& entry);
  void installStatic(InputConfigEntry const& entry, IntfId intfId);
  void deletePermanentFromKernel(IpGenAddr const& addr, IntfId intfId);

  void handleIp6IntfStatus(IntfId intfId);
  void processV6LinkLocalConfig(InputConfigKey const& key, Kuv::Optional<InputConfigEntry> const& old,
                                Kuv::Optional<InputConfigEntry> const& now);
  void processStaticLinkLocalNeighborAdd(IntfId intfId);

  void handleSettleTask();
  void handleInputStatusIntf(IntfId const& intfId, Ptr<InputStatusIntf> const& old);
  void followInputStatus(IntfId intfId);
  void handleInputStatusEntry(IntfId intfId, IpGenAddr const& addr);
  void permanentStatusAre(IpGenAddr const& addr, IntfId intfId, bool permanent);

  char const* const name_;
  Kuv::Alarm retry_;
  Kuv::Seconds retrySince_ = 0;  // when it was armed, or last came

 public:  // Examined.cpp: for whoever examines a running manager. The agent does without.
  void handleArpChg(KernelNetInfo::InterfaceKey ifKey, IpAddr addr);
  void handleNeighborChg(KernelNetInfo::InterfaceKey ifKey, Ip6Addr const& addr);
  bool handleGenArp(IpGenAddr const& addr, IntfId intfId, EntryType, bool deleted);
  void addStaticNeighbor(IpGenAddr const& addr, IntfId intfId);
  void updatePermanentEntriesForAddress(IpGenAddr const& addr, bool deleted);
  bool prefixHasMatchingStaticEntry(IpGenPrefix const& prefix) const;
  Table::ArpEntry getQuarmEntry(IpGenAddr const& addr, IntfId intfId) const;
  void updateQuarmEntry(Table::ArpEntry const& entry);
  void updateQuarmedArpEntry(IpGenAddr const& addr, IntfId intfId);
  Table::ArpEntry arpQuarmEntryDel(Table::ArpKey const& key);
};

}  // namespace Arp
