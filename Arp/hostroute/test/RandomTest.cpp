// Tests the host routes with random changes of neighbours, routes, leaks and interface settings. VRFs are added,
// removed and restarted, managers are replaced, and the tasks run in slices of one row. When all work is done, the host
// routes must equal a plain function of the present state, and no neighbour may have lost its host route in the
// meantime.
//
// The test takes the place of the neighbour managers, and behaves like them: it changes their sets before it sends a
// notification, and sends none for an unchanged neighbour. When a VRF is removed, its tries and sets are deleted either
// before its neighbours or after them.
#include <gtest/gtest.h>

#include <algorithm>
#include <filesystem>
#include <fstream>
#include <random>

#include "Arp/hostroute/AttachedRouteManager.h"
#include "Kuv/Dir.h"

namespace Arp {
namespace {
using Lines = std::vector<String>;

struct Owner : Kuv::Entity {
  KUV_CHILD(AttachedRouteManager, manager)
};

struct Neighbor {
  IpGenAddr addr;
  IntfId intfId;
  KUV_VALUE(Neighbor, addr, intfId)
};

enum class Runs { nothing, mirror, everything };  // the stages of a VrfRoot

struct SimulatedVrf {
  VrfId id;
  Runs runs = Runs::nothing;
  Ptr<Quarm::Fib::ConnectedAndUnderRouteStatus> routes = Pelmo::make<Quarm::Fib::ConnectedAndUnderRouteStatus>();
  Ptr<Routing::TrieGen> trie = Pelmo::make<Routing::TrieGen>({"connTrie", Kovnet::ipv4()});
  std::set<Neighbor> inKernel = {}, published = {};

  IpGenPrefix above(IpGenAddr const& addr) const { return trie->longestMatch(IpGenPrefix(addr)); }
  bool leads(IpGenPrefix const& prefix, IntfId intfId) const {
    auto const intfs = routes->route(prefix.v4Prefix()).intfId;
    return std::find(intfs.begin(), intfs.end(), intfId) != intfs.end();
  }
  bool isWanted(Neighbor const& neighbor) const {
    return runs == Runs::mirror || (runs == Runs::everything && leads(above(neighbor.addr), neighbor.intfId));
  }
};

struct World {
  explicit World(unsigned seed) : random(seed) {}
  std::mt19937 random;
  std::vector<SimulatedVrf> vrfs{{.id = 0}, {.id = 1}, {.id = 2}};
  Ptr<Ip::Status> const ipStatus = Pelmo::make<Ip::Status>();
  Ptr<AllVrfsPrefixSet> const sets = Pelmo::make<AllVrfsPrefixSet>();
  Ptr<DispatchAttachedHost> const added = Pelmo::make<DispatchAttachedHost>();
  Ptr<DispatchAttachedHost> const removed = Pelmo::make<DispatchAttachedHost>();
  Ptr<Vrf::VrfIdMap::Status> const vrfIdMap = Pelmo::make<Vrf::VrfIdMap::Status>();
  Ptr<ArpReviewedStatus> const reviewed = Pelmo::make<ArpReviewedStatus>();
  Ptr<Routing::ConnectedRouteLeakStatus> const leaks = Pelmo::make<Routing::ConnectedRouteLeakStatus>();
  Ptr<Routing::AttachedRouteStatus> const rows = Pelmo::make<Routing::AttachedRouteStatus>();
  Ptr<Owner> const owner = Pelmo::make<Owner>();
  Lines done, missed;
  Kuv::Watch const watch = rows->attachedRouteChanged().watch([this](Routing::AttachedRouteKey const& key) {
    if (!rows->attachedRouteHas(key) && vrfIdMap->vrfHas(key.vrfId) &&
        vrfs[key.vrfId.value].published.contains({key.addr, key.intfId}))
      missed.push_back(Kuv::text(key));
  });

  unsigned any(unsigned below) { return random() % below; }
  IntfId anyIntf() { return IntfId(any(2) ? "Ethernet1" : "Ethernet2"); }
  Prefix anyPrefix() { return Prefix(std::vector{"0.0.0.0/0", "10.1.0.0/16", "10.1.1.0/24", "10.1.1.2/32"}[any(4)]); }
  SimulatedVrf& anyVrf() { return vrfs[any(vrfs.size())]; }

