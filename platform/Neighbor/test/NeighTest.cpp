#include <gtest/gtest.h>
#include <sys/socket.h>

#include "Kovnet/test/Net.h"
#include "Neighbor/Neigh.h"

namespace Arp {
namespace {
using namespace Kovnet;

constexpr char const* kernelName[] = {"PERMANENT", "STALE", "REACHABLE"};

struct NeighTest : testing::Test {
  struct Vrf {
    Net::Namespace ns;
    Net::Port port;
    Descriptor socket;

    explicit Vrf(String const& name, Net::Namespace const& peer)
        : ns(name), port(Net::cable({ns, "et1", "10.0.0.1/24 2001:db8::1/64"}, {peer, name}).first) {
      netlinkHandle handle;
      createNetlinkSocket(handle, 0, name.c_str(), SOCK_DGRAM, true, 0);
      socket = Descriptor(handle.fd);
    }
    String neighbour(String const& address) const {  // "lladdr 02:00:00:00:00:09 STALE", or nothing
      auto const line = ns.ip("neigh show " + address + " dev et1");
      auto const begin = line.find(' ') + 1;
      return begin == 0 ? "" : line.substr(begin, line.find_last_not_of(" \n") + 1 - begin);
    }
    int add(String const& address, char const* mac, NeighState state) const {
      IpGenAddr const a(address);
      return a.isV4() ? ipNeighAdd(socket.get(), port.ifIndex, a.v4Addr(), EthAddr(mac), state)
                      : ip6NeighAdd(socket.get(), port.ifIndex, a.v6Addr(), EthAddr(mac), state);
    }
    int del(String const& address) const {
      IpGenAddr const a(address);
      return a.isV4() ? ipNeighDel(socket.get(), port.ifIndex, a.v4Addr(), NeighState::permanent)
                      : ip6NeighDel(socket.get(), port.ifIndex, a.v6Addr(), NeighState::permanent);
    }
  };
  Net::Namespace const peer{"peer"};
  Vrf const blue{"blue", peer};
};

TEST_F(NeighTest, AddsNeighboursInTheNamespaceOfTheSocket) {
  Vrf const red("red", peer);
  EXPECT_EQ(blue.add("10.0.0.9", "02:00:00:00:00:01", NeighState::permanent), 0);
  EXPECT_EQ(red.add("10.0.0.9", "02:00:00:00:00:02", NeighState::permanent), 0);
  EXPECT_EQ(blue.neighbour("10.0.0.9"), "lladdr 02:00:00:00:00:01 PERMANENT");
  EXPECT_EQ(red.neighbour("10.0.0.9"), "lladdr 02:00:00:00:00:02 PERMANENT");
}

TEST_F(NeighTest, AnAddReplacesMacAndState) {
  constexpr NeighState order[] = {NeighState::permanent, NeighState::reachable,   NeighState::unconfirmed,
                                  NeighState::permanent, NeighState::unconfirmed, NeighState::reachable,
                                  NeighState::permanent};
  for (String const address : {"10.0.0.9", "2001:db8::9", "fe80::9"}) {
    int last = 10;
    for (auto const state : order) {
      auto const mac = "02:00:00:00:00:" + std::to_string(++last);
      ASSERT_EQ(blue.add(address, mac.c_str(), state), 0);
      EXPECT_EQ(blue.neighbour(address), "lladdr " + mac + " " + kernelName[int(state)]);
    }
    EXPECT_EQ(blue.del(address), 0);
    EXPECT_EQ(blue.neighbour(address), "");
    EXPECT_EQ(blue.del(address), -ENOENT);
    EXPECT_EQ(errno, ENOENT);
  }
  // The address of a link-local next hop can contain an interface index, which the kernel must not get.
  EXPECT_EQ(blue.add("fe80:0:7::9", "02:00:00:00:00:09", NeighState::permanent), 0);
  EXPECT_EQ(blue.neighbour("fe80::9"), "lladdr 02:00:00:00:00:09 PERMANENT");
}

TEST_F(NeighTest, ReturnsTheNegatedErrorNumber) {
  for (auto const& [ifIndex, error] : {std::pair(0u, EINVAL), {9999u, ENODEV}}) {
    EXPECT_EQ(ipNeighAdd(blue.socket.get(), ifIndex, IpAddr("10.0.0.9"), EthAddr("02:00:00:00:00:09"), {}), -error);
    EXPECT_EQ(errno, error);
  }
  EXPECT_EQ(ipNeighAdd(-1, 1, IpAddr("10.0.0.9"), EthAddr("02:00:00:00:00:09"), {}), -EBADF);
}

TEST_F(NeighTest, ResolveAndRememberedKeepAnExistingMac) {
  for (String const address : {"10.0.0.9", "2001:db8::9"}) {
    auto const resolve = [&] {
      EXPECT_EQ(blue.add(address, "", NeighState::resolve), 0);
      return blue.neighbour(address);
    };
    EXPECT_EQ(resolve(), "INCOMPLETE");
    blue.ns.ip("neigh replace " + address + " dev et1 nud failed");
    EXPECT_EQ(blue.neighbour(address), "FAILED");
    EXPECT_EQ(resolve(), "INCOMPLETE");
    for (auto const* mac : {"02:00:00:00:00:08", "02:00:00:00:00:07"}) {
      EXPECT_EQ(blue.add(address, mac, NeighState::remembered), 0);
      EXPECT_EQ(blue.neighbour(address), "lladdr 02:00:00:00:00:08 REACHABLE");
    }
    for (auto const state : {NeighState::unconfirmed, NeighState::reachable, NeighState::permanent}) {
      blue.add(address, "02:00:00:00:00:09", state);
      EXPECT_EQ(resolve(), String("lladdr 02:00:00:00:00:09 ") + kernelName[int(state)]);
    }
  }
}

TEST(Neigh, EligibleNextHops) {
  IntfId const intf("Ethernet1");
  for (auto const* address : {"10.0.0.9", "223.0.0.1", "2001:db8::9", "fe80::9"}) {
    EXPECT_TRUE(eligibleMonitoredNextHopEntry(intf, IpGenAddr(address))) << address;
    EXPECT_FALSE(eligibleMonitoredNextHopEntry(IntfId(), IpGenAddr(address))) << address;
  }
  for (auto const* address : {"", "0.0.0.0", "127.0.0.1", "224.0.0.1", "255.255.255.255", "::", "::1", "ff02::1"}) {
    EXPECT_FALSE(eligibleMonitoredNextHopEntry(intf, IpGenAddr(address))) << address;
  }
}

}  // namespace
}  // namespace Arp
