// Finds the route that covers a neighbour, and decides whether this route needs the neighbour.
//
// A lookup starts with the route of exactly the given prefix, which is usually the trie's longest match for a
// neighbour's address. If this route is invalid, the lookup continues with the parent route: the next less specific
// prefix in the trie, and the route that the table has for it. The result is a RouteInfo for the first valid route. If
// the table has no row for the given prefix, the RouteInfo contains only the prefix. If no valid route is found, it
// contains the null prefix and the null route.
//
// A host route through a dynamic tunnel doesn't say where the neighbour is. A lookup that checks for such tunnels uses
// the parent route instead.
//
// The tables belong to other agents, and change independently: a route can appear before its FEC, and the trie can
// still contain a prefix that was removed from the table. A damaged row is treated as missing. In all these cases, the
// lookup returns a result.
#pragma once

#include <functional>

#include "Arp/view/AddrSet.h"
#include "Arp/view/RouteInfo.h"
#include "Model/Virtual.h"

namespace Arp {

using ForwardingStatus = Quarm::FibGen::ForwardingStatus;

// Returns the prefix if its route is valid or can't be read, otherwise the nearest parent prefix for which this is
// true. Returns the null prefix if there is none.
template <class Prefix> Prefix validPrefix(Prefix prefix, typename RoutesOf<Prefix>::Status const& routes,
                                           Routing::PrefixTrie<Prefix> const& trie) {
  for (; !prefix.isNullPrefix(); prefix = trie.findParent(prefix)) {
    typename RoutesOf<Prefix>::Route route;
    auto const found = routes.routeFind(prefix, route);
    if (found == Quarm::Found::unreadable || (found == Quarm::Found::yes && !route.isInvalid())) break;
  }
  return prefix;
}

// The steps of a lookup. getRoute returns the parent route of the prefix, or the null route.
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

// Whether the FEC leads through a dynamic tunnel. If so, intf is set to the tunnel's interface.
template <class Info> bool dynamicTunnelIntfPresent(Info const& info, Kovnet::IntfId& intf) {
  for (auto const& via : info.fec.vias) {
    if (!Kovnet::DynamicTunnelIntfId::isDynamicTunnelIntfId(via.intfId)) continue;
    intf = via.intfId;
    return true;
  }
  return false;
}
template <class Prefix> using TunnelTest = std::function<bool(RouteInfoOf<Prefix> const& info, Kovnet::IntfId& intf)>;

// The complete lookup. lookUpRoute starts with the route that the caller has found for the prefix, and always returns
// the FEC of that route. lookUpRouteAndFec finds the first route itself, and returns the FEC of the resulting route.
// Without a tunnel test, tunnels are treated as ordinary interfaces.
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

// Whether the route needs this neighbour for the given via. A host route needs its next hop, and a via without a next
// hop needs all hosts on its interface. The host-inject configuration can keep other neighbours.
template <class Prefix> bool isArpEntryRequired(IntfIp const& neighbor, RouteInfoOf<Prefix> const& info,
                                                Kovnet::IntfId viaIntf, Kovnet::IpGenAddr const& viaHop,
                                                bool isPrefixHostRoute,
                                                Kuv::Ptr<HostInject::HostInjectConfig const> const& hostInject);
// Whether the host-inject configuration keeps a neighbour that the route doesn't need. It does if the route's prefix
// has the length that the configuration entry names, and the route is less preferred than the neighbour's host route.
// hostInject may be null.
template <class Prefix> bool hostInjectOverrides(RouteInfoOf<Prefix> const& info, Kovnet::IntfId intf,
                                                 Kovnet::IpGenAddr const& addr,
                                                 Kuv::Ptr<HostInject::HostInjectConfig const> const& hostInject);

}  // namespace Arp
