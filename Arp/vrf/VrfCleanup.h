// Removes neighbours of one address family from the neighbour table: those that a removed VRF has left there, or those
// under all VRF ids that are no longer in use. It is a review like those of the managers (ArpDef.h), so a single walk
// over the table serves all VRFs that are removed at the same time.
#pragma once

#include "Arp/vrf/VrfManagers.h"
#include "Neighbor/ArpDef.h"

namespace Arp {

class VrfFollower;

class VrfCleanup : public ArpDef {
 public:
  struct Inputs {
    VrfFollower* owner;
    VrfId vrfId;  // the empty id: all ids that are no longer in use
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
