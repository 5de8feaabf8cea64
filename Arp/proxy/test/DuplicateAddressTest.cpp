// The operator is warned when a host has one of the switch's IPv4 addresses.
#include <algorithm>
#include <random>

#include "Arp/proxy/test/DuplicateBed.h"
#include "Arp/test/Switch.h"
#include "Kovkit/test/Slices.h"

namespace Arp {
namespace {

String const mac9 = "02:00:00:00:00:09", virtualMac = "02:00:00:00:aa:01";

// The sink is global and its lambda holds this, so a Log must stay where it was built. The
// destructor installs an empty sink before the lines go away.
struct Log {
  Log() {
    Kuv::logSinkIs([this](int, std::string_view line) {
      if (line.find("DUPLICATE_ADDRESS") != String::npos) lines.emplace_back(line);
    });
  }
  ~Log() {
    Kuv::logSinkIs([](int, std::string_view) {});
  }
  // Sorting makes the order of the warnings irrelevant. Equal lines are kept, so a warning that is
  // logged twice makes a comparison fail. The list is empty afterwards.
  Lines taken() {
    std::sort(lines.begin(), lines.end());
    return std::exchange(lines, {});
  }
  Lines lines;
};

String hostHas(String const& addr, String const& intf, String const& mac, VrfName const& vrf) {
  return "ARP_DUPLICATE_ADDRESS_WITH_INTF: A host on interface " + intf + " with MAC address " + mac +
         " and IP address " + addr + " is using an IP address configured on an interface in VRF " + vrf;
}
String intfHas(String const& addr, String const& intf, String const& mac, VrfName const& vrf,
               String const& hostIntf = {}) {
  return "INTF_DUPLICATE_ADDRESS_WITH_HOST: IP address " + addr + " configured on interface " + intf +
         " is in use by a host with MAC address " + mac + " on interface " + (hostIntf.empty() ? intf : hostIntf) +
         " in VRF " + vrf;
}

struct Duplicates : testing::Test {
  explicit Duplicates(bool byFib = true) : toggle{"ArpFibRefactor", !byFib} {
    for (auto const* vrf : {"blue", "red"}) sw.vrfIs(vrf);
    sw.port("blue", "Ethernet1", "10.0.1.1/24");
    sw.port("blue", "Ethernet2", "10.0.2.1/24 10.0.2.2/24");
    sw.port("red", "Ethernet3", "10.0.3.1/24");
    sw.port("blue", "Management1", "10.0.4.1/24");
    setting->duplicateAddressDetectionLoggingIs(true);
  }
  void start() {
    sw.start();
    sw.learn("red", "10.0.3.9", "Ethernet3", mac9);
    sw.learn("blue", "10.0.1.9", "Ethernet1", mac9);
    ASSERT_TRUE(
        sw.shows({"blue 10.0.1.9 Ethernet1 " + mac9 + " learned", "red 10.0.3.9 Ethernet3 " + mac9 + " learned"}));
  }
  // Waits until there are at least as many lines as wanted, then lets more time pass to catch
  // surplus ones. For an empty list the wait is over at once, so only pass(5) gives the agent time
  // to log something unexpected.
  bool reports(Lines wanted) {
    std::sort(wanted.begin(), wanted.end());
    sw.eventually([&] { return log.lines.size() >= wanted.size(); });
    sw.pass(5);
    auto const lines = log.taken();
    EXPECT_EQ(lines, wanted);
    return lines == wanted;
  }
  // The order of the members matters: the toggle and the log sink are in place before the switch
  // is built, and they outlast it, since members are destroyed in reverse. setting is taken from
  // sw and must follow it.
  ToggleOverride const toggle;
  Log log;
  Switch sw;
  Ptr<Ip::IpGlobalConfigParams> const setting = sw.at<Ip::IpGlobalConfigParams>("ip/globalConfigParams");
};

TEST_F(Duplicates, ReportsAPortThatGetsTheAddressOfAHost) {
  start();
  sw.in("blue").ip("address add 10.0.1.9/24 dev Ethernet1");
  EXPECT_TRUE(reports({intfHas("10.0.1.9", "Ethernet1", mac9, "blue")}));
}

TEST_F(Duplicates, ReportsAHostWithTheAddressOfAnyPortInItsVrf) {
  sw.port("default", "Ethernet4", "10.0.5.1/24");
  start();
  // Ethernet2 in blue has this address, but no port in red, so no line is expected. A surplus one
  // would make the first reports() below fail.
  sw.learn("red", "10.0.2.1", "Ethernet3", mac9);
  for (String const addr : {"10.0.2.1", "10.0.2.2"}) {
    sw.learn("blue", addr, "Ethernet1", mac9);
    EXPECT_TRUE(reports({hostHas(addr, "Ethernet1", mac9, "blue")}));
  }
  sw.learn("default", "10.0.5.1", "Ethernet4", mac9);
  EXPECT_TRUE(reports({hostHas("10.0.5.1", "Ethernet4", mac9, "default")}));

  // Another router that shares a virtual address is no duplicate.
  sw.at<Routing::Fhrp::VirtualRouterMacStatus>("routing/fhrp/vrMacStatus")->virtualRouterMacIs(EthAddr(virtualMac));
  sw.at<Ip::Status>("ip/status")->ipIntfStatus(IntfId("Ethernet1"))->usingVirtualAddrIs(true);
  sw.learn("blue", "10.0.2.1", "Ethernet1", virtualMac);
  sw.learn("blue", "10.0.2.2", "Ethernet1", mac9);
  EXPECT_TRUE(reports({hostHas("10.0.2.2", "Ethernet1", mac9, "blue")}));
}

// A new namespace gets its id last. Until then its id is 0, like that of the default namespace. The VRF's ports must
// not be compared with the hosts there.
TEST_F(Duplicates, ANewVrfIsNotComparedWithHostsOfTheDefaultVrf) {
  // Both ports can have the index 4711 because each namespace numbers its devices itself. While
  // the id of green is still 0, Ethernet5 has the same id and index as Ethernet4, and its address
  // is that of the host there, so a comparison made too early would find a duplicate.
  auto const port = [&](VrfName const& ns, String const& device, String const& address) {
    sw.in(ns).ip("link add " + device + " index 4711 type veth peer name to" + device + " netns hosts");
    sw.in(ns).ip("address add " + address + " dev " + device);
    sw.in(ns).ip("link set " + device + " up");
    sw.in("hosts").ip("link set to" + device + " up");
  };
  port("default", "Ethernet4", "10.0.5.1/24");
  sw.devices.push_back("Ethernet4");
  start();
  sw.learn("default", "10.0.5.9", "Ethernet4", mac9);
  ASSERT_TRUE(sw.eventually([&] { return sw.shown().size() == 3; }));
  sw.namespaceIs("green");
  port("green", "Ethernet5", "10.0.5.9/24");
  sw.vrfIs("green");
  // reports() doesn't wait for an empty list, so the test first makes sure that the agent has
  // taken up the VRF.
  ASSERT_TRUE(sw.eventually([&] { return sw.agent->vrfRootSm()->vrfRoot("green") != nullptr; }));
  EXPECT_TRUE(reports({}));
}

TEST_F(Duplicates, DuplicatesThatExistAtTheStartAreReported) {
  setting->duplicateAddressDetectionLoggingIs(false);
  start();
  sw.learn("blue", "10.0.4.1", "Management1", mac9);
  EXPECT_TRUE(reports({}));
  // Each time logging is switched on, the existing duplicate is reported again, once from the side
  // of the host and once from that of the interface.
  for (int again = 0; again < 2; ++again) {
    setting->duplicateAddressDetectionLoggingIs(true);
    EXPECT_TRUE(
        reports({hostHas("10.0.4.1", "Management1", mac9, "blue"), intfHas("10.0.4.1", "Management1", mac9, "blue")}));
    setting->duplicateAddressDetectionLoggingIs(false);
  }
  setting->duplicateAddressDetectionLoggingIs(true);
  log.taken();
  sw.stop();
  sw.start();
  EXPECT_TRUE(
      reports({hostHas("10.0.4.1", "Management1", mac9, "blue"), intfHas("10.0.4.1", "Management1", mac9, "blue")}));
}

// The agent doesn't check virtual addresses yet, so the test creates its own detector.
TEST_F(Duplicates, AVirtualAddressIsCheckedWhereItsRouteLeads) {
  sw.port("blue", "Ethernet6", "10.0.6.1/24");
  U64 const fecId = 1ull << 32;
  auto const fecs = sw.mounted<Quarm::FibGen::ForwardingStatus>("forwardingGen/vrf/status/blue");
  auto const fecIs = [&](IpGenAddr const& hop) {
    fecs->fecDirectIs(
        {fecId, {{{}, IntfId("Ethernet1")}, {hop, IntfId("Ethernet2")}, {IpGenAddr("0.0.0.0"), IntfId("Ethernet6")}}});
  };
  fecIs({});
  sw.mounted<Quarm::Fib::RouteStatus>("routing/vrf/status/blue")
      ->routeIs(
          {.key = Prefix("10.7.0.0/16"), .fecId = fecId, .routeType = Quarm::Fib::RouteType::forward, .preference = 0});
  start();
  for (auto const* device : {"Ethernet1", "Ethernet2", "Ethernet6"}) sw.learn("blue", "10.7.0.1", device, mac9);
  ASSERT_TRUE(sw.eventually([&] { return sw.shown().size() == 5; }));
  auto inputs = sw.agent->vrfRootSm()->ipv4DadSm()->in;
  inputs.ignoreVirtualIp = false;
  auto const detector = Pelmo::make<Ipv4Dad::Ipv4DuplicateAddressDetectionSm>(inputs);
  EXPECT_TRUE(reports({}));

  fecIs(IpGenAddr("10.0.2.254"));  // the affected neighbours are checked in a later turn
  auto const all = sw.at<VirtualIp::VirtualIpStatus>("routing/fhrp/virtualIpStatus");
  VirtualIp::VrfIpWithMaskPair const address{"blue", IpGenAddrWithMask("10.7.0.1/16")};
  auto const carriers = all->virtualIpIs(address);
  carriers->intfIs(IntfId(5ull << 56), 1);  // an internal one
  carriers->intfIs(IntfId("Ethernet2"), 1);
  EXPECT_TRUE(reports({intfHas("10.7.0.1", "Ethernet2", mac9, "blue", "Ethernet1"),
                       intfHas("10.7.0.1", "Ethernet2", mac9, "blue", "Ethernet6")}));
  // This test sets no virtual router MAC, so virtualMac gets no special treatment here, and the
  // host is reported when it appears with this new MAC.
  sw.learn("blue", "10.7.0.1", "Ethernet2", virtualMac);
  EXPECT_TRUE(reports({hostHas("10.7.0.1", "Ethernet2", virtualMac, "blue")}));
  all->virtualIpDel(address);
  sw.learn("blue", "10.7.0.1", "Ethernet1", virtualMac);
  EXPECT_TRUE(reports({}));
}

struct ByConnectedRoutes : Duplicates {
  ByConnectedRoutes() : Duplicates(false) {}
};
TEST_F(ByConnectedRoutes, NothingIsReported) {
  start();
  // The same step brings a line in ReportsAPortThatGetsTheAddressOfAHost. Logging is on here too,
  // so the setting isn't what keeps the agent silent.
  sw.in("blue").ip("address add 10.0.1.9/24 dev Ethernet1");
  EXPECT_TRUE(reports({}));
}

// Routers that share an address answer with the same MAC. This MAC is accepted only if the interface's address is
// marked as shared. It doesn't matter whether the address or the host is added first.
TEST(SharedAddress, IsADuplicateUnlessTheVirtualRouterHasIt) {
  Log log;
  Ipv4Dad::Bed bed;
  bed.start();
  IntfId const intf("Ethernet7");
  auto const l3 = Pelmo::make<L3::Intf::Status>();
  auto const status = bed.ip->l3IntfIs(intf, l3);
  bed.virtualRouter->virtualRouterMacIs(EthAddr(virtualMac));
  for (auto const& [vrf, isShared] : {std::pair("default", false), {"blue", true}}) {
    l3->vrfIs(vrf);
    status->usingVirtualAddrIs(isShared);
    for (auto const& mac : {virtualMac, mac9}) {
      // Of the four combinations only blue with virtualMac is silent. In default the address isn't
      // marked as shared, so even the router's MAC is a duplicate there.
      bool const expected = !isShared || mac != virtualMac;
      status->activeAddrWithMaskIs(IpAddrWithMask("10.0.0.1/24"));
      bed.hosts->arpEntryIs({{bed.ifIndex, IpAddr("10.0.0.1"), bed.nsIdOf.at(vrf)}, EthAddr(mac)});
      EXPECT_EQ(log.taken(), expected ? Lines{hostHas("10.0.0.1", "Ethernet7", mac, vrf)} : Lines{});
      // The host stays while the address goes and comes back. Now the interface is the one that
      // changes, so the other message is expected.
      status->activeAddrWithMaskIs({});
      status->activeAddrWithMaskIs(IpAddrWithMask("10.0.0.1/24"));
      EXPECT_EQ(log.taken(), expected ? Lines{intfHas("10.0.0.1", "Ethernet7", mac, vrf)} : Lines{});
      bed.hosts->arpEntryDelAll();
    }
  }
}

TEST(Duplicate, IsReportedWhenTheVrfGetsTheAddressAndNotWhenTheAddressBecomesThePrimaryOne) {
  Log log;
  Ipv4Dad::Bed bed;
  bed.start();
  auto const l3 = Pelmo::make<L3::Intf::Status>();
  l3->vrfIs("blue");
  auto const status = bed.ip->l3IntfIs(IntfId("Ethernet7"), l3);
  bed.hosts->arpEntryIs({{bed.ifIndex, IpAddr("10.0.0.1"), bed.nsIdOf.at("blue")}, EthAddr(mac9)});
  IpAddrWithMask const address("10.0.0.1/24");
  Lines const expected{intfHas("10.0.0.1", "Ethernet7", mac9, "blue")};
  status->activeSecondaryWithMaskIs(address, true);
  EXPECT_EQ(log.taken(), expected);
  // The new primary address is set before the secondary one is deleted, so the VRF has the address
  // all the time and nothing new is reported. In red there is no such host. One check after the
  // three steps covers them all.
  status->activeAddrWithMaskIs(address);
  status->activeSecondaryWithMaskDel(address);
  l3->vrfIs("red");
  EXPECT_EQ(log.taken(), Lines());
  l3->vrfIs("blue");
  EXPECT_EQ(log.taken(), expected);
}

// Changes the interfaces and their addresses at random. The detector must report those hosts whose address an interface
// has now.
struct RandomAddresses : testing::TestWithParam<unsigned> {
  Log log;
  Ipv4Dad::Bed bed;
  Kovkit::SlicesOfOne const slices{GetParam() % 2 == 1};
  std::mt19937 random{GetParam()};
  std::vector<Ptr<L3::Intf::Status>> l3{nullptr, Pelmo::make<L3::Intf::Status>(), Pelmo::make<L3::Intf::Status>()};
  std::vector<IntfId> const intfs{IntfId("Ethernet1"), IntfId("Ethernet2"), IntfId("Vlan3"), IntfId(5ull << 56)};
  std::vector<IpAddrWithMask> const addrs{IpAddrWithMask(), IpAddrWithMask("10.0.0.1/24"),
                                          IpAddrWithMask("10.0.0.1/16"), IpAddrWithMask("10.0.0.2/24"),
                                          IpAddrWithMask("10.0.0.3/24")};

