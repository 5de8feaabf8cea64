// The agent: everything that exists only once, and the order in which it starts.
//
//   doInit                   mounts the paths and tables that the agent needs (Mounts.h)
//   doMountsComplete         creates the directory of VRFs, the input pipeline, and the two state machines that decide
//                            when the rest is built: RedundancySm and ArpAgentSm
//   handleRedundancyStatus   builds the rest. A standby copies the kernel's neighbours of every VRF to the neighbour
//                            table (ArpCommonDataSm.h); the active agent serves the VRFs (Root.h, VrfRootSm.h)
//   doCleanup                ends the agent. The VRFs still exist, so the published neighbours stay for the next agent
//
// The build is repeated when the supervisor takes over, and when an object that the agent reads has been replaced.
// Parts whose inputs haven't changed keep running.
//
// To follow one neighbour through the code, begin with the managers of its VRF (Arp/manager). They combine the kernel's
// neighbours with the configured ones (Arp/input), and write the neighbour table, "arp/status".
#pragma once

#include "Arp/agent/ArpAgentSm.h"
#include "Arp/agent/RedundancySm.h"
#include "Arp/announce/GratuitousSm.h"
#include "Arp/cache/ArpPersistSm.h"
#include "Arp/cache/ArpZduSm.h"
#include "Arp/cache/ConfigSm.h"
#include "Arp/cache/InputSelector.h"
#include "Arp/hostroute/RouteSummarySm.h"
#include "Arp/kernel/ArpKernelIntfSm.h"
#include "Arp/kernel/ArpTableSizeSm.h"
#include "Arp/liveness/CliConfigSm.h"
#include "Arp/proxy/ProxyNdSm.h"
#include "Arp/view/AddrSet.h"
#include "Arp/view/ClientNexthop.h"
#include "Arp/vrf/ArpCommonDataSm.h"
#include "Arp/vrf/VrfRootSm.h"
#include "Stage/Stage.h"

namespace Arp {

class Agent : public AgentBase::CAgent, public KernelNetlinkCallers {
 public:
  explicit Agent(String const& name = "Arp");

  void doInit() override;
  void doMountsComplete(Statehub::MountStatus status, Ptr<Statehub::EntityManager> const& manager) override;
  void doStage(String const& stageClass, String const& stage) override;
  void doCleanup() override;

  void handleRedundancyStatus();
  bool isBuilt() const { return arpCommonData() != nullptr; }
  void handleVrfReady(VrfName const& vrfName);  // its routes are complete, or one of its tries is built
  void handleStandbyMode();

  // Steps of the build, and of the default VRF's start.
  void handleArpAgentInitialized();
  void initAttachedRouteSm();
  void initNexthopInputs();
  void startIpv4DadSm() {
    if (vrfRootSm()) vrfRootSm()->startIpv4DadSm();
  }
  void doBootStage(String const& stage);
  void doShutdownStage(String const& stage);
  void doStartFibReadyDependentSms() { root()->doStartFibReadyDependentSms(0); }
  void initArpManager() { root()->initArpManager(0); }
  void initArpStandbyManager() { root()->initArpStandbyManager(0); }

  Ptr<KernelNetlinkCallerBase> getKernelNetlinkCallerV4(NamespaceName const&) override { return kernelNetlinkCallerV4; }
  Ptr<KernelNetlinkCallerBase> getKernelNetlinkCallerV6(NamespaceName const&) override { return kernelNetlinkCallerV6; }

  // The children. Each one is declared below all its inputs, because they end in reverse order.

  // Paths and tables, the agent's configuration and run mode.
  KUV_PART(Mounts, mounts)
  KUV_PART(AgentConfig, agentConfig)
  KUV_PART(AgentRunMode, agentRunMode)
  KUV_ATTRIBUTE(bool, standbyMode)  // the agent was last built as a standby
  ArpKernel::ArpTableSizeConst const arpTableSizeConst = {};
  Ptr<KernelNetlinkCallerV4> const kernelNetlinkCallerV4 = Pelmo::make<KernelNetlinkCallerV4>();
  Ptr<KernelNetlinkCallerV6> const kernelNetlinkCallerV6 = Pelmo::make<KernelNetlinkCallerV6>();

  // Which steps of the start are done, and which VRFs are ready.
  KUV_PART(ReadyStatus, inputReadyStatus)
  KUV_PART(ReadyStatus, startupReadyStatus)
  KUV_PART(FibReadyStatus, fibReadyStatus)
  KUV_PART(FibReady, fibReady)
  KUV_PART(TrieReadyStatus, connTrieReadyStatus)
  KUV_PART(ArpReviewedStatus, arpReviewedStatus)

