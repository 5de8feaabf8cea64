// The objects that the state machines of all VRFs share: the agent's mounts, directories, sets and trackers.
//
// The agent fills this struct each time it builds its parts, and passes it to all VRFs. The pointers keep their objects
// alive, so a VRF can end later than the agent's own parts. Only `callers` is a plain pointer, to the agent itself.
#pragma once

#include "Arp/capacity/CacheCapacitySm.h"
#include "Arp/hostroute/ArpAttachedRouteSm.h"
#include "Arp/input/InputRoot.h"
#include "Arp/kernel/KernelNetlinkCaller.h"
#include "Arp/liveness/ArpReviewedEntriesSm.h"
#include "Arp/view/AddrSet.h"
#include "Arp/view/AllVrfDir.h"
#include "Arp/view/CommonData.h"
#include "Arp/view/FibReady.h"
#include "Arp/view/IpIntfViewSms.h"
#include "Arp/view/LinkLocalSet.h"
#include "Arp/view/MasksForVirtualIp.h"
#include "Arp/view/Mounts.h"
#include "Arp/view/PrefixAddrSet.h"
#include "Arp/view/ReconcileSm.h"
#include "Arp/view/TrieReadyStatus.h"
#include "Arp/view/VrfFib.h"

namespace Arp {

// Provides the callers that set the kernel's neighbours. Tests replace them, for each namespace separately.
struct KernelNetlinkCallers {
  virtual ~KernelNetlinkCallers() = default;
  virtual Ptr<KernelNetlinkCallerBase> getKernelNetlinkCallerV4(NamespaceName const& ns) = 0;
  virtual Ptr<KernelNetlinkCallerBase> getKernelNetlinkCallerV6(NamespaceName const& ns) = 0;
};

struct VrfShared {
  // Needed on both supervisors. On a standby, many of the other members are null.
  Ptr<Mounts> mounts;
  U32 exchanges = 0;  // counts replaced mounts, so that each replacement changes this struct
  Ptr<KuvSharedMem::EntityManager> shmemEm;
  Ptr<Kovkit::TaskSchedulerRoot> taskScheduler;
  Ptr<Kuv::Clock const> clock;
  Ptr<CommonData> arpCommonData;
  Ptr<AllVrfDir> allVrfDir;
  Ptr<DispatchAttachedHost> attHostV4AddDispatcher, attHostV4DelDispatcher, attHostV6AddDispatcher,
      attHostV6DelDispatcher;

  // The startup progress of each VRF.
  Ptr<FibReadyStatus const> fibReadyStatus;
  Ptr<FibReady> fibReady;
  Ptr<TrieReadyStatus> connTrieReadyStatus;
  Ptr<ArpReviewedStatus> arpReviewedStatus;
  Ptr<ReconcileSm> reconcileSm;

  // Interfaces and virtual addresses.
  Ptr<IpIntfConfigSm> ipIntfConfigSm;
  Ptr<IpIntfStatusSm> ipIntfStatusSm;
  Ptr<Ip6IntfStatusSm> ip6IntfStatusSm;
  Ptr<VrfMasksForVirtualIp> vrfMasksForVirtualIp;

  // Neighbours, and the managers that publish their host routes.
  Ptr<AllVrfsPrefixSet> dynamicNeighborsPerVrf, staticNeighborsPerVrf;
  Ptr<AllVrfsLinkLocal> dynamicLinkLocalsPerVrf, staticLinkLocalsPerVrf;
  Ptr<AttachedRouteManager> attachedRouteManager;
  Ptr<AttachedRouteIp6Manager> attachedRouteIp6Manager;

  // Routes in the FIB, and what is shared by the neighbour managers that use them.
  Ptr<Quarm::Fib::FecModeStatus const> fecModeStatus;
  Ptr<AllVrfFibs> vrfFibs;
  Ptr<AllVrfsAddrSet> neighborsPerPrefix;
  Ptr<AllFecsVrfList> allFecsVrfList4, allFecsVrfList6;
  Ptr<AggNexthopRequestConfig> aggNexthopRequestConfig;
  Ptr<MonitoredNexthop::Input::VrfStatusDir> aggOpIntfIdNhInputVrfDir;  // next hops that these managers request

  // Services for all VRFs.
  KernelNetlinkCallers* callers = nullptr;
  Ptr<Input::Root> inputRoot;
  Ptr<Kovkit::TimerWheel> timerWheel;
  Ptr<ArpMonitor::ArpRefreshRateLimit> arpRefreshRateLimit;
  Ptr<CacheCapacity::CacheCapacitySm> cacheCapacitySm;
  Ptr<MonitoredNexthop::Input::VrfStatusDir> ribInputVrfDir;  // next hops that the routing agent requests
  bool operator==(VrfShared const&) const = default;
};

}  // namespace Arp
