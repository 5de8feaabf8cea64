// Connects the view of one address family (InputPerAf) with the output of the pipeline.
//
// The output contains a VRF only while the VRF has entries. The view contains a VRF for as long as the agent serves it.
// Each VRF of the view points to its entries and its address map in the output, or to new, empty ones if the output has
// none. The pointers are set immediately when a VRF is added to the view.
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
