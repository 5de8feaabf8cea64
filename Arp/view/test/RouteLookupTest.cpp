// Checks which route is found for an address, and whether this route needs the neighbour. Both address families run the
// same cases: for IPv6, each IPv4 prefix is replaced by the IPv6 prefix that begins with the same bits.
#include <gtest/gtest.h>

#include <algorithm>
#include <filesystem>
#include <fstream>

#include "Arp/view/RouteLookup.h"
#include "Brisktrace/Trace.h"

namespace Arp {
namespace {
using Kovnet::IntfId, Kovnet::IpAddr, Kovnet::IpGenAddr, Kovnet::IpGenPrefix, Kuv::String;

template <class Prefix> Prefix family(Kovnet::Prefix const& prefix) {
  if constexpr (std::is_same_v<Prefix, Kovnet::Prefix>) {
    return prefix;
  } else {
    Kovnet::Bytes<16> bytes;
    std::copy(prefix.addr().b.begin(), prefix.addr().b.end(), bytes.b.begin());
    return {Kovnet::Ip6Addr(bytes), prefix.isHost() ? std::uint8_t(128) : prefix.len()};
  }
}
template <class Prefix> Prefix family(char const* text) { return family<Prefix>(Kovnet::Prefix(text)); }
// Goes through a /32 so that the address gets the same bytes as a host prefix made by family().
template <class Prefix> IpGenAddr address(char const* text) {
  return family<Prefix>(Kovnet::Prefix(IpAddr(text), 32)).addr();
}

// otherHops: the next hops are of the other address family. inTrie: only the trie has the route, not the table.
enum Use { forward, otherHops, unusable, inTrie };
// The type for next hops of the other family has a different name in each table: forwardV6 for
// IPv4 routes and forwardV4 for IPv6 routes. For inTrie the result doesn't matter, as such a row
// isn't written to the table.
template <class Prefix> auto routeType(Use use) {
  using Type = decltype(RoutesOf<Prefix>::Route::routeType);
  if (use == unusable) return Type::unusable;
  if constexpr (std::is_same_v<Prefix, Kovnet::Prefix>) {
    return use == otherHops ? Type::forwardV6 : Type::forward;
  } else {
    return use == otherHops ? Type::forwardV4 : Type::forward;
  }
}

struct Row {
  char const* prefix;
  std::uint64_t fecId;
  Use use = forward;
};
// `originalFecId` is the FEC of the route where the lookup began, if it went on to a route above;
// otherwise it is 0. `usedRouteAbove` is expected only where a tunnel was the reason to go on, not
// where the route was unusable.
struct Answer {
  char const* prefix;  // null: no route
  std::uint64_t fecId = 0, originalFecId = 0;
  std::uint16_t vias = 0;
  bool otherHops = false, usedRouteAbove = false;
};

// Both overloads write the same format, so that results are compared as text and a failure shows
// all the fields. A field added to one has to be added to the other.
template <class Prefix> struct RouteLookup : testing::Test {
  static String text(Answer const& answer) {
    auto const prefix = answer.prefix ? family<Prefix>(answer.prefix) : Prefix({}, Prefix::noRoute);
    return Kuv::format("{} fec {} with {} vias, first {}, other hops {}, above {}", prefix, answer.fecId, answer.vias,
                       answer.originalFecId, answer.otherHops, answer.usedRouteAbove);
  }
  static String text(RouteInfoOf<Prefix> const& info) {
    // The info has no flag for next hops of the other family. It is derived: its v6Via then
    // differs from the one that belongs to the family of the route.
    return Kuv::format("{} fec {} with {} vias, first {}, other hops {}, above {}", info.prefix, info.fec.fecId,
                       info.fec.len, info.originalFec.fecId, info.v6Via != RoutesOf<Prefix>::v6Via,
                       info.usedRouteAbove);
  }
};
using Families = testing::Types<Kovnet::Prefix, Kovnet::Ip6Prefix>;
TYPED_TEST_SUITE(RouteLookup, Families);

TYPED_TEST(RouteLookup, EndsOnTheNearestValidRoute) {
  using Routes = RoutesOf<TypeParam>;
  auto const fecs = Pelmo::make<ForwardingStatus>();
  IpGenAddr const hop("10.9.9.9");
  IntfId const port("Ethernet1"), tunnel("DynamicTunnel1");
  for (std::uint64_t id : {1, 2, 3}) fecs->fecDirectIs({id, {{hop, port}}});
  // FEC 4 reaches the hop through a port and also through a tunnel, for the cases that check for
  // tunnels.
  fecs->fecDirectIs({4, {{hop, port}, {hop, tunnel}}});
  // The via in the middle has no interface. It isn't counted, so a lookup that ends on FEC 5
  // reports 2 vias instead of 3.
  fecs->fecDirectIs({5, {{hop, port}, {hop, IntfId()}, {hop, tunnel}}});

  auto const *host = "10.1.1.1/32", *network = "10.1.1.0/24", *above = "10.1.0.0/20", *higher = "10.1.0.0/16",
             *all = "0.0.0.0/0";
  // In "invalid twice" the lookup passes the /24 with FEC 1 and the /20 and ends on the /16: FEC
  // 3, with 1 as the original FEC. In "above only in the trie" the /20 is the nearest prefix above
  // but has no row. The lookup then ends without a route and doesn't try the valid /16. A
  // looked-up prefix that has no row itself is returned with FEC 0 and no vias.
  struct {
    char const *name, *lookedUp;
    std::vector<Row> rows;
    Answer answer;
    // Selects the lookup that passes over a host route with a via through a tunnel. Network routes
    // keep their tunnel even then.
    bool checksForTunnels = false;
  } const cases[] = {
      {"valid", network, {{network, 1}, {above, 2}}, {network, 1, 0, 1}},
      {"invalid twice", network, {{network, 1, unusable}, {above, 2, unusable}, {higher, 3}}, {higher, 3, 1, 1}},
      {"no row", network, {{above, 1}}, {network}},
      {"nothing valid above", network, {{network, 1, unusable}, {above, 2, unusable}}, {nullptr, 0, 1}},
      {"above only in the trie", network, {{network, 1, unusable}, {above, 2, inTrie}, {higher, 3}}, {nullptr, 0, 1}},
      {"default only in the trie", network, {{network, 1, unusable}, {all, 2, inTrie}}, {nullptr, 0, 1}},
      {"default", all, {{all, 2}}, {all, 2, 0, 1}},
      {"default without row", all, {}, {nullptr}},
      {"no FEC yet", network, {{network, 9}}, {network}},
      {"a via without interface", network, {{network, 5}}, {network, 5, 0, 2}},
      {"other hops", network, {{network, 1, unusable}, {above, 2, otherHops}}, {above, 2, 1, 1, true}},
      {"host through a tunnel", host, {{host, 4}, {above, 2}}, {above, 2, 4, 1, false, true}, true},
      {"host through a tunnel, unchecked", host, {{host, 4}, {above, 2}}, {host, 4, 0, 2}},
      {"network through a tunnel", network, {{network, 4}, {above, 2}}, {network, 4, 0, 2}, true},
  };
  for (auto const& [name, lookedUp, rows, answer, checksForTunnels] : cases) {
    SCOPED_TRACE(name);
    auto const routes = Pelmo::make<typename Routes::Status>();
    auto const trie = Pelmo::make<typename Routes::Trie>();
    // The trie gets the prefix of each row, the table only the rows that aren't inTrie. This is
    // how a case makes the two disagree.
    for (auto const& [prefix, fecId, use] : rows) {
      if (use != inTrie) routes->routeIs({family<TypeParam>(prefix), fecId, routeType<TypeParam>(use), 0});
      trie->routeIs(family<TypeParam>(prefix));
    }

    TunnelTest<TypeParam> const tunnels = dynamicTunnelIntfPresent<RouteInfoOf<TypeParam>>;
    auto const prefix = family<TypeParam>(lookedUp);
    auto const info = checksForTunnels ? lookUpRouteAndFec(prefix, *routes, *fecs, *trie, tunnels)
                                       : getRouteAndFecInfoWoAdjToPrefix(prefix, *routes, *fecs, *trie);
    // `this->` is needed because the fixture is a base class that depends on the type parameter.
    EXPECT_EQ(this->text(info), this->text(answer));
  }
}

// The table is written to a file, attached by a second object and then overwritten underneath it.
// Lookups must still return a result and leave a trace.
TYPED_TEST(RouteLookup, ReturnsAResultForADamagedTable) {
  using Routes = RoutesOf<TypeParam>;
  // The process id keeps test runs at the same time from using the same file.
  auto const file = testing::TempDir() + "routes." + std::to_string(getpid());
  auto const trie = Pelmo::make<typename Routes::Trie>();
  {
    // The writer lives only in this block, so it is gone before the file is attached and damaged.
    auto const written = Pelmo::make<typename Routes::Status>();
    written->route_.create(file, 16);
    for (auto const* text : {"0.0.0.0/0", "10.1.0.0/16", "10.1.1.0/24"}) {
      auto const prefix = family<TypeParam>(text);
      // Only the /24 is unusable, so a lookup that begins there has to read the rows above it.
      // Both families keep the length 24, so the test works for each.
      written->routeIs({prefix, 1, routeType<TypeParam>(prefix.len() == 24 ? unusable : forward), 0});
      trie->routeIs(prefix);
    }
  }
  auto const routes = Pelmo::make<typename Routes::Status>();
  routes->route_.attach(file);
  // Read before the damage, for the second lookup below, which is given this route and has to
  // continue from it.
  auto const invalid = routes->route(family<TypeParam>("10.1.1.0/24"));
  // Shows that the attached table could be read. Without this, the expectations below could hold
  // for a table that never worked.
  ASSERT_EQ(invalid.fecId, 1);
  // Overwrites everything from byte 128 to the end and keeps the size of the file. The stream is a
  // temporary object, so it is closed, and its data written, at the end of this statement.
  std::fstream(file, std::ios::in | std::ios::out | std::ios::binary).seekp(128)
      << String(std::filesystem::file_size(file) - 128, 'x');

  // Has to exist before the lookups, whose traces it collects.
  Pelmo::TraceCapture const traces;
  auto const fecs = Pelmo::make<ForwardingStatus>();
  Kovnet::IpGenPrefix const prefix = invalid.key;
  // The row of the /24 can't be found any more, so the answer is the same as for a prefix without
  // a row: the prefix itself with FEC 0.
  EXPECT_EQ(this->text(getRouteAndFecInfoWoAdjToPrefix(prefix, *routes, *fecs, *trie)),
            this->text(Answer{"10.1.1.0/24"}));
  // This lookup already has the unusable route and only searches above it. It finds nothing valid
  // there, so the answer is no route.
  EXPECT_EQ(this->text(getRouteInfoWoAdjToPrefix(prefix, *routes, invalid, *fecs, *trie)), this->text(Answer{nullptr}));
  EXPECT_TRUE(
      std::any_of(traces.records.begin(), traces.records.end(), [](auto const& record) { return record.level == 0; }));
  std::filesystem::remove(file);
}

TEST(MakeArpFec, TakesTheFirst600Vias) {
  Pelmo::TraceCapture const traces;
  Quarm::FibGen::Fec fec{1, {}};
  // Each via has an interface of its own, so the comparison below also shows which vias were kept,
  // and in which order.
  for (unsigned i = 0; i < 1000; ++i) fec.via.push_back({IpGenAddr("10.0.0.1"), IntfId(Kuv::format("Ethernet{}", i))});
  auto const reduced = makeArpFec(fec);
  EXPECT_EQ(reduced.len, 600);
  EXPECT_EQ(reduced.vias, std::vector(fec.via.begin(), fec.via.begin() + 600));
  // Dropping vias has to leave a trace at level 1.
  EXPECT_TRUE(
      std::any_of(traces.records.begin(), traces.records.end(), [](auto const& record) { return record.level == 1; }));
}

// The neighbour 10.0.0.5 on Ethernet1, covered by 10.0.0.0/16, and one via of that route.
TYPED_TEST(RouteLookup, DecidesWhetherTheRouteNeedsTheNeighbour) {
  auto const *port = "Ethernet1", *other = "Ethernet2";
  // The defaults fit the route below: its prefix length is 16, and 100 is less than its preference
  // of 200. A case therefore only names what differs.
  struct Entry {
    char const *intf, *prefix;
    std::uint32_t matchLength = 16;
    std::uint8_t preference = 100;
  };
  struct {
    char const* name;
    bool required;
    char const *viaIntf, *viaHop;  // null: a next hop of no family
    bool hostRoute = false;
    std::vector<Entry> hostInject = {};
  } const cases[] = {
      {"any host on the interface", true, port, "0.0.0.0"},
      {"a via without family", true, port, nullptr},
      {"the next hop of a host route", true, port, "10.0.0.5", true},
      {"the next hop of a network", false, port, "10.0.0.5"},
      {"another next hop", false, port, "10.0.0.6", true},
      {"another interface", false, other, "10.0.0.5", true},
      {"any host on another interface", false, other, "0.0.0.0"},
      {"injected", true, other, "10.0.0.5", true, {{port, "10.0.0.0/8"}}},
      {"injected on another interface", false, other, "10.0.0.5", true, {{other, "10.0.0.0/8"}}},
      {"injected elsewhere", false, other, "10.0.0.5", true, {{port, "11.0.0.0/8"}}},
      {"injected for another prefix length", false, port, "10.0.0.5", false, {{port, "10.0.0.0/8", 24}}},
      {"as preferred as the route", false, port, "10.0.0.5", false, {{port, "10.0.0.0/8", 16, 200}}},
      {"injected everywhere", true, port, "10.0.0.5", false, {{port, "0.0.0.0/0"}}},
      {"the default counts last", true, port, "10.0.0.5", false, {{port, "0.0.0.0/0", 24}, {port, "10.0.0.0/8"}}},
      {"no default after a mismatch", false, port, "10.0.0.5", false, {{port, "0.0.0.0/0"}, {port, "10.0.0.0/8", 24}}},
      {"the first of two counts", true, port, "10.0.0.5", false, {{port, "10.0.0.0/8"}, {port, "10.0.0.0/24", 24}}},
  };
  IntfIp const neighbor{IntfId(port), address<TypeParam>("10.0.0.5")};
  RouteInfoOf<TypeParam> info;
  info.prefix = family<TypeParam>("10.0.0.0/16");
  info.route.preference = 200;
  for (auto const& [name, required, viaIntf, viaHop, hostRoute, entries] : cases) {
    // Inserts the entries in both orders, since the result must not depend on which one was
    // configured first.
    for (bool const backwards : {false, true}) {
      SCOPED_TRACE(name);
      auto inserted = entries;
      if (backwards) std::reverse(inserted.begin(), inserted.end());
      auto const hostInject = Pelmo::make<HostInject::HostInjectConfig>();
      for (auto const& [intf, prefix, matchLength, preference] : inserted) {
        hostInject->configIs({{IntfId(intf), family<TypeParam>(prefix)}, matchLength, preference});
      }
      auto const hop = viaHop ? address<TypeParam>(viaHop) : IpGenAddr();
      EXPECT_EQ(isArpEntryRequired(neighbor, info, IntfId(viaIntf), hop, hostRoute, hostInject), required);
    }
  }
  // Without a host inject config, a via on another interface doesn't need the neighbour, even if
  // its next hop has no family.
  EXPECT_FALSE(isArpEntryRequired(neighbor, info, IntfId(other), {}, false, {}));
}

}  // namespace
}  // namespace Arp
