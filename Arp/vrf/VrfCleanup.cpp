/*
 * Passes the reviewed rows of one address family to VrfFollower::withdrawIfDead, which decides
 * about each, and reports the end of the review.
 */
#include "Arp/vrf/VrfCleanup.h"

#include "Arp/vrf/VrfFollower.h"

namespace Arp {

namespace {
Ptr<ArpDefReqList> requestAll(VrfId vrfId) {
  auto const reqs = Pelmo::make<ArpDefReqList>();
  reqs->reqIs({vrfId, {}}, false);
  return reqs;
}
}  // namespace

VrfCleanup::VrfCleanup(Inputs inputs)
    : ArpDef(inputs.arpQuarm, inputs.af == Kovnet::ipv6(), requestAll(inputs.vrfId), inputs.clock),
      in(std::move(inputs)) {}

void VrfCleanup::deferredUpdate(Table::ArpEntry const& entry) { in.owner->withdrawIfDead(entry.key); }

// handleCleanup deletes this object, so nothing may follow the call. It takes both arguments by
// value.
void VrfCleanup::reviewComplete() { in.owner->handleCleanup(in.vrfId, in.af); }

}  // namespace Arp
