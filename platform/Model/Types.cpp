// Registers the types of tables, so that a table can be mounted by the name of its type.
#include "Kuv/Dir.h"
#include "Model/ArpConfig.h"
#include "Model/ArpNexthop.h"
#include "Model/ArpTable.h"
#include "Model/KernelNetInfo.h"
#include "Model/Routing.h"
#include "Model/Virtual.h"

namespace {
template <class... Tables> struct Known {
  Known() { (Kuv::typeIs<Tables>(), ...); }
};
Known<Arp::CacheCapacity::StatusDir, Arp::ProactiveArp::ClientConfig, Arp::ProactiveArp::OpIntfIdClientConfig,
      Arp::Table::Status, KernelNetInfo::ArpIntfStatus, KernelNetInfo::NsIdMap, KernelNetInfo::Status,
      Quarm::Bridging::Status, Quarm::Fib::ConnectedAndUnderRouteStatus, Quarm::Fib::RouteStatus,
      Quarm::Fib6::ConnectedAndUnderRouteStatus, Quarm::Fib6::RouteStatus, Quarm::FibGen::ForwardingStatus,
      Routing::AttachedRouteStatus, Routing::ConnectedRouteLeakStatus, Routing::RouteSummary::AllVrfRouteSummary,
      Vrf::VrfIdMap::Status> const known;
}  // namespace
