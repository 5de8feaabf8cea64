#include "Arp/view/PrefixAddrSet.h"

#include <algorithm>

#include "Brisktrace/Trace.h"

namespace Arp {

bool AddrIntfSet::intfsPerPrefixHas(Kovnet::IntfId intf) const {
  return std::binary_search(intfs_.all.begin(), intfs_.all.end(), intf);
}

void AddrIntfSet::intfsPerPrefixIs(Kovnet::IntfId intf) {
  auto const place = std::lower_bound(intfs_.all.begin(), intfs_.all.end(), intf);
  if (place == intfs_.all.end() || *place != intf) intfs_.all.insert(place, intf);
}

bool AddrIntfSet::intfsPerPrefixDel(Kovnet::IntfId intf) {
  if (!intfsPerPrefixHas(intf)) return false;
  intfs_.all.erase(std::lower_bound(intfs_.all.begin(), intfs_.all.end(), intf));
  return true;
}

Kuv::Tree AddrIntfSet::Member::tree() const { return Kuv::toTree(all); }

void AddrIntfSet::Member::treeIs(Kuv::Tree const& change) {
  Intfs next;
  Kuv::fromTree(change, next);
  std::sort(next.begin(), next.end());
  next.erase(std::unique(next.begin(), next.end()), next.end());
  all = std::move(next);
}

void PrefixAddrSet::entryDel(Kovnet::IpGenAddr const& addr, Kovnet::IntfId intf) {
  TRACE(8, "deleting entry ({}, {}) from prefix {}", addr, intf, prefix());
  auto const intfs = addrsPerPrefix(addr);
  if (!intfs) return;
  intfs->intfsPerPrefixDel(intf);
  if (intfs->intfsPerPrefix().empty()) addrsPerPrefixDel(addr);
}

}  // namespace Arp
