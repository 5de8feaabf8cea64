// Which requests proxy ARP answers, and why it refuses the others. This needs no network.
#include <gtest/gtest.h>

#include "AgentBase/Toggle.h"
#include "Arp/proxy/test/Bed.h"

namespace Arp {
namespace {

// The bed is a base class, so it is built before the toggle is set and gets the value as an
// argument. Both must have the same value, or the bed and the code that reads the toggle would use
// different engines.
struct ProxyArpVerdict : testing::TestWithParam<bool>, ProxyArpBed {
  ToggleOverride const toggle{"ArpFibRefactor", GetParam()};
  ProxyArpVerdict() : ProxyArpBed(GetParam()) {}
};
INSTANTIATE_TEST_SUITE_P(Engines, ProxyArpVerdict, testing::Bool(),
                         [](auto const& info) { return info.param ? "StatusManagers" : "AdjacencyManagers"; });

String const answered, notRoutable = "not routable", otherSubnet = "not in the same subnet", announce = "announce",
                       vrrp = "handled by vrrp", receive = "receive route";

TEST_P(ProxyArpVerdict, AnswersOrGivesAReason) {
  // Each row gives the expected verdict for three settings: proxy ARP alone, local proxy ARP
  // alone, and both. With both, a host on the asker's own port is refused as not routable and one
  // behind another port as being in another subnet, so neither setting simply adds to the other.
  struct {
    char const *what, *target;
    String proxy, local, both;
    char const* sender = "10.0.1.9";
    IntfId intfId = intf1;
  } const table[] = {
      {"behind another port", "10.0.2.5", answered, otherSubnet, otherSubnet},
      {"on the asker's own port", "10.0.1.5", notRoutable, answered, notRoutable},
      {"moved to another port", "10.0.1.77", answered, answered, answered},
      {"own address of the port", "10.0.1.1", notRoutable, otherSubnet, otherSubnet},
      {"own secondary address", "10.0.9.1", notRoutable, otherSubnet, otherSubnet},
      {"in the secondary subnet", "10.0.9.5", notRoutable, answered, notRoutable},
      {"own address of another port", "10.0.2.1", notRoutable, otherSubnet, otherSubnet},
      {"backup address of a redundant router", "10.0.1.200", vrrp, vrrp, vrrp},
      {"an announcement", "10.0.1.9", announce, announce, announce},
      {"an announcement after a move", "10.0.1.77", announce, announce, announce, "10.0.1.77"},
      {"no sender", "10.0.2.5", "sender's IP is zero", "sender's IP is zero", "sender's IP is zero", "0.0.0.0"},
      {"no target", "0.0.0.0", "no host's address", "no host's address", "no host's address"},
      {"behind a gateway", "10.3.0.5", answered, otherSubnet, otherSubnet},
      {"one way out leads back", "10.4.0.5", notRoutable, otherSubnet, otherSubnet},
      {"no interface on the way", "10.5.0.5", notRoutable, otherSubnet, otherSubnet},
      {"an unusable route", "10.6.0.5", notRoutable, otherSubnet, otherSubnet},
      {"no forwarding entry", "10.7.0.5", notRoutable, otherSubnet, otherSubnet},
      {"only the default route", "10.200.0.5", notRoutable, otherSubnet, otherSubnet},
      {"a port without an address", "10.0.2.5", answered, otherSubnet, otherSubnet, "10.0.1.9", intf3},
      {"no configuration", "10.0.2.5", "intfIpPair deleted", "intfIpPair deleted", "intfIpPair deleted", "10.0.1.9",
       intf2},
  };
  auto const is = [](String const& found, String const& wanted) {
    // An empty verdict means that the request is answered. It needs its own case because find()
    // with an empty string succeeds in any text, and each refusal would pass as an answer.
    return wanted.empty() ? found.empty() : found.find(wanted) != String::npos;
  };
  for (auto const& row : table) {
    SCOPED_TRACE(row.what);
    flags(true, false);
    EXPECT_PRED2(is, verdict(row.target, row.sender, row.intfId), row.proxy);
    flags(false, true);
    EXPECT_PRED2(is, verdict(row.target, row.sender, row.intfId), row.local);
    flags(true, true);
    EXPECT_PRED2(is, verdict(row.target, row.sender, row.intfId), row.both);
    flags(false, false);
    // With both settings off each request must be refused, but the reason is left open.
    EXPECT_NE(verdict(row.target, row.sender, row.intfId), "");
  }

  flags(true, false, true);
  EXPECT_EQ(verdict("10.200.0.5"), "");
  EXPECT_PRED2(is, verdict("10.7.0.5"), notRoutable);
  // The port's own address was refused as not routable in the table. Now the reason is the receive
  // route, and the host next to it is still answered.
  asReceiveRoute->enabledIs(true);
  EXPECT_PRED2(is, verdict("10.0.2.1"), receive);
  EXPECT_EQ(verdict("10.0.2.5"), "");
}

// An address with several mask lengths counts as virtual until the last one has been removed.
TEST_P(ProxyArpVerdict, RequestsForVirtualAddressesAreNotAnswered) {
  auto const pair = [](char const* vrf, char const* address) {
    return VirtualIp::VrfIpWithMaskPair{vrf, IpGenAddrWithMask(address)};
  };
  virtualIps->virtualIpIs(pair("blue", "10.0.1.100/24"));
  masks->masksForVirtualIpIs("blue")->entryIs(IpGenAddr("10.0.1.5"), 1);  // of an earlier run
  auto const sm = Pelmo::make<MasksForVirtualIpSm>({virtualIps, masks});
  virtualIps->virtualIpIs(pair("blue", "10.0.1.100/32"));
  virtualIps->virtualIpIs(pair("red", "10.0.1.6/24"));
  flags(false, true);
  EXPECT_EQ(verdict("10.0.1.5") + verdict("10.0.1.6"), "");
  // Mask length n sets bit n - 1: /32 gives bit 31 and /24 gives bit 23.
  EXPECT_EQ(masks->masksForVirtualIp("blue")->entry(IpGenAddr("10.0.1.100")), 1u << 31 | 1u << 23);
  for (auto const* address : {"10.0.1.100/24", "10.0.1.100/32"}) {
    // Checked before each deletion, so the second round shows that /32 alone still keeps the
    // address virtual after /24 has gone.
    EXPECT_NE(verdict("10.0.1.100").find(vrrp), String::npos) << address;
    virtualIps->virtualIpDel(pair("blue", address));
  }
  EXPECT_EQ(verdict("10.0.1.100"), "");
}

}  // namespace
}  // namespace Arp
