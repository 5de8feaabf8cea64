// The connected routes of one VRF: a prefix, and the interfaces with an address in it.
//
// Each stands in three tables: the connected routes, the routes, and the forwarding entries, where a route's entry has
// one via for each interface. They are written from the entry up and removed from the route down.
//
// The host prefix of an interface's own address is a route that ends here (receive). It leads through no interface, so
// it stands in the table of routes alone.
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
