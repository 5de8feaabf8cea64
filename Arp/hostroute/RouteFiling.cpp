#include "Arp/hostroute/RouteFiling.h"

namespace Arp {

std::size_t RouteFiling::Hash::operator()(Key const& key) const {
  auto const& bytes = key.addr.bytes().b;
  std::string_view const text(reinterpret_cast<char const*>(bytes.data()), bytes.size());
  return std::hash<std::string_view>()(text) ^ (key.intfId.value() + key.vrfId.value) * 0x9E3779B97F4A7C15;
}

void RouteFiling::routeIs(Key const& key, IpGenPrefix const& prefix) {
  if (attRouteToPrefix(key) == prefix) return;
  routeDel(key);
  attRoutesPerPrefixIs(prefix)->attachedRouteIs(key);
  attRouteToPrefix_.emplace(key, prefix);
}

void RouteFiling::routeDel(Key const& key) {
  auto const filed = attRouteToPrefix_.find(key);
  if (filed == attRouteToPrefix_.end()) return;
  auto const below = attRoutesPerPrefix(filed->second);
  below->attachedRouteDel(key);
  if (below->attachedRoute().empty()) attRoutesPerPrefixDel(filed->second);
  attRouteToPrefix_.erase(filed);
}

Kovnet::IpGenPrefix RouteFiling::attRouteToPrefix(Key const& key) const {
  auto const filed = attRouteToPrefix_.find(key);
  return filed == attRouteToPrefix_.end() ? IpGenPrefix() : filed->second;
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
