/*
 * Checks longest-prefix lookups and the machines that derive routing state from tables. The tries
 * are compared with a plain search over random routes, including lookups made while notices of
 * table changes are still waiting. The builder tests then check that a trie follows its table and
 * can be handed to a new builder. The remaining tests feed small tables to one state machine each,
 * change an input, and check that the result moves or disappears accordingly.
 */
#include <gtest/gtest.h>

#include <algorithm>
#include <filesystem>
#include <random>

#include "Model/MountedTable.h"
#include "Model/Routing.h"

namespace {
using namespace Model;
using namespace Routing;
using Kovnet::ipv4, Kovnet::ipv6;

// Compares the lookups of three tries with a search through a plain set of the same routes. One trie has a copy of the
// routes. The others use a table, one where it is written, and one where it is read.
template <class P, class Status, class Builder> void compareWithASearch() {
  // The fixed seed gives the same sequence in each run, so a failure can be repeated.
  std::mt19937 random(1);
  // The function runs twice with the same names, and the second run must not find the routes of
  // the first.
  std::filesystem::remove_all(testing::TempDir() + "trie");
  // Each call makes a new manager, so `table` and `read` are separate mounts of the same routes.
  auto const manager = [] { return Pelmo::make<KuvSharedMem::EntityManager>(testing::TempDir() + "trie"); };
  WrittenTable<Status> const table(manager(), "routes");
  MountedTable<Status> const read(manager(), "routes");
  using Trie = PrefixTrie<P>;
  // `trie` is given each route directly, `fib` follows the written table, and `fibElsewhere` the
  // one that is read.
  auto const trie = Pelmo::make<Trie>(), fib = Pelmo::make<Trie>(), fibElsewhere = Pelmo::make<Trie>();
  unsigned const width = P().addr().width();
  auto const address = [&] {  // few bits vary, so that prefixes cover each other
    auto address = P().addr();
    address.b[0] = 10;
    address.b[1] = random() % 2;
    // Only the top two bits vary: the byte is 0, 64, 128 or 192.
    address.b[2] = random() % 4 << 6;
    address.b.back() = random();
    return address;
  };
  // All generated addresses begin with 10, so this /8 covers each of them.
  P const first(address(), 8);
  table->routeIs({first, {}});
  auto const builder = Pelmo::make<Builder>({.status = table.operator->(), .trie = fib});
  auto const builderElsewhere = Pelmo::make<Builder>({.status = read(), .trie = fibElsewhere});
  for (auto const& made : {fib, fibElsewhere})
    EXPECT_EQ(made->longestMatch(P(first.addr(), width)), first)
        << "look-ups must work before the builder has read all routes";
  // Leaves the table empty, to agree with `routes`, which starts empty.
  table->routeDel(first);

  std::set<P> routes;
  // The reference search: cuts the prefix to `len` bits, then to one bit less each time, so the
  // first hit is the longest route. A `len` of -1, from asking for the parent of a /0, skips the
  // loop and gives noRoute.
  auto const covering = [&](P const& prefix, int len) {
    for (; len >= 0; --len) {
      if (P const cut(prefix.addr(), len); routes.contains(cut)) return cut;
    }
    return P({}, P::noRoute);
  };
  for (int i = 0; i < 50'000; ++i) {
    P const route(address(), random() % (width + 1)), asked(address(), random() % (width + 1));
    // About half of the steps delete, often a route that was never there, which must change
    // nothing.
    if (random() % 2) {
      trie->routeIs(route);
      table->routeIs({route, {}});
      routes.insert(route);
    } else {
      trie->routeDel(route);
      table->routeDel(route);
      routes.erase(route);
    }
    // In about three of four steps the builders' tries have not yet heard of the latest changes,
    // but their lookups must already agree with the table.
    if (random() % 4 == 0) Kuv::activityManager().turn(0);  // the notices come later than the routes
    ASSERT_EQ(fib->longestMatch(asked), covering(asked, asked.len()));
    ASSERT_EQ(fibElsewhere->longestMatch(asked), covering(asked, asked.len()));
    ASSERT_EQ(trie->longestMatch(asked), covering(asked, asked.len()));
    // Starts one bit shorter than the route, so the route is never its own parent, whether it is
    // present or has just been deleted.
    ASSERT_EQ(trie->findParent(route), covering(route, route.len() - 1));
  }
}

TEST(Trie, FindsTheSameRouteAsASearchThroughAllRoutes) {
  compareWithASearch<Prefix, Quarm::Fib::RouteStatus, TrieBuilder>();
  compareWithASearch<Ip6Prefix, Quarm::Fib6::RouteStatus, Routing6::TrieBuilder>();
}

TEST(Trie, FindsARouteThatAnotherProcessWritesDuringTheLookup) {
  Prefix const before("10.0.1.0/24"), after("10.0.1.0/25"), asked("10.0.1.7/32");
  std::set<Prefix> table{before};
  // Tells the trie whether it has heard of all changes. The first query of the table sets it to
  // false.
  bool allDelivered = true;
  Trie trie;
  trie.tableIs(
      [&](Prefix const& prefix) {
        // exchange returns true only once, so the first query replaces the /24 by the /25 and then
        // already searches the new table.
        if (std::exchange(allDelivered, false)) table = {after};  // the notice of this change arrives later
        return table.contains(prefix);
      },
      [&] { return allDelivered; });
  trie.lengthIs(before.len());
  trie.lengthsAreKnown();
  EXPECT_EQ(trie.longestMatch(asked), after);
}

TEST(TrieGen, MatchesTheDefaultPrefixIfNoRouteCoversTheAddress) {
  for (auto const& [af, text] : {std::pair(ipv4(), "10.0.1.0/24"), std::pair(ipv6(), "2001:db8::/64")}) {
    auto const trie = Pelmo::make<TrieGen>({.name = "connected", .af = af});
    IpGenPrefix const route(text), host(route.ipGenAddr());
    IpGenPrefix const defaultRoute(af == ipv4() ? IpGenPrefix("0.0.0.0/0") : IpGenPrefix("::/0"));
    EXPECT_TRUE(trie->changedRoute().isNullPrefix());
    EXPECT_EQ(trie->longestMatch(host), defaultRoute);
    // The answer is the same before, during and after the presence of a default route, so
    // longestMatch can't tell whether one exists.
    trie->routeIs(defaultRoute);
    EXPECT_EQ(trie->longestMatch(host), defaultRoute);
    trie->routeDel(defaultRoute);
    EXPECT_EQ(trie->longestMatch(host), defaultRoute);

    trie->routeIs(route);
    EXPECT_EQ(trie->longestMatch(host), route);
    trie->routeDel(route);
    // changedRoute names the latest change, and a removal counts as one.
    EXPECT_EQ(trie->changedRoute(), route);
    EXPECT_EQ(trie->findParent(route), defaultRoute) << "the removed prefix still has a parent";
    EXPECT_TRUE(trie->findParent(defaultRoute).isNullPrefix());
  }
  // A prefix of the other family gives the null prefix, not the default one.
  auto const trie = Pelmo::make<TrieGen>({.name = "connected", .af = ipv4()});
  EXPECT_TRUE(trie->longestMatch(IpGenPrefix("2001:db8::/64")).isNullPrefix())
      << "an IPv4 trie contains no IPv6 routes";
}

TEST(Builder, MirrorsEveryChangeOfItsTable) {
  using Quarm::Fib::ConnectedAndUnderRouteStatus;
  auto const trie = Pelmo::make<TrieGen>({.name = "connected", .af = ipv4()});
  auto const table = Pelmo::make<ConnectedAndUnderRouteStatus>();
  Prefix const route("10.0.1.0/24"), other("10.0.2.0/24");
  // In the table before the builder exists, so the builder has to read it while it is made; no
  // turn runs here.
  table->routeIs({route, {IntfId("Ethernet1")}});

  auto builder = Pelmo::make<ConnectedAndUnderRouteTrieBuilder>({.status = table, .trie = trie});
  EXPECT_TRUE(builder->outputState()->ready());
  EXPECT_EQ(trie->longestMatch(route), IpGenPrefix(route));

  std::vector<IpGenPrefix> changed;
  auto const watch = trie->changedRouteChanged().watch([&](IpGenPrefix const& prefix) { changed.push_back(prefix); });
  // This change and the next affect only the interfaces, not the set of prefixes. They must still
  // be reported, which makes three notices with the deletion.
  table->routeIs({route, {IntfId("Ethernet2")}});
  table->routeIs({route, {IntfId("Ethernet1"), IntfId("Ethernet2")}});
  table->routeDel(route);
  EXPECT_EQ(changed, std::vector<IpGenPrefix>(3, route));

  table->routeIs({route, {}});
  auto const second = Pelmo::make<ConnectedAndUnderRouteStatus>();
  second->routeIs({other, {}});
  // A plain assignment would make the new builder while the old one still lived, and both would
  // work on the same trie.
  builder = nullptr;
  builder = Pelmo::make<ConnectedAndUnderRouteTrieBuilder>({.status = second, .trie = trie});
  EXPECT_TRUE(trie->longestMatch(route).isDefaultRoutePrefix()) << "the routes of the previous table must be gone";
  EXPECT_EQ(trie->longestMatch(other), IpGenPrefix(other));

  builder = nullptr;
  // A null table counts as an empty one: the builder is ready at once and clears the trie.
  builder = Pelmo::make<ConnectedAndUnderRouteTrieBuilder>({.status = nullptr, .trie = trie});
  EXPECT_TRUE(builder->outputState()->ready());
  EXPECT_TRUE(trie->longestMatch(other).isDefaultRoutePrefix());
}

// The table goes from the destination VRF and prefix to the source VRF. The index is its inverse:
// from the source VRF and prefix to the set of destination VRFs.
TEST(ConnectedRouteLeakSourceVrfSm, ListsTheVrfsToWhichARouteIsLeaked) {
  IpGenPrefix const prefix("10.0.1.0/24");
  auto const table = Pelmo::make<ConnectedRouteLeakStatus>();
  auto const index = Pelmo::make<ConnectedRouteLeakLocalStatus>();
  // One leak is written before the machine is made and one after, so both the first reading and
  // the later notices are needed for the set {1, 2}.
  table->routeLeakedToVrfIs({{1, prefix}, 7});
  auto const machine = Pelmo::make<ConnectedRouteLeakSourceVrfSm>({.leakStatus = table, .localStatus = index});
  table->routeLeakedToVrfIs({{2, prefix}, 7});
  EXPECT_EQ(index->json(),
            R"({"routeLeakedFromVrf":{"{\"vrfId\":\"7\",\"prefix\":\"10.0.1.0/24\"}":{"destVrfId":["1","2"]}}})");

