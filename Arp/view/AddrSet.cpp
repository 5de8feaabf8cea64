/*
 * Orders the entries so that a search can begin at the greatest address of a prefix and go down.
 */
#include "Arp/view/AddrSet.h"

#include <tuple>

namespace Arp {

std::strong_ordering IntfIp::operator<=>(IntfIp const& other) const {
  return std::tie(other.ipAddr, other.intfId, entryType) <=> std::tie(ipAddr, intfId, other.entryType);
}

IntfIp firstIn(Kovnet::IpGenPrefix const& prefix) {
  auto bytes = prefix.ipGenAddr().bytes();
  for (unsigned bit = prefix.len(); bit < prefix.ipGenAddr().width(); ++bit) bytes.b[bit / 8] |= 0x80 >> bit % 8;
  return {Kovnet::IntfId(~Kovnet::U64(0)), Kovnet::IpGenAddr(prefix.af(), bytes), {}};
}

std::size_t IntfIp::hash() const { return std::hash<Kuv::String>()(Kuv::text(*this)); }

}  // namespace Arp
