#include <gtest/gtest.h>
#include <sys/socket.h>

#include <algorithm>

#include "Kovnet/test/Net.h"
#include "Neighbor/Neigh.h"
#include "Neighbor/Packets.h"
#include "Neighbor/Responder.h"

namespace Arp {
namespace {
using Kovnet::Pkt;

EthAddr const hostMac("02:00:00:00:00:09"), replyMac("02:00:00:00:aa:01"), otherMac("02:00:00:00:aa:02"),
    groupMac("ff:ff:ff:ff:ff:ff");
IntfId const intf1("Ethernet1"), intf2("Ethernet2");

struct V4 {
  using Base = ArpResponderBaseSm;
  using Parser = ArpRxPacketParser;
  using Macs = IntfIpToMacV4;
  static constexpr char const *own = "10.0.0.1", *host = "10.0.0.9", *wanted = "10.0.0.5", *none = "0.0.0.0";
  static void macIs(Macs& macs, IntfId intf, EthAddr mac) { macs.macIs({intf, {}}, {mac, mac}); }
  static Pkt::Ptr request(EthAddr to, char const* sender, char const* target, EthAddr from = hostMac) {
    return makeArpPkt(to, from, from, IpAddr(sender), {}, IpAddr(target), Kovnet::ArpOpcode::request);
  }
  static Pkt::Ptr reply(EthAddr to, EthAddr mac, char const* sender, char const* target) {
    return makeArpPkt(to, mac, mac, IpAddr(sender), to, IpAddr(target), Kovnet::ArpOpcode::reply);
  }
  static int resolve(int socket, U32 ifIndex) {
    return ipNeighAdd(socket, ifIndex, IpAddr(wanted), {}, NeighState::resolve);
  }
};
struct V6 {
  using Base = NdResponderBaseSm;
  using Parser = NdRxPacketParser;
  using Macs = IntfIpToMacV6;
  static constexpr char const *own = "2001:db8::1", *host = "2001:db8::9", *wanted = "2001:db8::5", *none = "::";
  static void macIs(Macs& macs, IntfId intf, EthAddr mac) { macs.macIs({intf, {}}, mac); }
  static Pkt::Ptr request(EthAddr to, char const* sender, char const* target, EthAddr from = hostMac) {
    return makeIp6NsPkt(from, to, Ip6Addr(sender), Ip6Addr("ff02::1:ff00:5"), Ip6Addr(target), {});
  }
  static Pkt::Ptr reply(EthAddr to, EthAddr mac, char const* sender, char const* target) {
    return makeIp6NaPkt(mac, to, Ip6Addr(sender), Ip6Addr(target), Ip6Addr(sender), mac, false, true, false);
  }
  static int resolve(int socket, U32 ifIndex) {
    return ip6NeighAdd(socket, ifIndex, Ip6Addr(wanted), {}, NeighState::resolve);
  }
};

template <class Family> struct Responder : Family::Base {
  using Family::Base::Base;
  Ptr<RxPacketParser> makeRxPacketParser(Pkt::Ptr const& packet, IntfId intfId) override {
    parser = Pelmo::make<typename Family::Parser>(U8(1), packet, "blue", intfId, this->in.intfIpToMac);
    ++received;
    return parser;
  }
  void dumpHeader(Kovkit::DumpContext&, unsigned) const override {}
  Ptr<RxPacketParser> parser;
  int received = 0;
};

struct RecordingPam : Kovnet::Pam {
  RecordingPam() : Pam(nullptr, 0) {}
  void txPktIs(Pkt::Ptr const& frame) override { sent.push_back(frame); }
  std::vector<Pkt::Ptr> sent;
};

template <class Family> struct ResponderTest : testing::Test {
  Ptr<Interface::DeviceIntfStatusDir> const devices = Pelmo::make<Interface::DeviceIntfStatusDir>();
  Ptr<typename Family::Macs> const macs = Pelmo::make<typename Family::Macs>();

  Ptr<Responder<Family>> responder(Ptr<Interface::EthDevPamCollection> const& collection) {
    return Pelmo::make<Responder<Family>>({.deviceIntfStatusDir = devices,
                                           .pamCollection = collection,
                                           .config = {},
                                           .vrfName = "blue",
                                           .netNsName = "blue",
                                           .inputConfigVrf = {},
                                           .taskScheduler = {},
                                           .intfIpToMac = macs});
  }
  void deviceIs(IntfId intfId, U32 ifIndex, EthAddr mac = {}) {
    auto const status = Pelmo::make<Interface::EthIntfStatus>();
    status->kuvKey = intfId;
    status->routedAddrIs(mac);
    Interface::DeviceIntfStatusDir::IntfStatusAndDeviceName const device{status, "device", ifIndex};
    devices->intfStatusByIfIndexIs(ifIndex, device);
    devices->intfStatusAndDeviceNameIs(intfId, device);
  }
};
using Families = testing::Types<V4, V6>;
TYPED_TEST_SUITE(ResponderTest, Families);

TYPED_TEST(ResponderTest, StopsAtTheFirstCheckThatFails) {
  using F = TypeParam;
  F::macIs(*this->macs, intf1, replyMac);
  struct {
    IntfId intf;
    Pkt::Ptr packet;
    bool config, valid, sender, target;  // true: this check has failed, or an earlier one
    U32 bad, ignored;
  } const cases[] = {
      {intf2, F::request(replyMac, F::host, F::wanted), true, true, true, true, 1, 0},
      {intf1, F::reply(replyMac, hostMac, F::host, F::wanted), false, true, true, true, 1, 0},
      {intf1, F::request(replyMac, F::host, F::wanted, groupMac), false, true, true, true, 1, 0},
      {intf1, F::request(replyMac, F::none, F::wanted), false, false, true, true, 0, 1},
      {intf1, F::request(replyMac, F::host, F::none), false, false, false, true, 0, 1},
      {intf1, F::request(replyMac, F::host, F::wanted), false, false, false, false, 0, 0},
  };
  for (auto const& c : cases) {
    auto const responder = this->responder(Pelmo::make<Interface::EthDevPamCollection>({"test"}));
    auto const pam = Pelmo::make<RecordingPam>();
    responder->handleRx(pam, c.intf, c.packet);

    auto const& parser = *responder->parser;
    auto const step = &c - cases;
    EXPECT_EQ(parser.configRefused, c.config) << step;
    EXPECT_EQ(parser.packetRefused, c.valid) << step;
    EXPECT_EQ(parser.senderRefused, c.sender) << step;
    EXPECT_EQ(parser.targetRefused, c.target) << step;
    EXPECT_EQ(parser.reason.empty(), !c.target) << step;
    EXPECT_EQ(responder->numBadRcvd(), c.bad) << step;
    EXPECT_EQ(responder->numIntfIgnored(c.intf), c.ignored) << step;
    EXPECT_EQ(responder->numSent(), c.target ? 0u : 1u) << step;
    EXPECT_EQ(responder->numIntfIpRcvd(parser.intfIpPair()), responder->numSent()) << step;
    EXPECT_EQ(responder->numIntfIpSent(parser.intfIpPair()), responder->numSent()) << step;
    ASSERT_EQ(pam->sent.size(), responder->numSent()) << step;
    if (c.target) continue;
    EXPECT_TRUE(std::ranges::equal(pam->sent[0]->bytes(), F::reply(hostMac, replyMac, F::wanted, F::host)->bytes()));
  }
}

TYPED_TEST(ResponderTest, AnswersOnEveryDevice) {
  using F = TypeParam;
  Net::Namespace const blue("blue"), host("host");
  String const address = String(F::host) + (F::own == V4::own ? "/24" : "/64");
  auto const [et1, eth1] = Net::cable({blue, "et1"}, {host, "eth1", address});
  auto const [et2, eth2] = Net::cable({blue, "et2"}, {host, "eth2", address});
  F::macIs(*this->macs, intf1, replyMac);
  F::macIs(*this->macs, intf2, otherMac);
  this->deviceIs(intf1, et1.ifIndex);
  auto const responder = this->responder(nullptr);
  this->deviceIs(intf2, et2.ifIndex);
  auto const eventually = [](auto holds) {
    return Net::eventually([&] {
      Kuv::activityManager().turn(0);
      return holds();
    });
  };

  // The host's kernel sends a request on each interface, and must learn that interface's reply MAC.
  Kovnet::netlinkHandle handle;
  Kovnet::createNetlinkSocket(handle, 0, "host", SOCK_DGRAM, true, 0);
  Kovnet::Descriptor const socket(handle.fd);
  for (auto const& [port, mac] : {std::pair(eth1, replyMac), {eth2, otherMac}}) {
    EXPECT_EQ(F::resolve(socket.get(), port.ifIndex), 0);
    auto const known = F::wanted + String(" lladdr ") + mac.stringValue() + " REACHABLE";
    EXPECT_TRUE(eventually([&] { return host.ip("neigh show dev " + port.device).find(known) != String::npos; }))
        << known;
  }

  // A host refreshes its neighbours by unicast. The responder must handle such a request, and ignore replies and frames
  // to other MACs.
  auto const sender = Pelmo::make<Kovnet::RawTxPam>("host");
  sender->netNsIs("host");
  sender->enabledIs(true);
  int const before = responder->received;
  EXPECT_TRUE(sender->txPkt(F::request(otherMac, F::host, F::wanted), eth1.ifIndex));
  EXPECT_TRUE(sender->txPkt(F::reply(replyMac, hostMac, F::host, F::wanted), eth1.ifIndex));
  EXPECT_TRUE(sender->txPkt(F::request(replyMac, F::host, F::wanted), eth1.ifIndex));
  EXPECT_TRUE(eventually([&] { return responder->received > before; }));
  Kuv::activityManager().turn(0);
  EXPECT_EQ(responder->received, before + 1);
  EXPECT_EQ(responder->parser->packet->bytes()[5], replyMac.b[5]);
  EXPECT_EQ(responder->numSent(), U32(responder->received));
}

TYPED_TEST(ResponderTest, IgnoresVlansThatItsDeviceDoesNotHave) {
  using F = TypeParam;
  Net::Namespace const blue("blue"), host("host");
  auto const [et1, eth1] = Net::cable({blue, "et1"}, {host, "eth1"});
  F::macIs(*this->macs, intf1, et1.mac);
  this->deviceIs(intf1, et1.ifIndex, et1.mac);
  auto const responder = this->responder(nullptr);
  auto const sender = Pelmo::make<Kovnet::RawTxPam>("host");
  sender->netNsIs("host");
  sender->enabledIs(true);
  auto const request = F::request(et1.mac, F::host, F::wanted);
  std::vector<U8> tagged(request->bytes().begin(), request->bytes().end());
  tagged.insert(tagged.begin() + 12, {0x81, 0, 0, 5});
  EXPECT_TRUE(sender->txPkt(Pelmo::make<Pkt>(tagged), eth1.ifIndex));
  EXPECT_TRUE(sender->txPkt(request, eth1.ifIndex));
  EXPECT_TRUE(Net::eventually([&] {
    Kuv::activityManager().turn(0);
    return responder->received > 0;
  }));
  Kuv::activityManager().turn(0);
  EXPECT_EQ(responder->received, 1);
}

}  // namespace
}  // namespace Arp
