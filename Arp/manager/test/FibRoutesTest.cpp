// The manager by the FIB's routes against its rule, a plain function of what the switch's tables say.
//
// Routes of all types, FECs, configured and learned neighbours, next hops and virtual addresses change at random, and
// the manager is replaced in between. Whenever all that has come to rest and every route has its FEC, kernel, neighbour
// table and monitored next hops are what the rule says, and no learned neighbour is missing that it allowed all the
// time. Half of the runs cut all long work into slices of one item.
#include <random>

#include "Arp/manager/ArpManager.h"
#include "Arp/manager/test/Bed.h"

namespace Arp {
namespace {
using Routing::Fib::RouteType;

struct FibBed : Bed {
  FibBed() {
    fibTrieBuilderIs({fibRoutes, fibTrieIs()});
    fibTrie6BuilderIs({fibRoutes6, fibTrie6Is()});
    fibReady->readyIs(true);
  }
  template <class Family> typename AdjacencyManager<Family>::Inputs fibInputs() {
    auto common = inputs<Family>();
    typename AdjacencyManager<Family>::Inputs all{.manager = common.manager,
                                                  .active = common.active,
                                                  .fib = {.forwardingStatus = fecs,
                                                          .perVrfForwardingStatus = fecs,
                                                          .neighborsPerPrefix = neighbors,
                                                          .allFecsVrfList = vrfsOfFecs,
                                                          .virtualIpAsReceiveRoute = asReceiveRoute,
                                                          .vrfAggNexthopRequest = requests,
                                                          .clientNexthopStatus = clientNexthop,
                                                          .clientNexthopAgg = clientNexthopAgg,
                                                          .nhAggOpIntfIdInput = monitored},
                                                  .routeStatus = {},
                                                  .trie = {},
                                                  .ipStatus = common.ipStatus,
                                                  .virtualIps = {}};
    if constexpr (Family::af == Kovnet::ipv4()) {
      all.routeStatus = fibRoutes, all.trie = fibTrie(), all.virtualIps = virtualIps;
    } else {
      all.routeStatus = fibRoutes6, all.trie = fibTrie6(), all.virtualIps = virtualIps6;
    }
    return all;
  }
  void begin() {
    arpManagerIs(fibInputs<Ipv4>());
    arpIp6ManagerIs(fibInputs<Ipv6>());
  }
  void end() {
    arpManagerDel();
    arpIp6ManagerDel();
  }

  Ptr<Quarm::Fib::RouteStatus> const fibRoutes = Pelmo::make<Quarm::Fib::RouteStatus>();
  Ptr<Quarm::Fib6::RouteStatus> const fibRoutes6 = Pelmo::make<Quarm::Fib6::RouteStatus>();
  Ptr<Quarm::FibGen::ForwardingStatus> const fecs = Pelmo::make<Quarm::FibGen::ForwardingStatus>();
  Ptr<VrfAddrSet> const neighbors = Pelmo::make<VrfAddrSet>();
  Ptr<AllFecsVrfList> const vrfsOfFecs = Pelmo::make<AllFecsVrfList>();
  Ptr<VirtualIpAsReceiveRoute> const asReceiveRoute = Pelmo::make<VirtualIpAsReceiveRoute>();
  Ptr<MasksForVirtualIp> const virtualIps = Pelmo::make<MasksForVirtualIp>();
  Ptr<VirtualIp::VirtualIp6Status> const virtualIps6 = Pelmo::make<VirtualIp::VirtualIp6Status>();
  Ptr<VrfAggNexthopRequest> const requests = Pelmo::make<VrfAggNexthopRequest>();
  Ptr<ClientNexthop> const clientNexthop = Pelmo::make<ClientNexthop>();
  Ptr<ClientNexthopAgg> const clientNexthopAgg = Pelmo::make<ClientNexthopAgg>();
  Ptr<MonitoredNexthop::Input::Status> const monitored = Pelmo::make<MonitoredNexthop::Input::Status>();
  KUV_CHILD(Routing::Trie, fibTrie)
  KUV_CHILD(Routing6::Trie, fibTrie6)
  KUV_CHILD(Routing::TrieBuilder, fibTrieBuilder)
  KUV_CHILD(Routing6::TrieBuilder, fibTrie6Builder)
  KUV_CHILD(ArpManager, arpManager)
  KUV_CHILD(ArpIp6Manager, arpIp6Manager)
};

using Neighbor = std::pair<IpGenAddr, IntfId>;

struct World {
  struct Route {
    enum { forward, receive, unusable } type;
    FecId fecId;
  };
  struct Configured {
    EthAddr mac;
    ArpSource source;
    bool operator==(Configured const&) const = default;
  };
  std::map<IpGenPrefix, Route> routes;
  std::map<FecId, std::vector<Fec::Via>> fecs;
  std::map<Neighbor, Configured> configured;
  std::map<std::pair<IpGenAddr, String>, IntfId> nexthops;  // by client
  std::set<IpGenAddr> virtualIps;
  bool asReceiveRoute = false;
  std::set<IntfId> unnumbered;

