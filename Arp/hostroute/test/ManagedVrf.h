// Provides VRFs with real neighbour managers and host routes, for either engine, but without a kernel. Tests write the
// kernel's interfaces and neighbours directly into the tables of the kernel mirror. So they don't wait for a kernel,
// and can add hundreds of thousands of neighbours in a moment.
//
//   auto const all = Pelmo::make<ManagedVrfs>();
//   auto const vrf = Pelmo::make<ManagedByConnectedRoutes>(all, 1);
//   ManagedByConnectedRoutes::hostRoutesBegin(*all);
//   vrf->join();
//   vrf->routeIs(Prefix("10.0.0.0/8"), {e1});
//   vrf->active();
//   vrf->learn(IpAddr("10.0.0.2"), e1, EthAddr("02:00:00:00:00:02"));
//   Kuv::activityManager().pass(1);
#pragma once

#include "Arp/hostroute/ArpAttachedRouteSm.h"
#include "Arp/manager/ArpManager.h"
#include "Arp/manager/ArpStatusManager.h"

namespace Arp {

inline IntfId const e1("Ethernet1"), e2("Ethernet2");

// The objects that all VRFs share.
struct ManagedVrfs : Kuv::Entity {
  explicit ManagedVrfs(U32 neighbors = 16)
      : kernel(table<KernelNetInfo::ArpIntfStatus>("kernel", {{"arpEntry", neighbors}})),
        published(table<Table::Status>("published", {{"arpEntry", neighbors}})),
        hostRoutes(table<Routing::AttachedRouteStatus>("hostRoutes", {{"attachedRoute", neighbors}})) {
    runMode->modeIs(AgentRunMode::Mode::active);
    reconcileSmIs({runMode, {}});
  }
  template <class T> Ptr<T> table(String const& path, std::map<String, U32> const& capacity = {}) {
    sharedMemory->doMount(path, Kuv::typeName<T>(), {.write = true, .capacity = capacity});
    return boost::static_pointer_cast<T>(sharedMemory->getEntity(path));
  }
  AttachedRouteManager::Inputs hostRouteInputs() {
    return {{.dynamicNeighborsPerVrf = belowConnected,
             .attachedHostAddDispatcher = added,
             .attachedHostDelDispatcher = removed,
             .scheduler = scheduler,
             .vrfIdMap = ids,
             .arpReviewedStatus = reviewed,
             .connRouteLeakStatus = leaks,
             .attachRouteStatus = hostRoutes,
             .shmemEm = sharedMemory},
            settings};
  }

  Ptr<KuvSharedMem::EntityManager> const sharedMemory = [] {
    static int last = 0;
    return Pelmo::make<KuvSharedMem::EntityManager>("/run/vrfs" + std::to_string(++last));
  }();
  Ptr<KernelNetInfo::ArpIntfStatus> const kernel;
  Ptr<Table::Status> const published;
  Ptr<Routing::AttachedRouteStatus> const hostRoutes;
  Ptr<Routing::ConnectedRouteLeakStatus> const leaks = table<Routing::ConnectedRouteLeakStatus>("leaks");
  Ptr<Vrf::VrfIdMap::Status> const ids = table<Vrf::VrfIdMap::Status>("ids");
  Ptr<Ip::Status> const settings = Pelmo::make<Ip::Status>();
  Ptr<Kovkit::TaskScheduler> const scheduler = Kovkit::TaskSchedulerRoot::findOrCreateScheduler();
  Ptr<AgentRunMode> const runMode = Pelmo::make<AgentRunMode>();
  Ptr<DispatchAttachedHost> const added = Pelmo::make<DispatchAttachedHost>(),
                                  removed = Pelmo::make<DispatchAttachedHost>();
  Ptr<ArpReviewedStatus> const reviewed = Pelmo::make<ArpReviewedStatus>();
  Ptr<AllVrfsPrefixSet> const belowConnected = Pelmo::make<AllVrfsPrefixSet>();
  Ptr<AllVrfsAddrSet> const belowFib = Pelmo::make<AllVrfsAddrSet>();
  Ptr<AllVrfFibs> const fibs = Pelmo::make<AllVrfFibs>();
  KUV_CHILD(KernelNetInfo::ArpIntfStatusManagerRoot, neighborRoot)
  KUV_CHILD(ReconcileSm, reconcileSm)
  KUV_CHILD(AttachedRouteManager, attachedRouteManager)
  KUV_CHILD(ArpAttachedRouteSm, attachedRouteSm)
};

struct ManagedVrf : Kuv::Entity {
  struct IdleKernel : KernelNetlinkCallerBase {
    int ipNeighAdd(int, unsigned, IpGenAddr const&, EthAddr const&, NeighState const&) override { return 0; }
    int ipNeighDel(int, unsigned, IpGenAddr const&, NeighState const&) override { return 0; }
  };
  ManagedVrf(Ptr<ManagedVrfs> all, VrfId vrfId) : all(all), vrfId(vrfId), name("vrf" + std::to_string(vrfId.value)) {
    for (U32 const ifIndex : {1, 2}) {
      auto const device = Pelmo::make<Interface::IntfStatus>();
      device->kuvKey = ifIndex == 1 ? e1 : e2;
      devices->intfStatusAndDeviceNameIs(device->kuvKey, {device, device->kuvKey.stringValue(), ifIndex});
      devices->intfStatusByIfIndexIs(ifIndex, {device, device->kuvKey.stringValue(), ifIndex});
      interfaces->interfaceIs({ifIndex, device->kuvKey.stringValue(), 0x40, 1, {}});
    }
    kniRootIs({interfaces});
    all->ids->vrfIs({vrfId, name});
  }
  void learn(IpAddr const& addr, IntfId intfId, EthAddr const& mac) {
    all->kernel->arpEntryIs({{intfId == e1 ? 1u : 2u, addr, nsId()}, mac, false});
  }
  void forget(IpAddr const& addr, IntfId intfId) { all->kernel->arpEntryDel({intfId == e1 ? 1u : 2u, addr, nsId()}); }
  U32 nsId() const { return vrfId.value; }

