// Tests the hosts and the recorder that the tests of the whole agent use.
#include "Arp/test/Switch.h"

namespace Arp {
namespace {

TEST(Host, AnswersForBothFamiliesUntilItIsSilentOrUnplugged) {
  Switch sw;
  sw.vrfIs("blue");
  Host& host = sw.host("blue", "Ethernet2", "10.0.2.1/24 2001:db8::1/64", "10.0.2.9/24 2001:db8::9/64");
  host.answersForAll("10.0.2.128/25");
  sw.start();
  Recorder wire(host.port);
  auto const resolve = [&](String const& addr) {
    sw.in("blue").ip("neigh replace " + addr + " dev Ethernet2 nud none");
    sw.in("blue").ip("neigh replace " + addr + " dev Ethernet2 use");
  };
  auto const mac = host.eth0.mac.stringValue();
  for (auto const* addr : {"10.0.2.9", "10.0.2.200", "2001:db8::9"}) resolve(addr);
  EXPECT_TRUE(sw.shows({"blue 10.0.2.9 Ethernet2 " + mac + " learned", "blue 10.0.2.200 Ethernet2 " + mac + " learned",
                        "blue 2001:db8::9 Ethernet2 " + mac + " learned"}));

  auto const own = host.port.mac;
  for (auto const& [requestKind, replyKind, addr] :
       {std::tuple(Frame::request, Frame::reply, IpGenAddr("10.0.2.9")),
        {Frame::solicitation, Frame::advertisement, IpGenAddr("2001:db8::9")}}) {
    auto const requests = wire.sent(requestKind), replies = wire.frames(replyKind);
    ASSERT_FALSE(requests.empty() || replies.empty()) << Kuv::text(wire.frames());
    EXPECT_EQ(std::tuple(requests[0].source, requests[0].mac, requests[0].target), std::tuple(own, own, addr));
    EXPECT_EQ(std::tuple(replies[0].sent, replies[0].destination, replies[0].mac),
              std::tuple(false, own, host.eth0.mac));
    EXPECT_EQ(replies[0].solicited, addr.isV6());
  }

  host.answersIs(false);
  wire.clear();
  for (auto const* addr : {"10.0.2.10", "2001:db8::9"}) resolve(addr);
  EXPECT_TRUE(
      sw.eventually([&] { return wire.sent(Frame::solicitation).size() + wire.sent(Frame::request).size() >= 4; }));
  EXPECT_EQ(wire.frames(Frame::reply).size() + wire.frames(Frame::advertisement).size(), 0u);
  host.answersIs(true);
  resolve("10.0.2.9");
  EXPECT_TRUE(sw.eventually([&] { return wire.frames(Frame::reply).size() == 1; }));

  host.pluggedIs(false);
  EXPECT_NE(sw.in("blue").ip("link show Ethernet2").find("NO-CARRIER"), String::npos);
}

}  // namespace
}  // namespace Arp
