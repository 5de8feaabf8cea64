// The next hops that mean a neighbour.
//
// Who asks for a link-local next hop may write the kernel's index of its interface into the address. The kernel, the
// neighbour table and the configuration know the plain address only, and the kernel may have given the device another
// index meanwhile. So next hops are asked for in either form, and a neighbour leads to all of them.
#pragma once

#include <set>
#include <vector>

#include "Model/ArpNexthop.h"
#include "Model/ArpTable.h"

namespace MonitoredNexthopAgent {
using Entry = Arp::NexthopEntry;

inline Entry neighborOf(Entry const& nexthop) {
  if (!nexthop.ipGenAddr.isLinkLocal()) return nexthop;
  return {nexthop.ipGenAddr.v6Addr().plain(), nexthop.intfId};
}

inline Quarm::Found findNeighbor(Arp::Table::Status const& table, Vrf::VrfIdMap::VrfId vrfId, Entry const& nexthop,
                                 Arp::Table::ArpEntry& found) {
  auto const [addr, intf] = neighborOf(nexthop);
  return table.of(addr.af()).find({vrfId, addr, intf}, found);
}

class NexthopsOfNeighbor {
 public:
  void is(Entry const& nexthop) {
    if (auto const neighbor = neighborOf(nexthop); neighbor != nexthop) others_.emplace(neighbor, nexthop);
  }
  void del(Entry const& nexthop) { others_.erase({neighborOf(nexthop), nexthop}); }
  std::vector<Entry> of(Entry const& neighbor) const {  // itself, asked for or not, and the other forms that are
    std::vector<Entry> nexthops{neighbor};
    for (auto at = others_.lower_bound({neighbor, {}}); at != others_.end() && at->first == neighbor; ++at)
      nexthops.push_back(at->second);
    return nexthops;
  }

 private:
  std::set<std::pair<Entry, Entry>> others_;
};

}  // namespace MonitoredNexthopAgent