  ManagerInputs managerInputs() {
    return {.vrfName = name,
            .vrfId = vrfId,
            .nsId = nsId(),
            .kniRoot = kniRoot(),
            .kniArpStatus = all->kernel,
            .neighborDir = all->neighborRootIs({all->kernel})->neighborDirIs(nsId()),
            .deviceIntfStatusDir = devices,
            .arpQuarm = all->published,
            .attHostAddDispatcher = all->added,
            .attHostDelDispatcher = all->removed,
            .clock = Kuv::activityManager().clock(),
            .sharedMemory = all->sharedMemory};
  }
  ActiveManagerInputs activeInputs() {
    fibReady->readyIs(true);
    return {.netlinkSocket = Pelmo::make<NetlinkSocket>(),
            .kernelNetlinkCaller = Pelmo::make<IdleKernel>(),
            .hostInjectConfig = {},
            .arpManagerConfig = {},
            .refreshDispatcher = {},
            .scheduler = all->scheduler,
            .inputStatusVrf = Pelmo::make<InputStatusVrf>(),
            .inputPerAfVrf = Pelmo::make<Input::InputPerAfVrf>(),
            .fibReadyVrf = fibReady,
            .reconcileSm = all->reconcileSm(),
            .vrfIdMap = all->ids,
            .arpReviewedVrf = all->reviewed->vrfIs(vrfId),
            .dynamicLinkLocalsPerIntf = Pelmo::make<IntfLinkLocalSet>(),
            .staticLinkLocalsPerIntf = Pelmo::make<IntfLinkLocalSet>()};
  }

  Ptr<ManagedVrfs> const all;
  VrfId const vrfId;
  VrfName const name;
  Ptr<KernelNetInfo::Status> const interfaces = Pelmo::make<KernelNetInfo::Status>();
  Ptr<Interface::DeviceIntfStatusDir> const devices = Pelmo::make<Interface::DeviceIntfStatusDir>();
  Ptr<FibReadyVrf> const fibReady = Pelmo::make<FibReadyVrf>();
  KUV_CHILD(KernelNetInfo::Root, kniRoot)
};

struct ManagedByConnectedRoutes : ManagedVrf {
  ManagedByConnectedRoutes(Ptr<ManagedVrfs> const& all, VrfId vrfId) : ManagedVrf(all, vrfId) {
    trieIs({"connTrie", Kovnet::ipv4()});
    builderIs({routes, trie()});
  }
  void active() {
    managerIs({.manager = managerInputs(),
               .active = activeInputs(),
               .sets = {all->belowConnected->vrfPrefixSetIs(vrfId), configured},
               .connectedAndUnderRouteStatus = routes,
               .trie = trie(),
               .ipStatus = Pelmo::make<ArpIpStatus>()});
  }
  void routeIs(Prefix const& prefix, std::vector<IntfId> const& intfs) { routes->routeIs({prefix, intfs}); }
  void routeDel(Prefix const& prefix) { routes->routeDel(prefix); }

