// Files each host route under the route that covers it.
//
// A neighbour's own host route is filed under the route that the neighbour's manager last sent with it, and a copy
// under the leaked prefix. So the host routes that a changed prefix affects are found quickly. When a neighbour has
// gone, only this class still knows under which route it was. The host routes of neighbours that need no route aren't
// filed. The maps in both directions always change together, and only here.
#pragma once

#include <unordered_map>

#include "Model/Routing.h"

namespace Arp {

struct AttachedRoutesPerPrefix : Kuv::Entity {
  KUV_KEY(Kovnet::IpGenPrefix, prefix)
  KUV_SET(Routing::AttachedRouteKey, attachedRoute)  // ordered by VRF, then by address
};

class RouteFiling : public Kuv::Entity {
 public:
  using Key = Routing::AttachedRouteKey;
  using IpGenPrefix = Kovnet::IpGenPrefix;

  void routeIs(Key const& key, IpGenPrefix const& prefix);  // adds the route, or moves it from another prefix
  void routeDel(Key const& key);
  IpGenPrefix attRouteToPrefix(Key const& key) const;  // the default value: not filed
  // The VRF's host routes that are filed under the prefix and have an address in `within`.
  std::vector<Key> routes(Vrf::VrfIdMap::VrfId vrfId, IpGenPrefix const& prefix, IpGenPrefix const& within) const;
  KUV_CHILDREN(IpGenPrefix, AttachedRoutesPerPrefix, attRoutesPerPrefix)

 private:
  struct Hash {
    std::size_t operator()(Key const& key) const;
  };
  std::unordered_map<Key, IpGenPrefix, Hash> attRouteToPrefix_;  // a hash map, because every event reads it
};

}  // namespace Arp
