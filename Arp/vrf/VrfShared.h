// What the machines of every VRF share: the agent's mounts, directories, sets and trackers.
//
// The agent fills it for each build and hands it to all VRFs. It holds everything that it names but the agent itself
// (`callers`), so a VRF may end later than the agent's own parts.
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
  // What a VRF needs on either supervisor. On a standby much of the rest is null.
  Ptr<Mounts> mounts;
  U32 exchanges = 0;  // of the mounts: another entity at a path makes another VrfShared
  Ptr<KuvSharedMem::EntityManager> shmemEm;
  Ptr<Kovkit::TaskSchedulerRoot> taskScheduler;
  Ptr<Kuv::Clock const> clock;
  Ptr<CommonData> arpCommonData;
  Ptr<AllVrfDir> allVrfDir;
  Ptr<DispatchAttachedHost> attHostV4AddDispatcher, attHostV4DelDispatcher, attHostV6AddDispatcher,
      attHostV6DelDispatcher;

  // How far each VRF is.
  Ptr<FibReadyStatus const> fibReadyStatus;
  Ptr<FibReady> fibReady;
  Ptr<TrieReadyStatus> connTrieReadyStatus;
  Ptr<ArpReviewedStatus> arpReviewedStatus;
  Ptr<ReconcileSm> reconcileSm;

  // Its interfaces and virtual addresses.
  Ptr<IpIntfConfigSm> ipIntfConfigSm;
  Ptr<IpIntfStatusSm> ipIntfStatusSm;
  Ptr<Ip6IntfStatusSm> ip6IntfStatusSm;
  Ptr<VrfMasksForVirtualIp> vrfMasksForVirtualIp;

  // Its neighbours, and who publishes their host routes.
  Ptr<AllVrfsPrefixSet> dynamicNeighborsPerVrf, staticNeighborsPerVrf;
  Ptr<AllVrfsLinkLocal> dynamicLinkLocalsPerVrf, staticLinkLocalsPerVrf;
  Ptr<AttachedRouteManager> attachedRouteManager;
  Ptr<AttachedRouteIp6Manager> attachedRouteIp6Manager;

  // Its routes in the FIB, and what the managers that go by them share.
  Ptr<Quarm::Fib::FecModeStatus const> fecModeStatus;
  Ptr<AllVrfFibs> vrfFibs;
  Ptr<AllVrfsAddrSet> neighborsPerPrefix;
  Ptr<AllFecsVrfList> allFecsVrfList4, allFecsVrfList6;
  Ptr<AggNexthopRequestConfig> aggNexthopRequestConfig;
  Ptr<MonitoredNexthop::Input::VrfStatusDir> aggOpIntfIdNhInputVrfDir;  // what they want resolved

  // Who works for all VRFs.
  KernelNetlinkCallers* callers = nullptr;
  Ptr<Input::Root> inputRoot;
  Ptr<Kovkit::TimerWheel> timerWheel;
  Ptr<ArpMonitor::ArpRefreshRateLimit> arpRefreshRateLimit;
  Ptr<CacheCapacity::CacheCapacitySm> cacheCapacitySm;
  Ptr<MonitoredNexthop::Input::VrfStatusDir> ribInputVrfDir;  // what the routing agent wants resolved
  bool operator==(VrfShared const&) const = default;
};

}  // namespace Arp