  static Ptr<AttachedRouteManagerBase> hostRoutesBegin(ManagedVrfs& all) {
    all.attachedRouteManagerDel();
    return all.attachedRouteManagerIs(all.hostRouteInputs());
  }
  void join() {  // gives the manager of the host routes access to the VRF's routes
    all->attachedRouteManager()->routeStatusPerVrfIs(vrfId, routes);
    all->attachedRouteManager()->vrfTrieSetIs(vrfId, trie());
  }
  void leave() {
    if (auto const hostRoutes = all->attachedRouteManager()) {
      hostRoutes->vrfTrieSetDel(vrfId);
      hostRoutes->routeStatusPerVrfDel(vrfId);
    }
    all->belowConnected->vrfPrefixSetDel(vrfId);
  }

  Ptr<Quarm::Fib::ConnectedAndUnderRouteStatus> const routes =
      all->table<Quarm::Fib::ConnectedAndUnderRouteStatus>("connected" + name);
  Ptr<VrfPrefixSet> const configured = Pelmo::make<VrfPrefixSet>();
  KUV_CHILD(Routing::TrieGen, trie)
  KUV_CHILD(Routing::ConnectedAndUnderRouteTrieBuilder, builder)
  KUV_CHILD(ArpStatusManager, manager)
};

struct ManagedByFib : ManagedVrf {
  using Type = Quarm::Fib::RouteType;
  ManagedByFib(Ptr<ManagedVrfs> const& all, VrfId vrfId) : ManagedVrf(all, vrfId) {
    fibIs({name, 1, all->sharedMemory});
  }
  void active() {
    managerIs({.manager = managerInputs(),
               .active = activeInputs(),
               .fib = {.forwardingStatus = fecs,
                       .perVrfForwardingStatus = fecs,
                       .neighborsPerPrefix = all->belowFib->vrfAddrSetIs(vrfId),
                       .allFecsVrfList = Pelmo::make<AllFecsVrfList>(),
                       .virtualIpAsReceiveRoute = Pelmo::make<VirtualIpAsReceiveRoute>(),
                       .vrfAggNexthopRequest = requests,
                       .clientNexthopStatus = fib()->mnhClientNexthop(),
                       .clientNexthopAgg = fib()->mnhClientNexthopAgg(),
                       .nhAggOpIntfIdInput = Pelmo::make<MonitoredNexthop::Input::Status>()},
               .routeStatus = fib()->routeStatus(),
               .trie = fib()->trie(),
               .ipStatus = Pelmo::make<ArpIpStatus>(),
               .virtualIps = virtualIps});
  }
  // Each route has its own FEC.
  void routeIs(Prefix const& prefix, std::vector<IntfId> const& intfs) {
    std::vector<Quarm::Fib::GenVia> vias;
    for (auto const intfId : intfs) vias.push_back({{}, intfId});
    fecs->fecDirectIs({U64(prefix.len()) + 1, vias});
    routes->routeIs({prefix, U64(prefix.len()) + 1, Type::forward, 1});
  }
  void routeDel(Prefix const& prefix) { routes->routeDel(prefix); }

  static Ptr<AttachedRouteManagerBase> hostRoutesBegin(ManagedVrfs& all) {
    all.attachedRouteSmDel();
    return all.attachedRouteSmIs({.manager = all.hostRouteInputs(),
                                  .neighborsPerPrefix = all.belowFib,
                                  .vrfFibs = all.fibs,
                                  .hostInjectConfig = {}});
  }
  void join() { all->fibs->vrfFibIs(vrfId, fib()); }
  void leave() {
    all->fibs->vrfFibDel(vrfId);
    all->belowFib->vrfAddrSetDel(vrfId);
  }

  Ptr<Quarm::Fib::RouteStatus> const routes = all->table<Quarm::Fib::RouteStatus>(vrfPath("routing", "status", name));
  Ptr<Quarm::FibGen::ForwardingStatus> const fecs =
      all->table<Quarm::FibGen::ForwardingStatus>(forwardingPath(name, 1));
  Ptr<VrfAggNexthopRequest> const requests = Pelmo::make<VrfAggNexthopRequest>();
  Ptr<MasksForVirtualIp> const virtualIps = Pelmo::make<MasksForVirtualIp>();
  KUV_CHILD(VrfFib, fib)
  KUV_CHILD(ArpManager, manager)
};

}  // namespace Arp
