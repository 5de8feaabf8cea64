#include "Arp/input/InputConfigSplitSm.h"

#include "Arp/input/Members.h"

namespace Arp::Input {

InputConfigSplitSm::InputConfigSplitSm(Inputs inputs)
    : Machine("InputConfigSplitSm", Kovx::synchronous, inputs.control), in(std::move(inputs)) {
  using namespace Members;
  direct("v4Stream", from("input", in.input, vrf, ipv4), &InputConfigSplitSm::eventToV4Stream);
  direct("v6Stream", from("input", in.input, vrf, ipv6), &InputConfigSplitSm::eventToV6Stream);
  v4_ = into("outputV4", in.outputV4, vrf, afEntry);
  v6_ = into("outputV6", in.outputV6, vrf, afEntry);
  start();
}

void InputConfigSplitSm::eventToV4Stream(String const& vrf, InputConfigKey const& key, MaybeEntry const&,
                                         MaybeEntry const& now) {
  v4_.put(vrf, key, now);
}

void InputConfigSplitSm::eventToV6Stream(String const& vrf, InputConfigKey const& key, MaybeEntry const&,
                                         MaybeEntry const& now) {
  v6_.put(vrf, key, now);
}

}  // namespace Arp::Input