  // The source of VRF 1's leak changes from 7 to 8, so VRF 1 has to leave the old set as well as
  // join the new one.
  table->routeLeakedToVrfIs({{1, prefix}, 8});
  EXPECT_FALSE(index->routeLeakedFromVrf({7, prefix})->destVrfIdHas(1));
  EXPECT_TRUE(index->routeLeakedFromVrf({8, prefix})->destVrfIdHas(1));
  table->routeLeakedToVrfDel({1, prefix});
  // VRF 1 was the last destination for source 8, so that entry goes. The one for 7 still has VRF
  // 2.
  EXPECT_FALSE(index->routeLeakedFromVrfHas({8, prefix}));
  EXPECT_TRUE(index->routeLeakedFromVrfHas({7, prefix}));
}

TEST(VrfRoutePrioStatusSm, HasAnEntryForEachVrfWithAPriority) {
  auto const config = Pelmo::make<VrfPrioritizationConfigAll>();
  auto const vrfs = Pelmo::make<Vrf::VrfIdMap::Status>();
  auto const status = Pelmo::make<General::VrfRoutePrioStatusAll>();
  vrfs->vrfIs({1, "red"});
  auto const machine =
      Pelmo::make<General::VrfRoutePrioStatusSm>({.config = config, .vrfIdMap = vrfs, .status = status});
  EXPECT_TRUE(status->vrfRoutePrioStatus().empty());

  config->vrfPriorityIs("red", routePriorityLow);
  auto const entry = status->vrfRoutePrioStatus(1);
  ASSERT_TRUE(entry);
  config->vrfPriorityIs("red", routePriorityHigh);
  // The entry is updated in place, so whoever holds it sees the new priority.
  EXPECT_EQ(status->vrfRoutePrioStatus(1), entry);
  EXPECT_EQ(entry->priority().priority(), routePriorityHigh);

  // Priorities are configured by name, but the status is kept by id. When "red" passes from id 1
  // to id 2, its entry has to move too.
  vrfs->vrfIs({1, "blue"});
  vrfs->vrfIs({2, "red"});
  EXPECT_FALSE(status->vrfRoutePrioStatusHas(1));
  EXPECT_TRUE(status->vrfRoutePrioStatusHas(2));
  config->vrfPriorityDel("red");
  EXPECT_TRUE(status->vrfRoutePrioStatus().empty());
}

