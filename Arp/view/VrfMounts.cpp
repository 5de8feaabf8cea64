/*
 * Builds the path of each table and returns an object that keeps it mounted. Forwarding entries
 * come from a VRF's own table or from the shared one, which needs no VRF name.
 */
#include "Arp/view/VrfMounts.h"

#include "Arp/view/Toggles.h"
#include "Brisktrace/Trace.h"

namespace Arp {

Ptr<ForwardingStatusMounts> ForwardingStatusMounts::makePerVrfMounts(Tables const& tables, VrfName const& vrf) {
  TRACE(8, "vrf {}", vrf);
  return Pelmo::make<ForwardingStatusMounts>(tables, forwardingPath(vrf, 1));
}
Ptr<ForwardingStatusMounts> ForwardingStatusMounts::makeUnifiedMounts(Tables const& tables) {
  TRACE(8, "");
  return Pelmo::make<ForwardingStatusMounts>(tables, forwardingPath({}, 2));
}
Ptr<RouteStatusMounts> RouteStatusMounts::makePerVrfMounts(Tables const& tables, VrfName const& vrf) {
  TRACE(8, "vrf {}", vrf);
  return Pelmo::make<RouteStatusMounts>(tables, vrfPath("routing", "status", vrf));
}

namespace {
template <class Routes>
MountedTable<Routes> connectedRoutes(PerVrfMounts::Tables const& tables, char const* directory, VrfName const& vrf) {
  // Without the toggle, both members for connected routes stay default-constructed, and no path is
  // mounted for them.
  if (!toggleArpFibRefactorEnabled()) return {};
  return {tables, vrfPath(directory, "connectedAndUnderRouteStatus", vrf)};
}
}  // namespace

// The parameters are moved from first, so the paths are built from the members vrf and ns. This
// works because the class declares these two before the tables.
PerVrfMounts::PerVrfMounts(Tables const& tables, VrfName vrfName, NamespaceName nsName)
    : vrf(std::move(vrfName)),
      ns(std::move(nsName)),
      kniStatus(tables, "kni/ns/" + ns + "/status"),
      connectedAndUnderRouteStatus(connectedRoutes<Quarm::Fib::ConnectedAndUnderRouteStatus>(tables, "routing", vrf)),
      connectedAndUnderRouteStatus6(
          connectedRoutes<Quarm::Fib6::ConnectedAndUnderRouteStatus>(tables, "routing6", vrf)) {}

Ptr<PerVrfMounts> PerVrfMounts::makeMounts(Tables const& tables, VrfName const& vrf, NamespaceName const& ns) {
  TRACE(8, "vrf {} ns {}", vrf, ns);
  // For "default" the caller's namespace is ignored: even with "ns-x", the default namespace's
  // path is mounted.
  return Pelmo::make<PerVrfMounts>(tables, vrf, vrf == "default" ? NamespaceName::defaultNamespace() : ns);
}

}  // namespace Arp
