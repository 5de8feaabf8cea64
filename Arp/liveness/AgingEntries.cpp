#include "Arp/liveness/AgingEntries.h"

#include <cstring>
#include <random>

namespace ArpMonitor {

// Hosts choose their own addresses, and could choose them so that all hashes collide and lookups become slow. The
// secret random number prevents that.
std::size_t AgingEntries::Hash::operator()(IpGenAddr const& addr) const {
  static U64 const secret = std::random_device()() | U64(std::random_device()()) << 32 | 1;
  U64 halves[2];
  std::memcpy(halves, addr.bytes().b.data(), sizeof halves);
  U64 const mixed = ((halves[0] ^ secret) * 0x9E3779B97F4A7C15 ^ halves[1]) * secret;
  return std::size_t(mixed ^ mixed >> 32);
}

ArpGenEntryStatus& AgingEntries::add(IpGenAddr const& addr) {
  if (free_.empty()) {
    entries_.emplace_back();
    free_.push_back(end() - 1);
  }
  auto const place = free_.back();
  places_[addr] = place;
  free_.pop_back();
  entries_[place].ipGenAddr = addr;
  return entries_[place];
}

void AgingEntries::del(IpGenAddr const& addr) {
  auto const found = places_.extract(addr);
  if (!found) return;
  entries_[found.mapped()] = {};
  free_.push_back(found.mapped());
}

Kuv::Tree AgingEntries::tree() const {
  Kuv::Tree tree(Kuv::Tree::Kind::parts);
  for (auto const& entry : entries_)
    if (!isFree(entry)) tree.parts.emplace_back(entry.ipGenAddr.stringValue(), Kuv::toTree(entry));
  return tree;
}

}  // namespace ArpMonitor
