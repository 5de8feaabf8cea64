// Checks the parts of the neighbour sets and FECs that aren't plain declarations: deletion, order and comparison.
#include <gtest/gtest.h>

#include "Arp/view/AddrSet.h"
#include "Arp/view/ClientNexthop.h"
#include "Arp/view/PrefixAddrSet.h"
#include "Arp/view/RouteInfo.h"

namespace Arp {
namespace {
using Kovnet::IntfId, Kovnet::IpGenAddr;

TEST(PrefixAddrSet, AnAddressIsDeletedWithItsLastInterface) {
  auto const set = Pelmo::make<PrefixAddrSet>();
  IpGenAddr const addr("10.0.0.5"), absent("10.0.0.6");
  // Ethernet2 is added twice but kept once, so a single deletion is enough to remove it below.
  for (auto const* intf : {"Ethernet2", "Ethernet1", "Ethernet2"}) {
    set->addrsPerPrefixIs(addr)->intfsPerPrefixIs(IntfId(intf));
  }
  // The steps share one set, so each begins with what the previous one left. An unknown address or
  // interface changes nothing, and the address goes with its last interface.
  struct {
    IpGenAddr addr;
    char const *intf, *left;
  } const steps[] = {
      {absent, "Ethernet1", R"({"10.0.0.5":{"intfsPerPrefix":["Ethernet1","Ethernet2"]}})"},
      {addr, "Ethernet3", R"({"10.0.0.5":{"intfsPerPrefix":["Ethernet1","Ethernet2"]}})"},
      {addr, "Ethernet1", R"({"10.0.0.5":{"intfsPerPrefix":["Ethernet2"]}})"},
      {addr, "Ethernet2", "{}"},
  };
  for (auto const& step : steps) {
    set->entryDel(step.addr, IntfId(step.intf));
    EXPECT_EQ(set->json(), Kuv::String("{\"addrsPerPrefix\":") + step.left + "}");
  }
}

TEST(IntfIp, GreaterAddressesAndInterfacesComeFirst) {
  auto const set = Pelmo::make<AddrSet>();
  // The address decides first, with IPv6 before IPv4 and .6 before .5, then the interface. The
  // last two differ only in their type and both stay in the set, so the type is part of the key.
  IntfIp const inOrder[] = {
      {IntfId("Ethernet1"), IpGenAddr("2001:db8::1"), EntryType::nexthop},
      {IntfId("Ethernet1"), IpGenAddr("10.0.0.6"), EntryType::staticArp},
      {IntfId("Ethernet2"), IpGenAddr("10.0.0.5"), EntryType::dynamicArp},
      {IntfId("Ethernet1"), IpGenAddr("10.0.0.5"), EntryType::staticArp},
      {IntfId("Ethernet1"), IpGenAddr("10.0.0.5"), EntryType::nexthop},
  };
  for (auto const& neighbor : inOrder) set->ipIs(neighbor);
  std::vector<IntfIp> walked;
  for (auto const& neighbor : set->ip()) walked.push_back(neighbor);
  EXPECT_EQ(walked, std::vector(std::begin(inOrder), std::end(inOrder)));
}

Fec fec(Quarm::Fib::FecId id, std::vector<Fec::Via> vias, std::uint16_t len = 0) { return {id, std::move(vias), len}; }

TEST(Fec, MissingViasReadAsEmptyOnes) {
  Fec::Via const a{IpGenAddr("10.0.0.1"), IntfId("Ethernet1")}, none;
  Fec gaps;
  // Setting index 2 of an empty FEC leaves the indexes 0 and 1 as empty vias.
  gaps.viaIs(2, a);
  // A copy, so that `gaps` keeps its via for the cases below.
  Fec reset = gaps;
  EXPECT_EQ(reset.viaDel(2), a);
  // Deleting a via that doesn't exist returns an empty one.
  EXPECT_EQ(reset.viaDel(7), none);

  struct {
    Fec left, right;
    bool equal;
    // -1 means that left is less, 0 that neither is. The id is compared first, then the vias, then
    // `len`: in the last case the missing second via makes the left side less, although its `len`
    // is 2 against 1.
    int order;
  } const cases[] = {
      {gaps, fec(0, {none, none, a}), true, 0},
      {gaps, fec(0, {none, none, a, none}), true, 0},
      {gaps, fec(0, {a}), false, -1},
      {reset, fec(0, {none}), true, 0},
      {reset, Fec(), false, 0},  // unequal only because `reset` once had a via
      {fec(1, {a}), fec(2, {}), false, -1},
      {fec(1, {a}, 1), fec(1, {a}, 2), false, -1},
      {fec(1, {a}, 2), fec(1, {a, a}, 1), false, -1},
  };
  for (auto const& [left, right, equal, order] : cases) {
    SCOPED_TRACE(Kuv::format("{} and {}", left, right));
    EXPECT_EQ(left == right, equal);
    // Checked apart from ==, because two FECs can be equivalent in order and still be unequal, as
    // `reset` and an empty FEC are.
    EXPECT_TRUE(order < 0 ? left < right : std::is_eq(left <=> right));
    EXPECT_TRUE(order < 0 ? right > left : std::is_eq(right <=> left));
  }
}

}  // namespace
}  // namespace Arp
