// Measures what a neighbour costs its manager, with both engines. It should cost the same among 100,000 others as among
// a few. It also measures the longest turn of the event loop when much changes at once, with 262,144 neighbours in one
// VRF.
//
// The neighbours are written directly into the mirror's tables, so the kernel plays no part.
#include "Arp/hostroute/test/ManagedVrf.h"
#include "Arp/manager/ArpStatusStandbyManager.h"
#include "bench/Ratio.h"

namespace {
using namespace Arp;
using Pelmo::make;

FecId const mainFec(1), otherFec(2);  // nearly all neighbours depend on the first

IpAddr address(U32 number) { return IpAddr(Kovnet::Bytes<4>{{10, U8(number >> 16), U8(number >> 8), U8(number)}}); }

// Everything below 10.0.0.0/8 is on one interface.
struct OneVrf : ManagedVrf {
  KUV_CHILD(ArpStatusStandbyManager, standby)

  explicit OneVrf(U32 neighbors) : ManagedVrf(make<ManagedVrfs>(262'144), 1) {
    // All neighbours are learned before a derived constructor adds routes and before active()
    // makes a manager, so a manager's start faces the whole table at once.
    for (U32 i = 0; i < neighbors; ++i) learn(i);
  }
  // Makes the manager. As this is separate from the constructor, main() can first change the
  // routes, and the benchmarks can time the start on its own.
  virtual void active() = 0;
  virtual Ptr<ArpActiveManager> activeManager() const = 0;
  virtual void routeIs(Prefix const& prefix) = 0;
  virtual void routeDel(Prefix const& prefix) = 0;

  void learn(U32 number, U8 mac = 2) {
    EthAddr ethAddr;
    ethAddr.b = {2, 0, 0, 0, 0, mac};
    ManagedVrf::learn(address(number), e1, ethAddr);
  }
  // Needs a manager, so call it neither before active() nor after managerDel(). Being settled is
  // not enough: the first review must be over, and the backlog of the neighbour directory must be
  // empty.
  bool atRest() const {
    auto const manager = activeManager();
    return manager->reviewedOnce() && manager->isSettled() && manager->arpNeighborDirCodef()->backlogSize() == 0;
  }
  void rest() const {
    while (!atRest()) Kuv::activityManager().turn(0);
  }
};

struct ByConnectedRoutes : OneVrf {
  Ptr<Quarm::Fib::ConnectedAndUnderRouteStatus> const routes = make<Quarm::Fib::ConnectedAndUnderRouteStatus>();
  KUV_CHILD(VrfPrefixSet, learned)
  KUV_CHILD(VrfPrefixSet, configured)
  KUV_CHILD(Routing::TrieGen, trie)
  KUV_CHILD(Routing::ConnectedAndUnderRouteTrieBuilder, builder)
  KUV_CHILD(ArpStatusManager, manager)

