// The virtual IPv4 addresses of each VRF.
//
// The switch answers for a virtual address itself, so no host may live on it and no proxy answers for it. The same
// address may be configured under several mask lengths. The record of a VRF therefore holds a word for each address,
// with a bit for every length under which it is virtual, and the address itself while any is left.
//
// One machine of the agent keeps the records equal to what the switch says; who decides about neighbours looks them up.
// (IPv6 has one length, so there a look-up in VirtualIp6Status is enough.)
#pragma once

#include "Kuv/StateMachine.h"
#include "Model/Virtual.h"

namespace Arp {
using namespace Model;

struct MasksForVirtualIp : Kuv::Entity {
  KUV_KEY(VrfName, vrfName)
  KUV_MAP(IpGenAddr, U32, entry)
};

struct VrfMasksForVirtualIp : Kuv::Entity {
  KUV_CHILDREN(VrfName, MasksForVirtualIp, masksForVirtualIp)
  void release(VrfName const& vrfName);  // nobody reads it any more: it stays only while it says something
};

U32 bitMaskFromIpWithMask(IpGenAddrWithMask const& ipWithMask);  // bit 0 for /1, up to bit 31 for /32, and for /0

class MasksForVirtualIpSm : public Kuv::StateMachine {
 public:
  struct Inputs {
    Ptr<VirtualIp::VirtualIpStatus const> virtualIpStatus;
    Ptr<VrfMasksForVirtualIp> vrfMasksForVirtualIp;
    bool operator==(Inputs const&) const = default;
  } const in;
  explicit MasksForVirtualIpSm(Inputs inputs);

 private:
  void handleVirtualIp(VirtualIp::VrfIpWithMaskPair const& pair);
};

}  // namespace Arp
