#include "Arp/hostroute/RouteFiling.h"

namespace Arp {

void RouteFiling::routeIs(Key const& key, IpGenPrefix const& prefix) {
  if (prefixOf(key) == prefix) return;
  routeDel(key);
  attRoutesPerPrefixIs(prefix)->attachedRouteIs(key);
  attRouteToPrefixIs(key, prefix);
}

void RouteFiling::routeDel(Key const& key) {
  auto const prefix = attRouteToPrefixDel(key);
  auto const below = attRoutesPerPrefix(prefix);
  if (!below) return;
  below->attachedRouteDel(key);
  if (below->attachedRoute().empty()) attRoutesPerPrefixDel(prefix);
}

std::vector<RouteFiling::Key> RouteFiling::routes(Vrf::VrfIdMap::VrfId vrfId, IpGenPrefix const& prefix,
                                                  IpGenPrefix const& within) const {
  std::vector<Key> found;
  auto const below = attRoutesPerPrefix(prefix);
  if (!below) return found;
  for (auto const& key : below->attachedRoute().from({vrfId, within.ipGenAddr(), Kovnet::IntfId(0)})) {
    if (key.vrfId != vrfId || !within.contains(key.addr)) break;
    found.push_back(key);
  }
  return found;
}

}  // namespace Arp
