// Records all frames on a cable, in both directions, and decodes ARP and neighbour discovery.
//
//   Recorder wire(port);
//   sw.pass(10);
//   EXPECT_EQ(wire.frames(Frame::request).size(), 3) << Kuv::text(wire.frames());
//
// Frames that the port sends are recorded at once, frames that it receives a moment later. While a Recorder exists, the
// port's namespace stays alive. So a test that deletes this namespace must record at the other end of the cable.
#pragma once

#include <linux/if_packet.h>
#include <net/ethernet.h>
#include <netinet/icmp6.h>
#include <netinet/if_ether.h>
#include <netinet/ip6.h>
#include <sys/socket.h>

#include "Kovnet/test/Net.h"
#include "Neighbor/Packets.h"

namespace Arp {
using namespace Kovnet;

struct Frame {
  enum Kind : std::uint8_t { other, request, reply, solicitation, advertisement } kind = other;
  bool sent = false;  // by the port; false: received
  EthAddr source, destination;
  IpGenAddr from, to;  // sender and receiver
  IpGenAddr target;    // the address that is requested or announced
  EthAddr mac;         // the sender MAC of ARP, or that of the link-layer option; zero if there is none
  bool router = false, solicited = false, override_ = false;  // flags of an advertisement
  KUV_VALUE(Frame, kind, sent, source, destination, from, to, target, mac, router, solicited, override_)

  static Frame of(std::span<U8 const> bytes, bool sent) {
    Frame frame;
    frame.sent = sent;
    if (bytes.size() < sizeof(ether_header)) return frame;
    read(bytes.data(), frame.destination);
    read(bytes.data() + 6, frame.source);
    if (bytes[12] == 0x08 && bytes[13] == 0x06) frame.readArp(bytes.subspan(sizeof(ether_header)));
    if (bytes[12] == 0x86 && bytes[13] == 0xdd) frame.readNd(Pelmo::make<Pkt>(bytes));
    return frame;
  }

 private:
  template <class Address> static void read(void const* from, Address& address) {
    std::memcpy(address.b.data(), from, address.b.size());
  }
  template <class Address> static IpGenAddr address(void const* from) {
    Address address;
    read(from, address);
    return address;
  }
  void readArp(std::span<U8 const> bytes) {
    if (bytes.size() < sizeof(ether_arp)) return;
    auto const& arp = *reinterpret_cast<ether_arp const*>(bytes.data());
    kind = arp.arp_op == htons(ARPOP_REQUEST) ? request : arp.arp_op == htons(ARPOP_REPLY) ? reply : other;
    from = address<IpAddr>(arp.arp_spa);
    to = target = address<IpAddr>(arp.arp_tpa);
    read(arp.arp_sha, mac);
  }
  void readNd(Pkt::Ptr const& packet) {
    ip6_hdr const* ip;
    icmp6_hdr const* icmp;
    nd_opt_hdr const* option;
    if (validateIp6NsPkt(packet, ip, icmp, option) != 0 || ntohs(ip->ip6_plen) < sizeof(nd_neighbor_advert)) return;
    if (icmp->icmp6_type != ND_NEIGHBOR_SOLICIT && icmp->icmp6_type != ND_NEIGHBOR_ADVERT) return;
    auto const& message = *reinterpret_cast<nd_neighbor_advert const*>(icmp);
    kind = icmp->icmp6_type == ND_NEIGHBOR_SOLICIT ? solicitation : advertisement;
    from = address<Ip6Addr>(&ip->ip6_src);
    to = address<Ip6Addr>(&ip->ip6_dst);
    target = address<Ip6Addr>(&message.nd_na_target);
    if (kind == advertisement) {
      router = message.nd_na_flags_reserved & ND_NA_FLAG_ROUTER;
      solicited = message.nd_na_flags_reserved & ND_NA_FLAG_SOLICITED;
      override_ = message.nd_na_flags_reserved & ND_NA_FLAG_OVERRIDE;
      if (ntohs(ip->ip6_plen) >= sizeof message + 8) option = reinterpret_cast<nd_opt_hdr const*>(&message + 1);
    }
    if (option) read(option + 1, mac);
  }
};

class Recorder {
 public:
  explicit Recorder(Net::Port const& port) : socket_(socketAt(AF_PACKET, SOCK_RAW, 0, port.in.name.c_str())) {
    int const room = 256 << 20;
    setsockopt(socket_.get(), SOL_SOCKET, SO_RCVBUFFORCE, &room, sizeof room);
    sockaddr_ll at{};
    at.sll_family = AF_PACKET;
    at.sll_protocol = htons(ETH_P_ALL);
    at.sll_ifindex = int(port.ifIndex);
    if (bind(socket_.get(), reinterpret_cast<sockaddr const*>(&at), sizeof at) != 0) throw Kuv::Errno(errno, "bind");
  }

  std::vector<Frame> const& frames() {  // since the beginning, or since clear()
    U8 bytes[2048];
    sockaddr_ll from{};
    for (socklen_t length = sizeof from;; length = sizeof from) {
      auto const size =
          recvfrom(socket_.get(), bytes, sizeof bytes, MSG_DONTWAIT, reinterpret_cast<sockaddr*>(&from), &length);
      if (size < 0) return frames_;
      frames_.push_back(Frame::of({bytes, std::size_t(size)}, from.sll_pkttype == PACKET_OUTGOING));
    }
  }
  std::vector<Frame> frames(Frame::Kind kind) {
    std::vector<Frame> some;
    for (auto const& frame : frames())
      if (frame.kind == kind) some.push_back(frame);
    return some;
  }
  std::vector<Frame> sent(Frame::Kind kind) {  // by the port
    auto some = frames(kind);
    std::erase_if(some, [](Frame const& frame) { return !frame.sent; });
    return some;
  }
  void clear() {
    frames();
    frames_.clear();
  }

 private:
  Descriptor const socket_;
  std::vector<Frame> frames_;
};

}  // namespace Arp
