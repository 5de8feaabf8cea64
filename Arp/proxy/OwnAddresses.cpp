#include "Arp/proxy/OwnAddresses.h"

namespace Ipv4Dad {

void AllVrfIpPairToIntfIdMap::addAddrIntfId(IpGenAddrWithMask const& addr, VrfName const& vrfName, IntfId intfId) {
  vrfIpPairToIntfIdMapIs({vrfName, addr.addr()})->maskLenToIntfMapIs(addr.len())->intfIdIs(intfId);
}

void AllVrfIpPairToIntfIdMap::deleteAddrIntfId(IpGenAddrWithMask const& addr, VrfName const& vrfName, IntfId intfId) {
  VrfIpPair const key{vrfName, addr.addr()};
  auto const lengths = vrfIpPairToIntfIdMap(key);
  auto const intfs = lengths ? lengths->maskLenToIntfMap(addr.len()) : nullptr;
  if (!intfs) return;
  intfs->intfIdDel(intfId);
  if (intfs->intfId().empty()) lengths->maskLenToIntfMapDel(addr.len());
  if (lengths->maskLenToIntfMap().empty()) vrfIpPairToIntfIdMapDel(key);
}

}  // namespace Ipv4Dad
