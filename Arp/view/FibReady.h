// Which VRFs have their routes.
//
// Neighbours are checked against the routes of their VRF, so a VRF's managers must know whether the routing agents have
// published all of these routes. FibReadyStatus lists the VRFs for which the routing agents report this. FibReady has a
// flag for each VRF that the agent serves, which always agrees with the list. The VRF's managers watch this flag.
#pragma once

#include "Kovnet/Types.h"
#include "Kuv/Entity.h"

namespace Arp {

struct FibReadyStatus : Kuv::Entity {
  KUV_SET(L3::VrfName, vrf)
};

struct FibReadyVrf : Kuv::Entity {
  KUV_KEY(L3::VrfName, vrfName)
  KUV_ATTRIBUTE(bool, ready)
};
struct FibReady : Kuv::Entity {
  KUV_ATTRIBUTE(bool, shouldWait)  // the active managers of a VRF start only when the VRF is ready
  KUV_CHILDREN(L3::VrfName, FibReadyVrf, vrf)
};

}  // namespace Arp
