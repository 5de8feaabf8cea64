#include "Arp/input/AddressIntfsSm.h"

#include "Arp/input/Members.h"

namespace Arp::Input {

AddressIntfsSm::AddressIntfsSm(Inputs inputs)
    : Machine("AddressIntfsSm", Kovx::synchronous, inputs.control), in(std::move(inputs)) {
  using namespace Members;
  direct("inputStream", from("input", in.input, vrf, afEntry), &AddressIntfsSm::eventToInputStream);
  output_ = into("output", in.output, vrf, Members::address, intfs);
  start();
}

void AddressIntfsSm::eventToInputStream(String const& vrf, InputConfigKey const& key, MaybeEntry const&,
                                        MaybeEntry const& now) {
  output_.put(vrf, key.addr, key.intfId, now.has_value());
}

}  // namespace Arp::Input
