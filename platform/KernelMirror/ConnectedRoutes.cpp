/*
 * Keeps the interfaces of each prefix in `routes_` and derives the table rows from them. `is` and
 * `del` change the set of interfaces, then write the route as a whole or remove it with its last
 * interface. The ids of forwarding entries come from a counter that the caller owns and shares
 * between VRFs.
 */
#include "KernelMirror/ConnectedRoutes.h"

namespace Mirror {

ConnectedRoutes::ConnectedRoutes(Ptr<KuvSharedMem::EntityManager> const& tables, VrfName const& vrf, U32 fecMode,
                                 U64& lastFecId)
    : lastFecId_(lastFecId),
      forwarding_(tables, forwardingPath(vrf, fecMode)),
      ip_{{tables, vrfPath("routing", "status", vrf)},
          {tables, vrfPath("routing", "connectedAndUnderRouteStatus", vrf)}},
      ip6_{{tables, vrfPath("routing6", "status", vrf)},
           {tables, vrfPath("routing6", "connectedAndUnderRouteStatus", vrf)}} {}

void ConnectedRoutes::is(IpGenPrefix const& prefix, IntfId intfId) {
  auto& route = routes_[prefix];
  // The set is empty only for a new route, so further interfaces keep its id: with the counter at
  // 4, the first interface of a subnet gets id 5, and the second one adds a via to entry 5. A host
  // prefix uses no id.
  if (route.intfIds.empty() && !prefix.isHost()) route.fecId = ++lastFecId_;
  route.intfIds.insert(intfId);
  write(prefix, route);
}

void ConnectedRoutes::del(IpGenPrefix const& prefix, IntfId intfId) {
  auto const route = routes_.find(prefix);
  // An unknown prefix or interface changes nothing.
  if (route == routes_.end() || !route->second.intfIds.erase(intfId)) return;
  if (!route->second.intfIds.empty()) return write(prefix, route->second);
  remove(prefix, route->second);
  routes_.erase(route);
}

void ConnectedRoutes::writeAgain() {
  // The ids stored in `routes_` are used again, so the rows keep their keys.
  for (auto const& [prefix, route] : routes_) write(prefix, route);
}

void ConnectedRoutes::write(IpGenPrefix const& prefix, Route const& route) {
  bool const v4 = prefix.af() == Kovnet::ipv4();
  if (prefix.isHost()) return v4 ? ip_.receiveIs(prefix.v4Prefix()) : ip6_.receiveIs(prefix.v6Prefix());
  Quarm::FibGen::Fec fec{route.fecId, {}};
  for (auto const intfId : route.intfIds) fec.via.push_back({{}, intfId});
  forwarding_->fecDirectIs(fec);
  v4 ? ip_.is(prefix.v4Prefix(), route.fecId, route.intfIds) : ip6_.is(prefix.v6Prefix(), route.fecId, route.intfIds);
}

void ConnectedRoutes::remove(IpGenPrefix const& prefix, Route const& route) {
  prefix.af() == Kovnet::ipv4() ? ip_.del(prefix.v4Prefix()) : ip6_.del(prefix.v6Prefix());
  forwarding_->fecDirectDel(route.fecId);
}

// One template serves both address families, whose rows have different types. `decltype` takes the
// route type from the row without evaluating the lookup.
template <class Route, class Connected> template <class Prefix>
void ConnectedRoutes::Family<Route, Connected>::is(Prefix const& prefix, Quarm::Fib::FecId fecId,
                                                   std::set<IntfId> const& intfIds) {
  using Type = decltype(route->route(prefix).routeType);
  route->routeIs({.key = prefix, .fecId = fecId, .routeType = Type::forward, .preference = 0});
  connected->routeIs({prefix, {intfIds.begin(), intfIds.end()}});
}

template <class Route, class Connected> template <class Prefix>
void ConnectedRoutes::Family<Route, Connected>::receiveIs(Prefix const& prefix) {
  using Type = decltype(route->route(prefix).routeType);
  route->routeIs({.key = prefix, .fecId = {}, .routeType = Type::receive, .preference = 0});
}

template <class Route, class Connected> template <class Prefix>
void ConnectedRoutes::Family<Route, Connected>::del(Prefix const& prefix) {
  connected->routeDel(prefix);
  route->routeDel(prefix);
}

}  // namespace Mirror
