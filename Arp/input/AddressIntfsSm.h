// Maps each address to the interfaces on which it is configured. This is the last stage of the input pipeline, one for
// each address family.
//
// An entry without an interface is listed under the empty interface id. The map is updated immediately when an entry
// changes, before other watchers of the entry are notified. So these watchers can look the address up here.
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
