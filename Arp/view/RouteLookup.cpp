#include "Arp/view/RouteLookup.h"

#include "Brisktrace/Trace.h"

namespace Arp {
namespace {

Pelmo::TraceScope const traceScope("Arp", "");

constexpr std::size_t maxVias = 600;

template <class Prefix> typename RoutesOf<Prefix>::Route nullRoute() {
  typename RoutesOf<Prefix>::Route route;
  route.key = Prefix({}, 255);
  return route;
}

}  // namespace

template <class Prefix> typename RoutesOf<Prefix>::Route getRoute(Prefix const& prefix,
                                                                  typename RoutesOf<Prefix>::Status const& routes,
                                                                  Routing::PrefixTrie<Prefix> const& trie) {
  TRACE(8, "for prefix {}", prefix);
  if (prefix.len() == 0) return nullRoute<Prefix>();
  auto const above = trie.longestMatch(prefix.parent());
  if (above.isNullPrefix()) {
    TRACE(7, "there is no route less specific than {}", prefix);
    return nullRoute<Prefix>();
  }
  auto const route = routes.route(above);
  if (route.key == above) return route;
  TRACE(0, "no route for {} which should have one", above);
  return nullRoute<Prefix>();
}

template <class Prefix> void findValidRoute(RouteInfoOf<Prefix>& info, bool useRouteAbove,
                                            typename RoutesOf<Prefix>::Status const& routes,
                                            Routing::PrefixTrie<Prefix> const& trie) {
  TRACE(6, "for route {}", info.route.key);
  auto route = useRouteAbove ? getRoute(RoutesOf<Prefix>::prefix(info.prefix), routes, trie) : info.route;
  while (!route.key.isNullPrefix() && route.isInvalid()) {
    TRACE(9, "invalid route for {}", route.key);
    route = getRoute(route.key, routes, trie);
  }
  if (route == info.route) return;
  TRACE(6, "new valid route for {}", route.key);
  info.prefix = route.key;
  info.route = route;
  info.originalFec = info.fec;
  getViaType(info, route);
}

template <class Prefix> void getRouteAndViaType(RouteInfoOf<Prefix>& info, Kovnet::IpGenPrefix const& prefix,
                                                typename RoutesOf<Prefix>::Status const& routes) {
  TRACE(8, "for route {}", prefix);
  info.prefix = prefix;
  if (prefix.isNullPrefix()) return;
  info.route = routes.route(RoutesOf<Prefix>::prefix(prefix));
  if (info.route == typename RoutesOf<Prefix>::Route()) {
    TRACE(6, "route not found for {}", prefix);
    return;
  }
  if (info.route.fecId != Quarm::Fib::FecId()) getViaType(info, info.route);
  TRACE(6, "route {} has fecId {}", prefix, info.route.fecId);
}

Fec makeArpFec(Quarm::FibGen::Fec const& fec) {
  TRACE(6, "for fecId {}", fec.fecId);
  Fec result;
  result.fecId = fec.fecId;
  if (!fec) return result;
  if (fec.via.size() > maxVias)
    TRACE(1, "fecId {} has {} vias, using the first {}", fec.fecId, fec.via.size(), maxVias);
  for (std::size_t i = 0; i < std::min(fec.via.size(), maxVias); ++i) {
    if (fec.via[i].intfId != Kovnet::IntfId()) result.vias.push_back(fec.via[i]);
  }
  result.len = static_cast<std::uint16_t>(result.vias.size());
  return result;
}

template <class Prefix> void getViaInfoFromFec(RouteInfoOf<Prefix>& info, Quarm::FibGen::Fec const& fec) {
  if (!fec) TRACE(6, "FEC missing for route for {}", info.prefix);
  info.fec = makeArpFec(fec);
}

template <class Prefix>
RouteInfoOf<Prefix> lookUpRoute(Kovnet::IpGenPrefix const& prefix, typename RoutesOf<Prefix>::Status const& routes,
                                typename RoutesOf<Prefix>::Route const& route, ForwardingStatus const& fecs,
                                Routing::PrefixTrie<Prefix> const& trie, TunnelTest<Prefix> const& throughTunnel) {
  RouteInfoOf<Prefix> info;
  info.prefix = prefix;
  if (prefix.isNullPrefix() || Kovnet::IpGenPrefix(route.key) != prefix) return info;
  info.route = route;
  if (route == typename RoutesOf<Prefix>::Route()) {
    TRACE(6, "route not found for {}", prefix);
  } else {
    TRACE(6, "route for {} has fecId {}", prefix, route.fecId);
    getViaInfoFromFec(info, fecs.fecDirect(route.fecId));
  }
  Kovnet::IntfId tunnel;
  if (throughTunnel && prefix.isHost() && throughTunnel(info, tunnel)) {
    TRACE(6, "using route above for {} on {} with fecId {} ( info fecId {} ) ", prefix, tunnel, route.fecId,
          info.fec.fecId);
    info.usedRouteAbove = true;
  }
  findValidRoute(info, info.usedRouteAbove, routes, trie);
  return info;
}

template <class Prefix> RouteInfoOf<Prefix> lookUpRouteAndFec(Kovnet::IpGenPrefix const& prefix,
                                                              typename RoutesOf<Prefix>::Status const& routes,
                                                              ForwardingStatus const& fecs,
                                                              Routing::PrefixTrie<Prefix> const& trie,
                                                              TunnelTest<Prefix> const& throughTunnel) {
  RouteInfoOf<Prefix> first;
  getRouteAndViaType(first, prefix, routes);
  auto info = lookUpRoute(prefix, routes, first.route, fecs, trie, throughTunnel);
  if (info.route != first.route) getViaInfoFromFec(info, fecs.fecDirect(info.route.fecId));
  return info;
}

template <class Prefix> bool isArpEntryRequired(IntfIp const& neighbor, RouteInfoOf<Prefix> const& info,
                                                Kovnet::IntfId viaIntf, Kovnet::IpGenAddr const& viaHop,
                                                bool isPrefixHostRoute,
                                                Kuv::Ptr<HostInject::HostInjectConfig const> const& hostInject) {
  bool const isNexthop = isPrefixHostRoute && neighbor.ipAddr == viaHop;
  bool const anyHost = viaHop.isUnspecified() || !(viaHop.isV4() || viaHop.isV6());
  bool const required = (neighbor.intfId == viaIntf && (isNexthop || anyHost)) ||
                        hostInjectOverrides(info, neighbor.intfId, neighbor.ipAddr, hostInject);
  TRACE(6, "ip {} on {} viaHop {} isArpRequired {}", neighbor.ipAddr, neighbor.intfId, viaHop, required);
  return required;
}

namespace {

// The first entry whose prefix contains the address. 0.0.0.0/0 and ::/0 are only used if no other prefix does.
HostInject::HostInjectIntfConfig hostInjectEntry(HostInject::HostInjectConfig const& hostInject, Kovnet::IntfId intf,
                                                 Kovnet::IpGenAddr const& addr) {
  HostInject::HostInjectIntfConfig match;
  for (auto const& [key, entry] : hostInject.config().from({intf, Kovnet::IpGenPrefix()})) {
    if (key.intfId != intf) break;
    if (!key.prefix.contains(addr)) continue;
    match = entry;
    if (!key.prefix.isDefaultRoutePrefix()) break;
  }
  return match;
}

}  // namespace

template <class Prefix> bool hostInjectOverrides(RouteInfoOf<Prefix> const& info, Kovnet::IntfId intf,
                                                 Kovnet::IpGenAddr const& addr,
                                                 Kuv::Ptr<HostInject::HostInjectConfig const> const& hostInject) {
  if (!hostInject || hostInject->config().empty()) {
    TRACE(6, "ip {} on {} not enabled for HostInject", addr, intf);
    return false;
  }
  auto const entry = hostInjectEntry(*hostInject, intf, addr);
  if (entry == HostInject::HostInjectIntfConfig()) {
    TRACE(6, "config prefix match not found for ip {} on {}", addr, intf);
    return false;
  }
  if (info.prefix.len() != entry.matchLength) {
    TRACE(6, "config prefix match length {} not the same as for the conflicting route for {}", entry.matchLength,
          info.prefix);
    return false;
  }
  if (info.route.preference <= entry.hostRoutePreference) {
    TRACE(6, "conflicting route's preference {} for {} is more preferred than host route's preference {}",
          info.route.preference, info.prefix, entry.hostRoutePreference);
    return false;
  }
  TRACE(6,
        "not deleting since conflicting route's preference {} for {} is less preferred than host route's preference {}",
        info.route.preference, info.prefix, entry.hostRoutePreference);
  return true;
}

#define ARP_ROUTE_LOOKUP(P)                                                                                           \
  template RoutesOf<P>::Route getRoute(P const&, RoutesOf<P>::Status const&, RoutesOf<P>::Trie const&);               \
  template void findValidRoute(RouteInfoOf<P>&, bool, RoutesOf<P>::Status const&, RoutesOf<P>::Trie const&);          \
  template void getRouteAndViaType(RouteInfoOf<P>&, Kovnet::IpGenPrefix const&, RoutesOf<P>::Status const&);          \
  template void getViaInfoFromFec(RouteInfoOf<P>&, Quarm::FibGen::Fec const&);                                        \
  template RouteInfoOf<P> lookUpRoute(Kovnet::IpGenPrefix const&, RoutesOf<P>::Status const&,                         \
                                      RoutesOf<P>::Route const&, ForwardingStatus const&, RoutesOf<P>::Trie const&,   \
                                      TunnelTest<P> const&);                                                          \
  template RouteInfoOf<P> lookUpRouteAndFec(Kovnet::IpGenPrefix const&, RoutesOf<P>::Status const&,                   \
                                            ForwardingStatus const&, RoutesOf<P>::Trie const&, TunnelTest<P> const&); \
  template bool isArpEntryRequired(IntfIp const&, RouteInfoOf<P> const&, Kovnet::IntfId, Kovnet::IpGenAddr const&,    \
                                   bool, Kuv::Ptr<HostInject::HostInjectConfig const> const&);                        \
  template bool hostInjectOverrides(RouteInfoOf<P> const&, Kovnet::IntfId, Kovnet::IpGenAddr const&,                  \
                                    Kuv::Ptr<HostInject::HostInjectConfig const> const&);
ARP_ROUTE_LOOKUP(Kovnet::Prefix)
ARP_ROUTE_LOOKUP(Kovnet::Ip6Prefix)

}  // namespace Arp
