#include "Arp/view/RouteInfo.h"

namespace Arp {

void Fec::viaIs(std::size_t index, Via const& via) {
  if (index >= vias.size()) vias.resize(index + 1);
  vias[index] = via;
}

Fec::Via Fec::viaDel(std::size_t index) { return index < vias.size() ? std::exchange(vias[index], Via()) : Via(); }

bool Fec::operator==(Fec const& other) const { return vias.empty() == other.vias.empty() && (*this <=> other) == 0; }

std::strong_ordering Fec::operator<=>(Fec const& other) const {
  if (auto const order = fecId <=> other.fecId; order != 0) return order;
  for (std::size_t i = 0; i < std::max(vias.size(), other.vias.size()); ++i) {
    if (auto const order = via(i) <=> other.via(i); order != 0) return order;
  }
  return len <=> other.len;
}

}  // namespace Arp
