// Tests the packets that are sent as probes.
#include <gtest/gtest.h>

#include <cstring>

#include "Arp/liveness/ArpRefresh.h"
#include "Neighbor/test/Recorder.h"

namespace Arp {
namespace {
// Sends probes from the namespace "blue" over a cable and examines the frames that a recorder sees
// on it. The fixture gives Ethernet1 one address of each sort that can be the sender, and the
// cases choose targets so that each sort is used. ArpRefresh gets all its inputs when it is
// created, but looks up addresses and devices for each probe, so the tests can change them in
// between.
IntfId const ethernet1("Ethernet1"), ethernet9("Ethernet9");
EthAddr const everybody("ff:ff:ff:ff:ff:ff"), virtualMac("02:00:00:00:aa:01"), itsMac("02:00:00:00:00:09");

struct Probes : testing::Test {
  Net::Namespace const blue{"blue"}, hosts{"hosts"};
  Net::Port const port = Net::cable({blue, "et1"}, {hosts, "eth0"}).first;
  Recorder wire{port};
  Ptr<NetlinkSocket> const socket = Pelmo::make<NetlinkSocket>();
  Ptr<Interface::DeviceIntfStatusDir> const devices = Pelmo::make<Interface::DeviceIntfStatusDir>();
  Ptr<Ip::Status> const ip = Pelmo::make<Ip::Status>();
  Ptr<Ip6::Status> const ip6 = Pelmo::make<Ip6::Status>();
  Ptr<ArpVirtualSubnetStatusDir> const subnets = Pelmo::make<ArpVirtualSubnetStatusDir>();
  // Members are initialised in the order of their declaration, so this has to follow the objects
  // that it is given.
  Ptr<ArpRefresh> const probes = Pelmo::make<ArpRefresh>({"blue", socket, devices, ip, ip6, subnets});
  Probes() {
    socket->open("blue");
    auto const status = Pelmo::make<Interface::EthIntfStatus>();
    status->routedAddrIs(port.mac);
    // Both interfaces lead to the same device, but only Ethernet1 gets addresses. A failure on
    // Ethernet9 is therefore due to the missing addresses and not to the device.
    for (auto const intf : {ethernet1, ethernet9})
      devices->intfStatusAndDeviceNameIs(intf, {status, "et1", port.ifIndex});
    auto const v4 = ip->l3IntfIs(ethernet1, {});
    v4->activeAddrWithMaskIs(IpAddrWithMask("10.0.1.1/24"));
    v4->activeSecondaryWithMaskIs(IpAddrWithMask("10.0.2.1/24"), true);
    // With a second secondary address, a search that looks only at the first one would be noticed.
    v4->activeSecondaryWithMaskIs(IpAddrWithMask("10.0.3.1/24"), true);
    subnets->virtualMacIs(virtualMac);
    subnets->virtualSubnetIntfStatusIs(ethernet1)->virtualSubnetIs(Prefix("10.0.4.0/24"), {IpAddr("10.0.4.254")});
    auto const v6 = ip6->l3IntfIs(ethernet1, {});
    v6->linkLocalAddrWithMaskIs(Ip6AddrWithMask("fe80::1/64"));
    for (auto const* addr : {"fe80::1/64", "2001:db8:1::1/64", "2001:db8:2::1/64"})
      v6->addrIs(Ip6AddrWithMask(addr), {true});
  }
};

TEST_F(Probes, ComeFromTheAddressThatTheNeighbourKnows) {
  auto const own = port.mac;
  struct Case {
    char const *target, *from;
    EthAddr sender;
  };
  for (auto const& [target, from, sender] : {Case{"10.0.1.9", "10.0.1.1", own},
                                             {"10.0.3.9", "10.0.3.1", own},
                                             {"10.0.9.9", "10.0.1.1", own},
                                             {"10.0.4.9", "10.0.4.254", virtualMac},
                                             {"fe80::9", "fe80::1", own},
                                             {"fe80::1", "fe80::1", own},
                                             {"2001:db8:2::9", "2001:db8:2::1", own},
                                             {"2001:db8:9::9", "fe80::1", own},
                                             {"2001:db8:2::9", "2001:db8:8::8", own}}) {
    SCOPED_TRACE(target);
    IpGenAddr const addr(target);
    // These settings are not undone and override even a matching subnet, so this case must stay
    // the last one.
    if (String(from) == "2001:db8:8::8") {
      ip6->intf(ethernet1)->alternateSourceAddrIs(Ip6Addr(from));
      ip6->intf(ethernet1)->useAlternateSourceAddrIs(true);
    }
    // The zero MAC stands for an unknown one: the probe then goes to everybody, and otherwise only
    // to the neighbour.
    for (auto const& mac : {EthAddr(), itsMac}) {
      wire.clear();
      EXPECT_TRUE(probes->sendArpGenRefresh(addr, ethernet1, mac));
      auto const sent = wire.sent(addr.isV4() ? Frame::request : Frame::solicitation);
      ASSERT_EQ(sent.size(), 1u);
      // The source of the frame is the port's own MAC even when the sender inside the packet is
      // the virtual one.
      EXPECT_EQ(std::tuple(sent[0].source, sent[0].mac, sent[0].from, sent[0].target),
                std::tuple(own, sender, IpGenAddr(from), addr));
      EXPECT_EQ(sent[0].destination, mac.isZero() ? everybody : mac);
    }
  }
}

TEST_F(Probes, AFailedProbeDoesNotPreventTheNextOne) {
  IpGenAddr const v4("10.0.1.9"), v6("fe80::9");
  EXPECT_FALSE(probes->sendArpGenRefresh(v4, ethernet9) || probes->sendArpGenRefresh(v6, ethernet9));  // no addresses
  EXPECT_FALSE(probes->sendArpGenRefresh(v4, IntfId("Ethernet7")));                                    // no device
  EXPECT_TRUE(probes->sendArpGenRefresh(v4, ethernet1));
  // Makes sending itself fail, after the address and the device have been found. The same
  // ArpRefresh must work again once the socket is open.
  socket->close();
  EXPECT_FALSE(probes->sendArpGenRefresh(v4, ethernet1));
  socket->open("blue");
  EXPECT_TRUE(probes->sendArpGenRefresh(v4, ethernet1));
  // Only the two successful probes reached the wire.
  EXPECT_EQ(wire.sent(Frame::request).size(), 2u);
}

}  // namespace
}  // namespace Arp