TEST(RouteTracking, TracesTheTrackedHostOnly) {
  auto const config = Pelmo::make<General::Config>();
  auto const ids = Pelmo::make<Vrf::VrfIdMap::NameToIdMap>();
  auto machine = Pelmo::make<General::RouteTrackStatusSm>({.config = config, .nameToIdMap = ids});
  AttachedRouteKey const tracked{3, IpGenAddr("10.0.1.2"), IntfId("Ethernet1")};
  // This key and the next differ from the tracked one in a single field, the host or the VRF, so
  // each shows that its field is compared.
  auto const otherHost = AttachedRouteKey{3, IpGenAddr("10.0.1.3"), IntfId("Ethernet1")};
  auto const otherVrf = AttachedRouteKey{4, tracked.addr, tracked.intfId};
  auto const lines = [&] {
    // A new capture for each call, so the result holds only the lines of these three keys.
    Pelmo::TraceCapture const traces;
    for (auto const& key : {tracked, otherHost, otherVrf}) routeTrack(key, "Attached route configured");
    String all;
    for (auto const& trace : traces.records) all += trace.text.substr(trace.text.find(' ')) + "\n";
    return all;
  };
  EXPECT_EQ(lines(), "");
  config->trackedVrfIs("red");
  config->trackedPrefixIs(IpGenPrefix(tracked.addr));
  EXPECT_EQ(lines(), "") << "the VRF has no id yet";
  ids->vrfNameToIdIs("red", 3);
  // Read from the control state, since the number depends on how often tracking was set before.
  U32 const epoch = routeTrackControlAnchor.epoch;
  auto const line = lines();
  EXPECT_TRUE(line.starts_with(Kuv::format(" epoch={} id=0 ", epoch))) << line;
  EXPECT_TRUE(line.ends_with(" Attached route configured\n")) << line;
  EXPECT_EQ(std::count(line.begin(), line.end(), '\n'), 1) << line;
  // The configuration still names the VRF and the prefix, so it is the end of the machine that
  // stops the tracing.
  machine = nullptr;
  EXPECT_EQ(lines(), "");
}
}  // namespace
