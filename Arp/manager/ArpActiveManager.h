// The common base class of the two neighbour engines, ArpStatusManager and ArpManager. Unlike a standby manager, it
// also adds neighbours to the kernel and deletes them there.
//
// It follows the kernel, the configuration and the interfaces, and handles each change of a neighbour. It doesn't
// decide on which interfaces an address may be a neighbour. The engine does, mainly through three virtual functions:
// isAllowedOn decides this for a configured neighbour and one interface, processKniEntryAdd handles a neighbour that
// the kernel reports, and settleAddress updates an address on all its interfaces. Each subject has its own file:
//
//   KernelNeighbors.cpp      the kernel has added, changed or removed a neighbour
//   ConfiguredNeighbors.cpp  the configuration of a neighbour has changed
//   LinkLocalNeighbors.cpp   IPv6 link-local neighbours, which belong to an interface and need no route
//   RestartReview.cpp        after a start, kernel and neighbour table are compared entry by entry
//
// The input status lists the neighbours that the kernel should have: for each interface, their addresses, MACs and
// types. To add a neighbour to the kernel, write it to the input status. To remove one, delete it from the input status
// and from the kernel. The manager passes each new or changed entry on to the kernel:
//
//   learned     is added once, immediately
//   permanent   goes through the retry queue, which repeats the add until the kernel reports the neighbour; the same
//               happens whenever the interface comes back up
//
// If the kernel reports a neighbour whose MAC or type differs from its permanent entry, the manager doesn't publish it,
// but adds the permanent entry again (validateKniEntry).
//
// A neighbour that can't be published yet, for example because its route is missing, waits in the pending queue, which
// retries it every few seconds.
//
// An event that affects many neighbours, such as a route change, only adds their addresses to a backlog. A task works
// through it in slices, and calls settleAddress for each address, which uses the state at that moment. The review of
// the VRF isn't complete until the backlog is empty.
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

  // The kernel's neighbours. processIpNeigh adds permanent ones through the retry queue. The other two functions return
  // 0, or the negated error number, which is then also in errno.
  void processIpNeigh(IntfId intfId, IpGenAddr const& addr, EthAddr const& ethAddr, bool add, ArpType type,
                      NeighState state);
  int ipNeighAddBase(U32 ifIndex, IpGenAddr const& addr, EthAddr const& ethAddr, NeighState const& state);
  int ipNeighDelBase(U32 ifIndex, IpGenAddr const& addr, ArpType type);
  String intfIdToDeviceName(IntfId intfId) const;

  // The input status.
  Kuv::Optional<InputStatusEntry> inputStatusEntry(IpGenAddr const& addr, IntfId intfId) const;
  void processInputStatusEntryAdd(IpGenAddr const& addr, IntfId intfId);  // adds the entry to the kernel
  void handleGenEntryInputStatus(IpGenAddr const& addr, IntfId intfId) { processInputStatusEntryAdd(addr, intfId); }
  void processAllInputStatusEntries(IntfId intfId);  // adds the permanent ones again, in slices
  void deleteInputStatusEntry(IpGenAddr const& addr, IntfId intfId);

  // ---- The engine
  virtual IpGenPrefix getLongestMatch(IpGenAddr const& addr) const = 0;  // the route that covers it
  virtual bool isAllowedOn(IpGenAddr const& addr, IntfId intfId) const = 0;
  // Updates the address on all its interfaces, by its current configuration, route and kernel neighbours.
  virtual void settleAddress(IpGenAddr const& addr) = 0;
  void settleLater(IpGenAddr const& addr);  // adds it to the backlog
  // A route change can affect hundreds of thousands of addresses. They are added to the backlog in portions.
  struct Below {
    IpGenPrefix prefix;
    IpGenAddr next;  // where the next portion begins
    KUV_VALUE(Below, prefix, next)
  };
  void settleBelowLater(IpGenPrefix const& prefix);
  virtual void settleSomeBelow(Below const&) {}
  static int batchSize();
  // Handles a neighbour that the kernel has and that needs a route. Returns false if the neighbour isn't published, for
  // example because it has to wait for its route.
  virtual bool processKniEntryAdd(IpGenAddr const& addr, IntfId intfId) = 0;

  // ---- KernelNeighbors.cpp
  bool processKniEntryDelete(IpGenAddr const& addr, IntfId intfId);

  // ---- ConfiguredNeighbors.cpp
  void handleInputConfigEntry(InputConfigKey const& key, Kuv::Optional<InputConfigEntry> const& old,
                              Kuv::Optional<InputConfigEntry> const& now);
  bool shouldKeepStaticOnInterface(IpGenAddr const& addr, IntfId intfId) const;
  bool shouldIgnoreChangeToDynamic(InputConfigEntry const& config, InputStatusEntry const& status) const;

  // The timer of the pending queue.
  Kuv::Seconds pendingCodefRetryTime() const { return 5; }
  void timerStart();
  void timerStop();
  void handleClock();

  virtual void handleFibReadyVrf();
  KUV_ATTRIBUTE(bool, fibCheck)        // neighbours are checked against the VRF's routes
  void reconcileKernelAndStatus();     // starts both reviews from the beginning
  void updateReviewedOnce() override;  // called when a review, a pass of the pending queue or the backlog ends

  Ptr<ManagerWrapperBase> const mgrWrapper;  // for the queues below, which end before it
  KUV_CHILD(KernelAddRetrySm, kernelAddRetrySm)
  KUV_CHILD(PendingCodef, pendingCodef)
  KUV_CHILDREN(IntfId, ProcessInputStatusSm, processInputStatusSm)
  KUV_CHILD(ArpManagerDef, arpDef)
  KOVKIT_BACKLOG(InputConfigKey, existingConfig)  // configured before the manager started
  KOVKIT_BACKLOG(Below, unsettledBelow)
  KOVKIT_BACKLOG(IpGenAddr, unsettled)
  virtual bool isSettled() const { return existingConfigSize() + unsettledBelowSize() + unsettledSize() == 0; }
  KUV_CHILD(Kovkit::Task, settleTask)
  KUV_SET(InputConfigKey, permanentStatus)  // the permanent entries of the input status
  KUV_ATTRIBUTE(U32, kniReviewedCount)      // finished passes of the pending queue
  KUV_ATTRIBUTE(U32, reconcileDone)         // reviews started
  KUV_ATTRIBUTE(bool, reviewedOnce)

 protected:
  ActiveManagerInputs const active;

  static bool contains(Intfs const& intfs, IntfId intfId) {
    return std::find(intfs.begin(), intfs.end(), intfId) != intfs.end();
  }

  // ---- For the engine. Its constructor reads its routes first, then calls these two functions.
  void handleInitialized();
  template <class Family> void followInterfaces(Ptr<typename Family::IntfStatuses const> const& statuses);
  virtual bool ipIntfHas(IntfId intfId) const = 0;           // the interface has addresses of this family in the VRF
  virtual void handleWithdrawn(IpGenAddr const&, IntfId) {}  // called before a neighbour leaves the neighbour table
  virtual void settleChanges() {}  // called in each run of settleTask; works on the engine's own backlogs
  // The engines differ in how they treat learned neighbours from the configuration. refusedEndsFirst: an entry that is
  // refused, because another source came first, also removes the first entry. learnedLinkLocalNeedsIntf: a link-local
  // entry is ignored if its interface has no IPv6 status yet, and isn't added when the interface gets one.
  virtual bool refusedEndsFirst() const { return false; }
  virtual bool learnedLinkLocalNeedsIntf() const { return true; }
  Intfs configuredIntfs(IpGenAddr const& addr) const;  // where it is configured as permanent (empty id: on all)
  Intfs permanentIntfs(IpGenAddr const& addr) const;   // where it is installed
  void settleStatic(IpGenAddr const& addr, IntfId intfId, bool reachable);
  void withdrawStatic(IpGenAddr const& addr, IntfId intfId);
  bool maybeAddBackStaticNeighbor(IpGenAddr const& addr, IntfId intfId);
  void withdraw(IpGenAddr const& addr, IntfId intfId) override;  // from the neighbour table
  void announceAgain(IpGenAddr const& addr, IntfId intfId);      // only if it is already published
  bool installIfMissing(IpGenAddr const& addr, IntfId intfId);   // true: it is configured, and was installed only now
  void resolveArpOnInterfaces(Intfs const& intfs, IpGenAddr const& addr);
  Kuv::Optional<InputConfigEntry> permanentConfig(IpGenAddr const& addr, IntfId intfId) const;
  bool isConfiguredPermanent(IpGenAddr const& addr, IntfId intfId) const;

 private:
  bool kernelHolds(InputStatusEntry const& entry, IntfId intfId) const;  // with the same MAC and type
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
  void handleConfigured(InputConfigKey const& key);  // an entry of `existingConfig`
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
  void updatePermanentStatus(IpGenAddr const& addr, IntfId intfId, bool permanent);

  char const* const name_;
  Kuv::Alarm retry_;
  Kuv::Seconds retrySince_ = 0;  // when retry_ was first armed, or last fired

 public:  // Examined.cpp: for tests and tools that inspect a running manager. The agent doesn't use it.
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
