// Resolved neighbours, as the neighbour managers tell them to the attached-route managers.
//
// A neighbour that enters the neighbour table gets a host route below the connected route that covers it, and loses it
// when it leaves the table. There is a dispatcher for those that come and one for those that go, for each address
// family. Every call is one event, also for the same neighbour again; who watches `dispatch` reads `attHost` then.
#pragma once

#include "Kovnet/Types.h"
#include "Kuv/Entity.h"

namespace Arp {

struct AttachedHost {
  Vrf::VrfIdMap::VrfId vrfId;
  Kovnet::IpGenPrefix prefix;  // the connected route; the null prefix for neighbours that need none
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
