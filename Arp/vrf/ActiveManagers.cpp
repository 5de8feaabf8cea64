// Creates the active managers of a VRF, for either engine. They replace the standby managers.
#include "Arp/view/Toggles.h"
#include "Arp/vrf/Root.h"

namespace Arp {

// Handles each family on its own. If the trie of a family isn't ready, this call creates no active
// manager for it and leaves its standby manager alone.
void VrfRoot::initArpManager(U32 id) {
  if (!toggleArpFibRefactorEnabled()) return initAdjacencyManagers(id);
  if (trieContext()->v4Ready()) {
    startFeature("IPv4 manager", [&] {
      // The inputs are complete before the standby manager is deleted, and it is deleted before
      // the active one is created. So the two never exist together, and a failure while the inputs
      // are collected leaves the standby manager in place.
      auto inputs = statusManagerInputs<Ipv4>(id);
      inputs.connectedAndUnderRouteStatus = perVrfMounts->connectedAndUnderRouteStatus();
      inputs.ipStatus = in.shared.ipIntfStatusSm->createArpIpStatus(in.vrf.vrfName);
      arpStatusStandbyManagerDel();
      arpStatusManagerIs(std::move(inputs));
    });
  }
  if (trieContext()->v6Ready()) {
    startFeature("IPv6 manager", [&] {
      auto inputs = statusManagerInputs<Ipv6>(id);
      inputs.connectedAndUnderRouteStatus = perVrfMounts->connectedAndUnderRouteStatus6();
      inputs.ipStatus = in.shared.ip6IntfStatusSm->createArpIp6Status(in.vrf.vrfName);
      arpIp6StatusStandbyManagerDel();
      arpIp6StatusManagerIs(std::move(inputs));
    });
  }
}

// Fills in what can be chosen by the family value alone. The connected route status and the
// interface status come from different calls for IPv4 and IPv6, so they are left empty here, and
// the caller has to set both before it creates the manager.
template <class Family> typename StatusManager<Family>::Inputs VrfRoot::statusManagerInputs(U32 id) {
  auto const& shared = in.shared;
  auto const vrfId = in.vrf.vrfId;
  return {.manager = managerInputs(Family::af, id),
          .active = activeManagerInputs(Family::af),
          .sets = {.dynamicNeighborsPerPrefix = shared.dynamicNeighborsPerVrf->vrfPrefixSetIs(vrfId),
                   .staticNeighborsPerPrefix = shared.staticNeighborsPerVrf->vrfPrefixSetIs(vrfId)},
          .connectedAndUnderRouteStatus = {},
          .trie = Family::af == Kovnet::ipv4() ? connTrie() : connTrie6(),
          .ipStatus = {}};
}

// The inputs that both engines have in common.
ActiveManagerInputs VrfRoot::activeManagerInputs(AddressFamily af) {
  // Any family other than IPv4 is treated as IPv6 from here on.
  bool const v4 = af == Kovnet::ipv4();
  // The names are bound by position, so they have to follow the order of the members of Vrf.
  auto const& [vrfName, ns, vrfId] = in.vrf;
  auto const& shared = in.shared;
  auto const& mounts = *shared.mounts;
  // The two link-local sets exist only for IPv6. An IPv4 manager gets null for both and must not
  // use them.
  return {.netlinkSocket = netlinkSocket(),
          .kernelNetlinkCaller =
              v4 ? shared.callers->getKernelNetlinkCallerV4(ns) : shared.callers->getKernelNetlinkCallerV6(ns),
          .hostInjectConfig = v4 ? mounts.host4InjectConfig() : mounts.host6InjectConfig(),
          .arpManagerConfig = mounts.arpConfig()->arpManagerConfig(),
          .refreshDispatcher = refreshDispatcher(),
          .scheduler = shared.taskScheduler,
          .inputStatusVrf = shared.inputRoot->in.arpInputStatus->vrf(vrfName),
          .inputPerAfVrf = (v4 ? shared.inputRoot->inputPerAfIp4() : shared.inputRoot->inputPerAfIp6())->vrf(vrfName),
          .fibReadyVrf = shared.fibReady->vrf(vrfName),
          .reconcileSm = shared.reconcileSm,
          .vrfIdMap = mounts.vrfIdMap(),
          .arpReviewedVrf = shared.arpReviewedStatus->vrfIs(vrfId),
          .dynamicLinkLocalsPerIntf = v4 ? nullptr : shared.dynamicLinkLocalsPerVrf->linkLocalsPerVrfIs(vrfId),
          .staticLinkLocalsPerIntf = v4 ? nullptr : shared.staticLinkLocalsPerVrf->linkLocalsPerVrfIs(vrfId)};
}

// These managers don't wait for a trie. Neighbours without a route wait in their pending queues instead.
void VrfRoot::initAdjacencyManagers(U32 id) {
  auto const& vrfName = in.vrf.vrfName;
  auto const& shared = in.shared;
  // Has to come first: the inputs of both managers take their routes, tries and FECs from this
  // object.
  startFeature("routes", [&] { vrfFibIs({vrfName, shared.fecModeStatus->fecMode(), shared.shmemEm}); });
  // Without the routes no active manager can be built. Returning here keeps the standby managers,
  // as they are deleted only further down.
  if (!vrfFib()) return;
  // Makes the routes available to others under the VRF id before the managers start.
  shared.vrfFibs->vrfFibIs(in.vrf.vrfId, vrfFib());
  startFeature("IPv4 manager", [&] {
    // Same order as in initArpManager: collect the inputs, delete the standby manager, create the
    // active one.
    auto inputs = adjacencyManagerInputs<Ipv4>(id);
    inputs.routeStatus = vrfFib()->routeStatus();
    inputs.trie = vrfFib()->trie();
    inputs.ipStatus = shared.ipIntfStatusSm->createArpIpStatus(vrfName);
    // The IPv4 masks are kept for each VRF by name, while the IPv6 manager below gets one status
    // from the mounts, whatever the VRF.
    inputs.virtualIps = shared.vrfMasksForVirtualIp->masksForVirtualIpIs(vrfName);
    arpStatusStandbyManagerDel();
    arpManagerIs(std::move(inputs));
  });
  startFeature("IPv6 manager", [&] {
    auto inputs = adjacencyManagerInputs<Ipv6>(id);
    inputs.routeStatus = vrfFib()->routeStatus6();
    inputs.trie = vrfFib()->trie6();
    inputs.ipStatus = shared.ip6IntfStatusSm->createArpIp6Status(vrfName);
    inputs.virtualIps = shared.mounts->virtualIp6Status();
    arpIp6StatusStandbyManagerDel();
    arpIp6ManagerIs(std::move(inputs));
  });
}

// May be called only while vrfFib() exists, since it is used here without a check;
// initAdjacencyManagers returns early otherwise. The last four members stay empty because they
// differ by family, and the caller has to set them.
template <class Family> typename AdjacencyManager<Family>::Inputs VrfRoot::adjacencyManagerInputs(U32 id) {
  auto const& [vrfName, ns, vrfId] = in.vrf;
  auto const& shared = in.shared;
  auto const fecs = vrfFib()->fecs->forwardingStatus();
  // Outside FEC mode 2, both forwarding status members point to the same object. In mode 2 the one
  // for the VRF is null, so that the manager doesn't handle the same FECs a second time.
  return {.manager = managerInputs(Family::af, id),
          .active = activeManagerInputs(Family::af),
          .fib = {.forwardingStatus = fecs,
                  .perVrfForwardingStatus = vrfFib()->in.fecMode == 2 ? nullptr : fecs,  // 2: VrfRootSm calls handleFec
                  .neighborsPerPrefix = shared.neighborsPerPrefix->vrfAddrSetIs(vrfId),
                  .allFecsVrfList = Family::af == Kovnet::ipv4() ? shared.allFecsVrfList4 : shared.allFecsVrfList6,
                  .virtualIpAsReceiveRoute = shared.mounts->virtualIpAsReceiveRoute(),
                  .vrfAggNexthopRequest = shared.aggNexthopRequestConfig->nexthopConfigIs(vrfName),
                  .clientNexthopStatus = vrfFib()->mnhClientNexthop(),
                  .clientNexthopAgg = vrfFib()->mnhClientNexthopAgg(),
                  .nhAggOpIntfIdInput = shared.aggOpIntfIdNhInputVrfDir->vrfStatusIs(vrfName)},
          .routeStatus = {},
          .trie = {},
          .ipStatus = {},
          .virtualIps = {}};
}

}  // namespace Arp
