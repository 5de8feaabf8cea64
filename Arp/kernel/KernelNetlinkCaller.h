// Adds neighbours to the kernel, and deletes them there. The managers do this only through these functions.
//
// There is one caller for each address family. It serves all VRFs, because the socket determines the namespace. The
// result is 0, or the error of the platform's function, which also leaves it in errno. Tests use a caller that only
// records.
#pragma once

#include "Neighbor/Neigh.h"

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
