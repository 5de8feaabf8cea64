// Neighbours below the route that covers them, as the adjacency managers tie them, and the VRFs that use each FEC.
//
// The attached-route engine watches the sets down to the single neighbour: a neighbour that is tied to a route gets its
// host route, one that is untied loses it. The VRFs of a FEC are listed for each family, so that a change of a FEC in
// the table that all VRFs share reaches those that use it and no others.
#pragma once

#include "Kovnet/Types.h"
#include "Kuv/Entity.h"
#include "Model/Fib.h"

namespace Arp {

enum class EntryType : std::uint8_t { staticArp, dynamicArp, nexthop };

// One neighbour: the same address on another interface, or tracked for another reason, is another one.
struct IntfIp {
  Kovnet::IntfId intfId;
  Kovnet::IpGenAddr ipAddr;
  EntryType entryType{};

  bool operator==(IntfIp const&) const = default;
  std::strong_ordering operator<=>(IntfIp const& other) const;  // greater addresses first, then greater interface ids
  std::size_t hash() const;
  std::size_t hashV4() const { return hash(); }
  std::size_t hashV6() const { return hash(); }
  KUV_FIELDS(intfId, ipAddr, entryType)
};
IntfIp firstIn(Kovnet::IpGenPrefix const& prefix);  // in this order, of all that the prefix contains

struct AddrSet : Kuv::Entity {
  KUV_KEY(Kovnet::IpGenPrefix, prefix)
  KUV_SET(IntfIp, ip)
};
struct VrfAddrSet : Kuv::Entity {
  KUV_KEY(Vrf::VrfIdMap::VrfId, vrfId)
  KUV_CHILDREN(Kovnet::IpGenPrefix, AddrSet, ipsForPrefix)
};
struct AllVrfsAddrSet : Kuv::Entity {
  KUV_CHILDREN(Vrf::VrfIdMap::VrfId, VrfAddrSet, vrfAddrSet)  // the default VRF is 0
};

struct FecVrfList : Kuv::Entity {
  KUV_KEY(Quarm::Fib::FecId, fecId)
  KUV_SET(L3::VrfName, vrfName)
};
struct AllFecsVrfList : Kuv::Entity {
  KUV_CHILDREN(Quarm::Fib::FecId, FecVrfList, fecVrfList)
};

}  // namespace Arp
