// Measures what a host route costs with both neighbour engines. It should cost the same among 100,000 others as among a
// few, and there should be no long turn of the event loop when all of them are checked.
#include "Arp/hostroute/test/ManagedVrf.h"
#include "bench/Ratio.h"

namespace {
using namespace Arp;
using Pelmo::make;

IntfId const port("Ethernet1");
Prefix const route("10.0.0.0/8");
// The neighbours are learned in the first VRF, and their route can be leaked to the second.
VrfId const here(1), there(2);

// Puts the number into the lower three bytes: 99,999 becomes 10.1.134.159. So every address is
// covered by `route`.
IpAddr address(U32 number) { return IpAddr(Kovnet::Bytes<4>{{10, U8(number >> 16), U8(number >> 8), U8(number)}}); }

auto const sharedMemory = make<KuvSharedMem::EntityManager>("/run/bench");
// Mounts the path and returns its entity. The cast isn't checked, so a path must be used with one
// type only.
template <class Table> Ptr<Table> table(String const& path) {
  sharedMemory->doMount(path, Kuv::typeName<Table>(), {true, {}});
  return boost::static_pointer_cast<Table>(sharedMemory->getEntity(path));
}

// All neighbours are under one route of one VRF, on one interface. The route can be leaked into another VRF.
struct Neighbors : Kuv::Entity {
  Ptr<Ip::Status> const ipStatus = make<Ip::Status>();
  Ptr<AllVrfsPrefixSet> const sets = make<AllVrfsPrefixSet>();
  Ptr<DispatchAttachedHost> const added = make<DispatchAttachedHost>(), removed = make<DispatchAttachedHost>();
  Ptr<ArpReviewedStatus> const reviewed = make<ArpReviewedStatus>();
  Ptr<Routing::ConnectedRouteLeakStatus> const leaks = make<Routing::ConnectedRouteLeakStatus>();
  // Has to stay above `inputs`, which takes this pointer during initialization.
  Ptr<Routing::AttachedRouteStatus> const rows;
  AttachedRouteManager::Inputs const inputs{{.dynamicNeighborsPerVrf = sets,
                                             .attachedHostAddDispatcher = added,
                                             .attachedHostDelDispatcher = removed,
                                             .scheduler = Kovkit::TaskSchedulerRoot::findOrCreateScheduler(),
                                             .vrfIdMap = make<Vrf::VrfIdMap::Status>(),
                                             .arpReviewedStatus = reviewed,
                                             .connRouteLeakStatus = leaks,
                                             .attachRouteStatus = rows,
                                             .shmemEm = {}},
                                            ipStatus};

  // The name is the path of the table of host routes, so it must differ between the objects, as in
  // "connected100" and "fib1000". The VRF is marked as reviewed here, because these fixtures have
  // no neighbour manager that could do it.
  explicit Neighbors(String const& name) : rows(table<Routing::AttachedRouteStatus>(name)) {
    reviewed->vrfIs(here)->v4ReviewedIs(true);
    ipStatus->l3IntfIs(port, {});
  }
  // The manager can be deleted and created again, so callers fetch it anew instead of keeping it.
  virtual Ptr<AttachedRouteManager> hostRoutes() = 0;
  // Enters a neighbour in the sets that the engine reads. Each engine has its own kind.
  virtual void file(IpGenAddr const& addr) = 0;
  // Files each neighbour before announcing it, so that the manager can find it in the sets. Calls
  // virtual methods, so it has to be called from the constructors of the derived classes, not from
  // the one above.
  void learn(U32 hosts) {
    for (U32 i = 0; i < hosts; ++i) {
      file(address(i));
      added->dispatchAttachedHost({here, route, address(i), port});
    }
    longestTurn([] {});
  }
  // The change itself counts as the first turn. After that, the loop turns until none of the
  // manager's three tasks is scheduled.
  template <class Change> double longestTurn(Change change) {  // of all turns until nothing is left to do
    double longest = timeOf(change);
    // Fetched only after the change, which may have created the manager, as begin() does.
    auto const all = hostRoutes();
    while (all->reviewRltvTask()->taskScheduled() || all->reconcileTask()->taskScheduled() ||
           all->refreshTask()->taskScheduled())
      longest = std::max(longest, timeOf([] { Kuv::activityManager().turn(0); }));
    return longest;
  }
  // Adds and deletes the same host without a turn in between, so only the direct handling of the
  // events is timed. The address isn't among the learned ones, whose routes therefore stay as they
  // are.
  double events() {
    AttachedHost const host{here, route, IpGenAddr("10.255.0.1"), port};
    return timeOf([&] {
      for (int i = 0; i < 1000; ++i) {
        added->dispatchAttachedHost(host);
        removed->dispatchAttachedHost(host);
      }
    });
  }
};

struct ByConnectedRoutes : Neighbors {
  KUV_CHILD(AttachedRouteManager, manager)
  Ptr<Routing::TrieGen> const trie = make<Routing::TrieGen>(Routing::TrieGen::Inputs{"connTrie", Kovnet::ipv4()});
  // The other VRF has no route of its own, so only a leak can bring the neighbours' route there.
  Ptr<Routing::TrieGen> const empty = make<Routing::TrieGen>(Routing::TrieGen::Inputs{"connTrie", Kovnet::ipv4()});

