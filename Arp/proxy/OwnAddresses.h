// The switch's own IPv4 addresses, by VRF and address: which interfaces have each of them, and with which mask length.
//
// An address is there exactly while an interface has it. The same one may stand on several interfaces, and with several
// lengths on one of them; so who takes an address out names what he has put in.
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
