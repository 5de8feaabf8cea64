#include "Arp/view/AddrSet.h"

#include <tuple>

namespace Arp {

std::strong_ordering IntfIp::operator<=>(IntfIp const& other) const {
  return std::tie(other.ipAddr, other.intfId, entryType) <=> std::tie(ipAddr, intfId, other.entryType);
}

std::size_t IntfIp::hash() const { return std::hash<Kuv::String>()(Kuv::text(*this)); }

}  // namespace Arp