  // The trie needs the route before the manager starts, and the manager must exist before hosts
  // are learned.
  explicit ByConnectedRoutes(U32 hosts) : Neighbors("connected" + std::to_string(hosts)) {
    trie->routeIs(route);
    begin();
    learn(hosts);
  }
  // Separate from the constructor, because main() deletes the manager and starts it again. The
  // tries, the sets and the table of host routes belong to this object and survive that.
  void begin() {
    managerIs(inputs)->vrfTrieSetIs(here, trie);
    manager()->vrfTrieSetIs(there, empty);
  }
  Ptr<AttachedRouteManager> hostRoutes() override { return manager(); }
  void file(IpGenAddr const& addr) override {
    sets->vrfPrefixSetIs(here)->prefixesPerVrfIs(route)->addrsPerPrefixIs(addr)->intfsPerPrefixIs(port);
  }
};

struct ByFib : Neighbors {
  KUV_CHILD(ArpAttachedRouteSm, manager)
  Ptr<AllVrfsAddrSet> const below = make<AllVrfsAddrSet>();
  Ptr<AllVrfFibs> const fibs = make<AllVrfFibs>();
  // The paths don't contain the number of hosts, so both objects of main() name the same route and
  // FEC tables.
  Ptr<Quarm::FibGen::ForwardingStatus> const fecs =
      table<Quarm::FibGen::ForwardingStatus>(vrfPath("forwardingGen", "status", "both"));

  explicit ByFib(U32 hosts) : Neighbors("fib" + std::to_string(hosts)) {
    table<Quarm::Fib::RouteStatus>(vrfPath("routing", "status", "both"))
        ->routeIs({route, 1, Quarm::Fib::RouteType::forward, 0});
    fecs->fecDirectIs({1, {{{}, port}}});
    // Both VRFs get the same inputs and thus read the same FIB.
    for (auto const vrfId : {here, there}) fibs->vrfFibIs(vrfId, make<VrfFib>(VrfFib::Inputs{"both", 1, sharedMemory}));
    managerIs({.manager = inputs, .neighborsPerPrefix = below, .vrfFibs = fibs, .hostInjectConfig = {}});
    learn(hosts);
  }
  Ptr<AttachedRouteManager> hostRoutes() override { return manager(); }
  void file(IpGenAddr const& addr) override {
    below->vrfAddrSetIs(here)->ipsForPrefixIs(route)->ipIs({port, addr, EntryType::dynamicArp});
  }
};

// Leaves the interface as it was, so that the next round finds the same state. The event loop
// doesn't turn in between.
double interfaces(Neighbors& all) {
  return timeOf([&] {
    for (int i = 0; i < 1000; ++i) {
      all.ipStatus->l3IntfDel(port);
      all.ipStatus->l3IntfIs(port, {});
    }
  });
}

// Uses real neighbour managers. The route of 100,000 neighbours is missing for a while, during a pass over their host
// routes. Then all hosts leave, and no host route may be left.
template <class Vrf> void replaceRoute(Ratios& ratios, String const& engine) {
  constexpr U32 hosts = 100'000;
  auto const all = make<ManagedVrfs>(hosts);
  auto const vrf = make<Vrf>(all, here);
  auto const hostRoutes = Vrf::hostRoutesBegin(*all);
  vrf->join();
  vrf->routeIs(route, {port});
  vrf->active();
  double longest = 0;
  auto const turn = [&] { longest = std::max(longest, timeOf([] { Kuv::activityManager().turn(0); })); };
  // Waits until the neighbour manager has reviewed and settled everything, has no backlog, and no
  // pass over the host routes is scheduled. Its turns count for `longest` too.
  auto const rest = [&] {
    auto const manager = vrf->manager();
    while (!manager->reviewedOnce() || !manager->isSettled() || manager->arpNeighborDirCodef()->backlogSize() ||
           hostRoutes->reconcileTask()->taskScheduled())
      turn();
  };
  // Turns the loop after every 100th host, so the 100,000 changes arrive in 1,000 portions, mixed
  // with the work they cause.
  auto const eachHost = [&](auto change) {
    for (U32 i = 0; i < hosts; ++i) {
      change(address(i));
      if (i % 100 == 0) turn();
    }
    rest();
  };
  std::size_t left = 0;
  // The seconds for which the route is missing. Different gaps let it return at different stages
  // of the work.
  for (double const gap : {0.01, 0.05, 0.2}) {
    eachHost([&](IpAddr const& addr) { vrf->learn(addr, port, EthAddr("02:00:00:00:00:02")); });
    // Without a host route for every neighbour, the rest would measure nothing useful.
    if (all->hostRoutes->attachedRoute().size() != hosts) std::exit(1);
    // One turn lets the pass begin, so that the route disappears while it is under way.
    hostRoutes->reconcileTask()->scheduleTask();
    turn();
    vrf->routeDel(route);
    for (double passed = 0; passed < gap;) passed += timeOf(turn);
    vrf->routeIs(route, {port});
    rest();
    eachHost([&](IpAddr const& addr) { vrf->forget(addr, port); });
    // Adds up over all gaps, so a host route left after any of them shows in the result.
    left += all->hostRoutes->attachedRoute().size();
  }
  ratios.record("longest turn / 0.2 s: route replaced, hosts leave, " + engine, longest, 0.2);
  ratios.record("host routes left after that, must be 0: " + engine, double(left), 1);
}
}  // namespace

