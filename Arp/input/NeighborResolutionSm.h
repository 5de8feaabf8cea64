// Converts the neighbours that are configured on interfaces to entries of the input pipeline.
//
// Their configuration is ordered by interface, but the pipeline needs a VRF. So each neighbour becomes a permanent
// entry of source 190 in the VRF to which its interface currently belongs. When the interface moves to another VRF, its
// neighbours move, too. While the interface has no status, its neighbours have no entries. So this state machine
// watches both the neighbours and the interfaces.
#pragma once

#include "Arp/input/InputSmTypes.h"
#include "Model/ArpConfig.h"
#include "Model/Vrf.h"

namespace Arp::NeighborResolution {
using namespace Model;

namespace KovexCode::NeighborResolutionSm {
using Kovx::OutputState;
}

class NeighborResolutionSm : public Kovx::Machine {
 public:
  struct Inputs {
    Ptr<Lib::NeighborResolution::Config::SourceRoot const> sourceRoot;
    Ptr<L3::Intf::StatusDir const> l3IntfStatusDir;
    Ptr<InputConfig> inputConfig;
    Kovx::SmControl control;
    bool operator==(Inputs const&) const = default;
  } const in;
  explicit NeighborResolutionSm(Inputs inputs);

 private:
  using Interface = Lib::NeighborResolution::Config::Interface;
  using MaybeNeighbor = Kuv::Optional<Lib::NeighborResolution::Config::Neighbor>;
  using MaybeVrf = Kuv::Optional<L3::VrfName>;
  struct V4;
  struct V6;
  void eventToVrfStream(IntfId intfId, MaybeVrf const& old, MaybeVrf const& now);
  template <class Family> void eventToNeighborStream(IntfId intfId, IpGenAddr const& address, MaybeNeighbor const& old,
                                                     MaybeNeighbor const& now);
  template <class Family> void eventToVrfNeighborStream(Interface const& interface, L3::VrfName const& vrf, bool doAdd);

  Input::IntoConfig v4_, v6_;
};

}  // namespace Arp::NeighborResolution
