// The virtual IPv4 addresses of each VRF.
//
// The switch itself answers for a virtual address. So no host may use the address, and no proxy answers for it. An
// address can be configured with several mask lengths. A VRF's record therefore contains a bit mask for each address,
// with one bit for each of its lengths. The address is removed from the record with its last bit.
//
// MasksForVirtualIpSm keeps the records up to date. Neighbour managers and proxies look the addresses up. (IPv6
// addresses have only one length, so a lookup in VirtualIp6Status is enough for them.)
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
  void release(VrfName const& vrfName);  // the VRF has ended: deletes its record if that is empty
};

U32 bitMaskFromIpWithMask(IpGenAddrWithMask const& ipWithMask);  // bit 0 for /1, up to bit 31 for /32 and /0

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
