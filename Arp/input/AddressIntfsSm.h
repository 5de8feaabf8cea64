// Last stage of the input pipeline, for each family: on which interfaces an address is configured.
//
// An entry without an interface counts as one on the empty interface. The index follows its input inside every
// notification, so whoever hears of an entry may look its address up.
#pragma once

#include "Arp/input/InputSmTypes.h"
#include "Arp/input/InputTypes.h"

namespace Arp::Input {

class AddressIntfsSm : public Kovx::Machine {
 public:
  struct Inputs {
    Ptr<ConfigPerAf const> input;
    Ptr<AddressIntfsPerAf> output;
    Kovx::SmControl control;
    bool operator==(Inputs const&) const = default;
  } const in;
  explicit AddressIntfsSm(Inputs inputs);

 private:
  void eventToInputStream(String const& vrf, InputConfigKey const& key, MaybeEntry const& old, MaybeEntry const& now);
  Kovx::Into<void, String, IpGenAddr, IntfId> output_;
};

}  // namespace Arp::Input
