// What a neighbour costs its manager: the same among 100,000 others as among a few, and no longer turn of the loop when
// all of them are reviewed.
//
// The kernel's neighbours stand in the tables of its mirror; the kernel itself takes no part.
#include "Arp/manager/ArpStatusManager.h"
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
  Ptr<Quarm::Fib::ConnectedAndUnderRouteStatus> const routes = make<Quarm::Fib::ConnectedAndUnderRouteStatus>();
  KUV_CHILD(KernelNetInfo::Root, kniRoot)
  KUV_CHILD(KernelNetInfo::ArpIntfStatusManagerRoot, neighborRoot)
  KUV_CHILD(Routing::TrieGen, trie)
  KUV_CHILD(Routing::ConnectedAndUnderRouteTrieBuilder, builder)
  KUV_CHILD(ArpStatusManager, manager)

  explicit OneVrf(U32 neighbors) {
    auto const device = make<Interface::IntfStatus>();
    device->kuvKey = port;
    auto const devices = make<Interface::DeviceIntfStatusDir>();
    devices->intfStatusAndDeviceNameIs(port, {device, "et1", ifIndex});
    devices->intfStatusByIfIndexIs(ifIndex, {device, "et1", ifIndex});
    for (U32 i = 0; i < neighbors; ++i) learn(i);
    routes->routeIs({Prefix("10.0.0.0/8"), {port}});
    trieIs({"connTrie", Kovnet::ipv4()});
    builderIs({routes, trie()});
    managerIs({.manager = {.vrfName = "blue",
                           .vrfId = 1,
                           .nsId = nsId,
                           .kniRoot = kniRootIs({make<KernelNetInfo::Status>()}),
                           .kniArpStatus = kernel,
                           .neighborDir = neighborRootIs({kernel})->neighborDirIs(nsId),
                           .deviceIntfStatusDir = devices,
                           .arpQuarm = table<Table::Status>("status"),
                           .attHostAddDispatcher = make<DispatchAttachedHost>(),
                           .attHostDelDispatcher = make<DispatchAttachedHost>(),
                           .clock = Kuv::activityManager().clock()},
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
                          .arpReviewedVrf = make<ArpReviewedVrf>()},
               .sets = {make<VrfPrefixSet>(), make<VrfPrefixSet>()},
               .connectedAndUnderRouteStatus = routes,
               .trie = trie(),
               .ipStatus = make<ArpIpStatus>()});
  }
  void learn(U32 number, U8 mac = 2) {
    EthAddr ethAddr;
    ethAddr.b = {2, 0, 0, 0, 0, mac};
    kernel->arpEntryIs({{ifIndex, address(number), nsId}, ethAddr, false});
  }
  double review() {  // gives the longest turn of the loop
    double longest = 0;
    while (!manager()->reviewedOnce()) longest = std::max(longest, timeOf([] { Kuv::activityManager().turn(0); }));
    return longest;
  }
};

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
      vrf.routes->routeDel(prefix);
    }
  });
}
}  // namespace

int main() {
  Ratios ratios;
  auto const few = make<OneVrf>(1000), many = make<OneVrf>(100'000), sixteen = make<OneVrf>(16);
  few->review();
  sixteen->review();
  many->review();
  for (int round = 0; round < 7; ++round) {
    ratios.record("a learned neighbour among 100,000 / among 1,000", changes(*many), changes(*few));
    ratios.record("a change of a route with 16 neighbours, 100,000 elsewhere / none", moves(*many), moves(*sixteen));
    many->manager()->reconcileKernelAndStatus();
    many->manager()->updateReviewedOnce();
    ratios.record("longest turn while 100,000 neighbours are reviewed / a slice of 0.1 s", many->review(), 0.1);
  }
}
