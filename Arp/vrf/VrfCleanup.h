// Takes the neighbours of one family out of the table that a VRF has left there, or those of all ids that nobody has
// any more. It is a review like those of the managers, so a single walk over the table serves all VRFs that go.
#pragma once

#include "Arp/ArpDef.h"
#include "Arp/vrf/VrfManagers.h"

namespace Arp {

class VrfFollower;

class VrfCleanup : public ArpDef {
 public:
  struct Inputs {
    VrfFollower* owner;
    VrfId vrfId;  // the empty one: all that nobody has
    AddressFamily af;
    Ptr<Table::Status const> arpQuarm;
    Ptr<Kuv::Clock const> clock;
    bool operator==(Inputs const&) const = default;
  } const in;
  explicit VrfCleanup(Inputs inputs);

 private:
  void deferredUpdate(Table::ArpEntry const& entry) override;
  void reviewComplete() override;
};

}  // namespace Arp
