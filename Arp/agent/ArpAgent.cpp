/*
 * Builds the agent's tree of state machines in dependency order, and rebuilds part of it when the
 * redundancy role or a mounted object changes. Completed mounts lead to the input pipeline and to
 * ArpAgentSm, which calls back into handleRedundancyStatus(). That method prepares what both roles
 * need and ends in buildStandby() or buildActive(). Order matters throughout: inputs are passed as
 * the pointers that exist at the moment of the call, and shared() collects them for the code of
 * the VRFs. standbyMode() links one build to the next, because it changes only at the end of a
 * build.
 */
#include "Arp/agent/ArpAgent.h"

#include "Arp/input/InputTrace.h"
#include "Arp/liveness/MonitorTrace.h"
#include "Arp/nexthop/NexthopTrace.h"
#include "Arp/view/RingFile.h"
#include "Arp/view/Toggles.h"

namespace Arp {

namespace {
// The constant below has static storage duration, so the constructor runs during static
// initialization and nobody has to call it.
struct Registered {
  Registered() { Kuv::typeIs<Agent>(); }
} const registered;

void openRingFiles(String const& name) {
  // Only the presence of the variable counts: BRISKTRACE_DISABLE=0 or an empty value also ends the
  // function here. The three doInit() calls below are then skipped as well.
  if (std::getenv("BRISKTRACE_DISABLE")) return;
  Brisktrace::SizeSpec sizes;
  sizes.fill(128);
  Brisktrace::initialize(ringFile(name), sizes);
  MonitoredNexthopAgent::doInit();
  Input::doInit();
  ArpMonitor::doInit();
}
}  // namespace

// The alarm gets a clock but no time yet. doMountsComplete() sets one if entify() fails.
Agent::Agent(String const& name) : CAgent(name), mountAgain_(Kuv::activityManager().clock()) {
  handleArpAgentInitialized();
}

// Both directories exist from construction on, before anything is mounted. No build step deletes
// them, so initNexthopInputs() and shared() hand out the same two objects in every build.
void Agent::handleArpAgentInitialized() {
  aggOpIntfIdNhInputVrfDir_.put(MonitoredNexthop::Input::vrfStatusDirFactory("aggOpIntfId"));
  ribInputVrfDir_.put(MonitoredNexthop::Input::vrfStatusDirFactory("rib"));
}

void Agent::doInit() {
  Pelmo::Util::includeShmemInCore();
  TRACE(1, "");
  openRingFiles(agentName());
  // Must exist before the first build, because shared() passes the wheel on to the code of the
  // VRFs.
  timerWheelIs({Kuv::activityManager().clock(), 100, 256, false, 1024});
  TRACE(1, "Creating Mounts");
  doMount();
  // Opens the gate in handleRedundancyStatus(), which returns early while this flag is false.
  localEntitiesCreatedIs(true);
}

// Runs once from doInit() and again before each retry, when the alarm calls it through again_.
void Agent::doMount() {
  mounts()->doMount(*this);
  mounts()->shmemDoMount(getShmemMountGroup(), getShmemEntityManager());
}

// The status is only traced, because it includes paths that the agent doesn't use. entify() checks the paths that it
// uses.
void Agent::doMountsComplete(Statehub::MountStatus status, Ptr<Statehub::EntityManager> const&) {
  TRACE(3, "Completed mounts: {}", status == Statehub::mountSuccess_ ? "all" : "not all");
  // Without these entities nothing below can be created, so the method stops and sets the alarm.
  // When it is due, again_ mounts again and calls this method with the current status. This
  // repeats until entify() succeeds.
  if (!mounts()->entify(entityManager(), getShmemEntityManager()))
    return mountAgain_.timeMinIs(Kuv::System::currentTime() + untilTriedAgain);
  auto const& m = *mounts();
  allVrfDirIs({m.allVrfStatusLocal(), m.intfStatusAll(), m.intfStatusLocalAll(), m.kniArpIntfStatus(), m.kniNsIdMap(),
               nsIdReverseMap()});
  Input::Root::Inputs input{.arpInputConfig = m.arpInputConfig(),
                            .arpInputConfigLocal = m.arpInputConfigLocal(),
                            .arpInputStatus = m.arpInputStatus(),
                            .proxyInputConfig = m.proxyInputConfig(),
                            .l3IntfStatus = m.l3IntfStatusDir(),
                            .intfStatusAll = m.intfStatusAll(),
                            .neighborResolutionSourceRoot = m.neighborResolutionSourceRoot(),
                            .neighborResolutionInputConfig = m.neighborResolutionInputConfig(),
                            .readyStatus = inputReadyStatus()};
  // The comparison includes readyStatus, which was just filled with the current object. So if no
  // mounted object has changed, the inputs are equal and the pipeline keeps its status. If one has
  // changed, the old status may already be set, and keeping it would allow a build before the new
  // pipeline has caught up. The fresh status also changes the inputs of ArpAgentSm below.
  if (inputRoot() && inputRoot()->in != input) {  // it is replaced: its users wait for the new one
    inputReadyStatusDel();
    input.readyStatus = inputReadyStatusIs();
  }
  inputRootIs(input);
  arpTableSizeSmIs({m.arpHardwareStatus(), arpTableSizeConst, m.allVrfStatusLocal(), m.kniNsIdMap()});
  auto const redundancy = agentConfig()->redundancy();
  // Comes before ArpAgentSm, whose handleRedundancyMode() calls redundancySm() without checking
  // that it exists.
  redundancySmIs({redundancyStatus(), agentRunMode(), m.fileReplicationStatus(), standbyFileConfig(),
                  redundancy.cacheFileLocation, redundancy.cacheFileName});
  // Remembered to find out whether the next call keeps the state machine. A new one looks at the
  // current state in its constructor, but one that is kept wouldn't notice that objects have been
  // replaced. On the first pass this is null, so the comparison below fails and no extra build is
  // started.
  auto const running = arpAgentSm();
  arpAgentSmIs({.agent = this,
                .agentRunMode = agentRunMode(),
                .redundancyStatus = redundancyStatus(),
                .inputReadyStatus = inputReadyStatus(),
                .fibReadyStatus = fibReadyStatus(),
                .fibReady = fibReady(),
                .connTrieReadyStatus = connTrieReadyStatus(),
                .startupReadyStatus = startupReadyStatus(),
                .scheduler = taskScheduler(),
                .routingFibReady = m.routingFibReady(),
                .agentLibShowDebug = m.agentLibShowDebug(),
                .arpConfig = m.arpConfig(),
                .arpRefreshRateLimit = arpRefreshRateLimit()});
  if (arpAgentSm() == running) running->handleAgentRunMode();  // builds again, with the new objects
}

// Called by ArpAgentSm for the first build and for every later one, so each step has to cope with
// children that already exist. It may also return without building. The caller finds that out with
// isBuilt().
void Agent::handleRedundancyStatus() {
  TRACE(8, "");
  auto const mode = redundancyStatus()->mode();
  // The mode matters only for the first build. For example, mode 4 stops an agent that has built
  // nothing, but if it was built in mode 3 and the mode then becomes 4, isBuilt() lets the rebuild
  // through.
  bool const roleIsKnown = isBuilt() || mode == 3 || mode == 5;  // the supervisor has reported its role at least once
  if (!localEntitiesCreated() || !roleIsKnown) return;
  // standbyMode() holds the role of the last build, agentRunMode() the new one. If they differ,
  // the children that depend on the role are deleted first. arpCommonData goes last, because
  // others in this list were given a pointer to it.
  if (standbyMode() != agentRunMode()->isStandby()) {
    vrfRootSmDel();
    arpCommonDataSmDel();
    arpKernelIntfSmDel();
    arpGratuitousSmDel();
    ndGratuitousSmDel();
    arpCommonDataDel();
  }
  // From here on isBuilt() is true, although the rest of the build is still to come.
  arpCommonDataIs();
  fecModeSmIs({mounts()->l3Config(), fecModeStatus()});
  fecModeRestartSmIs({fecModeStatus()});
  // Must precede both build methods: they call shared(), which reads reconcileSm and the route
  // managers created here.
  initAttachedRouteSm();
  agentRunMode()->isStandby() ? buildStandby() : buildActive();
}

// Creates the managers of attached routes for both address families, and a ReconcileSm over their
// two tasks. The toggle selects which pair of children is created, and shared() later picks the
// pair that exists.
void Agent::initAttachedRouteSm() {
  auto const& m = *mounts();
  AttachedRouteInputs common{.dynamicNeighborsPerVrf = dynamicNeighborsPerVrf(),
                             .attachedHostAddDispatcher = attHostV4AddDispatcher(),
                             .attachedHostDelDispatcher = attHostV4DelDispatcher(),
                             .scheduler = taskScheduler(),
                             .vrfIdMap = m.vrfIdMap(),
                             .arpReviewedStatus = arpReviewedStatus(),
                             .connRouteLeakStatus = m.connectedRouteLeakStatus(),
                             .attachRouteStatus = m.attachedRouteStatus(),
                             .shmemEm = getShmemEntityManager()};
  // The IPv4 inputs have to be built before the next four lines overwrite the fields that differ
  // by family. A new field that differs by family needs such a line too, or IPv6 would get the
  // IPv4 object.
  AttachedRouteManager::Inputs const v4{common, m.ipStatus()};
  common.attachedHostAddDispatcher = attHostV6AddDispatcher();
  common.attachedHostDelDispatcher = attHostV6DelDispatcher();
  common.connRouteLeakStatus = m.connectedRoute6LeakStatus();
  common.attachRouteStatus = m.attachedRoute6Status();
  AttachedRouteIp6Manager::Inputs const v6{common, m.ip6Status()};
  // In this branch the plain managers provide the tasks, and no RouteSummarySm is created.
  if (toggleArpFibRefactorEnabled()) {
    reconcileSmIs({agentRunMode(),
                   {attachedRouteManagerIs(v4)->reconcileTask(), attachedRouteIp6ManagerIs(v6)->reconcileTask()}});
    return;
  }
  routeSummarySmIs({.attachRouteStatus = m.attachedRouteStatus(),
                    .attachRoute6Status = m.attachedRoute6Status(),
                    .scheduler = taskScheduler(),
                    .vrfIdMap = m.vrfIdMap(),
                    .allVrfRouteSummary = m.allVrfRouteSummary(),
                    .vrfPrioritizationConfigAll = m.vrfPrioritizationConfigAll(),
                    .shmemEm = getShmemEntityManager()});
  // The managers are created inside the argument list. Braced lists are evaluated from left to
  // right, so the IPv4 manager comes first, and both exist before ReconcileSm is made.
  reconcileSmIs(
      {agentRunMode(),
       {arpAttachedRouteSmIs({v4, neighborsPerPrefix(), vrfFibs(), m.host4InjectConfig()})->reconcileTask(),
        arpAttachedRoute6SmIs({v6, neighborsPerPrefix(), vrfFibs(), m.host6InjectConfig()})->reconcileTask()}});
}

void Agent::buildStandby() {
  TRACE(3, "handling 'standby' redundancy mode in SSO");
  arpFileConfigSmIs({standbyFileConfig(), standbyFileStatus(), cacheInputs(true)});
  arpCommonDataSmIs({shared()});
  // Unlike the active build, the standby passes no arpConfig here.
  arpKernelIntfSmIs({.procSetting = StandbyProcSetting(),
                     .arpCommonData = arpCommonData(),
                     .allVrfStatusLocal = mounts()->allVrfStatusLocal(),
                     .arpConfig = nullptr,
                     .clock = Kuv::activityManager().clock(),
                     .ip6Status = mounts()->ip6Status()});
  // Set last, so that the steps above still see the role of the previous build. A later takeover
  // compares this value with the run mode and finds that they differ.
  standbyModeIs(true);
}

// Builds the active role. During a takeover standbyMode() stays true until the end of this method:
// it makes fibReady wait, it is passed to ArpPersistSm, and its change to false starts the refresh
// in handleStandbyMode(). If the agent starts as active, it is false throughout.
void Agent::buildActive() {
  TRACE(3, "running as 'active'");
  agentRunMode()->activeOnceIs(true);
  auto const& m = *mounts();
  // The default managers always wait for the routes of their VRF. Managers that use the FIB's routes start at once, and
  // publish the kernel's neighbours unchecked until the routes are complete. After a switchover, they wait too, because
  // new standby managers continue the work of the old ones until then.
  if (standbyMode() || toggleArpFibRefactorEnabled()) fibReady()->shouldWaitIs(true);
  masksForVirtualIpSmIs({m.virtualIpStatus(), vrfMasksForVirtualIp()});
  proxyNdStatusSmIs({m.arpConfig(), m.proxyNdStatus()});
  ipIntfConfigSmIs({m.ipConfig()});
  ipIntfStatusSmIs({m.ipStatus()});
  ip6IntfStatusSmIs({m.ip6Status(), m.routerAdvtStatus()});
  cacheCapacitySmIs(
      {m.arpConfig(), m.arpQuarm(), m.l3IntfStatusDir(), m.cacheCapacityStatus(), getShmemEntityManager()});

  // Taken only now, because shared() reads the interface state machines and cacheCapacitySm
  // created just above. In a first build, an earlier call would have missed them.
  auto const all = shared();
  inputRoot()->makeVrf("default", NamespaceName::defaultNamespace());
  rootIs({{"default", NamespaceName::defaultNamespace(), VrfId(0)}, all});
  root()->arpEventMonSmIs({m.arpQuarm(), m.vrfIdMap()});
  arpKernelIntfSmIs({.procSetting = ActiveProcSetting(),
                     .arpCommonData = arpCommonData(),
                     .allVrfStatusLocal = m.allVrfStatusLocal(),
                     .arpConfig = m.arpConfig(),
                     .clock = Kuv::activityManager().clock(),
                     .ip6Status = m.ip6Status()});
  buildCacheFiles();
  arpGratuitousSmIs({m.ipStatus(), allVrfDir(), Kuv::activityManager().clock(), m.allEthIntfStatus(), m.arpIntfToMac(),
                     m.bridgingConfig()});
  ndGratuitousSmIs({m.ip6Status(), allVrfDir(), Kuv::activityManager().clock(), m.allEthIntfStatus(),
                    m.ip6ArpIntfToMac(), m.bridgingConfig()});

  buildStages();
  initNexthopInputs();
  // The default VRF already has its Root, so it is handed over instead of being left to VrfRootSm.
  vrfRootSmIs({all})->defaultVrfRootIs(root());
  // ArpAgentSm updates this flag only when the status of a VRF changes. A report that came before
  // this point has to be copied here, or the default VRF could keep waiting for routes that are
  // already complete.
  fibReady()->vrfIs("default")->readyIs(fibReadyStatus()->vrfHas("default"));
  root()->handleReadiness(0, true);
  cliConfigSmIs({m.arpConfig(), m.cliStatus()});
  // Must come after the new arpCommonData is in place, because the change makes
  // handleStandbyMode() request a refresh from it.
  standbyModeIs(false);
  shutdownStagesHelper()->waitForStage("NetworkAgentShutdown");
}

// Needs root(), which owns both state machines, so buildActive() calls it after rootIs().
void Agent::initNexthopInputs() {
  auto const& m = *mounts();
  root()->convertToProactiveArpInputSmIs({aggOpIntfIdNhInputVrfDir(), ribInputVrfDir(), mounts()->allClientsConfig()});
  root()->proactiveArpInputSmIs({.allClientsConfig = m.allClientsConfig(),
                                 .opIntfIdClientsConfig = m.opIntfIdClientsConfig(),
                                 .ipStatus = m.ipStatus(),
                                 .ip6Status = m.ip6Status(),
                                 .status = m.monitoredNexthopStatus(),
                                 .vrfStatusDir = m.monitoredNexthopVrfStatus(),
                                 .aggNextHopReq = mnhAggNexthopRequestConfig(),
                                 .vrfIdMap = m.vrfIdMap(),
                                 .ipConfig = m.ipConfig()});
}

// Finds out how the switch has started, and registers for the stages of boot and shutdown that wait for the agent.
void Agent::buildStages() {
  auto const& m = *mounts();
  zduCompletionDetectorIs({m.zduStatus(), m.zduBootCompletionStatus(), redundancyStatus()});
  // The detector has to exist first, because its answer becomes part of the configuration that
  // StartupModeSm reads.
  startupModeConfigIs({false, zduCompletionDetector()->isHitlessReloadInProgress()});
  // The status object is created within the argument list. The trace below, the check at the end
  // of this method and doBootStage() all read the startup mode from it.
  startupModeSmIs({agentName(), startupModeConfig(), startupModeStatusIs()});
  TRACE(1, "startup mode is {}", startupModeStatus()->startupMode());

  // The stageClass must match the literal that doStage() compares. With another string, the
  // callbacks for these stages would be ignored there.
  auto const boot = bootStagesHelperIs({.stageClass = "bootStageClass",
                                        .progress = m.zduBootProgress(),
                                        .config = m.zduBootAgentConfig(),
                                        .agent = this});
  boot->setInstanceCompletionStatusDir(m.zduBootCompletionStatus());
  boot->agentStatusIs(m.zduBootAgentStatus());
  auto const shutdown = shutdownStagesHelperIs({.stageClass = "shutdownStageClass",
                                                .progress = m.zduShutdownProgress(),
                                                .config = m.zduShutdownAgentConfig(),
                                                .agent = this});
  shutdown->setInstanceCompletionStatusDir(m.zduShutdownCompletionStatus());
  shutdown->agentStatusIs(m.zduShutdownAgentStatus());
  // Comes before the agent waits for any stage. If doBootStage() finds no arpZduSm, it completes
  // the stage without restoring any neighbours.
  arpZduSmIs({.allVrfStatusLocal = m.allVrfStatusLocal(),
              .ipStatus = m.ipStatus(),
              .ip6Status = m.ip6Status(),
              .intfStatusAll = m.intfStatusAll(),
              .arpQuarm = m.arpQuarm(),
              .arpCommonData = arpCommonData(),
              .bootStagesHelper = boot,
              .shutdownStagesHelper = shutdown,
              .arpFileInputConfig = m.arpFileInputConfigLocal(),
              .arpFileStatus = m.activeFileStatus(),
              .clock = Kuv::activityManager().clock(),
              .zduCompletionDetector = zduCompletionDetector()});
  // Every start waits for this stage, and doBootStage() completes it at once. Only a hitless
  // reload goes on to wait for "ArpStatusUpdate", the stage in which saved neighbours are
  // restored.
  boot->waitForStage("NetworkAgent");
  if (startupModeStatus()->startupMode() != ::Agent::hitlessReload_) return;
  boot->waitForStage("ArpStatusUpdate");
  startupModeConfig()->startupCompleteIs(true);
}

void Agent::buildCacheFiles() {
  auto const& m = *mounts();
  arpFileInputSelectorSmIs({m.arpFileInputConfig(), m.arpFileInputConfigLocal(), m.activeFileConfig()});
  // This is the same child that buildStandby() sets with the standby's file objects. The active
  // role gives it the mounted ones instead.
  arpFileConfigSmIs({m.activeFileConfig(), m.activeFileStatus(), cacheInputs(false)});
  auto const redundancy = agentConfig()->redundancy();
  // The last input is an empty string unless the switch is in a hitless reload. standbyMode()
  // still has its old value here, so it is true during a takeover.
  arpPersistSmIs({.arpFileConfig = m.arpFileInputConfigLocal(),
                  .clock = Kuv::activityManager().clock(),
                  .standbyMode = standbyMode(),
                  .cacheFileName = redundancy.cacheFileName,
                  .legacyCacheFileName = redundancy.legacyCacheFileName,
                  .loggerInterval = redundancy.loggerInterval,
                  .arpConfig = m.arpConfig(),
                  .arpHardwareStatus = m.arpHardwareStatus(),
                  .reloadFileName = m.zduStatus()->hitlessReload() ? ArpZdu::zduArpFileName() : String()});
}

// Needs inputRoot() and arpCommonData, so it can be called only from within a build. The role is a
// parameter because standbyMode() is updated only at the end: in a first standby build it wouldn't
// say true yet.
CacheInputs Agent::cacheInputs(bool standby) {
  auto const& m = *mounts();
  return {.arpQuarm = m.arpQuarm(),
          .vrfNameToIdMapWrapper = m.vrfNameToIdMapWrapper(),
          .ipStatus = m.ipStatus(),
          .ip6Status = m.ip6Status(),
          .inputConfigLookupHelper = inputRoot()->configLookupHelper(),
          .allVrfStatusLocal = m.allVrfStatusLocal(),
          .arpCommonData = arpCommonData(),
          .clock = Kuv::activityManager().clock(),
          .standbyMode = standby};
}

// Does nothing on a standby, whose managers don't depend on these conditions. The default VRF goes
// directly to its Root, others through VrfRootSm, which may not exist yet while the active build
// is under way.
void Agent::handleVrfReady(VrfName const& vrfName) {
  if (!isBuilt() || standbyMode()) return;
  if (vrfName == "default") return root()->handleReadiness(0, true);
  if (auto const vrfs = vrfRootSm()) vrfs->lookAt(vrfName);
}

// After a switchover, the neighbours are only as up to date as the standby's kernel. So all of them are refreshed.
void Agent::handleStandbyMode() {
  TRACE(8, "standby mode is {}", standbyMode());
  if (!standbyMode() && arpCommonData()) arpCommonData()->triggerArpRefreshInc();
}

// Takes a snapshot: a child created or replaced later doesn't show up in a result returned
// earlier. So each build calls this again, after the children it needs have been created.
VrfShared Agent::shared() {
  // These two take precedence over the plain managers below. The explicit Ptr conversions give
  // both arms of each conditional the same type.
  auto const byFib = arpAttachedRouteSm();
  auto const byFib6 = arpAttachedRoute6Sm();
  return {.mounts = mounts(),
          .exchanges = mounts()->exchanges(),
          .shmemEm = getShmemEntityManager(),
          .taskScheduler = taskScheduler(),
          .clock = Kuv::activityManager().clock(),
          .arpCommonData = arpCommonData(),
          .allVrfDir = allVrfDir(),
          .attHostV4AddDispatcher = attHostV4AddDispatcher(),
          .attHostV4DelDispatcher = attHostV4DelDispatcher(),
          .attHostV6AddDispatcher = attHostV6AddDispatcher(),
          .attHostV6DelDispatcher = attHostV6DelDispatcher(),
          .fibReadyStatus = fibReadyStatus(),
          .fibReady = fibReady(),
          .connTrieReadyStatus = connTrieReadyStatus(),
          .arpReviewedStatus = arpReviewedStatus(),
          .reconcileSm = reconcileSm(),
          .ipIntfConfigSm = ipIntfConfigSm(),
          .ipIntfStatusSm = ipIntfStatusSm(),
          .ip6IntfStatusSm = ip6IntfStatusSm(),
          .vrfMasksForVirtualIp = vrfMasksForVirtualIp(),
          .dynamicNeighborsPerVrf = dynamicNeighborsPerVrf(),
          .staticNeighborsPerVrf = staticNeighborsPerVrf(),
          .dynamicLinkLocalsPerVrf = dynamicLinkLocalsPerVrf(),
          .staticLinkLocalsPerVrf = staticLinkLocalsPerVrf(),
          .attachedRouteManager = byFib ? Ptr<AttachedRouteManager>(byFib) : attachedRouteManager(),
          .attachedRouteIp6Manager = byFib6 ? Ptr<AttachedRouteIp6Manager>(byFib6) : attachedRouteIp6Manager(),
          .fecModeStatus = fecModeStatus(),
          .vrfFibs = vrfFibs(),
          .neighborsPerPrefix = neighborsPerPrefix(),
          .allFecsVrfList4 = allFecsVrfList4(),
          .allFecsVrfList6 = allFecsVrfList6(),
          .aggNexthopRequestConfig = mnhAggNexthopRequestConfig(),
          .aggOpIntfIdNhInputVrfDir = aggOpIntfIdNhInputVrfDir(),
          .callers = this,
          .inputRoot = inputRoot(),
          .timerWheel = timerWheel(),
          .arpRefreshRateLimit = arpRefreshRateLimit(),
          .cacheCapacitySm = cacheCapacitySm(),
          .ribInputVrfDir = ribInputVrfDir()};
}

// An unknown stageClass matches neither line, and its stage isn't completed here.
void Agent::doStage(String const& stageClass, String const& stage) {
  TRACE(8, "stageClass is {} stage is {}", stageClass, stage);
  if (stageClass == "bootStageClass") doBootStage(stage);
  if (stageClass == "shutdownStageClass") doShutdownStage(stage);
}

// Completes a stage at once unless there is something to restore. For example, "NetworkAgent" is
// completed at once in any startup mode, while "ArpStatusUpdate" in a hitless reload restores the
// entries first and then requests validation. In that case the stage isn't completed here.
// ArpZduSm was given the helper as an input.
void Agent::doBootStage(String const& stage) {
  bool const restores = startupModeStatus()->startupMode() == ::Agent::hitlessReload_ && stage == "ArpStatusUpdate";
  if (!restores || !arpZduSm()) return bootStagesHelper()->doStageComplete(stage);
  arpZduSm()->restoreZduArpEntries();
  arpCommonData()->validateArpStateIs(true);
}

void Agent::doShutdownStage(String const& stage) {
  // With no ArpZduSm there is nothing to do before shutdown, so the stage is completed at once and
  // doesn't hold up the others.
  if (!arpZduSm()) return shutdownStagesHelper()->doStageComplete(stage);
  arpZduSm()->handleZduShutdown();
}

// Ends each child before its inputs. So if a VRF is removed at the same moment, its host routes are removed, too.
void Agent::doCleanup() {
  TRACE(8, "");
  childrenDelAll();
}

}  // namespace Arp
