// Publishes the connected routes of one VRF. A route consists of a prefix and the interfaces with an address in it.
//
// Each route is written to three tables: first its forwarding entry, which has a via for each interface, then the
// route, then the connected route. It is removed in the opposite order.
//
// An interface's own address also has a route, a host prefix of the type `receive`. This route leads to no interface,
// so it is only in the table of routes.
#pragma once

#include "AgentBase/AgentBase.h"
#include "Model/Fib.h"
#include "Model/MountedTable.h"
#include "Model/Vrf.h"

namespace Mirror {
using namespace Model;

class ConnectedRoutes {
 public:
  ConnectedRoutes(Ptr<KuvSharedMem::EntityManager> const& tables, VrfName const& vrf, U32 fecMode, U64& lastFecId);
  void is(IpGenPrefix const& prefix, IntfId intfId);
  void del(IpGenPrefix const& prefix, IntfId intfId);
  void writeAgain();

 private:
  template <class Route, class Connected> struct Family {
    WrittenTable<Route> route;
    WrittenTable<Connected> connected;
    template <class Prefix> void is(Prefix const& prefix, Quarm::Fib::FecId fecId, std::set<IntfId> const& intfIds);
    template <class Prefix> void receiveIs(Prefix const& prefix);
    template <class Prefix> void del(Prefix const& prefix);
  };
  struct Route {
    Quarm::Fib::FecId fecId;
    std::set<IntfId> intfIds;
  };
  void write(IpGenPrefix const& prefix, Route const& route);
  void remove(IpGenPrefix const& prefix, Route const& route);

  U64& lastFecId_;
  std::map<IpGenPrefix, Route> routes_;
  WrittenTable<Quarm::FibGen::ForwardingStatus> forwarding_;
  Family<Quarm::Fib::RouteStatus, Quarm::Fib::ConnectedAndUnderRouteStatus> ip_;
  Family<Quarm::Fib6::RouteStatus, Quarm::Fib6::ConnectedAndUnderRouteStatus> ip6_;
};

}  // namespace Mirror
