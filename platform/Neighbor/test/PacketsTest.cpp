#include <gtest/gtest.h>
#include <netinet/icmp6.h>
#include <netinet/ip6.h>

#include "Kovnet/Pam.h"
#include "Kovnet/test/Net.h"
#include "Neighbor/Packets.h"

namespace Arp {
namespace {
using namespace Kovnet;

EthAddr const broadcast("ff:ff:ff:ff:ff:ff");

// The host's kernel must accept our frames, and our kernel must accept its replies.
TEST(Packets, AHostAnswers) {
  Net::Namespace const blue("blue"), host("host");
  auto const [port, peer] =
      Net::cable({blue, "et1", "10.0.0.1/24 2001:db8::1/64"}, {host, "eth0", "10.0.0.9/24 2001:db8::9/64"});
  auto const sender = Pelmo::make<RawTxPam>("Monitor");
  sender->netNsIs("blue");
  sender->enabledIs(true);

  IpAddr const own("10.0.0.1"), neighbour("10.0.0.9");
  Ip6Addr const own6("2001:db8::1"), neighbour6("2001:db8::9");
  struct {
    String own, neighbour;
    Pkt::Ptr probe;
  } const cases[] = {
      {"10.0.0.1", "10.0.0.9", makeArpPkt(broadcast, port.mac, port.mac, own, {}, neighbour, ArpOpcode::request)},
      {"2001:db8::1", "2001:db8::9", makeIp6NsPkt(port.mac, peer.mac, own6, neighbour6, neighbour6, peer.mac)},
      {"2001:db8::1", "2001:db8::9", makeIp6NsPkt(port.mac, broadcast, own6, neighbour6, neighbour6, EthAddr())},
  };
  for (auto const& [own, neighbour, probe] : cases) {
    blue.ip("neigh replace " + neighbour + " dev et1 lladdr " + peer.mac.stringValue() + " nud stale");
    host.ip("neigh flush all");
    EXPECT_TRUE(sender->txPkt(probe, port.ifIndex));
    EXPECT_TRUE(Net::eventually([&] { return blue.ip("neigh show " + neighbour).find("REACHABLE") != String::npos; }))
        << neighbour;
    EXPECT_NE(host.ip("neigh show " + own).find("lladdr " + port.mac.stringValue()), String::npos) << neighbour;
  }

  // An unsolicited advertisement with the override flag.
  EthAddr const moved("02:00:00:00:00:99");
  EXPECT_TRUE(
      sender->txPkt(makeIp6NaPkt(port.mac, broadcast, own6, neighbour6, own6, moved, true, false, true), port.ifIndex));
  EXPECT_TRUE(Net::eventually([&] {
    return host.ip("neigh show 2001:db8::1").find("lladdr 02:00:00:00:00:99 router STALE") != String::npos;
  })) << host.ip("neigh show 2001:db8::1");
}

struct Solicitation {
  std::vector<U8> frame;

  explicit Solicitation(char const* source = "2001:db8::9") {
    Ip6Addr const target("2001:db8::1");
    auto const packet =
        makeIp6NsPkt(EthAddr("02:00:00:00:00:09"), broadcast, Ip6Addr(source), Ip6Addr("ff02::1:ff00:1"), target, {});
    frame.assign(packet->bytes().begin(), packet->bytes().end());
  }
  // Changes a byte, and corrects the checksum if it covers this byte. It covers the payload length, and all bytes after
  // the hop limit.
  Solicitation& set(std::size_t place, U8 value) {
    int const change = value - frame[place];
    frame[place] = value;
    if (place < 18 || place == 20 || place == 21) return *this;
    auto sum = U16(~(frame[56] << 8 | frame[57])) + (place % 2 == 0 ? change * 256 : change);
    while (sum < 0 || sum > 0xffff) sum += sum < 0 ? 0xffff : -0xffff;
    frame[56] = U16(~sum) >> 8;
    frame[57] = U16(~sum) & 0xff;
    return *this;
  }
  bool isValid(std::size_t size = ~std::size_t()) const {
    ip6_hdr const* ip;
    icmp6_hdr const* icmp;
    nd_opt_hdr const* option;
    return validateIp6NsPkt(Pelmo::make<Pkt>(std::span(frame).first(std::min(size, frame.size()))), ip, icmp, option) ==
           0;
  }
};

TEST(Packets, ASolicitationIsChecked) {
  constexpr std::size_t ip = 14, icmp = ip + 40, target = icmp + 8, option = target + 16;
  Solicitation const good;
  ASSERT_EQ(good.frame.size(), option + 8);
  ASSERT_TRUE(good.isValid());
  EXPECT_TRUE(Solicitation("::").isValid());
  for (std::size_t size = 0; size < good.frame.size(); ++size) EXPECT_FALSE(good.isValid(size)) << size;

  struct {
    char const* what;
    std::size_t place;
    U8 value;
    bool valid = false;
  } const cases[] = {
      {"not IPv6", 13, 0},
      {"version", ip, 0x40},
      {"not ICMPv6", ip + 6, IPPROTO_UDP},
      {"hop limit", ip + 7, 254},
      {"longer than the frame", ip + 5, 33},
      {"code", icmp + 1, 1},
      {"multicast target", target, 0xff},
      {"empty option", option + 1, 0},
      {"option longer than the packet", option + 1, 2},
      {"another option", option, 14, true},
      {"another message", icmp, 136, true},
  };
  for (auto const& [what, place, value, valid] : cases)
    EXPECT_EQ(Solicitation().set(place, value).isValid(), valid) << what;

  auto wrongSum = good;
  ++wrongSum.frame[57];
  EXPECT_FALSE(wrongSum.isValid());

  auto padded = Solicitation("::");
  padded.frame.resize(100);
  EXPECT_TRUE(padded.isValid());

  // A solicitation without a source address must go to a solicited-node group, and must not contain a link-layer
  // address.
  EXPECT_FALSE(Solicitation("::").set(ip + 24 + 12, 0xfe).isValid());
  auto withOption = good;
  for (std::size_t i = 0; i < 16; ++i) withOption.set(ip + 8 + i, 0);
  EXPECT_FALSE(withOption.isValid());
}

}  // namespace
}  // namespace Arp
