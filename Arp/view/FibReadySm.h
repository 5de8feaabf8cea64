// Lists the VRFs whose routes are complete.
//
// The routing agents publish an entity for each VRF, under the VRF's name, with a flag. This state machine lists the
// names whose flag is true. A flag that changes and changes back between two runs of its task has no effect.
#pragma once

#include "Arp/view/FibReady.h"
#include "Kovx/Machine.h"
#include "Kuv/Dir.h"

namespace Arp {

namespace KovexCode::FibReadySm {
using Kovx::OutputState;
}

class FibReadySm : public Kovx::Machine {
 public:
  struct Inputs {
    Kuv::Ptr<Kuv::Dir const> input;  // "routing/fibReady"
    Kuv::Ptr<FibReadyStatus> output;
    Kovx::SmControl control;
    bool operator==(Inputs const&) const = default;
  } const in;
  explicit FibReadySm(Inputs inputs);

 private:
  void eventToInputStream(Kuv::String const& vrf, Kuv::Optional<bool> const& old, Kuv::Optional<bool> const& now);
  Kovx::Into<void, L3::VrfName> output_;
};

}  // namespace Arp
