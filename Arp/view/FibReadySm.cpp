/*
 * Carries each VRF's ready flag from the input directory to the output set through a queued
 * stream, whose handler translates the directory's text key into a VRF name.
 */
#include "Arp/view/FibReadySm.h"

#include "Kovx/Paths.h"
#include "Model/Virtual.h"

namespace Arp {

namespace {
KOVX_MEMBER(vrf)
KOVX_MEMBER(vrfReady)
}  // namespace

FibReadySm::FibReadySm(Inputs inputs)
    : Machine("FibReadySm", Kovx::asynchronous, inputs.control, "Arp"), in(std::move(inputs)) {
  queued("inputStream", from("input", in.input, Kovx::entityPtr<TormelReady::FibReady>, vrfReady),
         &FibReadySm::eventToInputStream);
  output_ = into("output", in.output, vrf);
  start();
}

void FibReadySm::eventToInputStream(Kuv::String const& vrf, Kuv::Optional<bool> const&,
                                    Kuv::Optional<bool> const& now) {
  TRACE(8, "FibReadySm::inputStream => vrf {} ready {}", vrf, now);
  if (auto const vrfName = L3::VrfName::fromText(vrf)) {
    // A flag without a value counts as false, so it never gets its VRF listed.
    output_.put(*vrfName, now.value_or(false));
  } else {
    TRACE(1, "a vrf name has {} bytes", vrf.size());
  }
}

}  // namespace Arp
