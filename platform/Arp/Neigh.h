// Neighbours in the kernel: what the agent asks of it.
//
// Every call is one request on a netlink socket and returns when the kernel has done it. The socket alone says in which
// namespace (Kovnet/NetNs.h); nobody else reads it. 0 is success; a failure is the negated error number, also in errno.
// What has become of the neighbour the agent learns from the kernel's events, on a later turn of its loop.
#pragma once

#include "Kovnet/Types.h"

namespace Arp {

enum class NeighState : std::uint8_t {
  permanent,    // a configured neighbour
  unconfirmed,  // can be used, and is to be probed at once
  reachable,    // learned and confirmed
  resolve,      // without a MAC: the kernel is to find it out; a neighbour that has one stays as it is
  remembered,   // as reachable, from an earlier time: a neighbour that has another MAC by now stays as it is
};

// The MAC and the state replace those of an entry that is there.
int ipNeighAdd(int socket, unsigned ifIndex, Kovnet::IpAddr address, Kovnet::EthAddr mac, NeighState state);
int ip6NeighAdd(int socket, unsigned ifIndex, Kovnet::Ip6Addr address, Kovnet::EthAddr mac, NeighState state);
// -2: it was not there. The state does not matter.
int ipNeighDel(int socket, unsigned ifIndex, Kovnet::IpAddr address, NeighState state);
int ip6NeighDel(int socket, unsigned ifIndex, Kovnet::Ip6Addr address, NeighState state);

// Deletes the permanent neighbours on the ports of a namespace. Throws Kuv::Errno when there is no such namespace.
void permanentNeighborsDel(Kovnet::NamespaceName const& ns);

// Whether a next hop can be a neighbour on the interface at all.
inline bool eligibleMonitoredNextHopEntry(Kovnet::IntfId intfId, Kovnet::IpGenAddr const& address) {
  return intfId != Kovnet::IntfId() && address.isUnicast() && !address.isLoopback();
}

}  // namespace Arp
