// What a neighbour costs its manager: the same among 100,000 others as among a few. And how long the loop is blind at
// most when much changes at once, with 262,144 neighbours in one VRF.
//
// The kernel's neighbours stand in the tables of its mirror; the kernel itself takes no part.
#include "Arp/manager/ArpStatusManager.h"
#include "Arp/manager/ArpStatusStandbyManager.h"
#include "Kuv/Dir.h"
#include "Quarm/SharedMem.h"
#include "bench/Ratio.h"

namespace {
using namespace Arp;
using Pelmo::make;

constexpr U32 ifIndex = 3, nsId = 1;
IntfId const port("Ethernet1");

IpAddr address(U32 number) { return IpAddr(Kovnet::Bytes<4>{{10, U8(number >> 16), U8(number >> 8), U8(number)}}); }

struct NoKernel : KernelNetlinkCallerBase {
  int ipNeighAdd(int, unsigned, IpGenAddr const&, EthAddr const&, NeighState const&) override { return 0; }
  int ipNeighDel(int, unsigned, IpGenAddr const&, NeighState const&) override { return 0; }
};

template <class T> Ptr<T> table(char const* path) {
  static auto const manager = make<KuvSharedMem::EntityManager>("/run/bench");
  static int last = 0;
  auto const place = path + std::to_string(++last);
  manager->doMount(place, Kuv::typeName(*make<T>()), {true, {{"arpEntry", 262144}}});
  return boost::static_pointer_cast<T>(manager->getEntity(place));
}

// Everything below 10.0.0.0/8 is on one interface.
struct OneVrf : Kuv::Entity {
  Ptr<KernelNetInfo::ArpIntfStatus> const kernel = table<KernelNetInfo::ArpIntfStatus>("kernel");
  Ptr<KernelNetInfo::Status> const interfaces = make<KernelNetInfo::Status>();
  Ptr<Interface::DeviceIntfStatusDir> const devices = make<Interface::DeviceIntfStatusDir>();
  Ptr<Table::Status> const published = table<Table::Status>("status");
  Ptr<Quarm::Fib::ConnectedAndUnderRouteStatus> const routes = make<Quarm::Fib::ConnectedAndUnderRouteStatus>();
  KUV_CHILD(KernelNetInfo::Root, kniRoot)
  KUV_CHILD(KernelNetInfo::ArpIntfStatusManagerRoot, neighborRoot)
  KUV_CHILD(VrfPrefixSet, learned)
  KUV_CHILD(VrfPrefixSet, configured)
  KUV_CHILD(Routing::TrieGen, trie)
  KUV_CHILD(Routing::ConnectedAndUnderRouteTrieBuilder, builder)
  KUV_CHILD(ArpStatusStandbyManager, standby)
  KUV_CHILD(ArpStatusManager, manager)

