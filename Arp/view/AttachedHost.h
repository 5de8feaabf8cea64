// Reports resolved neighbours from the neighbour managers to the attached-route managers.
//
// A neighbour has a host route for as long as it is in the neighbour table. For each address family, there is one
// dispatcher for neighbours that are added to the table, and one for those that are removed. Each call is an event,
// even if it repeats the last one. Watchers of `dispatch` read the neighbour from `attHost`.
#pragma once

#include "Kovnet/Types.h"
#include "Kuv/Entity.h"

namespace Arp {

struct AttachedHost {
  Vrf::VrfIdMap::VrfId vrfId;
  // The route that covers the neighbour. The null prefix if the neighbour needs no route, or if the VRF's routes aren't
  // known.
  Kovnet::IpGenPrefix prefix;
  Kovnet::IpGenAddr addr;
  Kovnet::IntfId intfId;
  KUV_FIELDS(vrfId, prefix, addr, intfId)
  bool operator==(AttachedHost const&) const = default;
};

struct DispatchAttachedHost : Kuv::Entity {
  explicit DispatchAttachedHost(AttachedHost const& attHost = {}) : attHost(attHost) {}
  AttachedHost attHost;  // of the latest event
  KUV_ATTRIBUTE(std::uint32_t, dispatch)
  void dispatchAttachedHost(AttachedHost const& host) {
    attHost = host;
    dispatchInc();
  }
};

}  // namespace Arp