  std::vector<Fec::Via> const* vias(Route const& route) const {
    auto const found = fecs.find(route.fecId);
    return found == fecs.end() ? nullptr : &found->second;
  }
  static bool tunnel(std::vector<Fec::Via> const& vias) {
    return std::any_of(vias.begin(), vias.end(),
                       [](auto const& via) { return via.intfId == IntfId("DynamicTunnel1"); });
  }
  // The longest valid one that covers the address. A host route through a tunnel counts as none.
  std::pair<IpGenPrefix const, Route> const* routeOf(IpGenAddr const& addr) const {
    std::pair<IpGenPrefix const, Route> const* longest = nullptr;
    for (auto const& each : routes) {
      auto const& [prefix, route] = each;
      if (!prefix.contains(addr) || route.type == Route::unusable) continue;
      auto const* const via = route.type == Route::forward ? vias(route) : nullptr;
      if (prefix.isHost() && via && tunnel(*via)) continue;
      if (!longest || prefix.len() > longest->first.len()) longest = &each;
    }
    return longest;
  }
  bool isVirtual(IpGenAddr const& addr) const { return !asReceiveRoute && virtualIps.contains(addr); }

  // Of its route; nothing when nobody may stand there.
  std::vector<Fec::Via> viasOf(IpGenAddr const& addr) const {
    auto const* const route = routeOf(addr);
    if (!route || route->second.type == Route::receive || isVirtual(addr)) return {};
    auto const* const found = vias(route->second);
    return found ? *found : std::vector<Fec::Via>();
  }
  bool waits(IpGenAddr const& addr) const {
    auto const* const route = routeOf(addr);
    return route && route->second.type == Route::forward && !vias(route->second) && !isVirtual(addr);
  }
  Configured const* permanent(Neighbor const& neighbor) const {
    auto const [addr, intfId] = neighbor;
    auto found = configured.find(neighbor);
    if (found == configured.end() && addr.isV4()) found = configured.find({addr, {}});
    if (found == configured.end()) return nullptr;
    auto const all = viasOf(addr);
    if (tunnel(all)) return nullptr;
    for (auto const& via : all) {
      if (via.intfId == intfId && (routeOf(addr)->first.isHost() || via.hop == IpGenAddr())) return &found->second;
    }
    return nullptr;
  }
  bool mayBeLearned(Neighbor const& neighbor) const {
    auto const [addr, intfId] = neighbor;
    auto const all = viasOf(addr);
    auto const named = nexthops.find({addr, "Fib"});
    if (addr.isV4() && unnumbered.contains(intfId) && named != nexthops.end() &&
        std::find(all.begin(), all.end(), Fec::Via{addr, intfId}) == all.end())
      return false;
    return !tunnel(all) && std::any_of(all.begin(), all.end(), [&](Fec::Via const& via) {
      return via.intfId == intfId && (via.hop == IpGenAddr() || (via.hop == addr && routeOf(addr)->first.isHost()));
    });
  }
  std::set<Neighbor> monitored() const {
    std::set<Neighbor> all;
    for (auto const& [key, intfId] : nexthops) {
      if (intfId != IntfId()) {
        all.insert({key.first, intfId});
      } else {
        for (auto const& via : viasOf(key.first)) all.insert({key.first, via.intfId});
      }
    }
    return all;
  }
};

struct FibRoutes : testing::TestWithParam<unsigned> {
  Ptr<FibBed> const bed = Pelmo::make<FibBed>();
  bool const v6 = GetParam() % 2;
  Net::Port const port1 = bed->cable("Ethernet1", "10.1.0.1/24"), port2 = bed->cable("Ethernet2", "10.1.1.1/24");
  World world;
  std::mt19937 random{GetParam()};
  std::vector<String> done;
  std::map<Neighbor, EthAddr> allowed;  // learned, and at no time since refused by the rule
  FibRoutes() {
    if (GetParam() / 2 % 2) slices().yieldInTest = [] { return true; };
    if (!v6) {
      bed->table<Ip::Status>("ip/status")->ipIntfStatus(e2)->unnumberedIntfIdIs(e1);
      world.unnumbered.insert(e2);
    }
  }
  ~FibRoutes() override { slices().yieldInTest = nullptr; }
  static Kovkit::RunQueue& slices() { return *Kovkit::RunQueue::on(Kuv::activityManager().clock()); }

