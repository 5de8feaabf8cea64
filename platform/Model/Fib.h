// Declares the routes and forwarding entries that the forwarding agents publish.
//
// A route refers to its forwarding entry (FEC) by id. The forwarding entry lists the vias, each with a next hop and an
// interface. A route for which isInvalid() returns true counts as no route. The default value, which a failed lookup
// returns, is such a route. Connected routes are in tables of their own, together with their interfaces. These tables
// can also contain "under" routes, which the agent treats like connected ones.
#pragma once

#include "Model/Model.h"

namespace Routing::Fib {
enum class RouteType : std::uint8_t { none, receive, receiveBroadcast, receiveVirtual, forward, forwardV6, unusable };
}  // namespace Routing::Fib

namespace Routing6::Fib {
enum class RouteType : std::uint8_t { none, receive, forward = 4, forwardV4, unusable };
}  // namespace Routing6::Fib

namespace Quarm::Fib {
using namespace Model;

KUV_NUMBER(FecId, U64);  // 0: none

struct GenVia {
  IpGenAddr hop;  // empty or all zeros: no gateway
  IntfId intfId;  // may be empty
  KUV_VALUE(GenVia, hop, intfId)
};

template <class P, class Type> struct FibRoute {
  P key;
  FecId fecId;
  Type routeType{};
  U8 preference = 0;
  bool isInvalid() const { return routeType == Type::none || routeType == Type::unusable; }
  KUV_VALUE(FibRoute, key, fecId, routeType, preference)
};

template <class P> struct Connected {
  P key;
  std::vector<IntfId> intfId;  // sorted
  KUV_VALUE(Connected, key, intfId)
};

// Written by Vorta::FecModeSm. 1: each VRF has its own FECs, 2: all VRFs share one table
struct FecModeStatus : Kuv::Entity {
  KUV_NAMED(FecModeStatus)
  KUV_ATTRIBUTE(U32, fecMode)
};

}  // namespace Quarm::Fib

namespace Quarm {
struct Nexthop {
  Kovnet::IpGenAddr key;
  Kovnet::IntfId intfId;
  KUV_VALUE(Nexthop, key, intfId)
};
}  // namespace Quarm

namespace Quarm::Fib {
using ::Routing::Fib::RouteType;
using Route = FibRoute<Prefix, RouteType>;
using ConnectedAndUnderRoute = Connected<Prefix>;

// Written by the mirror
struct RouteStatus : Quarm::Table {
  using Table::Table;
  QUARM_ROWS(Route, route)
  QUARM_ROWS(Nexthop, nextHop)
};

// Written by the mirror
struct ConnectedAndUnderRouteStatus : Quarm::Table {
  using Table::Table;
  QUARM_ROWS(ConnectedAndUnderRoute, route)
};

struct RouteTypeAndAdjacency {
  RouteType routeType;
  FecId fecId;
  bool isV4OverV6Nexthop() const { return routeType == RouteType::forwardV6; }
};

}  // namespace Quarm::Fib

namespace Quarm::Fib6 {
using namespace Model;

using ::Routing6::Fib::RouteType;
using Route = Fib::FibRoute<Ip6Prefix, RouteType>;
using ConnectedAndUnderRoute = Fib::Connected<Ip6Prefix>;

// Written by the mirror
struct RouteStatus : Quarm::Table {
  using Table::Table;
  QUARM_ROWS(Route, route)
  QUARM_ROWS(Nexthop, nextHop)
};

// Written by the mirror
struct ConnectedAndUnderRouteStatus : Quarm::Table {
  using Table::Table;
  QUARM_ROWS(ConnectedAndUnderRoute, route)
};

struct RouteTypeAndAdjacency {
  RouteType routeType;
  Fib::FecId fecId;
  bool isV6OverV4Nexthop() const { return routeType == RouteType::forwardV4; }
};

}  // namespace Quarm::Fib6

namespace Quarm::FibGen {
using namespace Model;

struct Fec {
  Fib::FecId fecId;
  std::vector<Fib::GenVia> via;  // at most 600
  explicit operator bool() const { return fecId != Fib::FecId(); }
  KUV_VALUE(Fec, fecId, via)
};

// Written by the mirror
struct ForwardingStatus : Quarm::Table {
  using Table::Table;
  QUARM_ROWS(Fec, fecDirect)
};

}  // namespace Quarm::FibGen
