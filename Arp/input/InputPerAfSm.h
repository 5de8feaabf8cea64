// Keeps a family's view pointing at the pipeline's output.
//
// The output has a VRF only while there are entries in it; the view has one for as long as the agent serves it. A VRF
// of the view points to the output's entries and index of that name, or to new, empty ones while there are none. It is
// bound inside the call that adds it.
#pragma once

#include "Arp/input/InputTypes.h"
#include "Kuv/StateMachine.h"

namespace Arp::Input {

class InputPerAfSm : public Kuv::StateMachine {
 public:
  struct Inputs {
    Ptr<ConfigPerAf const> configPerAf;
    Ptr<AddressIntfsPerAf const> addressIntfsPerAf;
    Ptr<InputPerAf> inputPerAf;  // empty at the start
    bool operator==(Inputs const&) const = default;
  } const in;
  explicit InputPerAfSm(Inputs inputs);

 private:
  void handleConfigPerAfVrf(String const& name);
  void handleAddressIntfsPerAfVrf(String const& name);
  void handleInputPerAfVrf(L3::VrfName const& vrfName);
};

}  // namespace Arp::Input