  std::size_t upTo(std::size_t count) { return random() % count; }
  template <class T> T any(std::vector<T> const& all) { return all[upTo(all.size())]; }
  EthAddr mac() { return EthAddr(Kuv::format("02:00:00:00:00:{}", 10 + upTo(80))); }
  IntfId intf() { return upTo(2) ? e1 : e2; }
  IpGenAddr addr() {
    return IpGenAddr(
        any<String>(v6 ? std::vector<String>{"2001:db8:1::3", "2001:db8:1:1::3", "2001:db8:1:1::7", "2001:db8:1:1::99"}
                       : std::vector<String>{"10.1.0.3", "10.1.1.3", "10.1.1.7", "10.1.1.99"}));
  }
  static FecId fecId(U64 number) { return FecId((U64(1) << 32) + number); }
  FecId fecId() { return fecId(upTo(4)); }
  template <class... A> void note(Pelmo::Message<sizeof...(A)> message, A const&... a) {
    done.push_back(Kuv::format(message, a...));
  }

  void changeRoute() {
    IpGenPrefix const prefix(any<String>(
        v6 ? std::vector<String>{"2001:db8:1::/48", "2001:db8:1:1::/64", "2001:db8:1:1::/124", "2001:db8:1:1::7/128",
                                 "2001:db8:1:1::3/128"}
           : std::vector<String>{"10.1.0.0/16", "10.1.1.0/24", "10.1.1.0/28", "10.1.1.7/32", "10.1.1.3/32"}));
    auto const type = upTo(8);
    if (type < 2) {
      world.routes.erase(prefix);
      v6 ? void(bed->fibRoutes6->routeDel(prefix.v6Prefix())) : void(bed->fibRoutes->routeDel(prefix.v4Prefix()));
      return note("no route {}", prefix);
    }
    auto& route = world.routes[prefix] = {type == 2   ? World::Route::receive
                                          : type == 3 ? World::Route::unusable
                                                      : World::Route::forward,
                                          type == 2 ? FecId() : fecId()};
    using V6 = Routing6::Fib::RouteType;
    if (v6) {
      bed->fibRoutes6->routeIs({prefix.v6Prefix(), route.fecId,
                                type == 2   ? V6::receive
                                : type == 3 ? V6::unusable
                                            : V6::forward,
                                1});
    } else {
      bed->fibRoutes->routeIs({prefix.v4Prefix(), route.fecId,
                               type == 2   ? (upTo(2) ? RouteType::receive : RouteType::receiveVirtual)
                               : type == 3 ? RouteType::unusable
                                           : RouteType::forward,
                               1});
    }
    note("route {} type {} fec {}", prefix, int(route.type), route.fecId);
  }
  void fecIs(FecId id) {
    auto& vias = world.fecs[id];
    vias.clear();
    for (auto count = 1 + upTo(2); count > 0; --count) {
      IpGenAddr const gateway = upTo(3) ? IpGenAddr() : upTo(2) ? addr() : IpGenAddr(v6 ? "2001:db8:9::1" : "10.9.0.1");
      vias.push_back({gateway, upTo(id == fecId(3) ? 2 : 16) ? intf() : IntfId("DynamicTunnel1")});
    }
    bed->fecs->fecDirectIs({id, vias});
    note("fec {} {}", id, Kuv::text(vias));
  }
  void changeFec() {
    auto const id = fecId();
    if (upTo(3)) return fecIs(id);
    world.fecs.erase(id);
    bed->fecs->fecDirectDel(id);
    note("no fec {}", id);
  }
  void changeConfig() {
    Neighbor const neighbor{addr(), upTo(3) ? intf() : IntfId()};
    auto const text = neighbor.first.stringValue();
    if (upTo(3) == 0) {
      auto const entry = world.configured[neighbor] = {mac(), ArpSource(U8(40 + upTo(3)))};
      bed->configure(text, neighbor.second, entry.mac.stringValue(), entry.source);
    } else {
      world.configured.erase(neighbor);
      bed->unconfigure(text, neighbor.second);
    }
    note("config {} {}: {}", text, neighbor.second, world.configured.contains(neighbor));
  }
  void changeKernel() {
    Neighbor const neighbor{addr(), intf()};
    auto const where = neighbor.first.stringValue() + " dev " + neighbor.second.stringValue();
    if (upTo(4)) {
      auto const mac = allowed[neighbor] = this->mac();
      bed->blue.ip("neigh replace " + where + " lladdr " + mac.stringValue() + " nud reachable");
    } else if (allowed.erase(neighbor)) {
      bed->blue.ip("neigh del " + where);
    }
    note("kernel {}", where);
  }
  void changeNexthop() {
    auto const nexthop = addr();
    auto const client = any<String>({"Fib", "bfd"});
    bool const add = upTo(2);
    IntfId const intfId = upTo(2) ? intf() : IntfId();
    add ? void(world.nexthops[{nexthop, client}] = intfId) : void(world.nexthops.erase({nexthop, client}));
    note("next hop {} {} {} {}", nexthop, client, intfId, add);
    if (client == "Fib") {
      auto const change = [&](auto& routes) {
        add ? void(routes.nextHopIs({nexthop, intfId})) : void(routes.nextHopDel(nexthop));
      };
      return v6 ? change(*bed->fibRoutes6) : change(*bed->fibRoutes);
    }
    auto& requests = v6 ? bed->requests->ip6Request_ : bed->requests->ipRequest_;
    ClientNexthopKey const key{nexthop, client};
    add ? requests.set(key, {key, intfId}) : void(requests.del(key));
  }
  void changeVirtualIp() {
    if (upTo(4) == 0) {
      world.asReceiveRoute = !world.asReceiveRoute;
      bed->asReceiveRoute->enabledIs(world.asReceiveRoute);
      return note("virtual addresses as receive routes {}", world.asReceiveRoute);
    }
    auto const ip = addr();
    bool const add = upTo(3) == 0;
    add ? void(world.virtualIps.insert(ip)) : void(world.virtualIps.erase(ip));
    if (v6) {
      add ? void(bed->virtualIps6->virtualIpIs({"blue", ip})) : void(bed->virtualIps6->virtualIpDel({"blue", ip}));
    } else {
      add ? void(bed->virtualIps->entryIs(ip, 1)) : void(bed->virtualIps->entryDel(ip));
    }
    note("virtual {} {}", ip, add);
  }
  void change() {
    switch (upTo(16)) {
      case 0:
      case 1:
      case 2:
      case 3: changeRoute(); break;
      case 4:
      case 5:
      case 6: changeFec(); break;
      case 7:
      case 8: changeConfig(); break;
      case 9: changeVirtualIp(); break;
      case 10: changeNexthop(); break;
      default: changeKernel();
    }
    std::erase_if(allowed, [this](auto const& each) {
      auto const& [addr, intfId] = each.first;
      return world.configured.contains(each.first) || world.configured.contains({addr, {}}) ||
             !(world.waits(addr) || world.mayBeLearned(each.first));
    });
  }
  void restart() {
    bed->end();
    note("end");
    EXPECT_TRUE(bed->monitored->nextHop().empty() && bed->vrfsOfFecs->fecVrfList().empty());
    for (auto changes = upTo(4); changes > 0; --changes) change();
    bed->begin();
    note("begin");
  }

