// Whether a VRF's neighbours have been reviewed since the agent started.
//
// After a restart, the neighbour table still contains the neighbours of the last run. Each neighbour manager compares
// them with the kernel's. It clears the flag of its address family when it starts, and sets the flag when the
// comparison is done. Host routes without a neighbour are removed only after that. With the default engine, the VRF's
// monitors also wait for both flags before they take over the neighbours in the table (ArpReviewedEntriesSm.h).
#pragma once

#include "Kovnet/Types.h"
#include "Kuv/Entity.h"

namespace Arp {

struct ArpReviewedVrf : Kuv::Entity {
  KUV_KEY(Vrf::VrfIdMap::VrfId, vrfId)
  KUV_ATTRIBUTE(bool, v4Reviewed)
  KUV_ATTRIBUTE(bool, v6Reviewed)
  void reviewedIs(Kovnet::AddressFamily af, bool reviewed) {
    af == Kovnet::ipv4() ? v4ReviewedIs(reviewed) : v6ReviewedIs(reviewed);
  }
};
struct ArpReviewedStatus : Kuv::Entity {
  KUV_CHILDREN(Vrf::VrfIdMap::VrfId, ArpReviewedVrf, vrf)
};

}  // namespace Arp
