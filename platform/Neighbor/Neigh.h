// Adds neighbours to the kernel, and deletes them there.
//
// Each call sends its requests on the given netlink socket, and returns when the kernel has handled them. The neighbour
// is in the namespace of the socket (Kovnet/NetNs.h). No other code may read from this socket. The result is 0 for
// success, or else the negated error number, which is then also in errno. On a later turn of its event loop, the agent
// learns from the kernel's events what has become of the neighbour.
#pragma once

#include "Kovnet/Types.h"

namespace Arp {

enum class NeighState : std::uint8_t {
  permanent,    // a configured neighbour
  unconfirmed,  // can be used, but must be probed at once
  reachable,    // learned and confirmed
  resolve,      // the kernel must find out the MAC; doesn't change a neighbour that has one
  remembered,   // like reachable, but known from earlier; doesn't change a neighbour that has another MAC
};

// If the neighbour exists, its MAC and state are replaced, except as described for `resolve` and `remembered`.
int ipNeighAdd(int socket, unsigned ifIndex, Kovnet::IpAddr address, Kovnet::EthAddr mac, NeighState state);
int ip6NeighAdd(int socket, unsigned ifIndex, Kovnet::Ip6Addr address, Kovnet::EthAddr mac, NeighState state);
// Returns -2 (-ENOENT) if there is no such neighbour. The state has no effect.
int ipNeighDel(int socket, unsigned ifIndex, Kovnet::IpAddr address, NeighState state);
int ip6NeighDel(int socket, unsigned ifIndex, Kovnet::Ip6Addr address, NeighState state);

// Deletes the permanent neighbours in a namespace, on all devices that are named like interfaces ("Ethernet1"). Throws
// Kuv::Errno if there is no such namespace.
void permanentNeighborsDel(Kovnet::NamespaceName const& ns);

// Returns whether a next hop can be a neighbour on the interface at all.
inline bool eligibleMonitoredNextHopEntry(Kovnet::IntfId intfId, Kovnet::IpGenAddr const& address) {
  return intfId != Kovnet::IntfId() && address.isUnicast() && !address.isLoopback();
}

}  // namespace Arp
