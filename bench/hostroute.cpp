// What a host route costs: the same among 100,000 others as among a few, and no long turn of the loop when all of them
// are looked at after a restart.
#include "Arp/hostroute/AttachedRouteManager.h"
#include "Kuv/Dir.h"
#include "Quarm/SharedMem.h"
#include "bench/Ratio.h"

namespace {
using namespace Arp;
using Pelmo::make;

IntfId const port("Ethernet1");
Prefix const route("10.0.0.0/8");

IpAddr address(U32 number) { return IpAddr(Kovnet::Bytes<4>{{10, U8(number >> 16), U8(number >> 8), U8(number)}}); }

Ptr<Routing::AttachedRouteStatus> table() {
  static auto const manager = make<KuvSharedMem::EntityManager>("/run/bench");
  static int last = 0;
  auto const place = "hostroutes" + std::to_string(++last);
  manager->doMount(place, "Routing::AttachedRouteStatus", {true, {{"attachedRoute", 262144}}});
  return boost::static_pointer_cast<Routing::AttachedRouteStatus>(manager->getEntity(place));
}

// All neighbours are below one connected route, on one interface.
struct OneVrf : Kuv::Entity {
  Ptr<Ip::Status> const ipStatus = make<Ip::Status>();
  Ptr<AllVrfsPrefixSet> const neighbors = make<AllVrfsPrefixSet>();
  Ptr<DispatchAttachedHost> const added = make<DispatchAttachedHost>(), removed = make<DispatchAttachedHost>();
  Ptr<ArpReviewedStatus> const reviewed = make<ArpReviewedStatus>();
  Ptr<Routing::AttachedRouteStatus> const rows = table();
  Ptr<Routing::TrieGen> const trie = make<Routing::TrieGen>({"connTrie", Kovnet::ipv4()});
  KUV_CHILD(AttachedRouteManager, manager)

  explicit OneVrf(U32 hosts) {
    trie->routeIs(route);
    reviewed->vrfIs(1)->v4ReviewedIs(true);
    begin();
    for (U32 i = 0; i < hosts; ++i) learn(i);
  }
  void begin() {
    managerDel();
    managerIs({{neighbors,
                added,
                removed,
                Kovkit::TaskSchedulerRoot::findOrCreateScheduler(),
                make<Vrf::VrfIdMap::Status>(),
                reviewed,
                make<Routing::ConnectedRouteLeakStatus>(),
                rows,
                {}},
               ipStatus});
    manager()->vrfTrieSetIs(1, trie);
  }
  void learn(U32 number) {
    IpGenAddr const addr = address(number);
    neighbors->vrfPrefixSetIs(1)->prefixesPerVrfIs(route)->addrsPerPrefixIs(addr)->intfsPerPrefixIs(port);
    added->dispatchAttachedHost({1, route, addr, port});
  }
};

double events(OneVrf& vrf) {
  AttachedHost const host{1, route, IpGenAddr("10.255.0.1"), port};
  return timeOf([&] {
    for (int i = 0; i < 1000; ++i) {
      vrf.added->dispatchAttachedHost(host);
      vrf.removed->dispatchAttachedHost(host);
    }
  });
}

double interfaces(OneVrf& vrf) {
  return timeOf([&] {
    for (int i = 0; i < 1000; ++i) {
      vrf.ipStatus->l3IntfIs(port, {});
      vrf.ipStatus->l3IntfDel(port);
    }
  });
}
}  // namespace

int main() {
  Ratios ratios;
  auto const few = make<OneVrf>(100), many = make<OneVrf>(100'000);
  for (int round = 0; round < 7; ++round) {
    ratios.record("a host route comes and goes, among 100,000 / among 100", events(*many), events(*few));
    ratios.record("an interface comes and goes, 100,000 rows / 100", interfaces(*many), interfaces(*few));

    std::size_t seen = 0;
    double const walk = timeOf([&] {
      for (auto const& [key, row] : many->rows->attachedRoute()) seen += row.isHostRoute;
    });
    double const start = timeOf([&] { many->begin(); });
    auto const task = many->manager()->reconcileTask();
    task->scheduleTask();
    double longest = 0;
    double const pass = timeOf([&] {
      while (task->taskScheduled()) longest = std::max(longest, timeOf([] { Kuv::activityManager().turn(0); }));
    });
    ratios.record("a pass over 100,000 rows that all stay / a plain walk", pass, walk);
    ratios.record("its longest turn / 0.2 s", longest, 0.2);
    ratios.record("the start over 100,000 rows / 0.2 s", start, 0.2);
    if (seen != 100'000 || many->rows->attachedRoute().size() != seen) return 1;
  }
}
