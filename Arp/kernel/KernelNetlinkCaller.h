// The one way in which managers set the kernel's neighbours.
//
// A caller of each family serves all VRFs: the socket says in whose namespace. 0 is success; what else comes back is
// the failure of the platform's call, with errno as that left it. Tests put a recording caller in its place.
#pragma once

#include "Arp/Neigh.h"

namespace Arp {

class KernelNetlinkCallerBase : public Pelmo::Node {
 public:
  virtual int ipNeighAdd(int socket, unsigned ifIndex, Kovnet::IpGenAddr const& addr, Kovnet::EthAddr const& mac,
                         NeighState const& state) = 0;
  virtual int ipNeighDel(int socket, unsigned ifIndex, Kovnet::IpGenAddr const& addr, NeighState const& state) = 0;
};

template <auto familyAddr, auto add, auto del> class KernelNetlinkCaller : public KernelNetlinkCallerBase {
 public:
  int ipNeighAdd(int socket, unsigned ifIndex, Kovnet::IpGenAddr const& addr, Kovnet::EthAddr const& mac,
                 NeighState const& state) override {
    return add(socket, ifIndex, (addr.*familyAddr)(), mac, state);
  }
  int ipNeighDel(int socket, unsigned ifIndex, Kovnet::IpGenAddr const& addr, NeighState const& state) override {
    return del(socket, ifIndex, (addr.*familyAddr)(), state);
  }
};
using KernelNetlinkCallerV4 = KernelNetlinkCaller<&Kovnet::IpGenAddr::v4Addr, &ipNeighAdd, &ipNeighDel>;
using KernelNetlinkCallerV6 = KernelNetlinkCaller<&Kovnet::IpGenAddr::v6Addr, &ip6NeighAdd, &ip6NeighDel>;

}  // namespace Arp