  // Data that the state machines below exchange: about VRFs and their neighbours, about routes, about next hops.
  KUV_PART(KernelNetInfo::NsIdReverseMap, nsIdReverseMap)
  KUV_PART(VrfMasksForVirtualIp, vrfMasksForVirtualIp)
  KUV_PART(AllVrfsAddrSet, neighborsPerPrefix)
  KUV_PART(AllVrfsPrefixSet, dynamicNeighborsPerVrf)
  KUV_PART(AllVrfsPrefixSet, staticNeighborsPerVrf)
  KUV_PART(AllVrfsLinkLocal, dynamicLinkLocalsPerVrf)
  KUV_PART(AllVrfsLinkLocal, staticLinkLocalsPerVrf)
  KUV_PART(ArpMonitor::ArpRefreshRateLimit, arpRefreshRateLimit)
  KUV_PART(File::Config, standbyFileConfig)
  KUV_PART(File::Status, standbyFileStatus)
  KUV_PART(DispatchAttachedHost, attHostV4AddDispatcher)
  KUV_PART(DispatchAttachedHost, attHostV4DelDispatcher)
  KUV_PART(DispatchAttachedHost, attHostV6AddDispatcher)
  KUV_PART(DispatchAttachedHost, attHostV6DelDispatcher)
  KUV_PART(AllVrfFibs, vrfFibs)
  KUV_PART(AllFecsVrfList, allFecsVrfList4)
  KUV_PART(AllFecsVrfList, allFecsVrfList6)
  KUV_PART(Quarm::Fib::FecModeStatus, fecModeStatus)
  KUV_PART(AggNexthopRequestConfig, mnhAggNexthopRequestConfig)
  KUV_CHILD(MonitoredNexthop::Input::VrfStatusDir, aggOpIntfIdNhInputVrfDir)
  KUV_CHILD(MonitoredNexthop::Input::VrfStatusDir, ribInputVrfDir)

  // Created before the build: the directory of VRFs, the configured neighbours, and the state machines that start the
  // build.
  KUV_CHILD(Kovkit::TimerWheel, timerWheel)
  KUV_CHILD(AllVrfDir, allVrfDir)
  KUV_CHILD(Input::Root, inputRoot)
  KUV_CHILD(ArpKernel::ArpTableSizeSm, arpTableSizeSm)
  KUV_CHILD(RedundancySm, redundancySm)
  KUV_CHILD(ArpAgentSm, arpAgentSm)

  // Created by the build, like everything below. These serve all VRFs: views of the interfaces, kernel settings,
  // capacity limits, host routes.
  KUV_CHILD(CommonData, arpCommonData)
  KUV_CHILD(Vorta::FecModeSm, fecModeSm)
  KUV_CHILD(Vorta::FecModeRestartSm, fecModeRestartSm)
  KUV_CHILD(IpIntfConfigSm, ipIntfConfigSm)
  KUV_CHILD(IpIntfStatusSm, ipIntfStatusSm)
  KUV_CHILD(Ip6IntfStatusSm, ip6IntfStatusSm)
  KUV_CHILD(MasksForVirtualIpSm, masksForVirtualIpSm)
  KUV_CHILD(ProxyNdStatusSm, proxyNdStatusSm)
  KUV_CHILD(CliConfigSm, cliConfigSm)
  KUV_CHILD(ArpKernel::ArpKernelIntfSm, arpKernelIntfSm)
  KUV_CHILD(CacheCapacity::CacheCapacitySm, cacheCapacitySm)
  KUV_CHILD(AttachedRouteManager, attachedRouteManager)
  KUV_CHILD(AttachedRouteIp6Manager, attachedRouteIp6Manager)
  KUV_CHILD(ArpAttachedRouteSm, arpAttachedRouteSm)  // these replace the two above if the FIB's routes are used
  KUV_CHILD(ArpAttachedRoute6Sm, arpAttachedRoute6Sm)
  KUV_CHILD(RouteSummarySm, routeSummarySm)
  KUV_CHILD(ReconcileSm, reconcileSm)

  // Files with saved neighbours, and the stages of boot and shutdown.
  KUV_CHILD(File::InputSelector, arpFileInputSelectorSm)
  KUV_CHILD(File::ConfigSm, arpFileConfigSm)
  KUV_CHILD(ArpLogger::ArpPersistSm, arpPersistSm)
  KUV_CHILD(Stage::ZduCompletionDetector, zduCompletionDetector)
  KUV_CHILD(::Agent::StartupModeConfig, startupModeConfig)
  KUV_CHILD(::Agent::StartupModeStatus, startupModeStatus)
  KUV_CHILD(::Agent::StartupModeSm, startupModeSm)
  KUV_CHILD(AgentBase::StagesHelper, bootStagesHelper)
  KUV_CHILD(AgentBase::StagesHelper, shutdownStagesHelper)
  KUV_CHILD(ArpZdu::ArpZduSm, arpZduSm)

  // The VRFs (the default one, those of a standby, all others), and the announcements of the switch's own addresses.
  KUV_CHILD(Root, root)
  KUV_CHILD(ArpCommonData::ArpCommonDataSm, arpCommonDataSm)
  KUV_CHILD(VrfRootSm, vrfRootSm)
  KUV_CHILD(ArpGratuitousSm, arpGratuitousSm)
  KUV_CHILD(NdGratuitousSm, ndGratuitousSm)

 private:
  void doMount();
  void buildStandby();
  void buildActive();
  void buildCacheFiles();
  void buildStages();
  CacheInputs cacheInputs(bool standby);
  VrfShared shared();

  Kuv::Alarm mountAgain_;  // retries failed mounts
  Kuv::Watch const again_ = mountAgain_.due().watch([this] {
    doMount();
    doMountsComplete(entityManager()->getMountGroup(this)->status(), entityManager());
  });
  Kuv::Watch const standby_ = standbyModeChanged().watch([this] { handleStandbyMode(); });
};

}  // namespace Arp
