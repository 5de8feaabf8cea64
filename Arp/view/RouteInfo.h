// The route that covers a neighbour, with its next hops and interfaces.
//
// A lookup (RouteLookup.h) returns a RouteInfo: the prefix, its route, the route's FEC, and whether another route was
// found first. Managers store and compare these values. So they are plain copies, which don't change with the tables.
//
// Both address families use the same template, with their prefix type as its parameter. RoutesOf<Prefix> contains the
// differences.
#pragma once

#include <algorithm>

#include "Model/Fib.h"
#include "Model/Routing.h"

namespace Arp {

// A FEC with those of its vias that have an interface. For an index that is out of range or was never set, via()
// returns an empty via.
struct Fec {
  using Via = Quarm::Fib::GenVia;

  Quarm::Fib::FecId fecId;
  std::vector<Via> vias;
  std::uint16_t len = 0;  // number of vias

  Via via(std::size_t index) const { return index < vias.size() ? vias[index] : Via(); }
  void viaIs(std::size_t index, Via const& via);
  Via viaDel(std::size_t index);  // leaves an empty via in its place
  void viaDelAll() { std::fill(vias.begin(), vias.end(), Via()); }

  explicit operator bool() const { return *this != Fec(); }
  bool operator==(Fec const& other) const;
  std::strong_ordering operator<=>(Fec const& other) const;  // by id, vias, len
  KUV_FIELDS(fecId, vias, len)
};

template <class Prefix> struct RoutesOf;
template <> struct RoutesOf<Kovnet::Prefix> {
  using Route = Quarm::Fib::Route;
  using Status = Quarm::Fib::RouteStatus;
  using Trie = Routing::Trie;
  static constexpr bool v6Via = false;  // unless the route says otherwise
  static bool v6ViaOf(Route const& route) {
    return Quarm::Fib::RouteTypeAndAdjacency{route.routeType, route.fecId}.isV4OverV6Nexthop();
  }
  static Kovnet::Prefix prefix(Kovnet::IpGenPrefix const& prefix) { return prefix.v4Prefix(); }
};
template <> struct RoutesOf<Kovnet::Ip6Prefix> {
  using Route = Quarm::Fib6::Route;
  using Status = Quarm::Fib6::RouteStatus;
  using Trie = Routing6::Trie;
  static constexpr bool v6Via = true;
  static bool v6ViaOf(Route const& route) {
    return !Quarm::Fib6::RouteTypeAndAdjacency{route.routeType, route.fecId}.isV6OverV4Nexthop();
  }
  static Kovnet::Ip6Prefix prefix(Kovnet::IpGenPrefix const& prefix) { return prefix.v6Prefix(); }
};

template <class Prefix> struct RouteInfoOf {
  Kovnet::IpGenPrefix prefix;
  typename RoutesOf<Prefix>::Route route;
  Fec fec;
  bool v6Via = RoutesOf<Prefix>::v6Via;  // the next hops are IPv6
  bool usedRouteAbove = false;           // the host route leads through a dynamic tunnel, so its parent route is used
  Fec originalFec;                       // of the route that was found first, if another one is used

  explicit operator bool() const { return *this != RouteInfoOf(); }
  bool operator==(RouteInfoOf const&) const = default;
  KUV_FIELDS(prefix, route, fec, v6Via, usedRouteAbove, originalFec)
};
using RouteInfo = RouteInfoOf<Kovnet::Prefix>;
using Route6Info = RouteInfoOf<Kovnet::Ip6Prefix>;

enum class ArpRouteType : std::uint8_t { hostRoute, fibRoute, noArp };
struct ArpRouteTrack {
  enum class EventId : std::uint8_t { addAttachedRoute, deleteAttachedRoute };
  bool operator==(ArpRouteTrack const&) const = default;
};

}  // namespace Arp
