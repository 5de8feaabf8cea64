/*
 * Asks the table review for all of the VRF's entries, at once or when both reviewed flags are set.
 */
#include "Arp/liveness/ArpReviewedEntriesSm.h"

namespace Arp {

ArpReviewedEntriesSm::ArpReviewedEntriesSm(Inputs inputs) : in(std::move(inputs)) {
  tableReviewIs({this, in.arpQuarm, in.clock});
  if (in.waits) {
    watch(in.arpReviewedVrf, &ArpReviewedVrf::v4ReviewedChanged, &ArpReviewedEntriesSm::handleReviewed);
    watch(in.arpReviewedVrf, &ArpReviewedVrf::v6ReviewedChanged, &ArpReviewedEntriesSm::handleReviewed);
  }
  // Flags that were set before the watches existed cause no change, so the state is evaluated once
  // here.
  handleReviewed();
}

void ArpReviewedEntriesSm::handleReviewed() {
  auto const& vrf = *in.arpReviewedVrf;
  TRACE(8, "vrfId {} v4Reviewed {} v6Reviewed {}", vrf.vrfId(), vrf.v4Reviewed(), vrf.v6Reviewed());
  if (!in.waits || (vrf.v4Reviewed() && vrf.v6Reviewed())) tableReview()->show({vrf.vrfId(), {}});
}

}  // namespace Arp
