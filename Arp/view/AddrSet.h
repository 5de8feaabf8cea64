// The neighbours of each VRF, filed under the route that covers them, and the VRFs that use each FEC.
//
// Only the neighbour engine that uses the FIB's own routes (ArpManager.h) fills these sets. The attached-route managers
// (ArpAttachedRouteSm.h) use them to find the route under which a neighbour is filed. The VRFs of a FEC are listed
// separately for each address family. When a FEC changes in the table that all VRFs share, only the VRFs in its list
// are notified.
#pragma once

#include "Kovnet/Types.h"
#include "Kuv/Entity.h"
#include "Model/Fib.h"

namespace Arp {

enum class EntryType : std::uint8_t { staticArp, dynamicArp, nexthop };

// An entry of a set. An address has a separate entry for each interface and each entry type.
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
IntfIp firstIn(Kovnet::IpGenPrefix const& prefix);  // the first possible entry of the prefix, in this order

struct AddrSet : Kuv::Entity {
  KUV_KEY(Kovnet::IpGenPrefix, prefix)
  KUV_SET(IntfIp, ip)
};
struct VrfAddrSet : Kuv::Entity {
  KUV_KEY(Vrf::VrfIdMap::VrfId, vrfId)
  KUV_CHILDREN(Kovnet::IpGenPrefix, AddrSet, ipsForPrefix)
};
struct AllVrfsAddrSet : Kuv::Entity {
  KUV_CHILDREN(Vrf::VrfIdMap::VrfId, VrfAddrSet, vrfAddrSet)  // the default VRF has the id 0
};

struct FecVrfList : Kuv::Entity {
  KUV_KEY(Quarm::Fib::FecId, fecId)
  KUV_SET(L3::VrfName, vrfName)
};
struct AllFecsVrfList : Kuv::Entity {
  KUV_CHILDREN(Quarm::Fib::FecId, FecVrfList, fecVrfList)
};

}  // namespace Arp
