#include "Neighbor/Packets.h"

#include <netinet/icmp6.h>
#include <netinet/if_ether.h>
#include <netinet/ip6.h>

#include <cstring>

namespace Arp {
namespace {
using namespace Kovnet;
using Frame = std::vector<U8>;

template <class Part> void append(Frame& frame, Part const& part) {
  auto const* const bytes = reinterpret_cast<U8 const*>(&part);
  frame.insert(frame.end(), bytes, bytes + sizeof part);
}
template <std::size_t size> void copy(Bytes<size> const& from, void* to) { std::memcpy(to, from.b.data(), size); }

ether_header ethernet(EthAddr const& destination, EthAddr const& source, U16 type) {
  ether_header header{};
  copy(destination, header.ether_dhost);
  copy(source, header.ether_shost);
  header.ether_type = htons(type);
  return header;
}

U32 sum(std::span<U8 const> bytes) {
  U32 total = 0;
  for (std::size_t i = 0; i < bytes.size(); ++i) total += i % 2 == 0 ? bytes[i] << 8 : bytes[i];
  return total;
}
// Returns the checksum of the message and the IPv6 addresses, or 0 if the message already contains the right one.
U16 checksum(ip6_hdr const& ip, std::span<U8 const> message) {
  U32 total = sum(message) + message.size() + IPPROTO_ICMPV6 + sum(ip.ip6_src.s6_addr) + sum(ip.ip6_dst.s6_addr);
  while (total > 0xffff) total = (total & 0xffff) + (total >> 16);
  return ~total;
}

struct LinkLayerOption {
  nd_opt_hdr header;  // its length counts units of 8 bytes
  EthAddr mac;
};

// Solicitations and advertisements have the same layout.
Pkt::Ptr makeNdPkt(ether_header const& ethernet, Ip6Addr const& source, Ip6Addr const& destination,
                   nd_neighbor_advert message, Ip6Addr const& target, Optional<LinkLayerOption> const& option) {
  copy(target, &message.nd_na_target);
  Frame body;
  append(body, message);
  if (option) append(body, *option);

  ip6_hdr ip{};
  ip.ip6_flow = htonl(6 << 28);
  ip.ip6_plen = htons(body.size());
  ip.ip6_nxt = IPPROTO_ICMPV6;
  ip.ip6_hlim = 255;
  copy(source, &ip.ip6_src);
  copy(destination, &ip.ip6_dst);
  U16 const sum = htons(checksum(ip, body));
  std::memcpy(&body[offsetof(icmp6_hdr, icmp6_cksum)], &sum, sizeof sum);

  Frame frame;
  append(frame, ethernet);
  append(frame, ip);
  frame.insert(frame.end(), body.begin(), body.end());
  return Pelmo::make<Pkt>(frame);
}

bool isSolicitedNode(in6_addr const& address) {
  constexpr U8 start[] = {0xff, 2, 0, 0, 0, 0, 0, 0, 0, 0, 0, 1, 0xff};
  return std::memcmp(&address, start, sizeof start) == 0;
}

bool isValidSolicitation(ip6_hdr const& ip, std::span<U8 const> message, nd_opt_hdr const*& linkLayerOption) {
  if (message.size() < sizeof(nd_neighbor_solicit)) return false;
  if (IN6_IS_ADDR_MULTICAST(&reinterpret_cast<nd_neighbor_solicit const*>(message.data())->nd_ns_target)) return false;

  for (auto options = message.subspan(sizeof(nd_neighbor_solicit)); !options.empty();) {
    std::size_t const size = options.size() < sizeof(nd_opt_hdr) ? 0 : 8 * options[1];
    if (size == 0 || size > options.size()) return false;
    if (options[0] == ND_OPT_SOURCE_LINKADDR) linkLayerOption = reinterpret_cast<nd_opt_hdr const*>(options.data());
    options = options.subspan(size);
  }
  // A solicitation without a source address comes from a host that checks whether its future address is still free.
  return !IN6_IS_ADDR_UNSPECIFIED(&ip.ip6_src) || (isSolicitedNode(ip.ip6_dst) && !linkLayerOption);
}

}  // namespace

Pkt::Ptr makeArpPkt(EthAddr ethDestination, EthAddr ethSource, EthAddr senderMac, IpAddr sender, EthAddr targetMac,
                    IpAddr target, ArpOpcode opcode) {
  ether_arp arp{};
  arp.ea_hdr = {htons(ARPHRD_ETHER), htons(ETHERTYPE_IP), ETH_ALEN, 4, htons(U16(opcode))};
  copy(senderMac, arp.arp_sha);
  copy(sender, arp.arp_spa);
  copy(targetMac, arp.arp_tha);
  copy(target, arp.arp_tpa);
  Frame frame;
  append(frame, ethernet(ethDestination, ethSource, ETHERTYPE_ARP));
  append(frame, arp);
  return Pelmo::make<Pkt>(frame);
}

Pkt::Ptr makeIp6NsPkt(EthAddr const& ethSource, EthAddr const& ethDestination, Ip6Addr const& source,
                      Ip6Addr const& destination, Ip6Addr const& target, EthAddr const&) {
  nd_neighbor_advert message{};
  message.nd_na_type = ND_NEIGHBOR_SOLICIT;
  Optional<LinkLayerOption> option;
  if (!source.isUnspecified()) option = {{ND_OPT_SOURCE_LINKADDR, 1}, ethSource};
  return makeNdPkt(ethernet(ethDestination, ethSource, ETHERTYPE_IPV6), source, destination, message, target, option);
}

Pkt::Ptr makeIp6NaPkt(EthAddr const& ethSource, EthAddr const& ethDestination, Ip6Addr const& source,
                      Ip6Addr const& destination, Ip6Addr const& target, EthAddr const& targetMac, bool router,
                      bool solicited, bool override) {
  nd_neighbor_advert message{};
  message.nd_na_type = ND_NEIGHBOR_ADVERT;
  message.nd_na_flags_reserved =
      (router ? ND_NA_FLAG_ROUTER : 0) | (solicited ? ND_NA_FLAG_SOLICITED : 0) | (override ? ND_NA_FLAG_OVERRIDE : 0);
  return makeNdPkt(ethernet(ethDestination, ethSource, ETHERTYPE_IPV6), source, destination, message, target,
                   LinkLayerOption{{ND_OPT_TARGET_LINKADDR, 1}, targetMac});
}

int validateIp6NsPkt(Pkt::Ptr const& packet, ip6_hdr const*& ipHeader, icmp6_hdr const*& icmpHeader,
                     nd_opt_hdr const*& linkLayerOption) {
  ipHeader = nullptr;
  icmpHeader = nullptr;
  linkLayerOption = nullptr;
  auto const frame = packet->bytes();
  constexpr std::size_t headers = sizeof(ether_header) + sizeof(ip6_hdr);
  if (frame.size() < headers + sizeof(icmp6_hdr)) return -1;
  if (reinterpret_cast<ether_header const*>(frame.data())->ether_type != htons(ETHERTYPE_IPV6)) return -1;

  auto const& ip = *reinterpret_cast<ip6_hdr const*>(frame.data() + sizeof(ether_header));
  std::size_t const length = ntohs(ip.ip6_plen);
  if (ip.ip6_vfc >> 4 != 6 || ip.ip6_nxt != IPPROTO_ICMPV6 || ip.ip6_hlim != 255) return -1;
  if (length < sizeof(icmp6_hdr) || length > frame.size() - headers) return -1;

  auto const message = frame.subspan(headers, length);
  auto const& icmp = *reinterpret_cast<icmp6_hdr const*>(message.data());
  if (checksum(ip, message) != 0 || icmp.icmp6_code != 0) return -1;
  if (icmp.icmp6_type == ND_NEIGHBOR_SOLICIT && !isValidSolicitation(ip, message, linkLayerOption)) return -1;
  ipHeader = &ip;
  icmpHeader = &icmp;
  return 0;
}

}  // namespace Arp