  template <class T> T const& any(std::vector<T> const& all) { return all[random() % all.size()]; }
  void change(Ip::IpIntfStatus& status) {
    auto const& addr = any(addrs);
    switch (random() % 5) {
      case 0: return status.l3StatusIs(any(l3));
      case 1: return status.activeAddrWithMaskIs(addr);
      case 2: return void(status.activeSecondaryWithMaskDel(addr));
      default: return addr.len() ? status.activeSecondaryWithMaskIs(addr, true) : void();
    }
  }
  void step() {
    auto const intfId = any(intfs);
    auto const status = bed.ip->ipIntfStatus(intfId);
    switch (random() % 12) {
      case 0: return void(bed.ip->ipIntfStatusDel(intfId));
      case 1: {
        auto const other = Pelmo::make<Ip::IpIntfStatus>();
        for (int i = 0; i < 6; ++i) change(*other);
        return bed.ip->ipIntfStatusIs(intfId, other);
      }
      // The interfaces share these two objects, so one change can move several of them to another
      // VRF, or to none. The temporary vector lives until vrfIs has returned.
      case 2: return l3[1 + random() % 2]->vrfIs(any(std::vector<VrfName>{"", "default", "blue", "red"}));
      default: return status ? change(*status) : void();
    }
  }
  // Works out the expected lines from the state alone, without regard to how it came about. The
  // line names the host's interface, not the one with the address, so two mask lengths or two
  // interfaces in a VRF give the same line. The set keeps it once, and in the order that taken()
  // produces.
  Lines wanted() const {
    std::set<String> lines;
    for (auto const& [intfId, status] : bed.ip->ipIntfStatus()) {
      auto const vrf = status->l3Status() ? status->l3Status()->vrf() : VrfName();
      if (vrf.empty() || Kovnet::InternalIntfId::isInternalIntfId(intfId)) continue;
      for (auto const& addr : addrs) {
        if (addr.len() && (status->activeAddrWithMask() == addr || status->activeSecondaryWithMaskHas(addr)))
          lines.insert(hostHas(addr.addr().stringValue(), "Ethernet7", mac9, vrf));
      }
    }
    return {lines.begin(), lines.end()};
  }
};

TEST_P(RandomAddresses, AreReportedIfAnInterfaceHasThem) {
  bed.start();
  for (int round = 0; round < 50; ++round) {
    for (int i = 0; i < 10; ++i) step();
    for (auto const& [vrf, nsId] : bed.nsIdOf) {
      for (auto const* addr : {"10.0.0.1", "10.0.0.2", "10.0.0.3", "10.0.0.4"})
        bed.hosts->arpEntryIs({{bed.ifIndex, IpAddr(addr), nsId}, EthAddr(mac9)});
    }
    ASSERT_EQ(log.taken(), wanted()) << "round " << round;
    if (round % 10 == 0) {  // a new detector finds the same hosts
      bed.start();
      Kuv::activityManager().pass(1);
      ASSERT_EQ(log.taken(), wanted()) << "round " << round;
    }
    // Without hosts, the steps of the next round log nothing, and its check sees only the lines
    // for the hosts that are added then.
    bed.hosts->arpEntryDelAll();
  }
}
INSTANTIATE_TEST_SUITE_P(Seeds, RandomAddresses, testing::Range(0U, 10U));

}  // namespace
}  // namespace Arp
