// The shared-memory tables of a single VRF: what its routing agents and its kernel publish.
//
// A holder has its tables mounted for as long as it lives. A table that nobody has written yet is there too, and fills
// when its writer comes. The default VRF has paths of its own; every other one is named in them, and so is the
// namespace in those of the kernel.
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
  static Ptr<ForwardingStatusMounts> makeUnifiedMounts(Tables const& tables);  // the one that all VRFs share
  MountedTable<Quarm::FibGen::ForwardingStatus> const forwardingStatus;
};

struct RouteStatusMounts : Pelmo::Node {
  using Tables = Ptr<KuvSharedMem::EntityManager>;
  RouteStatusMounts(Tables const& tables, String const& path) : routeStatus(tables, path) {}
  static Ptr<RouteStatusMounts> makePerVrfMounts(Tables const& tables, VrfName const& vrf);
  MountedTable<Quarm::Fib::RouteStatus> const routeStatus;
};

// The kernel's interfaces in the VRF's namespace, and its connected routes, if neighbours are judged by them. All its
// routes are in VrfFib.h.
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
