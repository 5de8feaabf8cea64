// Tests how the switch announces its own addresses to the hosts on its links.
#include <algorithm>

#include "Arp/test/Switch.h"
#include "Kovkit/test/Slices.h"

namespace Arp {
namespace {

EthAddr const bridgeMac("02:00:00:00:00:aa"), newMac("02:00:00:00:00:bb");
String const allIp6 = "fe80::1/64 2001:db8::1/64";

struct Announce : testing::Test {
  Announce() {
    sw.quiet.reset();
    sw.at<Bridging::Config>("bridging/config")->bridgeMacAddrIs(bridgeMac);
    for (auto const* vrf : {"red", "blue"}) sw.vrfIs(vrf);
  }
  // A port with only the IPv6 addresses that the test gives it. It keeps them when it is taken down.
  Host& host(VrfName const& vrf, String const& device, String const& addresses, EthAddr mac = bridgeMac) {
    Host& host = sw.host(vrf, device, "", "");
    auto const& in = host.port.in;
    in.settingIs("ipv6/conf/" + device + "/addr_gen_mode", "1");
    in.settingIs("ipv6/conf/" + device + "/keep_addr_on_down", "1");
    in.ip("link set " + device + " down");
    in.ip("link set " + device + " address " + mac.stringValue());
    in.ip("link set " + device + " up");
    std::istringstream all(addresses);
    for (String address; all >> address;) addressIs(host, address);
    return host;
  }
  void addressIs(Host const& host, String const& address) {
    host.port.in.ip("address add " + address + " dev " + host.port.device);
  }
  void macIs(Host const& host, EthAddr mac) {  // in the kernel, from where the agent learns it
    host.port.in.ip("link set " + host.port.device + " address " + mac.stringValue());
  }
  // The switch's announcements, such as "request 10.0.0.1 02:00:00:00:00:aa".
  static Lines announced(Recorder& wire) {
    Lines lines;
    for (auto const& frame : wire.frames()) {
      bool const own = frame.from == frame.target;
      if (!own || frame.mac != frame.source) continue;
      if (frame.kind == Frame::request) lines.push_back("request " + text(frame));
      if (frame.kind == Frame::reply) lines.push_back("reply " + text(frame));
      if (frame.kind != Frame::advertisement) continue;
      EXPECT_EQ(std::tuple(frame.destination, frame.to, frame.router, frame.solicited, frame.override_),
                std::tuple(EthAddr("33:33:00:00:00:01"), IpGenAddr("ff02::1"), true, false, true));
      lines.push_back("advertisement " + text(frame));
    }
    return lines;
  }
  static String text(Frame const& frame) { return Kuv::format("{} {}", frame.target, frame.mac); }
  bool receives(Recorder& wire, Lines const& wanted) {
    if (sw.eventually([&] { return announced(wire).size() >= wanted.size(); }) && announced(wire) == wanted)
      return true;
    ADD_FAILURE() << testing::PrintToString(announced(wire));
    return false;
  }
  Lines times(std::size_t count, Lines const& lines) {
    Lines all;
    while (count-- > 0) all.insert(all.end(), lines.begin(), lines.end());
    return all;
  }
  template <class Dir> Kuv::Optional<EthAddr> record(char const* path, String const& device) {
    auto& macs = [&]() -> auto& {
      if constexpr (std::is_same_v<Dir, ArpIntfToMacDir>) {
        return sw.at<Dir>(path)->intfToMac_;
      } else {
        return sw.at<Dir>(path)->ip6IntfToMac_;
      }
    }
    ();
    if (!macs.has(IntfId(device))) return {};
    return macs.get(IntfId(device)).routedAddr;
  }
  Kuv::Optional<EthAddr> record(String const& device) { return record<ArpIntfToMacDir>("arp/intfToMac", device); }
  Switch sw;
};

TEST_F(Announce, ANewAddressOfAManagementInterfaceIsAnnouncedOnceASecond) {
  auto& host = this->host("red", "Management1", "");
  this->host("blue", "Management2", "10.0.2.1/24").port.in.ip("link set Management2 down");  // pending all the time
  sw.start();
  sw.pass(10);
  Recorder wire(host.eth0);  // at the port, it would keep red's namespace alive
  auto const line = [](char const* kind, char const* address) {
    return Kuv::format("{} {} {}", kind, address, bridgeMac);
  };
  Lines const four{line("request", "10.0.0.1"), line("reply", "10.0.0.1"), line("request", "10.0.0.1"),
                   line("reply", "10.0.0.1")};
  addressIs(host, "10.0.0.1/24");
  for (std::size_t sent = 1; sent <= 4; ++sent) {
    ASSERT_TRUE(sw.eventually([&] { return announced(wire).size() >= sent; }));
    sw.pass(0.5);
    EXPECT_EQ(announced(wire), Lines(four.begin(), four.begin() + sent));
    sw.pass(0.5);
  }
  sw.pass(10);
  EXPECT_EQ(announced(wire), four);

  wire.clear();
  addressIs(host, "10.0.9.1/24");
  ASSERT_TRUE(sw.eventually([&] { return !announced(wire).empty(); }));
  host.port.in.ip("address del 10.0.9.1/24 dev Management1");
  ASSERT_TRUE(sw.eventually([&] {
    return !sw.at<Ip::Status>("ip/status")
                ->ipIntfStatus(IntfId("Management1"))
                ->activeSecondaryWithMaskHas(Kovnet::IpAddrWithMask("10.0.9.1/24"));
  }));
  wire.clear();
  sw.pass(10);
  EXPECT_EQ(announced(wire), Lines());

  wire.clear();
  for (auto const* address : {"fe80::1/64", "2001:db8::1/64"}) addressIs(host, address);
  ASSERT_TRUE(sw.eventually([&] { return announced(wire).size() >= 4; }));
  sw.pass(10);
  auto const all = announced(wire);
  for (auto const* address : {"fe80::1", "2001:db8::1"})
    EXPECT_EQ(std::count(all.begin(), all.end(), line("advertisement", address)), 2) << testing::PrintToString(all);
  EXPECT_EQ(all.size(), 4u);

  // The VRF is removed before the second packet. This packet isn't sent, and nothing keeps the namespace alive: when it
  // is deleted, the other end of its cable disappears, too.
  wire.clear();
  addressIs(host, "10.0.8.1/24");
  ASSERT_TRUE(sw.eventually([&] { return !announced(wire).empty(); }));
  sw.vrfDel("red");
  sw.pass(5);
  EXPECT_EQ(announced(wire).size(), 1u);
  Net::ip("netns delete red");
  EXPECT_TRUE(sw.eventually([&] { return host.in.ifIndex("eth0") == 0; }));
}

// The interface has no address yet when its new MAC is noticed.
TEST_F(Announce, AfterANewMacTheFirstAnnouncementBeginsWithAReplyAndLaterOnesWithARequest) {
  auto& host = this->host("red", "Management1", "", newMac);
  sw.start();
  // When a port begins to run, its addresses are announced again, beginning with a request.
  ASSERT_TRUE(sw.eventually([&] { return host.port.in.ip("link show Management1").find("state UP") != String::npos; }));
  sw.pass(10);
  Recorder wire(host.port);
  auto const packets = [](String const& address, Lines const& kinds) {
    Lines lines;
    for (auto const& kind : kinds) lines.push_back(kind + " " + address + " " + newMac.stringValue());
    return lines;
  };
  addressIs(host, "10.0.0.1/24");
  EXPECT_TRUE(receives(wire, packets("10.0.0.1", {"reply", "request", "reply", "request"})));
  wire.clear();
  addressIs(host, "10.0.0.2/24");
  EXPECT_TRUE(receives(wire, packets("10.0.0.2", {"request", "reply", "request", "reply"})));
}

TEST_F(Announce, ANewMacIsAnnouncedOnceThePortIsRunningWithIt) {
  auto& host = this->host("blue", "Ethernet1", "10.0.1.1/24 10.0.1.2/24 " + allIp6);
  sw.start();
  Recorder wire(host.port);
  sw.pass(10);
  EXPECT_EQ(announced(wire), Lines());
  EXPECT_FALSE(record("Ethernet1"));

  // The other end is down: the kernel would accept a packet, but the host wouldn't receive it.
  host.pluggedIs(false);
  macIs(host, newMac);
  sw.pass(120);
  EXPECT_FALSE(record("Ethernet1"));
  EXPECT_EQ(announced(wire), Lines());
  host.pluggedIs(true);
  ASSERT_TRUE(sw.eventually([&] { return announced(wire).size() >= 12; }));
  sw.pass(10);
  auto lines = announced(wire);
  EXPECT_EQ(lines.front().substr(0, 5), "reply");
  for (auto const* address : {"10.0.1.1", "10.0.1.2"}) {
    for (auto const* kind : {"reply ", "request "})
      EXPECT_EQ(std::count(lines.begin(), lines.end(), kind + String(address) + " " + newMac.stringValue()), 2);
  }
  for (auto const* address : {"fe80::1", "2001:db8::1"})
    EXPECT_EQ(std::count(lines.begin(), lines.end(), "advertisement " + String(address) + " " + newMac.stringValue()),
              2);
  EXPECT_EQ(lines.size(), 12u) << testing::PrintToString(lines);
  EXPECT_EQ(record("Ethernet1"), newMac);
  EXPECT_EQ(record<Ip6ArpIntfToMacDir>("arp/ip6IntfToMac", "Ethernet1"), newMac);

  wire.clear();
  macIs(host, bridgeMac);  // its own again: this is announced, and the record removed
  ASSERT_TRUE(sw.eventually([&] { return announced(wire).size() >= 12; }));
  EXPECT_FALSE(record("Ethernet1"));
}

TEST_F(Announce, AnAddressThatReturnsLaterIsAnnouncedWithTheNewMac) {
  auto& host = this->host("blue", "Ethernet1", "2001:db8::1/64");
  sw.start();
  sw.pass(10);
  Recorder wire(host.port);
  macIs(host, newMac);
  ASSERT_TRUE(sw.eventually([&] { return announced(wire).size() == 2; }));
  wire.clear();
  addressIs(host, "fe80::1/64");
  sw.pass(10);
  EXPECT_TRUE(receives(wire, times(2, {"advertisement fe80::1 " + newMac.stringValue()})));
}

TEST_F(Announce, AnAddressRemovedBeforeItsAnnouncementIsAnnouncedWhenItReturns) {
  auto& host = this->host("blue", "Ethernet1", "fe80::1/64");
  sw.start();
  sw.pass(10);
  Recorder wire(host.port);
  host.pluggedIs(false);
  macIs(host, newMac);
  sw.pass(3);
  host.port.in.ip("address del fe80::1/64 dev Ethernet1");
  sw.pass(3);
  addressIs(host, "fe80::1/64");
  sw.pass(3);
  host.pluggedIs(true);
  EXPECT_TRUE(receives(wire, times(2, {"advertisement fe80::1 " + newMac.stringValue()})));
}

TEST_F(Announce, OneAddressOnTwoInterfacesIsAnnouncedOnBoth) {
  auto& one = host("blue", "Ethernet1", "fe80::1/64");
  auto& two = host("blue", "Ethernet2", "fe80::1/64");
  sw.start();
  sw.pass(10);
  Recorder wire1(one.port), wire2(two.port);
  for (auto const* host : {&one, &two}) macIs(*host, newMac);
  for (auto* wire : {&wire1, &wire2})
    EXPECT_TRUE(receives(*wire, times(2, {"advertisement fe80::1 " + newMac.stringValue()})));
}

TEST_F(Announce, ARestartedAgentAnnouncesOnlyWhatHasChanged) {
  auto& same = host("blue", "Ethernet1", "10.0.1.1/24", newMac);
  auto& other = host("blue", "Ethernet2", "10.0.2.1/24", newMac);
  sw.start();
  ASSERT_TRUE(sw.eventually([&] { return record("Ethernet1") == newMac && record("Ethernet2") == newMac; }));
  sw.pass(10);
  sw.stop();
  Recorder wire1(same.port), wire2(other.port);
  macIs(other, bridgeMac);
  sw.pass(1);
  sw.start();
  ASSERT_TRUE(sw.eventually([&] { return announced(wire2).size() >= 4; }));
  EXPECT_EQ(announced(wire1), Lines());
}

TEST_F(Announce, AnInterfaceThatMovesIsAnnouncedInItsNewVrf) {
  auto& host = this->host("red", "Management1", "10.0.0.1/24");
  sw.start();
  Recorder wire(host.eth0);
  ASSERT_TRUE(sw.eventually([&] { return !announced(wire).empty(); }));  // more packets are pending
  sw.in("red").ip("link set Management1 netns blue");
  sw.pass(1);
  wire.clear();
  sw.in("blue").ip("address add 10.0.0.1/24 dev Management1");
  sw.in("blue").ip("link set Management1 up");
  sw.vrfDel("red");
  ASSERT_TRUE(sw.eventually([&] { return announced(wire).size() >= 4; }));
  sw.pass(10);
  auto const lines = announced(wire);
  EXPECT_GE(std::count(lines.begin(), lines.end(), "request 10.0.0.1 " + bridgeMac.stringValue()), 2);
}

TEST_F(Announce, ANewMacIsNotAnnouncedWhenTheToggleIsOff) {
  ToggleOverride const off("ArpGratuitousNeighborResolution", false);
  auto& host = this->host("blue", "Ethernet1", "10.0.1.1/24", newMac);
  auto& management = this->host("blue", "Management1", "10.0.0.1/24");
  Recorder wire(host.port), managementWire(management.port);
  sw.start();
  EXPECT_TRUE(sw.eventually([&] { return announced(managementWire).size() >= 4; }));
  macIs(host, EthAddr("02:00:00:00:00:cc"));
  sw.pass(70);
  EXPECT_EQ(announced(wire), Lines());
  EXPECT_FALSE(record("Ethernet1"));
}

// The slices end after every packet, while addresses are added and removed.
TEST_F(Announce, EveryAddressGetsAllItsPacketsHoweverShortTheSlicesAre) {
  Kovkit::SlicesOfOne const slices;
  auto const address = [](int i) { return "10.0.0." + std::to_string(i); };
  auto& host = this->host("red", "Management1", "10.0.1.1/32");  // remains the primary address
  sw.start();
  Recorder wire(host.port);
  ASSERT_TRUE(sw.eventually([&] { return !announced(wire).empty(); }));  // the port is running
  std::set<int> there;
  for (int i = 1; i <= 60; ++i) {
    addressIs(host, address(i) + "/32");
    there.insert(i);
    if (i % 3 != 0) continue;
    sw.pass(0.3);
    host.port.in.ip("address del " + address(i / 3) + "/32 dev Management1");
    there.erase(i / 3);
  }
  sw.pass(30);
  auto const lines = announced(wire);
  for (int const i : there) {
    for (auto const* kind : {"request ", "reply "})
      EXPECT_EQ(std::count(lines.begin(), lines.end(), kind + address(i) + " " + bridgeMac.stringValue()), 2) << i;
  }
}

TEST_F(Announce, AMacThatTheKernelNeverGetsIsNotAnnounced) {
  auto& host = this->host("blue", "Ethernet1", "10.0.1.1/24");
  sw.start();
  sw.pass(10);
  Recorder wire(host.port);
  sw.at<Interface::EthIntfStatusDir>("interface/status/eth/intf")
      ->intfStatus(IntfId("Ethernet1"))
      ->routedAddrIs(newMac);
  sw.pass(70);
  EXPECT_EQ(announced(wire), Lines());
  EXPECT_FALSE(record("Ethernet1"));
  EXPECT_TRUE(sw.agent->arpGratuitousSm()->changingIntfs().empty());
}

// Both VRFs have the same address, and red's namespace cannot be opened for a while.
TEST_F(Announce, AnUnreachableVrfDoesNotDelayOthers) {
  auto &red = host("red", "Management1", ""), &blue = host("blue", "Management2", "");
  sw.start();
  sw.pass(10);
  Recorder redWire(red.port), blueWire(blue.port);
  auto const vrfs = sw.agent->allVrfDir();
  vrfs->kniStatusIs("nowhere", vrfs->kniStatus("red"));
  vrfs->deviceIntfStatusDirIs("nowhere", vrfs->deviceIntfStatusDir("red"));
  vrfs->vrfToNsIs("red", "nowhere");
  for (auto const* host : {&red, &blue}) addressIs(*host, "10.0.0.1/24");
  auto const text = "10.0.0.1 " + bridgeMac.stringValue();
  auto const four = times(2, {"request " + text, "reply " + text});
  EXPECT_TRUE(receives(blueWire, four));
  EXPECT_EQ(announced(redWire), Lines());
  vrfs->vrfToNsIs("red", "red");
  EXPECT_TRUE(receives(redWire, four));
  sw.pass(5);
  EXPECT_EQ(announced(blueWire), four);
}

TEST_F(Announce, AnAddressIsAnnouncedWhicheverPartComesLast) {
  sw.start();
  sw.namespaceIs("green");
  auto& host = this->host("green", "Management1", "10.0.0.1/24");
  Recorder wire(host.port);
  sw.pass(5);
  EXPECT_EQ(announced(wire), Lines());
  sw.vrfIs("green");
  ASSERT_TRUE(sw.eventually([&] { return announced(wire).size() >= 4; }));
  sw.pass(5);
  auto const& in = host.port.in;
  struct {
    char const* part;
    std::function<void()> off, on;
  } const parts[] = {
      {"device", [&] { in.ip("link set Management1 down"); }, [&] { in.ip("link set Management1 up"); }},
      {"address", [&] { in.ip("address flush dev Management1"); },
       [&] { in.ip("address add 10.0.0.1/24 dev Management1"); }},
      {"name", [&] { in.rename("Management1", "other0"); }, [&] { in.rename("other0", "Management1"); }}};
  for (auto const& [part, off, on] : parts) {
    off();
    sw.pass(5);
    wire.clear();
    on();
    EXPECT_TRUE(sw.eventually([&] { return announced(wire).size() >= 4; })) << part;
    sw.pass(5);
  }
}

// A router advertisement of the switch, to all nodes.
Kovnet::Pkt::Ptr routerAdvertisement(EthAddr const& mac, Kovnet::Ip6Addr const& router) {
  std::vector<U8> frame{0x33, 0x33, 0, 0, 0, 1};
  frame.insert(frame.end(), mac.b.begin(), mac.b.end());
  for (int const byte : {0x86, 0xdd, 0x60, 0, 0, 0, 0, 16, 58, 255}) frame.push_back(U8(byte));
  frame.insert(frame.end(), router.b.begin(), router.b.end());
  frame.insert(frame.end(), Kovnet::ip6AddrAllNodes.b.begin(), Kovnet::ip6AddrAllNodes.b.end());
  for (int const byte : {134, 0, 0, 0, 64, 0, 0x07, 0x08, 0, 0, 0, 0, 0, 0, 0, 0}) frame.push_back(U8(byte));
  std::uint32_t sum = 16 + 58;
  for (std::size_t i = 22; i < frame.size(); i += 2) sum += frame[i] << 8 | frame[i + 1];
  while (sum >> 16) sum = (sum & 0xffff) + (sum >> 16);
  frame[56] = U8(~sum >> 8);
  frame[57] = U8(~sum);
  return Pelmo::make<Kovnet::Pkt>(frame);
}

TEST_F(Announce, AHostKeepsItsDefaultRouteThroughTheSwitch) {
  auto& host = this->host("blue", "Ethernet1", "fe80::1/64");
  for (auto const* setting : {"accept_ra", "accept_ra_defrtr"})
    host.in.settingIs(String("ipv6/conf/eth0/") + setting, "1");
  sw.start();
  sw.pass(10);
  auto const sender = Pelmo::make<Kovnet::PacketSocket>("blue", Kovnet::PacketSocket::nothing);
  auto const hasRoute = [&] { return host.in.ip("-6 route show default").find("via fe80::1") != String::npos; };
  ASSERT_TRUE(sw.eventually([&] {
    sender->send(*routerAdvertisement(bridgeMac, Kovnet::Ip6Addr("fe80::1")), host.port.ifIndex);
    return hasRoute();  // the first packets may be lost, because a new port takes a moment until it is running
  }));
  host.in.ip("neigh replace fe80::1 lladdr " + bridgeMac.stringValue() + " router dev eth0 nud stale");
  macIs(host, newMac);
  EXPECT_TRUE(sw.eventually(
      [&] { return host.in.ip("neigh show fe80::1 dev eth0").find(newMac.stringValue()) != String::npos; }));
  EXPECT_TRUE(hasRoute());
}

}  // namespace
}  // namespace Arp