  explicit OneVrf(U32 neighbors) {
    auto const device = make<Interface::IntfStatus>();
    device->kuvKey = port;
    devices->intfStatusAndDeviceNameIs(port, {device, "et1", ifIndex});
    devices->intfStatusByIfIndexIs(ifIndex, {device, "et1", ifIndex});
    interfaces->interfaceIs({ifIndex, "et1", 0x40, 1, {}});
    for (U32 i = 0; i < neighbors; ++i) learn(i);
    routes->routeIs({Prefix("10.0.0.0/8"), {port}});
    trieIs({"connTrie", Kovnet::ipv4()});
    builderIs({routes, trie()});
    learnedIs();
    configuredIs();
    kniRootIs({interfaces});
  }
  ManagerInputs common() {
    return {.vrfName = "blue",
            .vrfId = 1,
            .nsId = nsId,
            .kniRoot = kniRoot(),
            .kniArpStatus = kernel,
            .neighborDir = neighborRootIs({kernel})->neighborDirIs(nsId),
            .deviceIntfStatusDir = devices,
            .arpQuarm = published,
            .attHostAddDispatcher = make<DispatchAttachedHost>(),
            .attHostDelDispatcher = make<DispatchAttachedHost>(),
            .clock = Kuv::activityManager().clock(),
            .sharedMemory = {}};
  }
  void active() {
    managerIs({.manager = common(),
               .active = {.netlinkSocket = make<NetlinkSocket>(),
                          .kernelNetlinkCaller = make<NoKernel>(),
                          .hostInjectConfig = {},
                          .arpManagerConfig = {},
                          .refreshDispatcher = {},
                          .scheduler = Kovkit::TaskSchedulerRoot::findOrCreateScheduler(),
                          .inputStatusVrf = {},
                          .inputPerAfVrf = {},
                          .fibReadyVrf = {},
                          .reconcileSm = {},
                          .vrfIdMap = {},
                          .arpReviewedVrf = make<ArpReviewedVrf>(),
                          .dynamicLinkLocalsPerIntf = {},
                          .staticLinkLocalsPerIntf = {}},
               .sets = {learned(), configured()},
               .connectedAndUnderRouteStatus = routes,
               .trie = trie(),
               .ipStatus = make<ArpIpStatus>()});
  }
  void learn(U32 number, U8 mac = 2) {
    EthAddr ethAddr;
    ethAddr.b = {2, 0, 0, 0, 0, mac};
    kernel->arpEntryIs({{ifIndex, address(number), nsId}, ethAddr, false});
  }
  bool atRest() {
    return manager()->reviewedOnce() && manager()->unsettledSize() == 0 &&
           manager()->arpNeighborDirCodef()->backlogSize() == 0;
  }
};

// Of the change itself, and of every turn until all that it has put off is done.
template <class Change, class Done> double longestTurn(Change change, Done done) {
  double longest = timeOf(change);
  while (!done()) longest = std::max(longest, timeOf([] { Kuv::activityManager().turn(0); }));
  return longest;
}

double changes(OneVrf& vrf) {
  static U8 mac = 2;
  return timeOf([&] {
    ++mac;
    for (U32 i = 0; i < 1000; ++i) vrf.learn(i, mac);
  });
}

// A route with 16 neighbours comes and goes.
double moves(OneVrf& vrf) {
  Prefix const prefix(address(0), 28);
  return timeOf([&] {
    for (int i = 0; i < 100; ++i) {
      vrf.routes->routeIs({prefix, {port}});
      while (!vrf.atRest()) Kuv::activityManager().turn(0);
      vrf.routes->routeDel(prefix);
      while (!vrf.atRest()) Kuv::activityManager().turn(0);
    }
  });
}

// Routes on the neighbours' interface come and go, but cover none of them.
double passesBy(OneVrf& vrf) {
  return timeOf([&] {
    for (int i = 0; i < 100; ++i) {
      vrf.routes->routeIs({Prefix("172.16.0.0/16"), {port}});
      vrf.routes->routeDel(Prefix("172.16.0.0/16"));
    }
  });
}

void fullTable(Ratios& ratios) {
  constexpr U32 full = 262'144;
  constexpr double wanted = 0.2;
  auto const vrf = make<OneVrf>(full);
  auto const record = [&](char const* event, auto change, auto done) {
    ratios.record(std::string("longest turn, 262,144 neighbours / 0.2 s: ") + event, longestTurn(change, done), wanted);
  };
  auto const rest = [&] { return vrf->atRest(); };
  auto const allPublished = [&] { return rest() && vrf->published->arpEntry().size() == full; };
  Prefix const prefix("10.0.0.0/8");
  U32 changeCount = 1;
  record(
      "mirrored", [&] { vrf->standbyIs(vrf->common()); }, [&] { return vrf->published->arpEntry().size() == full; });
  vrf->standbyDel();
  record(
      "managed", [&] { vrf->active(); }, allPublished);
  record(
      "address removed", [&] { vrf->routes->routeDel(prefix); },
      [&] { return rest() && vrf->published->arpEntry().empty(); });
  record(
      "address added",
      [&] {
        vrf->routes->routeIs({prefix, {port}});
      },
      allPublished);
  record(
      "interface looked at", [&] { vrf->manager()->handleIntf(port); }, rest);
  record(
      "kernel events lost",
      [&] {
        vrf->interfaces->interfaceIs({ifIndex, "et1", 0x40, ++changeCount, {}});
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
      "device lost", [&] { vrf->devices->intfStatusAndDeviceNameDel(port); },
      [&] { return rest() && vrf->published->arpEntry().empty(); });
  record(
      "manager ends", [&] { vrf->managerDel(); }, [] { return true; });
  record(
      "sets go", [&] { vrf->learnedDel(); }, [] { return true; });
}
}  // namespace

int main() {
  Ratios ratios;
  auto const few = make<OneVrf>(1000), many = make<OneVrf>(100'000), sixteen = make<OneVrf>(16);
  for (auto const& vrf : {few, many, sixteen}) {
    vrf->active();
    while (!vrf->atRest()) Kuv::activityManager().turn(0);
  }
  auto const waiting = make<OneVrf>(50'000), none = make<OneVrf>(0);
  for (auto const& vrf : {waiting, none}) {
    vrf->routes->routeDel(Prefix("10.0.0.0/8"));
    vrf->active();
    while (!vrf->atRest()) Kuv::activityManager().turn(0);
  }
  for (int round = 0; round < 7; ++round) {
    ratios.record("a route that covers none of 50,000 waiting neighbours / none waits", passesBy(*waiting),
                  passesBy(*none));
    ratios.record("a learned neighbour among 100,000 / among 1,000", changes(*many), changes(*few));
    ratios.record("a change of a route with 16 neighbours, 100,000 elsewhere / none", moves(*many), moves(*sixteen));
  }
  for (int round = 0; round < 3; ++round) fullTable(ratios);
}