  // ---- the neighbour managers
  void file(SimulatedVrf& vrf, Neighbor const& neighbor, bool there) {
    auto const set = sets->vrfPrefixSetIs(vrf.id);
    for (auto const& [prefix, below] : set->prefixesPerVrf()) below->entryDel(neighbor.addr, neighbor.intfId);
    if (there && vrf.runs == Runs::everything)
      set->prefixesPerVrfIs(vrf.above(neighbor.addr))
          ->addrsPerPrefixIs(neighbor.addr)
          ->intfsPerPrefixIs(neighbor.intfId);
  }
  AttachedHost event(SimulatedVrf const& vrf, Neighbor const& neighbor) {
    return {vrf.id, vrf.runs == Runs::everything ? vrf.above(neighbor.addr) : Ipv4::noRoute(), neighbor.addr,
            neighbor.intfId};
  }
  void updateNeighbor(SimulatedVrf& vrf, Neighbor const& neighbor) {
    bool const wanted = vrf.inKernel.contains(neighbor) && vrf.isWanted(neighbor);
    file(vrf, neighbor, wanted);
    if (wanted && vrf.published.insert(neighbor).second) added->dispatchAttachedHost(event(vrf, neighbor));
    if (!wanted && vrf.published.erase(neighbor)) removed->dispatchAttachedHost(event(vrf, neighbor));
  }
  void updateNeighbors(SimulatedVrf& vrf) {
    auto all = vrf.inKernel;
    all.insert(vrf.published.begin(), vrf.published.end());
    for (auto const& neighbor : all) updateNeighbor(vrf, neighbor);
  }
  void reviewedIs(SimulatedVrf& vrf, bool is) {
    reviewed->vrfIs(vrf.id)->v4ReviewedIs(is);
    if (is) owner->manager()->reconcileTask()->scheduleTask();
  }

  // ---- changes
  Neighbor anyNeighbor() { return {IpGenAddr(any(2) ? "10.1.1.2" : "10.1.2.3"), anyIntf()}; }
  void changeNeighbor() {
    auto& vrf = anyVrf();
    auto const neighbor = anyNeighbor();
    if (!vrf.inKernel.erase(neighbor)) vrf.inKernel.insert(neighbor);
    done.push_back(Kuv::format("vrf {} neighbor {} {}", vrf.id, neighbor, vrf.inKernel.contains(neighbor)));
    updateNeighbor(vrf, neighbor);
  }
  void routeIs(SimulatedVrf& vrf, Prefix const& prefix) {
    std::vector<IntfId> intfs;
    for (auto const* name : {"Ethernet1", "Ethernet2"}) {
      if (any(3)) intfs.emplace_back(name);
    }
    bool const there = any(3);
    done.push_back(Kuv::format("vrf {} route {} {} on {}", vrf.id, prefix, there, intfs));
    there ? void(vrf.routes->routeIs({prefix, intfs})) : void(vrf.routes->routeDel(prefix));
    there ? vrf.trie->routeIs(prefix) : vrf.trie->routeDel(prefix);
  }
  void changeRoute() {
    auto& vrf = anyVrf();
    std::vector<AttachedHost> before;
    for (auto const& neighbor : vrf.published) before.push_back(event(vrf, neighbor));
    routeIs(vrf, anyPrefix());
    if (vrf.runs != Runs::everything) return;
    for (auto const& host : before) {  // they move at once; a delete for the old route may follow
      Neighbor const neighbor{host.addr, host.intfId};
      file(vrf, neighbor, true);
      added->dispatchAttachedHost(event(vrf, neighbor));
      if (event(vrf, neighbor) != host && any(2)) removed->dispatchAttachedHost(host);
    }
    updateNeighbors(vrf);
  }
  void changeLeak() {
    Routing::DestVrfPrefix const key{anyVrf().id, anyPrefix()};
    auto const source = anyVrf().id;
    done.push_back(Kuv::format("leak {} from {}", key, source));
    any(3) ? void(leaks->routeLeakedToVrfIs({key, source})) : void(leaks->routeLeakedToVrfDel(key));
  }
  void changeSetting() {
    auto const intfId = anyIntf();
    done.push_back(Kuv::format("setting of {}", intfId));
    if (!any(4)) return ipStatus->l3IntfDel(intfId);
    ipStatus->l3IntfIs(intfId, {})->attachedRoutesIs(any(2));
  }
  void changeVrf() {
    auto& vrf = anyVrf();
    done.push_back(Kuv::format("vrf {} changes from {}", vrf.id, int(vrf.runs)));
    switch (vrf.runs) {
      case Runs::nothing: return begin(vrf);
      case Runs::mirror: return activate(vrf);
      case Runs::everything: return any(2) ? end(vrf) : activate(vrf);
    }
  }
  void begin(SimulatedVrf& vrf) {
    vrfIdMap->vrfIs({vrf.id, "a"});
    join(vrf);
    vrf.runs = Runs::mirror;
    updateNeighbors(vrf);
  }
  void join(SimulatedVrf& vrf) {  // gives the manager access to the VRF's routes
    owner->manager()->routeStatusPerVrfIs(vrf.id, vrf.routes);
    owner->manager()->vrfTrieSetIs(vrf.id, vrf.trie);
  }
  void activate(SimulatedVrf& vrf) {  // or replaces its managers
    forget(vrf);
    if (any(2)) run();
    vrf.runs = Runs::everything;
    updateNeighbors(vrf);
    reviewedIs(vrf, true);
  }
  void forget(SimulatedVrf& vrf) {
    sets->vrfPrefixSetDel(vrf.id);
    reviewedIs(vrf, false);
  }
  void end(SimulatedVrf& vrf) {
    vrfIdMap->vrfDel(vrf.id);
    bool const late = any(2);
    auto const leave = [&] {
      forget(vrf);
      owner->manager()->vrfTrieSetDel(vrf.id);
      owner->manager()->routeStatusPerVrfDel(vrf.id);
    };
    if (!late) leave();
    vrf.runs = Runs::nothing;
    while (!vrf.published.empty()) {
      auto const neighbor = *vrf.published.begin();
      vrf.published.erase(neighbor);
      removed->dispatchAttachedHost(event(vrf, neighbor));
      if (any(2)) run();
    }
    if (late) leave();
  }
  void start() {
    owner->managerDel();
    owner->managerIs({{.dynamicNeighborsPerVrf = sets,
                       .attachedHostAddDispatcher = added,
                       .attachedHostDelDispatcher = removed,
                       .scheduler = Kovkit::TaskSchedulerRoot::findOrCreateScheduler(),
                       .vrfIdMap = vrfIdMap,
                       .arpReviewedStatus = reviewed,
                       .connRouteLeakStatus = leaks,
                       .attachRouteStatus = rows,
                       .shmemEm = {}},
                      ipStatus});
    owner->manager()->reviewForceYieldInTestIs(true);
    owner->manager()->reconcileTask()->scheduleTask();
    for (auto& vrf : vrfs) {
      if (any(2)) run();
      if (vrf.runs != Runs::nothing) join(vrf);
    }
  }
  // Starts another agent. The changes in between cause no notifications.
  void restart() {
    done.push_back("restart");
    owner->managerDel();
    for (auto& vrf : vrfs) {
      sets->vrfPrefixSetDel(vrf.id);
      reviewed->vrfDel(vrf.id);
      vrf.runs = Runs::nothing;
      if (!any(3)) vrf.inKernel.clear();
      if (!any(3)) vrf.inKernel.insert(anyNeighbor());
      if (!any(3)) routeIs(vrf, anyPrefix());
      if (!any(5)) vrfIdMap->vrfDel(vrf.id);
    }
    start();
    for (auto& vrf : vrfs) {
      if (any(2)) run();
      vrfIdMap->vrfHas(vrf.id) ? begin(vrf) : updateNeighbors(vrf);
      if (any(2)) run();
      if (vrf.runs == Runs::mirror && any(2)) activate(vrf);
    }
  }
  void run() {
    for (auto turns = any(4); turns > 0; --turns) Kuv::activityManager().turn(0);
  }

