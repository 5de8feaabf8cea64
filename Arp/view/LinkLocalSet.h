// The IPv6 link-local neighbours of each interface of each VRF.
//
// A link-local address means something only together with its interface, and the same one may answer on several
// interfaces of a VRF. So these neighbours are not found below a route, as all others are, but below their interface.
// The agent has two such sets: "dynamic" is all that are published, static ones too, and "static" all that are
// configured. The default VRF has the id 0.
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
