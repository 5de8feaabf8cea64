// Builds ARP frames (RFC 826) and neighbour discovery frames (RFC 4861), and checks received solicitations.
//
// The builders write exactly the values that they are given, and add no padding. The check can be called with any frame
// from the network, and never reads beyond the end of the frame.
#pragma once

#include "Kovnet/Pkt.h"

struct ip6_hdr;
struct icmp6_hdr;
struct nd_opt_hdr;

namespace Arp {

Kovnet::Pkt::Ptr makeArpPkt(Kovnet::EthAddr ethDestination, Kovnet::EthAddr ethSource, Kovnet::EthAddr senderMac,
                            Kovnet::IpAddr sender, Kovnet::EthAddr targetMac, Kovnet::IpAddr target,
                            Kovnet::ArpOpcode opcode);

// A solicitation contains the switch's MAC, which is also the Ethernet source. If `source` is ::, it contains no MAC.
// neighborMac has no effect: the neighbour would take any MAC in the solicitation for the switch's.
Kovnet::Pkt::Ptr makeIp6NsPkt(Kovnet::EthAddr const& ethSource, Kovnet::EthAddr const& ethDestination,
                              Kovnet::Ip6Addr const& source, Kovnet::Ip6Addr const& destination,
                              Kovnet::Ip6Addr const& target, Kovnet::EthAddr const& neighborMac);

Kovnet::Pkt::Ptr makeIp6NaPkt(Kovnet::EthAddr const& ethSource, Kovnet::EthAddr const& ethDestination,
                              Kovnet::Ip6Addr const& source, Kovnet::Ip6Addr const& destination,
                              Kovnet::Ip6Addr const& target, Kovnet::EthAddr const& targetMac, bool router,
                              bool solicited, bool override);

// Returns 0 if the packet is a valid ICMPv6 message from the same link, otherwise -1. The content of a solicitation is
// checked, too. Other types are accepted, so the caller must check the type. The pointers refer to places in the
// packet. linkLayerOption is the source link-layer address of a solicitation, or null.
int validateIp6NsPkt(Kovnet::Pkt::Ptr const& packet, ip6_hdr const*& ipHeader, icmp6_hdr const*& icmpHeader,
                     nd_opt_hdr const*& linkLayerOption);

}  // namespace Arp
