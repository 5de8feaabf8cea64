// The frames with which hosts find each other: ARP (RFC 826) for IPv4, neighbour discovery (RFC 4861) for IPv6.
//
// The builders write exactly what they are given, without padding. The check takes any frame from the network and looks
// at no byte outside of it.
#pragma once

#include "Kovnet/Pkt.h"

struct ip6_hdr;
struct icmp6_hdr;
struct nd_opt_hdr;

namespace Arp {

Kovnet::Pkt::Ptr makeArpPkt(Kovnet::EthAddr ethDestination, Kovnet::EthAddr ethSource, Kovnet::EthAddr senderMac,
                            Kovnet::IpAddr sender, Kovnet::EthAddr targetMac, Kovnet::IpAddr target,
                            Kovnet::ArpOpcode opcode);

// A solicitation tells the neighbour the switch's MAC, which is the Ethernet source. The neighbour's own MAC, which
// callers know and pass last, has no place in it: the neighbour would take it for the switch's.
Kovnet::Pkt::Ptr makeIp6NsPkt(Kovnet::EthAddr const& ethSource, Kovnet::EthAddr const& ethDestination,
                              Kovnet::Ip6Addr const& source, Kovnet::Ip6Addr const& destination,
                              Kovnet::Ip6Addr const& target, Kovnet::EthAddr const& neighborMac);

Kovnet::Pkt::Ptr makeIp6NaPkt(Kovnet::EthAddr const& ethSource, Kovnet::EthAddr const& ethDestination,
                              Kovnet::Ip6Addr const& source, Kovnet::Ip6Addr const& destination,
                              Kovnet::Ip6Addr const& target, Kovnet::EthAddr const& targetMac, bool router,
                              bool solicited, bool override);

// 0: a valid ICMPv6 message of a neighbour on the link, and when it is a solicitation, a valid one of these; other
// types are the caller's to refuse. The headers then stand in the packet; the option is a solicitation's source
// link-layer address, or null.
int validateIp6NsPkt(Kovnet::Pkt::Ptr const& packet, ip6_hdr const*& ipHeader, icmp6_hdr const*& icmpHeader,
                     nd_opt_hdr const*& linkLayerOption);

}  // namespace Arp