  explicit ByConnectedRoutes(U32 neighbors) : OneVrf(neighbors) {
    routeIs(Prefix("10.0.0.0/8"));
    trieIs({"connTrie", Kovnet::ipv4()});
    builderIs({routes, trie()});
    learnedIs();
    configuredIs();
  }
  void active() override {
    managerIs({.manager = managerInputs(),
               .active = activeInputs(),
               .sets = {learned(), configured()},
               .connectedAndUnderRouteStatus = routes,
               .trie = trie(),
               .ipStatus = make<ArpIpStatus>()});
  }
  Ptr<ArpActiveManager> activeManager() const override { return manager_.get(); }
  void routeIs(Prefix const& prefix) override { routes->routeIs({prefix, {e1}}); }
  void routeDel(Prefix const& prefix) override { routes->routeDel(prefix); }
};

struct ByFib : OneVrf {
  using Type = Routing::Fib::RouteType;
  Ptr<Quarm::Fib::RouteStatus> const routes = all->table<Quarm::Fib::RouteStatus>("routes", {{"route", 262'144}});
  Ptr<Quarm::FibGen::ForwardingStatus> const fecs =
      all->table<Quarm::FibGen::ForwardingStatus>("fecs", {{"fecDirect", 16}});
  Ptr<VrfAggNexthopRequest> const requests = make<VrfAggNexthopRequest>();
  Ptr<MasksForVirtualIp> const virtualIps = make<MasksForVirtualIp>();
  KUV_CHILD(VrfAddrSet, neighborsPerPrefix)
  KUV_CHILD(Routing::Trie, trie)
  KUV_CHILD(Routing::TrieBuilder, builder)
  KUV_CHILD(ArpManager, manager)

  explicit ByFib(U32 neighbors, U32 otherRoutes = 0, U32 nexthops = 0) : OneVrf(neighbors) {
    // The FECs come first, so that no route refers to one that does not exist yet.
    fecIs(mainFec);
    fecIs(otherFec);
    routeIs(Prefix("10.0.0.0/8"));
    for (U32 i = 0; i < otherRoutes; ++i) {  // 11.0.0.0/24 and on
      IpAddr const network(Kovnet::Bytes<4>{{U8(11 + (i >> 16)), U8(i >> 8), U8(i), 0}});
      routes->routeIs({Prefix(network, 24), mainFec, Type::forward, 1});
    }
    for (U32 i = 0; i < nexthops; ++i) requests->ipRequestIs({{address(i), "bfd"}, {}});
    neighborsPerPrefixIs();
  }
  void active() override {
    // Unlike in ByConnectedRoutes, the trie and its builder are made here and not in the
    // constructor, so that work belongs to the measured start.
    builderIs({routes, trieIs()});
    managerIs({.manager = managerInputs(),
               .active = activeInputs(),
               .fib = {.forwardingStatus = fecs,
                       .perVrfForwardingStatus = fecs,
                       .neighborsPerPrefix = neighborsPerPrefix(),
                       .allFecsVrfList = make<AllFecsVrfList>(),
                       .virtualIpAsReceiveRoute = make<VirtualIpAsReceiveRoute>(),
                       .vrfAggNexthopRequest = requests,
                       .clientNexthopStatus = make<ClientNexthop>(),
                       .clientNexthopAgg = make<ClientNexthopAgg>(),
                       .nhAggOpIntfIdInput = make<MonitoredNexthop::Input::Status>()},
               .routeStatus = routes,
               .trie = trie(),
               .ipStatus = make<ArpIpStatus>(),
               .virtualIps = virtualIps});
  }
  Ptr<ArpActiveManager> activeManager() const override { return manager_.get(); }
  void fecIs(FecId fecId, char const* gateway = "") {
    // The gateway goes into the first of the two next hops; the second is the same in each call.
    // Another gateway thus changes the FEC without touching a route.
    fecs->fecDirectIs({fecId, {{IpGenAddr(gateway), e1}, {IpGenAddr(), e1}}});
  }
  void routeIs(Prefix const& prefix) override { routes->routeIs({prefix, mainFec, Type::forward, 1}); }
  void routeDel(Prefix const& prefix) override { routes->routeDel(prefix); }
};

// Returns the longest turn: the change itself, or one of the turns until all the work that it has caused is done.
template <class Change, class Done> double longestTurn(Change change, Done done) {
  // The change counts as the first turn, since it may do work before it returns. If done() is true
  // at once, as when a manager ends, the result is the time of the change alone.
  double longest = timeOf(change);
  while (!done()) longest = std::max(longest, timeOf([] { Kuv::activityManager().turn(0); }));
  return longest;
}

double changes(OneVrf& vrf) {
  // Shared by all VRFs and raised by each call, so a call does not write the MAC that a neighbour
  // already has. main() makes 42 calls, which take it from 2 to 44, so it does not wrap.
  static U8 mac = 2;
  return timeOf([&] {
    ++mac;
    for (U32 i = 0; i < 1000; ++i) vrf.learn(i, mac);
  });
}

// A route with 16 neighbours is added and deleted.
double moves(OneVrf& vrf) {
  Prefix const prefix(address(0), 28);
  return timeOf([&] {
    for (int i = 0; i < 100; ++i) {
      vrf.routeIs(prefix);
      // Each change is carried through before the next; otherwise, the deletion could cancel the
      // addition before the manager has acted on it.
      vrf.rest();
      vrf.routeDel(prefix);
      vrf.rest();
    }
  });
}

// The FEC of 16 neighbours gets another gateway.
double gatewayChanges(ByFib& vrf) {
  Prefix const prefix(address(0), 28);
  // Moves the 16 neighbours to otherFec before the clock starts, so that the changes below concern
  // them and not the many that depend on mainFec.
  vrf.routes->routeIs({prefix, otherFec, ByFib::Type::forward, 1});
  vrf.rest();
  auto const time = timeOf([&] {
    for (int i = 0; i < 200; ++i) {
      vrf.fecIs(otherFec, i % 2 ? "10.9.9.9" : "10.9.9.8");
      vrf.rest();
    }
  });
  vrf.routeDel(prefix);
  vrf.rest();
  return time;
}

// Routes on the neighbours' interface are added and deleted, but cover none of the neighbours.
double unrelatedRoutes(OneVrf& vrf) {
  return timeOf([&] {
    for (int i = 0; i < 100; ++i) {
      vrf.routeIs(Prefix("172.16.0.0/16"));
      vrf.routeDel(Prefix("172.16.0.0/16"));
    }
  });
}

constexpr double turnLimit = 0.2;  // the longest turn

void fullTable(Ratios& ratios) {
  constexpr U32 full = 262'144;
  auto const vrf = make<ByConnectedRoutes>(full);
  auto const record = [&](char const* event, auto change, auto done) {
    ratios.record(std::string("longest turn / 0.2 s, 262,144 neighbours: ") + event, longestTurn(change, done),
                  turnLimit);
  };
  auto const rest = [&] { return vrf->atRest(); };
  // The count alone would not do: entries published before the manager began could already make up
  // the full number. rest() shows that this manager has done its review.
  auto const allPublished = [&] { return rest() && vrf->all->published->arpEntry().size() == full; };
  Prefix const prefix("10.0.0.0/8");
  U32 changeCount = 1;
  // There is no active manager yet, so the end is seen from the published table and not from
  // atRest().
  record(
      "standby starts", [&] { vrf->standbyIs(vrf->managerInputs()); },
      [&] { return vrf->all->published->arpEntry().size() == full; });
  vrf->standbyDel();
  record(
      "manager starts", [&] { vrf->active(); }, allPublished);
  record(
      "address removed", [&] { vrf->routeDel(prefix); },
      [&] { return rest() && vrf->all->published->arpEntry().empty(); });
  record(
      "address added", [&] { vrf->routeIs(prefix); }, allPublished);
  record(
      "interface checked again", [&] { vrf->manager()->handleIntf(e1); }, rest);
  record(
      "kernel events lost",
      [&] {
        // Lost kernel events show up as a higher change count of the interface, the same count
        // that bench/mirror.cpp reads to find such losses.
        vrf->interfaces->interfaceIs({1, "Ethernet1", 0x40, ++changeCount, {}});
      },
      rest);
  record(
      "manager replaced",
      [&] {
        vrf->managerDel();
        vrf->active();
      },
      allPublished);
  record(
      "device removed", [&] { vrf->devices->intfStatusAndDeviceNameDel(e1); },
      [&] { return rest() && vrf->all->published->arpEntry().empty(); });
  // The manager is gone after this, so done() must not call atRest().
  record(
      "manager ends", [&] { vrf->managerDel(); }, [] { return true; });
  record(
      "neighbour sets deleted", [&] { vrf->learnedDel(); }, [] { return true; });
}

void fullFib(Ratios& ratios) {
  constexpr U32 full = 100'000;
  auto const vrf = make<ByFib>(full, full);
  auto const record = [&](char const* event, auto change, auto done) {
    ratios.record(std::string("longest turn / 0.2 s, 100,000 FIB routes: ") + event, longestTurn(change, done),
                  turnLimit);
  };
  auto const rest = [&] { return vrf->atRest(); };
  auto const allPublished = [&] { return rest() && vrf->all->published->arpEntry().size() == full; };
  record(
      "manager starts", [&] { vrf->active(); }, allPublished);
  record(
      "FEC changes", [&] { vrf->fecIs(mainFec, "10.9.9.9"); }, rest);
  record(
      "route deleted", [&] { vrf->routeDel(Prefix("10.0.0.0/8")); },
      [&] { return rest() && vrf->all->published->arpEntry().empty(); });
  // The manager has also tried to delete them from the kernel. This kernel ignores that, so a new manager finds them
  // again.
  vrf->routeIs(Prefix("10.0.0.0/8"));
  record(
      "manager replaced",
      [&] {
        vrf->managerDel();
        vrf->active();
      },
      allPublished);
  // The VRF is removed. First, its neighbours are withdrawn one by one, which the agent does in slices.
  ArpManagerCommon& manager = *vrf->manager();
  // Done outside record(), so the time below is that of managerDel() alone.
  for (auto const& [key, entry] : vrf->all->published->arpEntry())
    manager.withdraw(IpGenAddr(key.addr), IntfId(key.intfId));
  record(
      "manager ends", [&] { vrf->managerDel(); }, [] { return true; });
  record(
      "neighbour sets deleted", [&] { vrf->neighborsPerPrefixDel(); }, [] { return true; });
}

// The engine that uses the FIB's routes, with a full Internet routing table, a separate route for each neighbour, and
// many next hops, interfaces and virtual addresses.
void millionRoutes(Ratios& ratios) {
  constexpr U32 full = 262'144, many = 2000;
  auto const vrf = make<ByFib>(full, 1'000'000 - full, 100'000);
  for (U32 i = 0; i < full; ++i) vrf->routeIs(Prefix(address(i), 32));
  for (U32 i = 0; i < many; ++i) {
    auto const device = make<Interface::IntfStatus>();
    IntfId const intfId(Kuv::format("Vlan{}", i + 1));
    device->kuvKey = intfId;
    vrf->devices->intfStatusAndDeviceNameIs(intfId, {device, "vlan", 100 + i});
    vrf->devices->intfStatusByIfIndexIs(100 + i, {device, "vlan", 100 + i});
    vrf->all->kernel->arpEntryIs({{100 + i, address(full + i), vrf->nsId()}, EthAddr("02:00:00:00:00:09"), false});
  }
  auto const rest = [&] { return vrf->atRest(); };
  auto const record = [&](char const* event, auto change) {
    ratios.record(std::string("longest turn / 0.2 s, 1,000,000 FIB routes: ") + event, longestTurn(change, rest),
                  turnLimit);
  };
  record("manager starts", [&] { vrf->active(); });
  record("FEC changes", [&] { vrf->fecIs(mainFec, "10.9.9.9"); });
  record("FIB ready again", [&] { vrf->manager()->handleFibReadyVrf(); });
  record("2,000 virtual addresses", [&] {
    for (U32 i = 0; i < many; ++i) vrf->virtualIps->entryIs(IpGenAddr(address(full + many + i)), 1);
  });
}
}  // namespace

int main() {
  Ratios ratios;
  auto const begin = [](Ptr<OneVrf> const& vrf) {
    vrf->active();
    vrf->rest();
  };
  // Each size has a VRF of its own, with its manager at rest before the first measurement, so the
  // cost of starting does not enter the ratios.
  auto const few = make<ByConnectedRoutes>(1000), many = make<ByConnectedRoutes>(100'000),
             sixteen = make<ByConnectedRoutes>(16);
  auto const fewByFib = make<ByFib>(1000), manyByFib = make<ByFib>(100'000, 100'000, 1000),
             sixteenByFib = make<ByFib>(16);
  for (Ptr<OneVrf> const& vrf : {Ptr<OneVrf>(few), Ptr<OneVrf>(many), Ptr<OneVrf>(sixteen), Ptr<OneVrf>(fewByFib),
                                 Ptr<OneVrf>(manyByFib), Ptr<OneVrf>(sixteenByFib)})
    begin(vrf);
  auto const waiting = make<ByConnectedRoutes>(50'000), none = make<ByConnectedRoutes>(0);
  for (auto const& vrf : {waiting, none}) {
    // Without this route, no route covers the neighbours when the manager starts, so they stay
    // pending throughout the rounds.
    vrf->routeDel(Prefix("10.0.0.0/8"));
    begin(vrf);
  }
  for (int round = 0; round < 7; ++round) {
    ratios.record("add and delete an unrelated route: 50,000 pending neighbours / none", unrelatedRoutes(*waiting),
                  unrelatedRoutes(*none));
    ratios.record("change a learned neighbour: among 100,000 / among 1,000", changes(*many), changes(*few));
    ratios.record("add and delete a route of 16 neighbours: among 100,000 / no others", moves(*many), moves(*sixteen));
    ratios.record("change a learned neighbour, FIB routes: among 100,000 / among 1,000", changes(*manyByFib),
                  changes(*fewByFib));
    ratios.record("change a learned neighbour: FIB routes / connected routes", changes(*manyByFib), changes(*many));
    ratios.record("add and delete a FIB route of 16 neighbours: among 100,000 / no others", moves(*manyByFib),
                  moves(*sixteenByFib));
    ratios.record("change the FEC of 16 neighbours: among 100,000 / no others", gatewayChanges(*manyByFib),
                  gatewayChanges(*sixteenByFib));
  }
  for (int round = 0; round < 3; ++round) {
    fullTable(ratios);
    fullFib(ratios);
    millionRoutes(ratios);
  }
}
