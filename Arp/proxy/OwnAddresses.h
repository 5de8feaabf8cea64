// Lists the switch's own IPv4 addresses in each VRF, with the interfaces that have them and the mask lengths.
//
// An address is listed as long as an interface has it. Several interfaces can have the same address, and one interface
// can have it with several mask lengths. So deleteAddrIntfId needs the same arguments as addAddrIntfId.
#pragma once

#include "Model/Virtual.h"

namespace Ipv4Dad {
using namespace Model;
using VirtualIp::VrfIpPair;

struct IntfIdSet : Kuv::Entity {
  KUV_SET(IntfId, intfId)
};

struct VrfIpPairToIntfIdMap : Kuv::Entity {
  KUV_KEY(VrfIpPair, vrfIpPair)
  KUV_CHILDREN(U8, IntfIdSet, maskLenToIntfMap)
};

struct AllVrfIpPairToIntfIdMap : Kuv::Entity {
  KUV_CHILDREN(VrfIpPair, VrfIpPairToIntfIdMap, vrfIpPairToIntfIdMap)
  void addAddrIntfId(IpGenAddrWithMask const& addr, VrfName const& vrfName, IntfId intfId);
  void deleteAddrIntfId(IpGenAddrWithMask const& addr, VrfName const& vrfName, IntfId intfId);
};

}  // namespace Ipv4Dad
