/*
 * Checks two choices that depend on the present state of an interface: the VRF it is listed under,
 * and the source address for an IPv6 destination. Both tests change one input at a time and look
 * again at the same object.
 */
#include <gtest/gtest.h>

#include "Model/Ip.h"

namespace {
using namespace Model;

// Makes a new status for each call, so a change of VRF reaches Ip::Status as a replaced object.
Ptr<L3::Intf::Status> inVrf(VrfName const& name) {
  auto const status = Pelmo::make<L3::Intf::Status>();
  status->vrfIs(name);
  return status;
}

TEST(IpStatus, FilesAnInterfaceUnderItsPresentVrfOnly) {
  IntfId const id("Ethernet1");
  auto const status = Pelmo::make<Ip::Status>();
  auto const intf = status->l3IntfIs(id, inVrf("red"));
  EXPECT_EQ(status->vrfIpIntfStatus("red")->ipIntfStatus(id), intf);

  // The interface keeps its status object when it changes VRF, so pointers to it stay valid.
  EXPECT_EQ(status->l3IntfIs(id, inVrf("blue")), intf);
  EXPECT_EQ(status->ipIntfStatus(id), intf);
  EXPECT_FALSE(status->vrfIpIntfStatusHas("red")) << "an empty VRF has no entry";
  EXPECT_EQ(status->vrfIpIntfStatus("blue")->ipIntfStatus(id), intf);

  // Without an L3 status the interface is in no VRF, but it still exists until l3IntfDel.
  status->l3IntfIs(id, nullptr);
  EXPECT_TRUE(status->vrfIpIntfStatus().empty());
  EXPECT_TRUE(status->ipIntfStatusHas(id));

  status->l3IntfIs(id, inVrf("red"));
  status->l3IntfDel(id);
  EXPECT_TRUE(status->vrfIpIntfStatus().empty());
  EXPECT_TRUE(status->ipIntfStatus().empty());
}

TEST(Ip6IntfStatus, ChoosesTheSourceAddressByTheDestination) {
  auto const intf = Pelmo::make<Ip6::IntfStatus>();
  intf->linkLocalAddrWithMaskIs(Ip6AddrWithMask("fe80::1/64"));
  intf->addrIs(Ip6AddrWithMask("fe80::1/64"), {.active = true});
  intf->addrIs(Ip6AddrWithMask("2001:db8:1::1/64"), {.active = true});
  EXPECT_EQ(intf->sourceAddressForDestination(Ip6Addr("2001:db8:1::9")), Ip6Addr("2001:db8:1::1"));
  // 2001:db8:2::9 is outside 2001:db8:1::/64, so the link-local address is the fallback.
  EXPECT_EQ(intf->sourceAddressForDestination(Ip6Addr("2001:db8:2::9")), Ip6Addr("fe80::1"));

  intf->useAlternateSourceAddrIs(true);
  EXPECT_EQ(intf->sourceAddressForDestination(Ip6Addr("2001:db8:2::9")), Ip6Addr("fe80::1"))
      << "no alternate source address is set";
  intf->alternateSourceAddrIs(Ip6Addr("2001:db8::a"));
  // Once set, the alternate address is chosen even for a destination in the interface's own
  // subnet.
  EXPECT_EQ(intf->sourceAddressForDestination(Ip6Addr("2001:db8:1::9")), Ip6Addr("2001:db8::a"));
}
}  // namespace
