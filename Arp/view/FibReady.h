// Which VRFs have their routes.
//
// Neighbours are judged against the routes of their VRF, so a VRF's managers must know whether the routing agents have
// finished with them. FibReadyStatus has the names of the VRFs of which they say so. FibReady has a flag for each VRF
// that the agent serves; the VRF's managers hold it and watch it. The agent core keeps the flags equal to the names.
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
  KUV_ATTRIBUTE(bool, shouldWait)  // a VRF's managers start only once the VRF is ready
  KUV_CHILDREN(L3::VrfName, FibReadyVrf, vrf)
};

}  // namespace Arp
