/*
 * Each event recomputes just the bit of its own mask length from the current status, so a repeated
 * event changes nothing and the other bits stay.
 */
#include "Arp/view/MasksForVirtualIp.h"

namespace Arp {

U32 bitMaskFromIpWithMask(IpGenAddrWithMask const& ipWithMask) {
  REQUIRE(ipWithMask.len() <= 32, "{} is no IPv4 address", ipWithMask);
  // A /24 gives bit (24 + 31) % 32 = 23. The modulo keeps the shift below the width of U32.
  return U32(1) << (ipWithMask.len() + 31) % 32;
}

void VrfMasksForVirtualIp::release(VrfName const& vrfName) {
  auto const masks = masksForVirtualIp(vrfName);
  if (masks && masks->entry().empty()) masksForVirtualIpDel(vrfName);
}

MasksForVirtualIpSm::MasksForVirtualIpSm(Inputs inputs) : in(std::move(inputs)) {
  // Old bits are cleared first, so that addresses which are no longer configured don't survive the
  // refill below.
  for (auto const& [vrfName, masks] : in.vrfMasksForVirtualIp->masksForVirtualIp()) masks->entryDelAll();
  watch(in.virtualIpStatus, &VirtualIp::VirtualIpStatus::virtualIpChanged, &MasksForVirtualIpSm::handleVirtualIp);
  for (auto const& [pair, status] : in.virtualIpStatus->virtualIp()) handleVirtualIp(pair);
}

void MasksForVirtualIpSm::handleVirtualIp(VirtualIp::VrfIpWithMaskPair const& pair) {
  auto const& [vrfName, ipWithMask] = pair;
  bool const isAddress = ipWithMask.addr().isV4() && ipWithMask.len() <= 32;
  if (!CHECK(isAddress, "{} of vrf {} is no IPv4 address", ipWithMask, vrfName)) return;
  auto const masks = in.vrfMasksForVirtualIp->masksForVirtualIpIs(vrfName);
  auto const addr = ipWithMask.addr();
  // With /24 and /32 configured, removing /24 clears bit 23 and leaves bit 31, so the address
  // stays.
  auto const bit = bitMaskFromIpWithMask(ipWithMask), others = masks->entry(addr) & ~bit;
  auto const now = in.virtualIpStatus->virtualIpHas(pair) ? others | bit : others;
  now ? masks->entryIs(addr, now) : void(masks->entryDel(addr));
}

}  // namespace Arp
