// The IPv6 link-local neighbours of each VRF, filed under their interfaces.
//
// A link-local address is only valid on its interface, and the same address can belong to different hosts on several
// interfaces of a VRF. So these neighbours are filed under their interface, while all others are filed under a route.
// The agent has two such sets: "dynamic" contains all published neighbours, including static ones, "static" all
// configured neighbours. The default VRF has the id 0.
#pragma once

#include "Kovnet/Types.h"
#include "Kuv/Entity.h"

namespace Arp {

struct LinkLocalPerIntf : Kuv::Entity {
  KUV_KEY(Kovnet::IntfId, intfId)
  KUV_SET(Kovnet::IpGenAddr, linkLocal)
};
struct IntfLinkLocalSet : Kuv::Entity {
  KUV_KEY(Vrf::VrfIdMap::VrfId, vrfId)
  KUV_CHILDREN(Kovnet::IntfId, LinkLocalPerIntf, linkLocalsPerIntf)
};
struct AllVrfsLinkLocal : Kuv::Entity {
  KUV_CHILDREN(Vrf::VrfIdMap::VrfId, IntfLinkLocalSet, linkLocalsPerVrf)
};

}  // namespace Arp
