// Finds the requested next hops that refer to a neighbour.
//
// A client can request a link-local next hop with the plain address, or with an address that contains the kernel's
// index of the interface. The kernel, the neighbour table and the configuration only use the plain address, and the
// kernel may have given the interface another index since the request. So a neighbour can have several next hops, one
// for each form of its address.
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
  std::vector<Entry> of(Entry const& neighbor) const {  // the plain form in any case, and the other requested forms
    std::vector<Entry> nexthops{neighbor};
    for (auto at = others_.lower_bound({neighbor, {}}); at != others_.end() && at->first == neighbor; ++at)
      nexthops.push_back(at->second);
    return nexthops;
  }

 private:
  std::set<std::pair<Entry, Entry>> others_;
};

}  // namespace MonitoredNexthopAgent