  using Lines = std::set<String>;
  Lines permanentInTable() const {
    Lines lines;
    for (auto const* rows : {&bed->arpQuarm->arpEntry_, &bed->arpQuarm->neighborEntry_}) {
      for (auto const& [key, entry] : rows->walk()) {
        if (entry.isStatic) lines.insert(Kuv::format("{} {} {} {}", key.addr, key.intfId, entry.ethAddr, entry.source));
      }
    }
    return lines;
  }
  Lines permanentByRule() {
    Lines lines;
    for (auto const& [key, entry] : world.configured) {
      for (auto const intfId : {e1, e2}) {
        if (auto const* const there = world.permanent({key.first, intfId}))
          lines.insert(Kuv::format("{} {} {} {}", key.first, intfId, there->mac, there->source));
      }
    }
    return lines;
  }
  // Neighbours in the table, the kernel, and the sets on which host routes hang.
  Lines table() const {
    Lines lines;
    for (auto const* rows : {&bed->arpQuarm->arpEntry_, &bed->arpQuarm->neighborEntry_}) {
      for (auto const& [key, entry] : rows->walk())
        lines.insert(Kuv::format("{} {} {} {}", key.addr, key.intfId, entry.ethAddr, entry.isStatic));
    }
    return lines;
  }
  Lines kernel() const {
    Lines lines;
    auto const take = [&](auto const& rows) {
      for (auto const& [key, row] : rows) {
        if (IpGenAddr(key.addr).isLinkLocal() || key.nsId != bed->nsId()) continue;
        lines.insert(
            Kuv::format("{} {} {} {}", key.addr, key.ifIndex == port1.ifIndex ? e1 : e2, row.ethAddr, row.isStatic));
      }
    };
    take(bed->neighborRoot()->in.kniArpStatus->arpEntry());
    take(bed->neighborRoot()->in.kniArpStatus->neighborEntry());
    return lines;
  }
  std::set<Neighbor> published() const {
    std::set<Neighbor> all;
    for (auto const* rows : {&bed->arpQuarm->arpEntry_, &bed->arpQuarm->neighborEntry_}) {
      for (auto const& [key, entry] : rows->walk()) all.insert({IpGenAddr(key.addr), IntfId(key.intfId)});
    }
    return all;
  }
  std::set<Neighbor> inSets() const {
    std::set<Neighbor> all;
    for (auto const& [prefix, set] : bed->neighbors->ipsForPrefix()) {
      for (auto const& ip : set->ip()) {
        if (ip.entryType == EntryType::dynamicArp) all.insert({ip.ipAddr, ip.intfId});
      }
    }
    return all;
  }
  std::set<Neighbor> monitored() const {
    std::set<Neighbor> all;
    for (auto const& [key, request] : bed->monitored->nextHop()) all.insert({key.ipGenAddr, key.intfId});
    return all;
  }
  String wrong() {
    auto const there = published();
    for (auto const& [neighbor, mac] : allowed) {
      if (!there.contains(neighbor)) return Kuv::format("{} on {} has been lost", neighbor.first, neighbor.second);
    }
    for (auto const& neighbor : there) {
      if (!world.permanent(neighbor) && !world.mayBeLearned(neighbor))
        return Kuv::format("{} on {} is published", neighbor.first, neighbor.second);
    }
    if (permanentInTable() != permanentByRule())
      return "configured " + testing::PrintToString(permanentInTable()) + " wanted " +
             testing::PrintToString(permanentByRule());
    if (monitored() != world.monitored()) return "monitored " + testing::PrintToString(bed->monitored->json());
    if (inSets() != there) return "sets " + bed->neighbors->json();
    return {};
  }
};

TEST_P(FibRoutes, KernelTableAndNextHopsAreWhatTheRuleSays) {
  bed->begin();
  for (int round = 0; round < 30; ++round) {
    done.clear();
    for (auto changes = 1 + upTo(8); changes > 0; --changes) {
      upTo(12) ? change() : restart();
      if (upTo(2)) Kuv::activityManager().turn(0);
    }
    for (U64 id = 0; id < 4; ++id) {
      if (!world.fecs.contains(fecId(id))) fecIs(fecId(id));
    }
    std::erase_if(allowed, [this](auto const& each) { return !world.mayBeLearned(each.first); });
    auto const when = [&] { return Kuv::format("round {} after {}", round, testing::PrintToString(done)); };
    ASSERT_TRUE(comes([&] { return pass(0.5), wrong().empty(); })) << wrong() << "\n"
                                                                   << when() << "\n"
                                                                   << Kuv::text(bed->neighbors->json());
    pass(70);  // whoever has waited for a route in vain leaves the kernel
    ASSERT_TRUE(comes([&] { return pass(0.5), kernel() == table() && wrong().empty(); }))
        << "kernel " << testing::PrintToString(kernel()) << "\ntable " << testing::PrintToString(table()) << "\n"
        << wrong() << "\n"
        << when();
  }
}
INSTANTIATE_TEST_SUITE_P(Seeds, FibRoutes, testing::Range(1u, 7u));

TEST(FibRoute, AHostRouteCountsAsSoonAsItLeavesItsTunnel) {
  auto const bed = Pelmo::make<FibBed>();
  bed->cable("Ethernet1", "10.1.0.1/24");
  bed->cable("Ethernet2", "10.1.1.1/24");
  FecId const straight(1), tunnel(2);
  bed->fecs->fecDirectIs({straight, {{{}, e1}}});
  bed->fecs->fecDirectIs({tunnel, {{{}, IntfId("DynamicTunnel1")}}});
  bed->fibRoutes->routeIs({Prefix("10.1.0.0/16"), straight, RouteType::forward, 1});
  bed->fibRoutes->routeIs({Prefix("10.1.0.7/32"), tunnel, RouteType::forward, 1});
  bed->begin();
  bed->configure("10.1.0.7", IntfId(), "02:00:00:00:00:07");
  auto const standsOn = [&](String const& intf) {
    return comes([&] { return bed->published() == Bed::Lines{"10.1.0.7 " + intf + " 02:00:00:00:00:07 static 50"}; });
  };
  EXPECT_TRUE(standsOn("Ethernet1"));
  bed->fecs->fecDirectIs({tunnel, {{{}, e2}}});
  EXPECT_TRUE(standsOn("Ethernet2"));
}

}  // namespace
}  // namespace Arp