  // ---- the expected result
  bool setting(IntfId intfId) const { return ipStatus->ipIntfStatus(intfId)->attachedRoutes(); }
  Lines wanted() const {
    std::map<Routing::AttachedRouteKey, Routing::AttachedRoute> all;
    for (auto const& vrf : vrfs) {
      for (auto const& [addr, intfId] : vrf.published) {
        Routing::AttachedRouteKey const key{vrf.id, addr, intfId};
        all[key] = {key, vrf.id, setting(intfId) && !vrf.above(addr).isHost()};
      }
    }
    std::map<Routing::AttachedRouteKey, int> longest;
    for (auto const& [leaked, leak] : leaks->routeLeakedToVrf()) {
      auto const& [vrf, source] = std::tie(vrfs[leaked.vrfId.value], vrfs[leak.sourceVrfId.value]);
      if (vrf.id == source.id || vrf.runs == Runs::nothing) continue;
      for (auto const& neighbor : source.published) {
        Routing::AttachedRouteKey const key{vrf.id, neighbor.addr, neighbor.intfId};
        bool const isItsRoute = vrf.above(neighbor.addr) == leaked.prefix;
        if (source.above(neighbor.addr) != leaked.prefix || vrf.published.contains(neighbor)) continue;
        if (isItsRoute && !vrf.leads(leaked.prefix, neighbor.intfId)) continue;
        if (longest.contains(key) && longest[key] > leaked.prefix.len()) continue;
        longest[key] = leaked.prefix.len();
        all[key] = {key, source.id, isItsRoute && !leaked.prefix.isHost() && setting(neighbor.intfId)};
      }
    }
    Lines lines;
    for (auto const& [key, row] : all) lines.push_back(Kuv::text(row));
    return lines;
  }
  Lines shown() const {  // without copies in removed VRFs: they stay until their leak or neighbour is removed
    std::map<Routing::AttachedRouteKey, Routing::AttachedRoute> all;
    for (auto const& [key, row] : rows->attachedRoute()) {
      if (row.sourceVrfId == key.vrfId || vrfs[key.vrfId.value].runs != Runs::nothing) all[key] = row;
    }
    Lines lines;
    for (auto const& [key, row] : all) lines.push_back(Kuv::text(row));
    return lines;
  }
  void rest() {
    for (auto const* name : {"Ethernet1", "Ethernet2"}) ipStatus->l3IntfIs(IntfId(name), {});  // unless it exists
    for (auto& vrf : vrfs) {
      if (vrf.runs == Runs::mirror) activate(vrf);
    }
    auto const manager = owner->manager();
    auto const tasks = {manager->reviewRltvTask(), manager->reconcileTask(), manager->refreshTask()};
    while (std::any_of(tasks.begin(), tasks.end(), [](auto const& task) { return task->taskScheduled(); })) run();
  }
};

struct Random : testing::TestWithParam<unsigned> {};

TEST_P(Random, HostRoutesMatchNeighboursRoutesLeaksAndSettings) {
  World world(GetParam());
  world.start();
  for (auto& vrf : world.vrfs) world.begin(vrf);
  for (int round = 0; round < 30; ++round) {
    for (auto changes = 1 + world.any(8); changes > 0; --changes) {
      switch (world.any(16)) {
        case 0: world.restart(); break;
        case 1: world.start(); break;
        case 2:
        case 3: world.changeVrf(); break;
        case 4:
        case 5: world.changeSetting(); break;
        case 6:
        case 7:
        case 8: world.changeRoute(); break;
        case 9:
        case 10:
        case 11: world.changeLeak(); break;
        default: world.changeNeighbor();
      }
      if (world.any(2)) world.run();
    }
    world.rest();
    ASSERT_EQ(world.shown(), world.wanted()) << "round " << round << " after " << testing::PrintToString(world.done);
    ASSERT_EQ(world.missed, Lines()) << "round " << round << " after " << testing::PrintToString(world.done);
    world.done.clear();

    world.rows->attachedRouteDelAll();
    world.owner->manager()->writeAgain();
    world.rest();
    ASSERT_EQ(world.shown(), world.wanted()) << "round " << round << ", when the table had lost its rows";
    world.missed.clear();
  }
}
INSTANTIATE_TEST_SUITE_P(Seeds, Random, testing::Range(0u, 100u));

// A damaged row of another process counts as unknown, so no copy is deleted because of it.
TEST(HostRoutes, StayWhileLeaksAndRoutesCannotBeRead) {
  Prefix const prefix("10.1.1.0/24");
  World world(0);
  auto const writtenElsewhere = []<class Table>(Table& table, auto rows, auto const& row) {
    auto const file = "/run/" + Kuv::typeName<Table>();
    auto const writer = Pelmo::make<Table>();
    ((*writer).*rows).create(file, 8);
    ((*writer).*rows).set(row);
    (table.*rows).attach(file);
    return file;
  };
  using Leaks = Routing::ConnectedRouteLeakStatus;
  using Routes = Quarm::Fib::ConnectedAndUnderRouteStatus;
  std::vector<String> const files{
      writtenElsewhere(*world.leaks, &Leaks::routeLeakedToVrf_, Routing::RouteLeakedToVrf{{0, prefix}, 1}),
      writtenElsewhere(*world.vrfs[0].routes, &Routes::route_,
                       Quarm::Fib::ConnectedAndUnderRoute{prefix, {IntfId("Ethernet1")}})};
  world.vrfs[1].routes->routeIs({prefix, {IntfId("Ethernet1")}});
  for (auto const vrf : {0, 1}) world.vrfs[vrf].trie->routeIs(prefix);
  world.vrfs[1].inKernel.insert({IpGenAddr("10.1.1.2"), IntfId("Ethernet1")});
  world.start();
  for (auto& vrf : world.vrfs) world.begin(vrf);
  world.rest();
  auto const all = world.shown();
  ASSERT_EQ(all.size(), 2u) << testing::PrintToString(all);
  for (auto const& file : files) {
    auto const size = std::filesystem::file_size(file);
    std::ofstream(file, std::ios::in).write(String(size, 'x').data(), static_cast<std::streamsize>(size));
    world.vrfs[0].trie->routeIs(prefix);
    world.owner->manager()->reconcileTask()->scheduleTask();
    world.rest();
    EXPECT_EQ(world.shown(), all) << file;
  }
}

}  // namespace
}  // namespace Arp
