// Tests neighbour managers and host routes together, with either engine, while everything changes between any two
// slices of their work.
//
// In two VRFs, neighbours, routes, leaks and settings change at random. VRFs are removed and added again, and managers
// are replaced. When all work is done, each published neighbour must have its host route and its copies, with the flag
// that follows from the routes and settings, and there must be no other host routes. No neighbour may have lost its own
// host route in the meantime.
#include <gtest/gtest.h>

#include <algorithm>
#include <random>

#include "Arp/hostroute/test/ManagedVrf.h"
#include "Kovkit/test/Slices.h"

namespace Arp {
namespace {
using Lines = std::set<String>;
using Intfs = std::vector<IntfId>;

template <class Vrf> struct World {
  struct Member {
    Ptr<Vrf> vrf;
    std::map<Prefix, Intfs> routes = {};  // the valid ones

    Prefix above(IpGenAddr const& addr) const {
      Prefix longest({}, Prefix::noRoute);
      for (auto const& [prefix, intfs] : routes) {
        if (prefix.contains(addr.v4Addr()) && (longest.isNullPrefix() || prefix.len() > longest.len()))
          longest = prefix;
      }
      return longest;
    }
  };
  std::mt19937 random;
  Ptr<ManagedVrfs> const all = Pelmo::make<ManagedVrfs>();
  std::array<Member, 2> vrfs{{{Pelmo::make<Vrf>(all, 0)}, {Pelmo::make<Vrf>(all, 1)}}};
  Ptr<AttachedRouteManagerBase> hostRoutes;
  std::vector<String> done;
  std::set<Routing::AttachedRouteKey> own;  // host routes that aren't copies
  Lines missed;
  Kuv::Watch const watch = all->hostRoutes->attachedRouteChanged().watch([this](Routing::AttachedRouteKey const& key) {
    auto const& [vrfId, addr, intfId] = key;
    auto const row = all->hostRoutes->attachedRoute(key);
    if (row.key == key && row.sourceVrfId == vrfId) return void(own.insert(key));
    if (own.erase(key) && all->published->arpEntryHas({vrfId, addr, intfId})) missed.insert(Kuv::text(key));
  });

  explicit World(unsigned seed) : random(seed) {
    for (auto const intfId : {e1, e2}) all->settings->l3IntfIs(intfId, {});
    beginHostRoutes();
    for (auto& [vrf, routes] : vrfs) vrf->active();
  }
  void beginHostRoutes() {
    hostRoutes = Vrf::hostRoutesBegin(*all);
    all->reconcileSmIs({all->runMode, {hostRoutes->reconcileTask()}});
    for (auto& [vrf, routes] : vrfs) vrf->join();
  }

  unsigned any(unsigned below) { return random() % below; }
  IntfId anyIntf() { return any(2) ? e1 : e2; }
  Prefix anyPrefix() { return Prefix(std::array{"10.1.0.0/16", "10.1.1.0/24", "10.1.1.0/28", "10.1.1.3/32"}[any(4)]); }
  template <class... A> void note(Pelmo::Message<sizeof...(A)> message, A const&... a) {
    done.push_back(Kuv::format(message, a...));
  }

  void changeRoute(Member& member) {
    auto const prefix = anyPrefix();
    auto const kind = any(5);
    Intfs const intfs = kind == 0 ? Intfs{e1, e2} : kind == 1 ? Intfs{e1} : Intfs{e2};
    note("{} route {} {}", member.vrf->vrfId, prefix, kind < 3 ? intfs : Intfs());
    if (kind < 3) {
      member.routes[prefix] = intfs;
      return member.vrf->routeIs(prefix, intfs);
    }
    member.routes.erase(prefix);
    if constexpr (std::is_same_v<Vrf, ManagedByFib>) {
      if (kind == 3) return void(member.vrf->routes->routeIs({prefix, {}, ManagedByFib::Type::unusable, 1}));
    }
    member.vrf->routeDel(prefix);
  }
  // The host routes are reconciled while the route is missing.
  void replaceRoute(Member& member) {
    if (member.routes.empty()) return;
    auto const& [prefix, intfs] = *std::next(member.routes.begin(), any(member.routes.size()));
    note("{} route {} is replaced during a pass", member.vrf->vrfId, prefix);
    hostRoutes->reconcileTask()->scheduleTask();
    member.vrf->routeDel(prefix);
    run();
    member.vrf->routeIs(prefix, intfs);
  }
  void changeNeighbor(Member& member) {
    IpAddr const addr(std::array{"10.1.1.3", "10.1.1.9", "10.1.1.99"}[any(3)]);
    auto const intfId = anyIntf();
    bool const there = any(3);
    note("{} neighbor {} {} {}", member.vrf->vrfId, addr, intfId, there);
    there ? member.vrf->learn(addr, intfId, EthAddr("02:00:00:00:00:0" + std::to_string(any(10))))
          : member.vrf->forget(addr, intfId);
  }
  void changeLeak() {
    Routing::DestVrfPrefix const key{VrfId(any(2)), anyPrefix()};
    bool const there = any(4);
    note("leak {} {}", key, there);
    there ? void(all->leaks->routeLeakedToVrfIs({key, VrfId(1 - key.vrfId.value)}))
          : void(all->leaks->routeLeakedToVrfDel(key));
  }
  void changeSetting() {
    auto const intfId = anyIntf();
    note("setting of {}", intfId);
    all->settings->l3IntfIs(intfId, {})->attachedRoutesIs(any(4));
  }
  void end(Vrf& vrf) {
    vrf.managerDel();
    vrf.leave();
    all->reviewed->vrfDel(vrf.vrfId);
  }
  void restart(Vrf& vrf) {  // only its manager, or the whole VRF
    note("{} begins again", vrf.vrfId);
    if (any(2)) {
      end(vrf);
      changeNeighbor(vrfs[any(2)]);
      run();
      vrf.join();
    }
    vrf.managerDel();
    vrf.active();
  }
  // Starts another agent. The last one may have ended after it published a neighbour, and before it wrote the host
  // route.
  void restart() {
    note("another agent");
    all->attachedRouteManagerDel();
    all->attachedRouteSmDel();
    changeNeighbor(vrfs[any(2)]);
    run();
    for (auto& [vrf, routes] : vrfs) end(*vrf);
    all->reconcileSmDel();
    beginHostRoutes();
    for (auto& [vrf, routes] : vrfs) vrf->active();
  }
  // calm: makes no change that causes a pass over all host routes, because such a pass would hide errors of the event
  // handlers.
  void step(bool calm) {
    auto& member = vrfs[any(2)];
    switch (any(calm ? 9 : 12)) {
      case 0:
      case 1:
      case 2: return changeRoute(member);
      case 3:
      case 4: return changeLeak();
      case 5: return changeSetting();
      default: return changeNeighbor(member);
      case 9: return replaceRoute(member);
      case 10: return restart(*member.vrf);
      case 11:
        if (any(2)) return restart();
        note("other host routes");
        return beginHostRoutes();
    }
  }
  void run() {
    for (auto turns = any(6); turns > 0; --turns) Kuv::activityManager().turn(0);
  }
  void rest() { Kuv::activityManager().pass(1); }

  using Rows = std::map<Routing::AttachedRouteKey, String>;
  Rows wanted() const {
    Rows rows;
    auto const row = [&](Routing::AttachedRouteKey const& key, VrfId source, bool isHostRoute) {
      rows[key] = Kuv::text(Routing::AttachedRoute{key, source, isHostRoute});
    };
    auto const setting = [&](IntfId intfId) { return all->settings->ipIntfStatus(intfId)->attachedRoutes(); };
    for (auto const& [neighbor, entry] : all->published->arpEntry()) {
      auto const& [vrfId, addr, intfId] = neighbor;
      Routing::AttachedRouteKey const own{vrfId, addr, intfId}, copy{1 - vrfId.value, addr, intfId};
      auto const prefix = vrfs[vrfId.value].above(addr);
      row(own, vrfId, setting(intfId) && !prefix.isHost());
      if (!all->leaks->routeLeakedToVrfHas({copy.vrfId, prefix}) ||
          all->published->arpEntryHas({copy.vrfId, addr, intfId}))
        continue;
      auto const& other = vrfs[copy.vrfId.value];
      bool const isItsRoute = other.above(addr) == prefix;
      if (isItsRoute && std::ranges::count(other.routes.at(prefix), intfId) == 0) continue;
      row(copy, vrfId, isItsRoute && setting(intfId) && !prefix.isHost());
    }
    return rows;
  }
  // Unless atRest is true, a pass over the host routes is still to come. Until then, only missing rows are wrong.
  Lines wrong(bool atRest) const {
    Lines lines;
    auto const wanted = this->wanted();
    for (auto const& [key, line] : wanted) {
      if (!all->hostRoutes->attachedRouteHas(key)) lines.insert("missing " + line);
    }
    for (auto const& [key, row] : all->hostRoutes->attachedRoute()) {
      auto const found = wanted.find(key);
      if (atRest && (found == wanted.end() || found->second != Kuv::text(row))) lines.insert("wrong " + Kuv::text(row));
    }
    return lines;
  }
};

template <class Vrf> struct ManagersAndHostRoutes : testing::Test {};
using Engines = testing::Types<ManagedByConnectedRoutes, ManagedByFib>;
TYPED_TEST_SUITE(ManagersAndHostRoutes, Engines);

TYPED_TEST(ManagersAndHostRoutes, AgreeAtRest) {
  for (int seed = 0; seed < 20; ++seed) {
    Kovkit::SlicesOfOne const slices(seed % 4 != 0);
    World<TypeParam> world(seed);
    for (int round = 0; round < 50; ++round) {
      VrfId const late(2);  // a VRF under review, which delays the pass over the host routes
      bool const calm = world.any(2);
      if (!calm && world.any(2)) world.all->reconcileSm()->startVrfReconcile(late, Kovnet::ipv4());
      for (auto steps = 1 + world.any(12); steps > 0; --steps) {
        world.step(calm);
        world.run();
      }
      auto const when = [&] {
        return Kuv::format("seed {} round {} after {}", seed, round, testing::PrintToString(world.done));
      };
      world.rest();
      ASSERT_EQ(world.wrong(false), Lines()) << when();
      world.all->reconcileSm()->endVrfReconcile(late, Kovnet::ipv4());
      world.rest();
      ASSERT_EQ(world.wrong(true), Lines()) << when();
      ASSERT_EQ(world.missed, Lines()) << when();
      world.done.clear();
    }
  }
}

// The host routes are reconciled while the route is missing, and before the neighbours are settled.
TYPED_TEST(ManagersAndHostRoutes, StayInUseWhileTheirRouteIsReplaced) {
  World<TypeParam> world(0);
  auto& vrf = *world.vrfs[0].vrf;
  vrf.routeIs(Prefix("10.1.0.0/16"), {e1});
  vrf.learn(IpAddr("10.1.1.3"), e1, EthAddr("02:00:00:00:00:02"));
  world.rest();
  std::vector<bool> used;
  auto const& rows = *world.all->hostRoutes;
  auto const watch = rows.attachedRouteChanged().watch(
      [&](Routing::AttachedRouteKey const& key) { used.push_back(rows.attachedRoute(key).isHostRoute); });
  world.hostRoutes->reconcileTask()->scheduleTask();
  vrf.routeDel(Prefix("10.1.0.0/16"));
  Kuv::activityManager().turn(0);
  vrf.routeIs(Prefix("10.1.0.0/16"), {e1});
  world.rest();
  EXPECT_EQ(std::ranges::count(used, false), 0);
}

}  // namespace
}  // namespace Arp
