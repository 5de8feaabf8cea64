// The shared-memory tables of a single VRF: its routes and forwarding entries, and the kernel's interfaces.
//
// The objects below keep their tables mounted for as long as they exist. A table can be mounted before its writer has
// started; it is empty until then. The default VRF has special paths. The paths of all other VRFs contain the VRF's
// name or, for the kernel's tables, the name of its namespace.
#pragma once

#include "Kuv/Dir.h"
#include "Model/KernelNetInfo.h"
#include "Model/MountedTable.h"
#include "Model/Routing.h"
#include "Quarm/SharedMem.h"

namespace Arp {
using namespace Model;

struct ForwardingStatusMounts : Pelmo::Node {
  using Tables = Ptr<KuvSharedMem::EntityManager>;
  ForwardingStatusMounts(Tables const& tables, String const& path) : forwardingStatus(tables, path) {}
  static Ptr<ForwardingStatusMounts> makePerVrfMounts(Tables const& tables, VrfName const& vrf);
  static Ptr<ForwardingStatusMounts> makeUnifiedMounts(Tables const& tables);  // the table that all VRFs share
  MountedTable<Quarm::FibGen::ForwardingStatus> const forwardingStatus;
};

struct RouteStatusMounts : Pelmo::Node {
  using Tables = Ptr<KuvSharedMem::EntityManager>;
  RouteStatusMounts(Tables const& tables, String const& path) : routeStatus(tables, path) {}
  static Ptr<RouteStatusMounts> makePerVrfMounts(Tables const& tables, VrfName const& vrf);
  MountedTable<Quarm::Fib::RouteStatus> const routeStatus;
};

// The kernel's interfaces in the VRF's namespace, and the VRF's connected routes, if the neighbour engine uses them.
// All routes of the VRF are in VrfFib.h.
class PerVrfMounts : public Pelmo::Node {
 public:
  using Tables = Ptr<KuvSharedMem::EntityManager>;
  PerVrfMounts(Tables const& tables, VrfName vrf, NamespaceName ns);
  static Ptr<PerVrfMounts> makeMounts(Tables const& tables, VrfName const& vrf, NamespaceName const& ns);

  VrfName const vrf;
  NamespaceName const ns;
  MountedTable<KernelNetInfo::Status> const kniStatus;
  MountedTable<Quarm::Fib::ConnectedAndUnderRouteStatus> const connectedAndUnderRouteStatus;
  MountedTable<Quarm::Fib6::ConnectedAndUnderRouteStatus> const connectedAndUnderRouteStatus6;
};

}  // namespace Arp
