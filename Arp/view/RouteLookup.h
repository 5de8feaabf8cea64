// Finds the route that covers a neighbour, and tells whether that route needs the neighbour.
//
// A look-up begins with the route of exactly the prefix that it is given, as a rule the trie's longest match of a
// neighbour's address. While the route in hand is invalid it climbs: to the next less specific prefix in the trie, and
// that one's route in the table. What it ends on is described by a RouteInfo. Without a row for the prefix the info has
// the prefix and nothing else; without a valid route at or above it, the null prefix and the null route.
//
// A host route through a dynamic tunnel says nothing of where the neighbour is. Look-ups that know such tunnels begin
// at the route above it.
//
// The tables belong to other agents and change between two steps: a route may come before its FEC, the trie may still
// have a prefix that has left the table, and a row may be damaged, which reads as absent. Each look-up ends with an
// answer.
#pragma once

#include <functional>

#include "Arp/view/AddrSet.h"
#include "Arp/view/RouteInfo.h"
#include "Model/Virtual.h"

namespace Arp {

using ForwardingStatus = Quarm::FibGen::ForwardingStatus;

// The prefix, or the next less specific one, whose route is valid or cannot be read; the null prefix: there is none.
template <class Prefix> Prefix validPrefix(Prefix prefix, typename RoutesOf<Prefix>::Status const& routes,
                                           Routing::PrefixTrie<Prefix> const& trie) {
  for (; !prefix.isNullPrefix(); prefix = trie.findParent(prefix)) {
    typename RoutesOf<Prefix>::Route route;
    auto const found = routes.routeFind(prefix, route);
    if (found == Quarm::Found::unreadable || (found == Quarm::Found::yes && !route.isInvalid())) break;
  }
  return prefix;
}

// The steps. getRoute gives the route of the next less specific prefix, or the null route.
template <class Prefix> typename RoutesOf<Prefix>::Route getRoute(Prefix const& prefix,
                                                                  typename RoutesOf<Prefix>::Status const& routes,
                                                                  Routing::PrefixTrie<Prefix> const& trie);
template <class Prefix> void findValidRoute(RouteInfoOf<Prefix>& info, bool useRouteAbove,
                                            typename RoutesOf<Prefix>::Status const& routes,
                                            Routing::PrefixTrie<Prefix> const& trie);
template <class Prefix> void getRouteAndViaType(RouteInfoOf<Prefix>& info, Kovnet::IpGenPrefix const& prefix,
                                                typename RoutesOf<Prefix>::Status const& routes);
template <class Prefix> void getViaType(RouteInfoOf<Prefix>& info, typename RoutesOf<Prefix>::Route const& route) {
  info.v6Via = RoutesOf<Prefix>::v6ViaOf(route);
}
Fec makeArpFec(Quarm::FibGen::Fec const& fec);
template <class Prefix> void getViaInfoFromFec(RouteInfoOf<Prefix>& info, Quarm::FibGen::Fec const& fec);

// Whether the info's FEC leads through a dynamic tunnel; intf is then the tunnel's interface.
template <class Info> bool dynamicTunnelIntfPresent(Info const& info, Kovnet::IntfId& intf) {
  for (auto const& via : info.fec.vias) {
    if (!Kovnet::DynamicTunnelIntfId::isDynamicTunnelIntfId(via.intfId)) continue;
    intf = via.intfId;
    return true;
  }
  return false;
}
template <class Prefix> using TunnelTest = std::function<bool(RouteInfoOf<Prefix> const& info, Kovnet::IntfId& intf)>;

// The whole look-up. The first begins with the route that the caller has found for the prefix, and leaves that route's
// FEC in the info; the second finds it, and gives the FEC of the route that it ends on. Without a tunnel test all
// tunnels count as ordinary interfaces.
template <class Prefix>
RouteInfoOf<Prefix> lookUpRoute(Kovnet::IpGenPrefix const& prefix, typename RoutesOf<Prefix>::Status const& routes,
                                typename RoutesOf<Prefix>::Route const& route, ForwardingStatus const& fecs,
                                Routing::PrefixTrie<Prefix> const& trie, TunnelTest<Prefix> const& throughTunnel);
template <class Prefix>
RouteInfoOf<Prefix> lookUpRouteAndFec(Kovnet::IpGenPrefix const& prefix,
                                      typename RoutesOf<Prefix>::Status const& routes, ForwardingStatus const& fecs,
                                      Routing::PrefixTrie<Prefix> const& trie, TunnelTest<Prefix> const& throughTunnel);

template <class Prefix> RouteInfoOf<Prefix> getRouteInfoWoAdjToPrefix(Kovnet::IpGenPrefix const& prefix,
                                                                      typename RoutesOf<Prefix>::Status const& routes,
                                                                      typename RoutesOf<Prefix>::Route const& route,
                                                                      ForwardingStatus const& fecs,
                                                                      Routing::PrefixTrie<Prefix> const& trie) {
  return lookUpRoute<Prefix>(prefix, routes, route, fecs, trie, {});
}
template <class Prefix>
RouteInfoOf<Prefix> getRouteAndFecInfoWoAdjToPrefix(Kovnet::IpGenPrefix const& prefix,
                                                    typename RoutesOf<Prefix>::Status const& routes,
                                                    ForwardingStatus const& fecs,
                                                    Routing::PrefixTrie<Prefix> const& trie) {
  return lookUpRouteAndFec<Prefix>(prefix, routes, fecs, trie, {});
}
inline RouteInfo getRouteInfoOnlyFromQuarm(Kovnet::IpGenPrefix const& prefix, Quarm::Fib::RouteStatus const& routes,
                                           Quarm::Fib::Route const& route, ForwardingStatus const& fecs,
                                           Routing::Trie const& trie) {
  return lookUpRoute<Kovnet::Prefix>(prefix, routes, route, fecs, trie, dynamicTunnelIntfPresent<RouteInfo>);
}

// Whether the route needs this neighbour for one of its vias: as the next hop of a host route, as any host on an
// interface without next hop, or because the host-inject configuration keeps it.
template <class Prefix> bool isArpEntryRequired(IntfIp const& neighbor, RouteInfoOf<Prefix> const& info,
                                                Kovnet::IntfId viaIntf, Kovnet::IpGenAddr const& viaHop,
                                                bool isPrefixHostRoute,
                                                Kuv::Ptr<HostInject::HostInjectConfig const> const& hostInject);
// Whether the configuration keeps a neighbour that the route does not need: the route has the length that the entry
// names, and is less preferred than the neighbour's host route. No configuration: not enabled.
template <class Prefix> bool hostInjectOverrides(RouteInfoOf<Prefix> const& info, Kovnet::IntfId intf,
                                                 Kovnet::IpGenAddr const& addr,
                                                 Kuv::Ptr<HostInject::HostInjectConfig const> const& hostInject);

}  // namespace Arp
