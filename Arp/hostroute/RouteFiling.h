// Below which connected route each host route stands.
//
// A neighbour's host route is filed below the route under which the neighbour was last announced, a copy below the
// prefix that is leaked. So all that a change of a prefix concerns is found at once, and a route is found again when
// its neighbour has gone and nothing else tells where it stood. Both directions change together, and only here.
#pragma once

#include <unordered_map>

#include "Model/Routing.h"

namespace Arp {

struct AttachedRoutesPerPrefix : Kuv::Entity {
  KUV_KEY(Kovnet::IpGenPrefix, prefix)
  KUV_SET(Routing::AttachedRouteKey, attachedRoute)  // those of a VRF stand together, in the order of their addresses
};

class RouteFiling : public Kuv::Entity {
 public:
  using Key = Routing::AttachedRouteKey;
  using IpGenPrefix = Kovnet::IpGenPrefix;

  void routeIs(Key const& key, IpGenPrefix const& prefix);  // also from below another prefix
  void routeDel(Key const& key);
  IpGenPrefix attRouteToPrefix(Key const& key) const;  // the default value: not filed
  // A VRF's routes below the prefix whose addresses `within` contains.
  std::vector<Key> routes(Vrf::VrfIdMap::VrfId vrfId, IpGenPrefix const& prefix, IpGenPrefix const& within) const;
  KUV_CHILDREN(IpGenPrefix, AttachedRoutesPerPrefix, attRoutesPerPrefix)

 private:
  struct Hash {
    std::size_t operator()(Key const& key) const;
  };
  std::unordered_map<Key, IpGenPrefix, Hash> attRouteToPrefix_;  // asked at every event
};

}  // namespace Arp
