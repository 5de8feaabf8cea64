// Compares the manager that uses the FIB's routes with its rule, a plain function of the switch's tables (World).
//
// The test changes routes of all types, FECs, configured and learned neighbours, next hops and virtual addresses at
// random. In between it replaces the manager, sometimes before the VRF has its routes. Once everything has settled and
// every route has its FEC, the following must be true:
//
//   - The kernel, the neighbour table and the monitored next hops match the rule.
//   - No learned neighbour is missing that the rule has allowed all the time.
//   - No neighbour has left the table, even for a moment, unless the rule refused it.
//
// In half of the runs, long work is done in slices of one item. In some runs, the FIB is written as by another process,
// so that a row can be there before the manager is notified.
#include <algorithm>
#include <filesystem>
#include <fstream>
#include <random>

#include "Arp/manager/ArpManager.h"
#include "Arp/manager/test/Bed.h"
#include "Kovkit/test/Slices.h"
#include "Quarm/SharedMem.h"

namespace Arp {
namespace {
using Routing::Fib::RouteType;

// Adds the FIB's tables and the managers that follow them. Tests write to fibRoutes, fibRoutes6
// and fecs, while the managers and the trie builders get the read... pointers. These are the same
// objects until useFibOfAnotherProcess() separates them.
struct FibBed : Bed {
  FibBed() {
    followFib();
    // Routes count as ready from the start. A test of the time before that sets this to false
    // before begin().
    fibReady->readyIs(true);
  }
  void followFib() {
    fibTrieBuilderIs({readRoutes, fibTrieIs()});
    fibTrie6BuilderIs({readRoutes6, fibTrie6Is()});
  }
  // Mounts each table twice in the same directory, once for writing and once for reading, so that
  // the managers see the writer's rows through the shared files. It has to run before begin(),
  // because the managers' inputs copy the read pointers.
  void useFibOfAnotherProcess() {
    writer->clear();
    auto const share = [this](auto& written, auto& read, String const& path) {
      // Taken before the pointer is replaced below, as both mounts need the type's name.
      auto const type = Kuv::typeName(*written);
      for (auto const& manager : {writer, reader}) manager->doMount(path, type, {.write = manager == writer});
      written = boost::dynamic_pointer_cast<std::decay_t<decltype(*written)>>(writer->getEntity(path));
      read = boost::dynamic_pointer_cast<std::decay_t<decltype(*written)>>(reader->getEntity(path));
    };
    share(fibRoutes, readRoutes, "routes");
    share(fibRoutes6, readRoutes6, "routes6");
    share(fecs, readFecs, "fecs");
    // The builders made by the constructor still follow the old tables, so they are replaced.
    followFib();
  }
  // Starts from the inputs that the bed makes for the status managers, and adds the FIB. Both
  // families get the same next hop tables, where each manager handles only addresses of its own
  // family.
  template <class Family> typename AdjacencyManager<Family>::Inputs fibInputs() {
    auto common = inputs<Family>();
    typename AdjacencyManager<Family>::Inputs all{.manager = common.manager,
                                                  .active = common.active,
                                                  .fib = {.forwardingStatus = readFecs,
                                                          .perVrfForwardingStatus = readFecs,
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
      all.routeStatus = readRoutes, all.trie = fibTrie(), all.virtualIps = virtualIps;
    } else {
      all.routeStatus = readRoutes6, all.trie = fibTrie6(), all.virtualIps = virtualIps6;
    }
    return all;
  }
  // Both families' managers run, even in a test that changes only one of them. Neither may disturb
  // the rows of the other.
  void begin() {
    arpManagerIs(fibInputs<Ipv4>());
    arpIp6ManagerIs(fibInputs<Ipv6>());
  }
  // The tables, the kernel's neighbours and the configuration stay, so the next begin() finds what
  // a restarted agent would find.
  void end() {
    arpManagerDel();
    arpIp6ManagerDel();
  }

  Ptr<KuvSharedMem::EntityManager> const writer = Pelmo::make<KuvSharedMem::EntityManager>("/run/fib"),
                                         reader = Pelmo::make<KuvSharedMem::EntityManager>("/run/fib");
  Ptr<Quarm::Fib::RouteStatus> fibRoutes = Pelmo::make<Quarm::Fib::RouteStatus>(), readRoutes = fibRoutes;
  Ptr<Quarm::Fib6::RouteStatus> fibRoutes6 = Pelmo::make<Quarm::Fib6::RouteStatus>(), readRoutes6 = fibRoutes6;
  Ptr<Quarm::FibGen::ForwardingStatus> fecs = Pelmo::make<Quarm::FibGen::ForwardingStatus>(), readFecs = fecs;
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

// The test enters each change here as well as in the real tables. The functions then derive the
// wanted result from these maps alone, without any history. What has to survive a sequence of
// changes is kept in FibRoutes instead, in allowed and lasting.
struct World {
  struct Route {
    // The many route types of the FIB fall into three groups. An unusable route is passed over in
    // favour of a shorter one, while a receive route is chosen but allows no neighbours.
    enum { forward, receive, unusable } type;
    FecId fecId;
  };
  struct Configured {
    EthAddr mac;
    ArpSource source;
    bool permanent;
  };
  std::map<IpGenPrefix, Route> routes;
  std::map<FecId, std::vector<Fec::Via>> fecs;
  std::map<Neighbor, Configured> configured;
  std::map<std::pair<IpGenAddr, String>, IntfId> nexthops;  // by address and client
  std::set<IpGenAddr> virtualIps;
  bool asReceiveRoute = false;
  std::set<IntfId> unnumbered;
  // The default of -1 equals no prefix length, so it allows nothing.
  int injected = -1;  // under a route of this length, every host on Ethernet1 is allowed

  // Null means that the FEC doesn't exist, so nobody knows where the route leads. waits() depends
  // on this, while viasOf() turns it into an empty list.
  std::vector<Fec::Via> const* vias(Route const& route) const {
    auto const found = fecs.find(route.fecId);
    return found == fecs.end() ? nullptr : &found->second;
  }
  // One via through the tunnel is enough, even if the others use ordinary interfaces.
  static bool tunnel(std::vector<Fec::Via> const& vias) {
    return std::any_of(vias.begin(), vias.end(),
                       [](auto const& via) { return via.intfId == IntfId("DynamicTunnel1"); });
  }
  // The longest valid route that covers the address. Host routes through a tunnel don't count.
  std::pair<IpGenPrefix const, Route> const* routeOf(IpGenAddr const& addr) const {
    std::pair<IpGenPrefix const, Route> const* longest = nullptr;
    for (auto const& each : routes) {
      auto const& [prefix, route] = each;
      if (!prefix.contains(addr) || route.type == Route::unusable) continue;
      auto const* const via = route.type == Route::forward ? vias(route) : nullptr;
      if (prefix.isHost() && via && tunnel(*via)) continue;
      // There can be no tie: two prefixes of the same length that cover the same address are the
      // same key of the map.
      if (!longest || prefix.len() > longest->first.len()) longest = &each;
    }
    return longest;
  }
  bool isVirtual(IpGenAddr const& addr) const { return !asReceiveRoute && virtualIps.contains(addr); }

  // The vias of the address's route, or none if the address can't be a neighbour.
  std::vector<Fec::Via> viasOf(IpGenAddr const& addr) const {
    // An empty result has several causes: no route, a receive route, a virtual address or a FEC
    // that doesn't exist. Only the last one is temporary, and waits() tells it apart.
    auto const* const route = routeOf(addr);
    if (!route || route->second.type == Route::receive || isVirtual(addr)) return {};
    auto const* const found = vias(route->second);
    return found ? *found : std::vector<Fec::Via>();
  }
  // True while the address has a forwarding route whose FEC doesn't exist. The manager then has no
  // reason to remove a neighbour, so the test must not count it as refused.
  bool waits(IpGenAddr const& addr) const {
    auto const* const route = routeOf(addr);
    return route && route->second.type == Route::forward && !vias(route->second) && !isVirtual(addr);
  }
  // The configured entry that has to be published on exactly this interface, or null.
  Configured const* permanent(Neighbor const& neighbor) const {
    auto const [addr, intfId] = neighbor;
    auto const* const entry = permanentEntry(neighbor);
    // A link-local address needs no route, but it does need an interface.
    if (!entry || addr.isV6LinkLocal()) return intfId == IntfId() ? nullptr : entry;
    auto const all = viasOf(addr);
    if (tunnel(all)) return nullptr;
    for (auto const& via : all) {
      if (via.intfId == intfId && (routeOf(addr)->first.isHost() || !hasGateway(via))) return entry;
    }
    return nullptr;
  }
  Configured const* permanentEntry(Neighbor const& neighbor) const {
    auto found = configured.find(neighbor);
    // An IPv4 entry without an interface applies wherever the interface has no entry of its own.
    // The entry on the interface wins even if it is dynamic: then the result is null, although the
    // general entry is permanent.
    if (found == configured.end() && neighbor.first.isV4()) found = configured.find({neighbor.first, {}});
    return found == configured.end() || !found->second.permanent ? nullptr : &found->second;
  }
  static bool hasGateway(Fec::Via const& via) { return via.hop != IpGenAddr() && via.hop != IpGenAddr("0.0.0.0"); }
  // Says what is permitted, not what has to be there. A neighbour that was refused for a while and
  // is permitted again may be absent until the kernel reports it once more.
  bool mayBeLearned(Neighbor const& neighbor) const {
    auto const [addr, intfId] = neighbor;
    if (addr.isV6LinkLocal()) return true;
    auto const all = viasOf(addr);
    auto const named = nexthops.find({addr, "Fib"});
    // On an unnumbered interface, an IPv4 address that the FIB names as a next hop is accepted
    // only if its route has a via with exactly this address and interface. The request of another
    // client, such as bfd, doesn't have this effect.
    if (addr.isV4() && unnumbered.contains(intfId) && named != nexthops.end() &&
        std::find(all.begin(), all.end(), Fec::Via{addr, intfId}) == all.end())
      return false;
    if (all.empty() || tunnel(all)) return false;
    auto const route = routeOf(addr)->first;
    // Injection takes neither the via's interface nor its gateway into account, but it comes after
    // the check above: a route without vias, or one through a tunnel, still allows nothing.
    if (intfId == IntfId("Ethernet1") && route.len() == injected) return true;
    return std::any_of(all.begin(), all.end(), [&](Fec::Via const& via) {
      return via.intfId == intfId && (!hasGateway(via) || (via.hop == addr && route.isHost()));
    });
  }
  // A request that names an interface counts without any route. Otherwise the interfaces of the
  // route's vias count, including tunnels. As this is a set, Fib and bfd asking for the same next
  // hop give one element.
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

// The seed also selects the variant. Odd seeds test IPv6 and even ones IPv4, multiples of 3 use
// the FIB of another process, seeds 2, 3, 6 and 7 work in slices of one item, and 4 to 7 inject
// hosts. Seed 6, for example, is IPv4 with all three.
struct FibRoutes : testing::TestWithParam<unsigned> {
  Ptr<FibBed> const bed = Pelmo::make<FibBed>();
  bool const v6 = GetParam() % 2;
  Net::Port const port1 = bed->cable("Ethernet1", "10.1.0.1/24"), port2 = bed->cable("Ethernet2", "10.1.1.1/24");
  World world;
  // The same seed gives the same choices, so a failed run can be repeated, apart from the kernel's
  // timing.
  std::mt19937 random{GetParam()};
  std::vector<String> done;
  std::map<Neighbor, EthAddr> allowed;  // learned, and never refused by the rule since then
  std::set<Neighbor> lasting;           // published when everything last settled, and never refused since then
  FibRoutes() {
    if (GetParam() % 3 == 0) bed->useFibOfAnotherProcess();
    // The run queue belongs to the global activity manager and outlives the test, so the
    // destructor has to remove this function again.
    if (GetParam() / 2 % 2) slices().yieldInTest = [] { return true; };
    if (!v6) {
      bed->entity<Ip::Status>("ip/status")->ipIntfStatus(e2)->unnumberedIntfIdIs(e1);
      world.unnumbered.insert(e2);
    }
    if (GetParam() / 4 % 2) {
      world.injected = v6 ? 64 : 24;
      // Set before begin(), because the managers' inputs copy the pointer. The prefix covers every
      // routed address that addr() can return.
      auto const config = bed->hostInject = Pelmo::make<HostInject::HostInjectConfig>();
      config->configIs({{e1, IpGenPrefix(v6 ? "2001:db8::/32" : "10.0.0.0/8")}, U32(world.injected), 0});
    }
  }
  ~FibRoutes() override { slices().yieldInTest = nullptr; }
  static Kovkit::RunQueue& slices() { return *Kovkit::RunQueue::on(Kuv::activityManager().clock()); }

  // Returns 0 to count - 1, so count must not be 0. As a condition, upTo(3) holds in two cases out
  // of three.
  std::size_t upTo(std::size_t count) { return random() % count; }
  template <class T> T any(std::vector<T> const& all) { return all[upTo(all.size())]; }
  // The last part runs from 10 to 89, so it has two digits and is valid as a hexadecimal byte.
  EthAddr mac() { return EthAddr(Kuv::format("02:00:00:00:00:{}", 10 + upTo(80))); }
  IntfId intf() { return upTo(2) ? e1 : e2; }
  IpGenAddr addr() {
    return IpGenAddr(any<String>(
        v6 ? std::vector<String>{"2001:db8:1::3", "2001:db8:1:1::3", "2001:db8:1:1::7", "2001:db8:1:1::99", "fe80::3"}
           : std::vector<String>{"10.1.0.3", "10.1.1.3", "10.1.1.7", "10.1.1.99"}));
  }
  // The numbers start at 2 to the power of 32, so they don't fit in 32 bits: fecId(3) is
  // 4294967299. An id that is cut short anywhere would no longer match.
  static FecId fecId(U64 number) { return FecId((U64(1) << 32) + number); }
  // Four ids for five prefixes, so routes often share a FEC, and a change of one FEC can move
  // several routes.
  FecId fecId() { return fecId(upTo(4)); }
  template <class... A> void note(Pelmo::Message<sizeof...(A)> message, A const&... a) {
    done.push_back(Kuv::format(message, a...));
  }

  void changeRoute() {
    IpGenPrefix const prefix(any<String>(
        v6 ? std::vector<String>{"2001:db8:1::/48", "2001:db8:1:1::/64", "2001:db8:1:1::/124", "2001:db8:1:1::7/128",
                                 "2001:db8:1:1::3/128"}
           : std::vector<String>{"10.1.0.0/16", "10.1.1.0/24", "10.1.1.0/28", "10.1.1.7/32", "10.1.1.3/32"}));
    // Of eight cases, two delete the route, one makes it a receive route, one makes it unusable,
    // and four make it forward.
    auto const type = upTo(8);
    if (type < 2) {
      world.routes.erase(prefix);
      v6 ? void(bed->fibRoutes6->routeDel(prefix.v6Prefix())) : void(bed->fibRoutes->routeDel(prefix.v4Prefix()));
      return note("no route {}", prefix);
    }
    // The FEC may not exist at this point. The route then waits until changeFec() or the end of
    // the round creates it.
    auto& route = world.routes[prefix] = {type == 2   ? World::Route::receive
                                          : type == 3 ? World::Route::unusable
                                                      : World::Route::forward,
                                          type == 2 ? FecId() : fecId()};
    using V6 = Routing6::Fib::RouteType;
    if (v6) {
      bed->fibRoutes6->routeIs({prefix.v6Prefix(), route.fecId,
                                type == 2   ? V6::receive
                                : type == 3 ? any<V6>({V6::none, V6::unusable})
                                            : any<V6>({V6::forward, V6::forwardV4}),
                                1});
    } else {
      using V4 = RouteType;
      // Several of the FIB's types stand for one type in World, and the manager has to treat them
      // alike. In IPv4, receiveBroadcast belongs to the forwarding ones.
      bed->fibRoutes->routeIs({prefix.v4Prefix(), route.fecId,
                               type == 2   ? any<V4>({V4::receive, V4::receiveVirtual})
                               : type == 3 ? any<V4>({V4::none, V4::unusable})
                                           : any<V4>({V4::forward, V4::forwardV6, V4::receiveBroadcast}),
                               1});
    }
    note("route {} type {} fec {}", prefix, int(route.type), route.fecId);
  }
  // Gives the FEC one or two vias. They can be on the same interface, so the manager also meets
  // duplicates.
  void fecIs(FecId id) {
    auto& vias = world.fecs[id];
    vias.clear();
    for (auto count = 1 + upTo(2); count > 0; --count) {
      // Two thirds of the vias have no gateway. The rest are divided between one of the tested
      // addresses, which can make a neighbour its own gateway, and a fixed list that includes
      // 0.0.0.0.
      IpGenAddr const gateway = upTo(3)   ? IpGenAddr()
                                : upTo(2) ? addr()
                                          : IpGenAddr(any<String>({"2001:db8:9::1", "10.9.0.1", "0.0.0.0"}));
      // For FEC 3, every second via leads through the tunnel on average, for the others one in 16.
      // So routes change between tunnels and interfaces often enough, while most neighbours remain
      // possible.
      vias.push_back({gateway, upTo(id == fecId(3) ? 2 : 16) ? intf() : IntfId("DynamicTunnel1")});
    }
    bed->fecs->fecDirectIs({id, vias});
    note("fec {} {}", id, Kuv::text(vias));
  }
  void changeFec() {
    auto const id = fecId();
    if (upTo(3)) return fecIs(id);
    // Routes that use the FEC keep its id, so their addresses now wait.
    world.fecs.erase(id);
    bed->fecs->fecDirectDel(id);
    note("no fec {}", id);
  }
  void changeConfig() {
    Neighbor const neighbor{addr(), upTo(3) ? intf() : IntfId()};
    auto const text = neighbor.first.stringValue();
    // Entries are removed twice as often as they are set, which leaves room for learned
    // neighbours.
    if (upTo(3) == 0) {
      // An entry without an interface is made permanent in every case, as permanentEntry()
      // expects.
      bool const permanent = neighbor.second == IntfId() || upTo(3);
      auto const entry = world.configured[neighbor] = {mac(), ArpSource(U8(40 + upTo(3))), permanent};
      bed->configure(text, neighbor.second, entry.mac.stringValue(), entry.source, permanent ? 0 : ArpType::dynamic());
      note("config {} {} permanent {} source {}", text, neighbor.second, permanent, entry.source);
    } else {
      world.configured.erase(neighbor);
      bed->unconfigure(text, neighbor.second);
      note("no config {} {}", text, neighbor.second);
    }
  }
  void changeKernel() {
    Neighbor const neighbor{addr(), intf()};
    auto const where = neighbor.first.stringValue() + " dev " + neighbor.second.stringValue();
    if (upTo(4)) {
      auto const mac = this->mac();  // the kernel doesn't learn MACs of permanent neighbours
      // The state has to be read before the command below, which replaces it.
      if (!bed->inKernel(neighbor.first.stringValue(), neighbor.second.stringValue(), "PERMANENT"))
        allowed[neighbor] = mac;
      bed->blue.ip("neigh replace " + where + " lladdr " + mac.stringValue() + " nud reachable");
      // The entry in allowed may be premature, as the rule might refuse this neighbour.
      // forgetRefused() corrects that at the end of change().
      note("kernel {}", where);
    } else if (allowed.erase(neighbor)) {
      lasting.erase(neighbor);
      bed->blue.ip("neigh del " + where);
      note("kernel without {}", where);
    }
  }
  void changeNexthop() {
    auto const nexthop = addr();
    auto const client = any<String>({"Fib", "bfd"});
    bool const add = upTo(2);
    IntfId const intfId = upTo(2) ? intf() : IntfId();
    add ? void(world.nexthops[{nexthop, client}] = intfId) : void(world.nexthops.erase({nexthop, client}));
    note("next hop {} {} {} {}", nexthop, client, intfId, add);
    // The FIB's own next hops are rows of its route table, while other clients use the request
    // table. Both keys lack the interface, so a new request by the same client replaces the one
    // before, as it does in World.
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
    // The whole state is copied because the switch to receive routes can affect many addresses at
    // once. When it is turned off, each address in virtualIps becomes virtual again.
    auto const before = world;
    upTo(4) ? changeOneVirtualIp() : changeVirtualIpsAsReceiveRoutes();
    // When an address becomes virtual, its learned neighbours leave the kernel. They have to be learned again, even if
    // the rule allows them on a virtual address.
    std::erase_if(allowed, [&](auto const& each) {
      auto const addr = each.first.first;
      return world.isVirtual(addr) && !before.isVirtual(addr);
    });
  }
  void changeVirtualIpsAsReceiveRoutes() {
    world.asReceiveRoute = !world.asReceiveRoute;
    bed->asReceiveRoute->enabledIs(world.asReceiveRoute);
    note("virtual addresses as receive routes {}", world.asReceiveRoute);
  }
  void changeOneVirtualIp() {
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
  // Of 16 cases, four change a route, three a FEC, two the configuration, one a virtual address,
  // one a next hop, and five the kernel.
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
    // Has to run after each single change. If a neighbour is refused by one change and allowed by
    // the next, the manager may have removed it in between, so it can no longer be demanded.
    forgetRefused();
  }
  void forgetRefused() {
    // A configured entry takes the place of the learned one. Apart from that, a neighbour stays in
    // the list while its route's vias are unknown, because the manager must keep it then.
    std::erase_if(allowed, [this](auto const& each) {
      return world.permanentEntry(each.first) || !(world.waits(each.first.first) || world.mayBeLearned(each.first));
    });
    // Comes second, because it uses what is left of allowed. A neighbour may remain in the table
    // either as a configured one or as a learned one, and must not leave it when it changes from
    // one to the other.
    std::erase_if(lasting, [this](Neighbor const& neighbor) {
      bool const stays = world.permanentEntry(neighbor) && (world.waits(neighbor.first) || world.permanent(neighbor));
      return !stays && !allowed.contains(neighbor);
    });
  }
  void restart() {
    bed->end();
    note("end");
    // The managers have to withdraw their monitored next hops and FECs when they are deleted.
    // Otherwise these would remain even if nobody asks for them after the restart.
    EXPECT_TRUE(bed->monitored->nextHop().empty() && bed->vrfsOfFecs->fecVrfList().empty());
    // Up to three changes that no manager sees. The next one has to find them by its reviews.
    for (auto changes = upTo(4); changes > 0; --changes) change();
    // In one case out of three, the manager starts before the VRF's routes are ready. The test
    // makes them ready at the end of the round.
    bed->fibReady->readyIs(upTo(3));
    bed->begin();
    note("begin, routes ready {}", bed->fibReady->ready());
  }

  using Lines = std::set<String>;
  Lines permanentInTable() const {
    Lines lines;
    for (auto const* rows : {&bed->arpQuarm->arpEntry_, &bed->arpQuarm->neighborEntry_}) {
      for (auto const& [key, entry] : rows->walk()) {
        // The source is compared here but not in table(), because the kernel has no such value.
        if (entry.isStatic) lines.insert(Kuv::format("{} {} {} {}", key.addr, key.intfId, entry.ethAddr, entry.source));
      }
    }
    return lines;
  }
  Lines permanentByRule() {
    Lines lines;
    for (auto const& [key, entry] : world.configured) {
      // Tries both interfaces, so an entry without an interface yields a line for each one where
      // the rule allows it. If the address also has an entry of its own there, the lookup returns
      // that one, and the set removes the duplicate line.
      for (auto const intfId : {e1, e2}) {
        if (auto const* const there = world.permanent({key.first, intfId}))
          lines.insert(Kuv::format("{} {} {} {}", key.first, intfId, there->mac, there->source));
      }
    }
    return lines;
  }
  // The neighbours in the table, in the kernel, and in the sets from which host routes are made.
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
        // Leaves out link-local neighbours that the test didn't create, and those in other
        // namespaces, such as the host's end of the cables.
        if ((IpGenAddr(key.addr).isLinkLocal() && IpGenAddr(key.addr) != IpGenAddr("fe80::3")) ||
            key.nsId != bed->nsId())
          continue;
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
  // Link-local neighbours have no prefix, so they are taken from the sets for each interface.
  // Together, both have to equal the whole table, with the configured neighbours included.
  std::set<Neighbor> inSets() const {
    std::set<Neighbor> all;
    for (auto const& [prefix, set] : bed->neighbors->ipsForPrefix()) {
      for (auto const& ip : set->ip()) {
        if (ip.entryType == EntryType::dynamicArp) all.insert({ip.ipAddr, ip.intfId});
      }
    }
    for (auto const& [intfId, published] : bed->publishedLinkLocals->linkLocalsPerIntf()) {
      for (auto const& addr : published->linkLocal()) all.insert({addr, intfId});
    }
    return all;
  }
  std::set<Neighbor> monitored() const {
    std::set<Neighbor> all;
    for (auto const& [key, request] : bed->monitored->nextHop()) all.insert({key.ipGenAddr, key.intfId});
    return all;
  }
  // Returns the first difference from the rule, or an empty text. Learned neighbours have a lower
  // and an upper limit: each one in allowed must be there, and each one there must be permitted.
  // Configured neighbours and next hops have to match exactly.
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
  // Finds removals that were undone before the table was looked at. Only neighbours still in
  // lasting count, since the others were refused at some time during the round.
  Bed::Lines leftForAMoment() {
    auto events = bed->takeEvents();
    std::erase_if(events, [this](String const& event) {
      return std::none_of(lasting.begin(), lasting.end(), [&](Neighbor const& neighbor) {
        return event.find(Kuv::format("- {} {} ", neighbor.first, neighbor.second)) == 0;
      });
    });
    return events;
  }
};

TEST_P(FibRoutes, KernelTableAndNextHopsMatchTheRule) {
  bed->begin();
  for (int round = 0; round < 30; ++round) {
    done.clear();
    // Everything has settled at this point, so the table is the starting point for the round.
    // Older events are dropped for the same reason.
    lasting = published();
    bed->takeEvents();
    for (auto changes = 1 + upTo(8); changes > 0; --changes) {
      upTo(12) ? change() : restart();
      // In about half of the cases the agent doesn't run, so several changes pile up before the
      // manager sees any of them.
      if (upTo(2)) Kuv::activityManager().turn(0);
    }
    // The rule is only definite when no route waits. A FEC that is created here can refuse
    // neighbours, which is why forgetRefused() runs again below.
    for (U64 id = 0; id < 4; ++id) {
      if (!world.fecs.contains(fecId(id))) fecIs(fecId(id));
    }
    bed->fibReady->readyIs(true);
    forgetRefused();
    auto const when = [&] { return Kuv::format("round {} after {}", round, testing::PrintToString(done)); };
    // Each poll also moves the agent's clock by half a second, so that delayed work gets its turn.
    // The kernel isn't compared yet, as it may keep neighbours without a route for some time.
    ASSERT_TRUE(eventually([&] { return pass(0.5), wrong().empty(); })) << wrong() << "\n"
                                                                        << when() << "\n"
                                                                        << Kuv::text(bed->neighbors->json());
    ASSERT_EQ(leftForAMoment(), Bed::Lines()) << when();
    pass(70);  // neighbours that still have no route leave the kernel
    ASSERT_TRUE(eventually([&] { return pass(0.5), kernel() == table() && wrong().empty(); }))
        << "kernel " << testing::PrintToString(kernel()) << "\ntable " << testing::PrintToString(table()) << "\n"
        << wrong() << "\n"
        << when();
  }
}
// The end of the range is excluded, so the seeds are 1 to 8.
INSTANTIATE_TEST_SUITE_P(Seeds, FibRoutes, testing::Range(1u, 9u));

// The manager doesn't know where a route leads when its FEC is deleted, or when the FIB's files are damaged. Then
// published neighbours stay, and can still get a new MAC, while new neighbours wait.
TEST(FibRoute, KeepsItsNeighboursWhileItsViasAreUnknown) {
  auto const bed = Pelmo::make<FibBed>();
  bed->cable("Ethernet1", "10.1.0.1/24");
  FecId const fecId(1);
  Prefix const prefix("10.1.0.0/16");
  IpGenAddr const nexthop("10.1.0.5");
  auto const routes = Pelmo::make<Quarm::Fib::RouteStatus>();
  auto const fecs = Pelmo::make<Quarm::FibGen::ForwardingStatus>();
  // The test writes through its own tables, and the bed's tables are attached to the same files.
  // So the test can damage a file under the manager's eyes.
  auto const share = [](String const& file, auto& written, auto& read) {
    written.create(file, 16);
    read.attach(file);
  };
  share("/run/route", routes->route_, bed->fibRoutes->route_);
  share("/run/nexthop", routes->nextHop_, bed->fibRoutes->nextHop_);
  share("/run/fec", fecs->fecDirect_, bed->fecs->fecDirect_);
  fecs->fecDirectIs({fecId, {{{}, e1}}});
  routes->routeIs({prefix, fecId, RouteType::forward, 1});
  routes->nextHopIs({nexthop, {}});
  // The constructor's builder began with the table as it was before it was attached to the file,
  // so it is replaced.
  bed->fibTrieBuilderDel();
  bed->fibTrieBuilderIs({bed->fibRoutes, bed->fibTrie()});
  bed->begin();

  bed->configure("10.1.0.7", IntfId(), "02:00:00:00:00:07");
  // Captured by reference, so raising it changes both what learn() writes and what isComplete()
  // expects. It goes from 10 to 14 over the four events.
  int mac = 10;
  auto const learn = [&](String const& addr) {
    bed->blue.ip("neigh replace " + addr + " dev Ethernet1 nud reachable lladdr 02:00:00:00:00:" + std::to_string(mac));
  };
  auto const isComplete = [&] {
    return eventually([&] {
      return bed->published() == Bed::Lines{Kuv::format("10.1.0.2 Ethernet1 02:00:00:00:00:{} learned 1", mac),
                                            "10.1.0.7 Ethernet1 02:00:00:00:00:07 static 50"} &&
             bed->monitored->nextHopHas({nexthop, e1});
    });
  };
  learn("10.1.0.2");
  ASSERT_TRUE(isComplete());
  auto const damage = [](String const& file) {
    auto const size = std::filesystem::file_size(file);
    // Opening with std::ios::in keeps the file from being truncated. Its size stays the same, and
    // only the contents are overwritten.
    std::ofstream(file, std::ios::in).write(String(size, 'x').data(), static_cast<std::streamsize>(size));
  };
  // The empty text stands for deleting the FEC. The damage isn't repaired, so in the last step all
  // three files are unreadable.
  for (String const event : {"", "/run/fec", "/run/route", "/run/nexthop"}) {
    SCOPED_TRACE(event);
    event.empty() ? void(fecs->fecDirectDel(fecId)) : damage(event);
    // Overwriting a file notifies nobody, so the test calls the handlers itself.
    bed->arpManager()->handleFec(fecId);
    bed->arpManager()->handleRoute(prefix);
    bed->arpManager()->handleFibNexthop(nexthop);
    ++mac;
    learn("10.1.0.2");
    learn("10.1.0.3");
    EXPECT_TRUE(isComplete());
    if (event.empty()) fecs->fecDirectIs({fecId, {{{}, e1}}});
  }
  // Shows that no neighbour left the table at any time, not even between two polls.
  for (auto const& event : bed->takeEvents()) EXPECT_EQ(event[0], '+') << event;
}

TEST(FibRoute, LosesAllNeighboursWhenItIsDeletedEvenIfOneAppearsElsewhere) {
  Kovkit::SlicesOfOne const slices;
  auto const bed = Pelmo::make<FibBed>();
  bed->cable("Ethernet1", "10.1.0.1/24");
  bed->cable("Ethernet2", "10.1.1.1/24");
  bed->fecs->fecDirectIs({1, {{{}, e1}}});
  bed->fibRoutes->routeIs({Prefix("10.9.0.0/16"), 1, RouteType::forward, 1});
  bed->begin();
  auto const learn = [&](int host, String const& device) {
    bed->blue.ip(Kuv::format("neigh replace 10.9.0.{} dev {} nud reachable lladdr 02:00:00:00:00:02", host, device));
  };
  // Hosts 2 to 39, which makes 38 neighbours. With slices of one item, removing them takes many
  // steps, so another change can come in between.
  for (int host = 2; host < 40; ++host) learn(host, "Ethernet1");
  ASSERT_TRUE(eventually([&] { return bed->published().size() == 38; }));
  pass(1);
  bed->fibRoutes->routeDel(Prefix("10.9.0.0/16"));
  learn(39, "Ethernet2");  // reported before all of the others have been processed
  pass(100);
  EXPECT_EQ(bed->published(), Bed::Lines());
}

TEST(FibRoute, ALearnedNeighbourThatReplacesAPermanentOneHasItsWritersSource) {
  auto const bed = Pelmo::make<FibBed>();
  bed->cable("Ethernet1", "10.1.0.1/24");
  bed->fecs->fecDirectIs({1, {{{}, e1}}});
  bed->fibRoutes->routeIs({Prefix("10.1.0.0/16"), 1, RouteType::forward, 1});
  bed->begin();
  String const mac = "02:00:00:00:00:07", line = "10.1.0.2 Ethernet1 " + mac;
  bed->configure("10.1.0.2", e1, mac);
  ASSERT_TRUE(eventually([&] { return bed->published() == Bed::Lines{line + " static 50"}; }));
  bed->unconfigure("10.1.0.2", e1);
  // The MAC is the same as before, so only the type changes. The source has to stay 50, that of
  // the configuration, and not become 1, which neighbours learned by the kernel have.
  bed->configure("10.1.0.2", e1, mac, 50, ArpType::dynamic());
  EXPECT_TRUE(eventually([&] { return bed->published() == Bed::Lines{line + " learned 50"}; }));
}

TEST(FibRoute, AHostRouteIsUsedOnceItNoLongerLeadsThroughATunnel) {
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
  auto const isPublishedOn = [&](String const& intf) {
    return eventually(
        [&] { return bed->published() == Bed::Lines{"10.1.0.7 " + intf + " 02:00:00:00:00:07 static 50"}; });
  };
  // The host route leads through the tunnel and doesn't count, so the /16 decides. After the
  // change below, the host route counts and is longer. Only its FEC is written, not the route, so
  // the manager has to know which routes use the FEC.
  EXPECT_TRUE(isPublishedOn("Ethernet1"));
  bed->fecs->fecDirectIs({tunnel, {{{}, e2}}});
  EXPECT_TRUE(isPublishedOn("Ethernet2"));
}

// Until the routes are ready, a missing route may still be added, so nothing is removed yet.
TEST(FibRoute, AllNeighboursAreCheckedAgainWhenTheRoutesAreReady) {
  auto const bed = Pelmo::make<FibBed>();
  bed->cable("Ethernet1", "10.1.0.1/24");
  FecId const straight(1), tunnel(2);
  IpGenAddr const nexthop("10.9.0.5");
  bed->fecs->fecDirectIs({straight, {{{}, e1}}});
  bed->fecs->fecDirectIs({tunnel, {{{}, IntfId("DynamicTunnel1")}}});
  bed->fibRoutes->routeIs({Prefix("10.9.0.0/24"), straight, RouteType::forward, 1});
  bed->fibRoutes->routeIs({Prefix("10.8.0.7/32"), tunnel, RouteType::forward, 1});
  bed->fibRoutes->nextHopIs({nexthop, {}});
  bed->fibReady->readyIs(false);
  bed->begin();
  bed->configure("10.8.0.7", e1, "02:00:00:00:00:07");
  ASSERT_TRUE(eventually([&] { return bed->monitored->nextHopHas({nexthop, e1}); }));
  bed->fibRoutes->routeDel(Prefix("10.9.0.0/24"));
  pass(1);
  EXPECT_TRUE(bed->monitored->nextHopHas({nexthop, e1}));
  // Started only now, so that an earlier message of the same kind doesn't count.
  Pelmo::TraceCapture const traces;
  bed->fibReady->readyIs(true);
  EXPECT_TRUE(eventually([&] { return !bed->monitored->nextHopHas({nexthop, e1}); }));
  // The neighbour is unpublished before and after the check, so no table shows that it took place.
  // Only the trace does.
  EXPECT_TRUE(std::any_of(traces.records.begin(), traces.records.end(), [](auto const& trace) {
    return trace.level == 6 && trace.text == "neighbor 10.8.0.7 has no route";
  }));
  // The neighbour has to be found through the FEC alone, as neither its route nor its
  // configuration is written again.
  bed->fecs->fecDirectIs({tunnel, {{{}, e1}}});
  EXPECT_TRUE(
      eventually([&] { return bed->published() == Bed::Lines{"10.8.0.7 Ethernet1 02:00:00:00:00:07 static 50"}; }));
}

TEST(FibRoute, NeighboursPublishedBeforeTheRoutesAreReadyWaitForTheirRoute) {
  auto const bed = Pelmo::make<FibBed>();
  bed->cable("Ethernet1", "10.1.0.1/24");
  bed->fecs->fecDirectIs({1, {{{}, e1}}});
  bed->fibReady->readyIs(false);
  bed->begin();
  for (auto const* const addr : {"10.8.0.2", "10.9.0.2"})
    bed->blue.ip(String("neigh replace ") + addr + " dev Ethernet1 nud reachable lladdr 02:00:00:00:00:02");
  // Both are published without a route, because the routes aren't ready and one could still come.
  ASSERT_TRUE(eventually([&] { return bed->published().size() == 2; }));
  bed->fibReady->readyIs(true);
  pass(10);
  bed->fibRoutes->routeIs({Prefix("10.9.0.0/16"), 1, RouteType::forward, 1});
  pass(60);
  EXPECT_TRUE(eventually([&] {
    return bed->published() == Bed::Lines{"10.9.0.2 Ethernet1 02:00:00:00:00:02 learned 1"};
  })) << testing::PrintToString(bed->published());
}

}  // namespace
}  // namespace Arp