int main() {
  Ratios ratios;
  // Built once for all rounds. So each step below has to be undone before the round ends.
  auto const few = make<ByConnectedRoutes>(100), many = make<ByConnectedRoutes>(100'000);
  auto const fewByFib = make<ByFib>(1000), manyByFib = make<ByFib>(100'000);
  for (int round = 0; round < 7; ++round) {
    ratios.record("add and delete a host route: among 100,000 / among 100", many->events(), few->events());
    ratios.record("add and delete a host route, FIB routes: among 100,000 / among 1,000", manyByFib->events(),
                  fewByFib->events());
    ratios.record("add and delete a host route: FIB routes / connected routes", manyByFib->events(), many->events());
    ratios.record("add and delete an interface: with 100,000 host routes / 100", interfaces(*many), interfaces(*few));

    // Also the expected size for the check at the end of the round.
    std::size_t seen = 0;
    double const walk = timeOf([&] {
      for (auto const& [key, row] : many->rows->attachedRoute()) seen += row.isHostRoute;
    });
    auto const turn = [&](char const* what, Neighbors& all, auto change) {
      ratios.record(String("longest turn / 0.2 s: ") + what, all.longestTurn(change), 0.2);
    };
    // Only the manager goes. The new one starts with a table that already contains all host
    // routes.
    many->managerDel();
    turn("start with 100,000 host routes", *many, [&] { many->begin(); });
    double const pass = timeOf(
        [&] { turn("all host routes are checked", *many, [&] { many->manager()->reconcileTask()->scheduleTask(); }); });
    ratios.record("check 100,000 correct host routes / walk the table", pass, walk);
    auto const setting = many->ipStatus->ipIntfStatus(port);
    turn("host routes are disabled on the interface", *many, [&] { setting->attachedRoutesIs(false); });
    turn("host routes are enabled again", *many, [&] { setting->attachedRoutesIs(true); });
    turn("their route is leaked to another VRF", *many, [&] {
      many->leaks->routeLeakedToVrfIs({{there, route}, here});
    });
    turn("their route is no longer leaked", *many, [&] { many->leaks->routeLeakedToVrfDel({there, route}); });
    // Only prepares the next step, so its longest turn isn't recorded.
    manyByFib->longestTurn([&] { manyByFib->leaks->routeLeakedToVrfIs({{there, route}, here}); });
    turn("the FEC of 100,000 leaked host routes changes", *manyByFib, [&] { manyByFib->fecs->fecDirectDel(1); });
    // Puts the FEC back and ends the leak, as the next round needs both in their first state.
    manyByFib->fecs->fecDirectIs({1, {{{}, port}}});
    manyByFib->longestTurn([&] { manyByFib->leaks->routeLeakedToVrfDel({there, route}); });
    // Empties the table without telling the manager, which then has to write all rows again. The
    // check below fails if any is still missing.
    many->rows->attachedRouteDelAll();
    turn("the table has lost all host routes", *many, [&] { many->manager()->writeAgain(); });
    if (seen != 100'000 || many->rows->attachedRoute().size() != seen) return 1;
  }
  replaceRoute<ManagedByConnectedRoutes>(ratios, "connected routes");
  replaceRoute<ManagedByFib>(ratios, "FIB routes");
}
