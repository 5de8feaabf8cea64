/*
 * Checks how a permanent entry is found for an address on an interface: the interface's own entry
 * decides, and only for IPv4 does the entry without an interface count when there is none.
 */
#include <gtest/gtest.h>

#include "Arp/input/InputTypes.h"

namespace {
using namespace Arp;

TEST(ConfigPerAfVrf, UsesTheEntryWithoutInterfaceIfTheInterfaceHasNone) {
  IpGenAddr const v4("10.0.0.1"), v6("fe80::1");
  IntfId const none, ethernet1("Ethernet1");
  auto const permanent = ArpType(), dynamic = ArpType::dynamic();
  // Each row configures one address. In the fourth, the dynamic entry on Ethernet1 hides the
  // permanent one without an interface, so the answer is false.
  struct {
    IpGenAddr addr;
    std::vector<std::pair<IntfId, ArpType>> configured;
    bool permanentOnEthernet1;
  } const table[] = {
      {v4, {}, false},
      {v4, {{none, permanent}}, true},
      {v4, {{none, dynamic}}, false},
      {v4, {{none, permanent}, {ethernet1, dynamic}}, false},
      {v4, {{none, dynamic}, {ethernet1, permanent}}, true},
      {v6, {{none, permanent}}, false},
      {v6, {{ethernet1, permanent}}, true},
  };
  for (auto const& row : table) {
    auto const vrf = Pelmo::make<Input::ConfigPerAfVrf>("red");
    for (auto const& [intf, type] : row.configured) {
      vrf->afEntryIs({.addr = row.addr, .intfId = intf, .ethAddr = {}, .source = 2, .type = type});
    }
    EXPECT_EQ(vrf->afEntryPermanentHas(row.addr, ethernet1), row.permanentOnEthernet1) << vrf->json();
  }
}

}  // namespace
