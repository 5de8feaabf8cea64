// What the machines of every VRF share: the agent's mounts, directories, sets and trackers.
//
// The agent fills one for each build and hands it to the roots of all VRFs. It holds everything that it names but the
// agent itself (`callers`), so a VRF may end later than the agent's own parts.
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

// Who has the callers that set the kernel's neighbours; tests put others in their place, by namespace.
struct KernelNetlinkCallers {
  virtual ~KernelNetlinkCallers() = default;
  virtual Ptr<KernelNetlinkCallerBase> getKernelNetlinkCallerV4(NamespaceName const& ns) = 0;
  virtual Ptr<KernelNetlinkCallerBase> getKernelNetlinkCallerV6(NamespaceName const& ns) = 0;
};

struct VrfShared {
  KernelNetlinkCallers* callers = nullptr;
  Ptr<Mounts> mounts;
  U32 exchanges = 0;  // of the mounts: another entity at a path makes another VrfShared
  Ptr<KuvSharedMem::EntityManager> shmemEm;
  Ptr<Kovkit::TaskSchedulerRoot> taskScheduler;
  Ptr<Kuv::Clock const> clock;
  Ptr<Kovkit::TimerWheel> timerWheel;
  Ptr<CommonData> arpCommonData;
  Ptr<AllVrfDir> allVrfDir;
  Ptr<Input::Root> inputRoot;
  Ptr<IpIntfConfigSm> ipIntfConfigSm;  // this and the next two: null on a standby supervisor
  Ptr<IpIntfStatusSm> ipIntfStatusSm;
  Ptr<Ip6IntfStatusSm> ip6IntfStatusSm;
  Ptr<VrfMasksForVirtualIp> vrfMasksForVirtualIp;
  Ptr<Quarm::Fib::FecModeStatus const> fecModeStatus;
  Ptr<FibReadyStatus const> fibReadyStatus;
  Ptr<FibReady> fibReady;
  Ptr<TrieReadyStatus> connTrieReadyStatus;
  Ptr<ArpReviewedStatus> arpReviewedStatus;
  Ptr<ArpMonitor::ArpRefreshRateLimit> arpRefreshRateLimit;
  Ptr<CacheCapacity::CacheCapacitySm> cacheCapacitySm;
  Ptr<ReconcileSm> reconcileSm;
  Ptr<AttachedRouteManager> attachedRouteManager;
  Ptr<AttachedRouteIp6Manager> attachedRouteIp6Manager;
  Ptr<AllVrfsPrefixSet> dynamicNeighborsPerVrf, staticNeighborsPerVrf;
  Ptr<AllVrfsLinkLocal> dynamicLinkLocalsPerVrf, staticLinkLocalsPerVrf;
  // What the adjacency managers and the routing agent want resolved, an input for each VRF.
  Ptr<MonitoredNexthop::Input::VrfStatusDir> aggOpIntfIdNhInputVrfDir, ribInputVrfDir;
  Ptr<DispatchAttachedHost> attHostV4AddDispatcher, attHostV4DelDispatcher, attHostV6AddDispatcher,
      attHostV6DelDispatcher;
  // For the managers by the FIB's routes.
  Ptr<AllVrfFibs> vrfFibs;
  Ptr<AllVrfsAddrSet> neighborsPerPrefix;
  Ptr<AllFecsVrfList> allFecsVrfList4, allFecsVrfList6;
  Ptr<AggNexthopRequestConfig> aggNexthopRequestConfig;
  bool operator==(VrfShared const&) const = default;
};

}  // namespace Arp
