/*
 * Runs KernelMirror against real network namespaces and compares what it publishes with what the
 * kernel holds. The fixture sets up fresh services with the VRFs default and blue. A test then
 * starts the mirror, changes links, addresses and neighbors with ip commands, and waits with
 * eventually(), which drives the event loop until a condition holds. Results are read from two
 * places: entities of the state database through entity(), and tables in shared memory through
 * table(). VRFs must be there before startMirror() if the mirror is to serve them from its start.
 */
#include <gtest/gtest.h>

#include <sstream>

#include "KernelMirror/KernelMirror.h"
#include "Kovnet/test/Net.h"
#include "Model/Virtual.h"

namespace {
using namespace Model;
using AgentBase::Services;
using Net::Namespace;

IntfId const ethernet1("Ethernet1"), ethernet2("Ethernet2");

struct Mirrored : testing::Test {
  Mirrored() {
    vrfIs("default", "default");
    vrfIs("blue", "blue");
  }
  ~Mirrored() override { Services::current() = {}; }

  Ptr<KernelMirror> startMirror(int receiveBuffer = 1 << 20) {  // starts a mirror, which serves the existing VRFs
    auto const mirror = Pelmo::make<KernelMirror>(services, receiveBuffer);
    Kuv::activityManager().pass(0);
    return mirror;
  }
  template <class T> Ptr<T> entity(String const& path) { return Mirror::entityAt<T>(services.stateDatabase, path); }
  template <class T> Ptr<T> table(String const& path) {
    services.sharedMemory->doMount(path, Kuv::typeName<T>(), {});
    // The cast isn't checked at run time, so T must be the type that really lives at the path.
    return boost::static_pointer_cast<T>(services.sharedMemory->getEntity(path));
  }
  void vrfIs(VrfName const& name, NamespaceName const& ns) {
    entity<Ip::AllVrfStatusLocal>("cell/0/ip/vrf/status/local")->vrfIs(name)->networkNamespaceIs(ns);
  }
  // Advances the test's clock, second by second, until the condition holds. The kernel's clock is not affected.
  template <class Condition> static bool eventually(Condition holds) {
    return Net::eventually([&] {
      // The pass comes before the check, so even a condition that holds already costs one second
      // of the test's clock.
      Kuv::activityManager().pass(1);
      return holds();
    });
  }

  // Must stay the first member: the initializers below call entity() and table(), which read
  // services. The same fresh set also becomes the current one.
  Services const services = Services::current() = Services::fresh("/run/mirror");
  Ptr<Interface::EthIntfStatusDir> const eth = entity<Interface::EthIntfStatusDir>("interface/status/eth/intf");
  Ptr<Ip::Status> const ip = entity<Ip::Status>("ip/status");
  Ptr<Ip6::Status> const ip6 = entity<Ip6::Status>("ip6/status");
  Ptr<KernelNetInfo::ArpIntfStatus> const neighbors = table<KernelNetInfo::ArpIntfStatus>("kni/global/arpIntfStatus");
  Ptr<KernelNetInfo::NsIdMap> const nsMap = table<KernelNetInfo::NsIdMap>("kni/global/nsMap");
};

TEST_F(Mirrored, AnInterfaceIsPublishedAndRemovedEverywhere) {
  Namespace const blue("blue"), host("host");
  entity<Ip::Config>("ip/config")->ipIntfConfigIs(ethernet2)->proxyArpEnabledIs(true);  // an operator's setting
  auto const mirror = startMirror();
  auto const port = Net::cable({blue, "Ethernet2", "10.0.2.1/24 10.0.2.3/24 2001:db8::1/64"}, {host, "eth0"}).first;
  // Without a nud state, ip adds a permanent neighbor, which must be published as static. The IPv6
  // neighbor is added as reachable, so it must not be.
  blue.ip("neigh add 10.0.2.2 lladdr 02:00:00:00:00:02 dev Ethernet2");
  blue.ip("neigh add 2001:db8::2 lladdr 02:00:00:00:00:02 dev Ethernet2 nud reachable");

  // An address is published only when the kernel has checked that no other host uses it.
  blue.settingIs("ipv6/conf/Ethernet2/accept_dad", "1");
  // With 10000 probes to send, the kernel's duplicate address detection doesn't end during the
  // test, so the address stays tentative.
  blue.settingIs("ipv6/conf/Ethernet2/dad_transmits", "10000");
  blue.ip("address add 2001:db8:7::1/64 dev Ethernet2");
  blue.ip("neigh add 10.0.2.4 lladdr 02:00:00:00:00:04 dev Ethernet2");
  ASSERT_TRUE(eventually([&] { return neighbors->arpEntry().size() == 2; }));
  EXPECT_FALSE(ip6->intf(ethernet2)->addrHas(Ip6AddrWithMask("2001:db8:7::1/64")));
  blue.ip("neigh del 10.0.2.4 dev Ethernet2");
  blue.ip("address del 2001:db8:7::1/64 dev Ethernet2");

  auto const nsId = nsMap->nsMap({{"blue"}}).nsId;
  EXPECT_NE(nsId, 0u);
  ASSERT_TRUE(eventually([&] { return neighbors->neighborEntry().size() == 1; }));
  ASSERT_TRUE(eventually([&] { return eth->intfStatus(ethernet2)->operStatus() == Interface::OperStatus::up; }));
  EXPECT_EQ(eth->intfStatus(ethernet2)->deviceName(), "Ethernet2");
  EXPECT_EQ(eth->intfStatus(ethernet2)->routedAddr(), port.mac);
  for (auto const* path : {"interface/status/all", "cell/0/interface/status/local"}) {
    // Pointers are compared, so all three directories must hold the same status object, not equal
    // copies.
    EXPECT_EQ(entity<Interface::AllIntfStatusDir>(path)->intfStatus(ethernet2), eth->intfStatus(ethernet2));
  }
  auto const l3Status = entity<L3::Intf::StatusDir>("l3/intf/status")->intfStatus(ethernet2);
  EXPECT_EQ(l3Status->vrf(), "blue");
  EXPECT_EQ(l3Status->vrfId(), 1u);
  EXPECT_EQ(entity<Ip::Config>("ip/config")->ipIntfConfig(ethernet2)->l3Config()->vrf(), "blue");

  EXPECT_EQ(ip->vrfIpIntfStatus("blue")->ipIntfStatus(ethernet2), ip->ipIntfStatus(ethernet2));
  // The kernel makes the first address of a subnet the primary one, and later ones of the same
  // subnet secondary.
  EXPECT_EQ(ip->ipIntfStatus(ethernet2)->activeAddrWithMask().stringValue(), "10.0.2.1/24");
  EXPECT_TRUE(ip->ipIntfStatus(ethernet2)->activeSecondaryWithMask(IpAddrWithMask("10.0.2.3/24")));
  EXPECT_TRUE(ip6->intf(ethernet2)->addr(Ip6AddrWithMask("2001:db8::1/64")).active);
  EXPECT_TRUE(neighbors->arpEntry({port.ifIndex, IpAddr("10.0.2.2"), nsId}).isStatic);
  EXPECT_FALSE(neighbors->neighborEntry({port.ifIndex, Ip6Addr("2001:db8::2"), nsId}).isStatic);
  auto const kernel = table<KernelNetInfo::Status>("kni/ns/blue/status");
  EXPECT_EQ(kernel->interface(port.ifIndex).macAddr, port.mac);

  Prefix const prefix("10.0.2.0/24");
  Ip6Prefix const prefix6("2001:db8::/64");
  auto const routes = table<Quarm::Fib::RouteStatus>("routing/vrf/status/blue");
  auto const routes6 = table<Quarm::Fib6::RouteStatus>("routing6/vrf/status/blue");
  auto const connected =
      table<Quarm::Fib::ConnectedAndUnderRouteStatus>("routing/vrf/connectedAndUnderRouteStatus/blue");
  auto const fecs = table<Quarm::FibGen::ForwardingStatus>("forwardingGen/vrf/status/blue");
  EXPECT_EQ(connected->route(prefix).intfId, std::vector{ethernet2});
  EXPECT_FALSE(routes6->route(prefix6).isInvalid());
  EXPECT_EQ(fecs->fecDirect(routes->route(prefix).fecId).via, (std::vector<Quarm::Fib::GenVia>{{{}, ethernet2}}));

  for (auto const* own : {"10.0.2.1/32", "10.0.2.3/32"}) {
    EXPECT_EQ(routes->route(Prefix(own)).routeType, Quarm::Fib::RouteType::receive);
    EXPECT_FALSE(connected->routeHas(Prefix(own)));
  }

  // The kernel sends no message when it deletes the IPv4 route of a link that goes down.
  auto const changes = kernel->interface(port.ifIndex).changeCount;
  blue.ip("link set Ethernet2 down");
  ASSERT_TRUE(eventually([&] { return !connected->routeHas(prefix); }));
  EXPECT_GT(kernel->interface(port.ifIndex).changeCount, changes);
  EXPECT_TRUE(routes->route(prefix).isInvalid());
  EXPECT_TRUE(ip->ipIntfStatusHas(ethernet2));

  blue.ip("link delete Ethernet2");
  // Only the kernel's table is waited for. The checks below follow without another pass, so the
  // other tables must be cleared by the time this row is gone.
  ASSERT_TRUE(eventually([&] { return kernel->interface().size() == 1; }));  // the loopback
  EXPECT_EQ(neighbors->json(), R"({"arpEntry":{},"neighborEntry":{}})");
  EXPECT_FALSE(eth->intfStatusHas(ethernet2));
  EXPECT_FALSE(entity<Interface::AllIntfStatusDir>("interface/status/all")->intfStatusHas(ethernet2));
  EXPECT_FALSE(entity<L3::Intf::StatusDir>("l3/intf/status")->intfStatusHas(ethernet2));
  EXPECT_FALSE(ip->vrfIpIntfStatusHas("blue") || ip->ipIntfStatusHas(ethernet2) || ip6->intfHas(ethernet2));
  EXPECT_TRUE(fecs->fecDirect().empty());
  // The row with the operator's setting outlives the interface; only its l3Config is taken away.
  auto const config = entity<Ip::Config>("ip/config")->ipIntfConfig(ethernet2);
  EXPECT_TRUE(config->proxyArpEnabled());
  EXPECT_FALSE(config->l3Config());
}

TEST_F(Mirrored, AVrfIsServedWhileItsNamespaceExists) {
  auto const mirror = startMirror();
  auto const names = entity<Vrf::VrfIdMap::NameToIdMapWrapper>("cell/0/vrf/vrfNameStatus")->nameToIdMap();
  auto const ready = entity<Kuv::Dir>("cell/0/routing/fibReady");
  EXPECT_TRUE(nsMap->nsMapHas({{"default"}}));
  // The VRF blue is configured, but its namespace doesn't exist yet, so only default has an id.
  EXPECT_EQ(names->json(), R"({"vrfNameToId":{"default":"0"}})");
  U32 lastNsId = 0;
  for (int i = 0; i < 2; ++i) {
    Namespace const blue("blue"), host("host");
    Net::cable({blue, "Ethernet2", "10.0.2.1/24"}, {host, "eth0"});
    blue.ip("neigh add 10.0.2.2 lladdr 02:00:00:00:00:02 dev Ethernet2");
    // Everything else is complete while the namespace has its row.
    auto const watch = nsMap->nsMapChanged().watch([&] {
      // size() is compared with a bool: the one neighbor of blue must be there exactly when the
      // row is, so 1 with it and 0 without it. The watch checks this at changes of nsMap, when
      // blue appears as well as when it goes.
      EXPECT_EQ(neighbors->arpEntry().size(), nsMap->nsMapHas({{"blue"}}));
      EXPECT_EQ(nsMap->nsMapHas({{"blue"}}), ready->entity<TormelReady::FibReady>("blue") != nullptr);
    });
    ASSERT_TRUE(eventually([&] { return nsMap->nsMapHas({{"blue"}}); }));
    // The first round requires an nsId above 0, the second one above that of the first. Neighbor
    // rows are keyed by nsId, so those of a deleted namespace can't be taken for rows of its
    // successor.
    EXPECT_GT(nsMap->nsMap({{"blue"}}).nsId, lastNsId);
    lastNsId = nsMap->nsMap({{"blue"}}).nsId;
    EXPECT_EQ(names->vrfNameToId("blue"), 1u);  // a VRF that is added again keeps its id
    Net::ip("netns delete blue");
    ASSERT_TRUE(eventually([&] { return !nsMap->nsMapHas({{"blue"}}); }));
    EXPECT_TRUE(neighbors->arpEntry().empty());
    EXPECT_FALSE(eth->intfStatusHas(ethernet2) || names->vrfNameToIdHas("blue") || ready->entityPtrHas("blue"));
    EXPECT_TRUE(table<KernelNetInfo::Status>("kni/ns/blue/status")->interface().empty());
    EXPECT_FALSE(table<Vrf::VrfIdMap::Status>("vrf/vrfIdMapStatus")->vrfHas(1));
  }
}

TEST_F(Mirrored, AnInterfaceMovesBetweenVrfsAndOnlyTheFirstDeviceOfANameIsServed) {
  Namespace const blue("blue"), host("host");
  auto const mirror = startMirror();
  auto const vrfOf = [&](IntfId id) {
    auto const status = entity<L3::Intf::StatusDir>("l3/intf/status")->intfStatus(id);
    return status ? status->vrf() : VrfName();
  };
  Pelmo::TraceCapture const capture;
  Net::ip("link add Ethernet1 type veth peer name other1");
  ASSERT_TRUE(eventually([&] { return vrfOf(ethernet1) == "default"; }));
  blue.ip("link add Ethernet1 type veth peer name other1");
  blue.ip("link set Ethernet1 up");
  // Another marker: it is created after blue's Ethernet1, so once it is served, the check that
  // Ethernet1 still belongs to default isn't made too early.
  blue.ip("link add Ethernet2 type veth peer name other2");
  ASSERT_TRUE(eventually([&] { return vrfOf(ethernet2) == "blue"; }));
  EXPECT_EQ(vrfOf(ethernet1), "default");
  // The rename frees the name, so blue's Ethernet1 must be taken up although nothing has changed
  // in blue itself.
  Net::ip("link set Ethernet1 name Ethernet9");
  ASSERT_TRUE(eventually([&] { return vrfOf(ethernet1) == "blue"; }));
  EXPECT_EQ(vrfOf(IntfId("Ethernet9")), "default");
  Net::ip("link set Ethernet9 netns blue");
  ASSERT_TRUE(eventually([&] { return vrfOf(IntfId("Ethernet9")) == "blue"; }));
  EXPECT_EQ(eth->intfStatus().size(), 3u);
  std::vector<String> reports;  // not for Ethernet9: either VRF may be the first to report its move
  for (auto const& record : capture.records) {
    if (record.level == 0 && record.text.starts_with("Ethernet1 ")) reports.push_back(record.text);
  }
  // Exactly one report for the refusal and one for the takeover, in this order, so a repeated
  // report fails the test as well.
  EXPECT_EQ(reports, (std::vector<String>{"Ethernet1 in VRF blue is not served: VRF default has one already",
                                          "Ethernet1 in VRF blue is served from now on"}));
}

// Losing events is normal. Afterwards, the tables must contain the same as the kernel.
TEST_F(Mirrored, TheTablesEqualTheKernelsAfterEventsWereLost) {
  constexpr int count = 20000;
  Namespace const blue("blue"), red("red"), green("green");
  std::array<Namespace const*, 3> const all{&blue, &red, &green};
  auto const batch = [&](Namespace const& ns, char const* action, int step) {
    auto* const ip = popen(("ip -n " + ns.name + " -batch -").c_str(), "we");
    for (int i = 0; i < count; i += step) {
      std::fprintf(ip, "neigh %s 10.%d.%d.%d lladdr 02:00:00:00:00:02 dev Ethernet%s\n", action, i >> 16, i >> 8 & 255,
                   i & 255,
                   ns.name == "blue"  ? "1"
                   : ns.name == "red" ? "2"
                                      : "3");
    }
    ASSERT_EQ(pclose(ip), 0);
  };
  for (std::size_t i = 0; i < all.size(); ++i) {
    vrfIs(all[i]->name, all[i]->name);
    all[i]->ip("link add Ethernet" + std::to_string(i + 1) + " type veth peer name other");
    all[i]->ip("link set other up");
    all[i]->ip("link set Ethernet" + std::to_string(i + 1) + " up");
  }
  blue.ip("link add Ethernet9 type veth peer name spare");
  // A receive buffer of 8192 bytes instead of 1 MiB is meant to overflow under the bursts below,
  // so that the kernel drops events.
  auto const mirror = startMirror(8192);
  ASSERT_TRUE(eventually([&] { return eth->intfStatusHas(IntfId("Ethernet9")); }));
  // Interface 1 is the loopback, which the commands of this test leave alone. A rise of its
  // changeCount is therefore taken as a sign that the mirror has read the namespace again after a
  // loss.
  auto const changes = [&] {
    U32 sum = 0;
    for (auto const* ns : all)
      sum += table<KernelNetInfo::Status>("kni/ns/" + ns->name + "/status")->interface(1).changeCount;
    return sum;
  };
  auto const before = changes();
  for (auto const* ns : all) batch(*ns, "add", 1);
  ASSERT_TRUE(eventually([&] { return neighbors->arpEntry().size() == 3 * count; }));
  for (auto const* ns : all) batch(*ns, "del", 2);
  // This link event follows a flood of neighbor events, so it may be among the lost ones. Links
  // must be corrected as well as neighbors.
  blue.ip("link del Ethernet9");
  ASSERT_TRUE(eventually([&] { return neighbors->arpEntry().size() == 3 * count / 2; }));
  EXPECT_GT(changes(), before);  // events were really lost
  EXPECT_TRUE(eventually([&] { return !eth->intfStatusHas(IntfId("Ethernet9")); }));

  std::set<String> mirrored, kernel;
  for (auto const& [key, row] : neighbors->arpEntry()) {
    mirrored.insert(Kuv::format("{} {} {}", key.nsId, key.addr, row.ethAddr));
  }
  for (auto const* ns : all) {
    // Each line has six words: three are skipped between the address and the MAC address, and one
    // after it. The batch gave no nud state, so its neighbors are permanent and this list includes
    // them.
    std::istringstream lines(ns->ip("-4 neigh show nud permanent"));
    // "10.0.0.1 dev Ethernet1 lladdr 02:00:00:00:00:02 PERMANENT"
    for (String addr, word, mac; lines >> addr >> word >> word >> word >> mac >> word;) {
      kernel.insert(Kuv::format("{} {} {}", nsMap->nsMap({{ns->name}}).nsId, addr, mac));
    }
  }
  EXPECT_TRUE(mirrored == kernel);
}
}  // namespace
