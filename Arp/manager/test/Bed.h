// A VRF for tests of the neighbour managers. It has a real network namespace with interfaces, hosts at the other ends
// of their cables, tables that mirror the kernel, and all other inputs of a manager.
//
//   Ptr<Bed> const bed = Pelmo::make<Bed>();
//   bed->cable("Ethernet1", "10.1.0.1/24");
//   bed->routeIs("10.1.0.0/24", {e1});
//   bed->startActive();
//   bed->configure("10.1.0.7", e1, mac7);
//   EXPECT_TRUE(eventually([&] { return bed->published() == ...; }));
//
// The agent's clock only moves in pass(s). The kernel works in real time, so eventually() waits until the result is
// there.
#pragma once

#include <gtest/gtest.h>

#include <algorithm>

#include "Arp/manager/ArpStatusManager.h"
#include "Arp/manager/ArpStatusStandbyManager.h"
#include "Arp/view/IpIntfViewSms.h"
#include "KernelMirror/KernelMirror.h"
#include "Kovnet/test/Net.h"

namespace Arp {

inline IntfId const e1("Ethernet1"), e2("Ethernet2"), management("Management1");

// Each poll runs the agent's activities first, without moving its clock, so that the condition
// sees what the kernel has reported since the last poll. A condition that depends on the agent's
// timers has to call pass() itself.
template <class Condition> bool eventually(Condition holds) {
  return Net::eventually([&] {
    Kuv::activityManager().turn(0);
    return holds();
  });
}
inline void pass(Kuv::Seconds time) { Kuv::activityManager().pass(time); }

// Counts the requests to the kernel.
template <class Caller> struct Counted : Caller {
  int adds = 0, deletes = 0;
  int ipNeighAdd(int socket, unsigned ifIndex, IpGenAddr const& addr, EthAddr const& mac,
                 NeighState const& state) override {
    // Counted before the call is forwarded, so requests that the kernel refuses are included.
    ++adds;
    return Caller::ipNeighAdd(socket, ifIndex, addr, mac, state);
  }
  int ipNeighDel(int socket, unsigned ifIndex, IpGenAddr const& addr, NeighState const& state) override {
    ++deletes;
    return Caller::ipNeighDel(socket, ifIndex, addr, state);
  }
};

template <class T> struct Families {  // one for each address family
  T v4, v6;
  T& of(IpGenAddr const& addr) { return addr.isV4() ? v4 : v6; }
};

// Members are initialised before the constructor's body, in the order of their declaration: first
// the namespaces, then the services, which become the current ones, then the tables. The body can
// therefore rely on them when it creates the children.
struct Bed : Kuv::Entity {
  Bed() {
    // The clock belongs to the global activity manager, not to the bed. Each bed starts it at
    // 1000, and the destructor sets it back to 0.
    Kuv::activityManager().clock()->nowIs(1000);
    // Each bed uses the same directory, so tables of an earlier test could still be there. They
    // have to go before the first table is mounted.
    services.sharedMemory->clear();
    Mirror::entityAt<Ip::AllVrfStatusLocal>(services.stateDatabase, "cell/0/ip/vrf/status/local")
        ->vrfIs("blue")
        ->networkNamespaceIs("blue");
    mirrorIs();
    services.sharedMemory->doMount("arp/status", "Arp::Table::Status", {true, {}});
    arpQuarm = boost::static_pointer_cast<Table::Status>(services.sharedMemory->getEntity("arp/status"));
    refreshDispatcher = Pelmo::make<DispatchQuarmArpEntry>({.arpQuarm = arpQuarm});
    intfStatusManagerIs({entity<Interface::AllIntfStatusDir>("interface/status/all"),
                         Pelmo::make<Interface::DeviceIntfStatusDir>(),
                         sharedTable<KernelNetInfo::Status>("kni/ns/blue/status")});
    neighborRootIs({sharedTable<KernelNetInfo::ArpIntfStatus>("kni/global/arpIntfStatus")});
    trieIs({"connTrie", Kovnet::ipv4()});
    trie6Is({"connTrie6", Kovnet::ipv6()});
    // The builders are given the tries, so these are created first.
    builderIs({routes, trie()});
    builder6Is({routes6, trie6()});
    ipViewsIs({entity<Ip::Status>("ip/status")});
    ip6ViewsIs({entity<Ip6::Status>("ip6/status"), Pelmo::make<RouterAdvt::Status>()});
    runMode->modeIs(AgentRunMode::Mode::active);
    reconcileSmIs({runMode, {}});
    socket->open("blue");
    // Tests write to config, while the managers read input, which is connected to it here.
    input.v4->configIs(config.v4);
    input.v6->configIs(config.v6);
    for (auto* family : {&added, &removed}) {
      for (auto const& dispatcher : {family->v4, family->v6})
        watches.push_back(dispatcher->dispatchChanged().watch([this, family, &event = dispatcher->attHost] {
          // The dispatcher holds one event at a time in attHost, so the text is made as soon as
          // the watch fires. The reference stays valid because the bed owns the dispatchers.
          events.push_back(
              Kuv::format("{} {} {} {}", family == &added ? "+" : "-", event.addr, event.intfId, event.prefix));
        }));
    }
  }
  // This body runs before the members are destroyed, so their destructors already find the clock
  // at 0 and the current services reset.
  ~Bed() override {
    Kuv::activityManager().clock()->nowIs(0);
    AgentBase::Services::current() = {};
  }

  // The managers.
  ManagerInputs manager(bool v6) {
    // What active and standby managers have in common. Both families share the neighbour table and
    // the mirror of the kernel's neighbours, and only the dispatchers differ.
    return {.vrfName = "blue",
            .vrfId = vrfId,
            .nsId = nsId(),
            .kniRoot = intfStatusManager()->kniRoot(),
            .kniArpStatus = neighborRoot()->in.kniArpStatus,
            .neighborDir = neighborRoot()->neighborDirIs(nsId()),
            .deviceIntfStatusDir = intfStatusManager()->deviceIntfStatusDir(),
            .arpQuarm = arpQuarm,
            .attHostAddDispatcher = v6 ? added.v6 : added.v4,
            .attHostDelDispatcher = v6 ? removed.v6 : removed.v4,
            .clock = Kuv::activityManager().clock(),
            .sharedMemory = services.sharedMemory};
  }
  // The initialiser holds what suits both families, or IPv4, and the branches below add or replace
  // the rest. The pointers are copied, so a test that wants a hostInject has to set it before the
  // managers are created.
  template <class Family> typename StatusManager<Family>::Inputs inputs() {
    constexpr bool v6 = Family::af == Kovnet::ipv6();
    typename StatusManager<Family>::Inputs all{
        .manager = manager(v6),
        .active = {.netlinkSocket = socket,
                   .kernelNetlinkCaller = caller,
                   .hostInjectConfig = hostInject,
                   .arpManagerConfig = Pelmo::make<ArpManagerConfig>(),
                   .refreshDispatcher = refreshDispatcher,
                   .scheduler = Kovkit::TaskSchedulerRoot::findOrCreateScheduler(),
                   .inputStatusVrf = inputStatus,
                   .inputPerAfVrf = v6 ? input.v6 : input.v4,
                   .fibReadyVrf = fibReady,
                   .reconcileSm = reconcileSm(),
                   .vrfIdMap = {},
                   .arpReviewedVrf = reviewed,
                   .dynamicLinkLocalsPerIntf = publishedLinkLocals,
                   .staticLinkLocalsPerIntf = configuredLinkLocals},
        .sets = {published4and6, configured4and6},
        .connectedAndUnderRouteStatus = {},
        .trie = v6 ? trie6() : trie(),
        .ipStatus = {}};
    // The route tables have different types in the two families. With if constexpr, only the
    // branch that fits the family is instantiated.
    if constexpr (v6) {
      all.active.kernelNetlinkCaller = caller6;
      all.connectedAndUnderRouteStatus = routes6;
      all.ipStatus = ip6Views()->createArpIp6Status("blue");
    } else {
      all.connectedAndUnderRouteStatus = routes;
      all.ipStatus = ipViews()->createArpIpStatus("blue");
    }
    return all;
  }
  void startActive() {
    arpStatusManagerIs(inputs<Ipv4>());
    arpIp6StatusManagerIs(inputs<Ipv6>());
  }
  void startStandby() {
    arpStatusStandbyManagerIs(manager(false));
    arpIp6StatusStandbyManagerIs(manager(true));
  }
  void endManagers() {
    arpStatusManagerDel();
    arpIp6StatusManagerDel();
    arpStatusStandbyManagerDel();
    arpIp6StatusStandbyManagerDel();
  }
  // Also true before a VRF has been entered in either set, so the answer means something only
  // after a restart has begun.
  bool reviewEnded() { return reconcileSm()->restartingVrfV4().empty() && reconcileSm()->restartingVrfV6().empty(); }

  // The network and the configuration.
  void mirrorIs() {
    // The new mirror is built before the old one is released, as the assignment comes last.
    mirror = Pelmo::make<KernelMirror>(services);
    Kuv::activityManager().pass(0);
  }
  // Connects the device to one in the host's namespace, for example Ethernet1 to toEthernet1. It
  // then waits until the agent knows the interface's index and IPv6 status, so that a test can use
  // the interface at once. Comparing the index with the port's rules out a row of an earlier
  // interface with the same name.
  Net::Port cable(String const& device, String const& address) {
    auto const port = Net::cable({blue, device, address}, {host, "to" + device}).first;
    EXPECT_TRUE(eventually([&] {
      return intfStatusManager()->deviceIntfStatusDir()->intfStatusAndDeviceName(IntfId(device)).ifIndex ==
                 port.ifIndex &&
             entity<Ip6::Status>("ip6/status")->intfHas(IntfId(device));
    }));
    return port;
  }
  // These routes go to the tables that the status managers follow. Tests of the FIB's manager
  // write to the tables in FibBed instead.
  void routeIs(std::string_view prefix, std::vector<IntfId> const& intfs) {
    IpGenPrefix const route(prefix);
    route.af() == Kovnet::ipv4() ? routes->routeIs({route.v4Prefix(), intfs})
                                 : routes6->routeIs({route.v6Prefix(), intfs});
  }
  void routeDel(std::string_view prefix) { routes->routeDel(Prefix(prefix)); }
  // The defaults give a permanent entry with source 50, because a type other than
  // ArpType::dynamic() counts as permanent. An empty IntfId leaves the interface open.
  void configure(std::string_view addr, IntfId intf, std::string_view mac, ArpSource source = 50, ArpType type = 0) {
    IpGenAddr const address(addr);
    config.of(address)->afEntryIs({address, intf, EthAddr(mac), source, type});
  }
  void unconfigure(std::string_view addr, IntfId intf) {
    IpGenAddr const address(addr);
    config.of(address)->afEntryDel({address, intf});
  }

  // The results.
  using Lines = std::vector<String>;
  Lines published() const {  // "10.1.0.2 Ethernet1 02:00:00:00:00:02 learned 1": the last number is the source
    Lines lines;
    for (auto const* rows : {&arpQuarm->arpEntry_, &arpQuarm->neighborEntry_}) {
      for (auto const& [key, entry] : rows->walk())
        lines.push_back(Kuv::format("{} {} {} {} {}", key.addr, key.intfId, entry.ethAddr,
                                    entry.isStatic ? "static" : "learned", entry.source));
    }
    std::sort(lines.begin(), lines.end());
    return lines;
  }
  bool inKernel(String const& addr, String const& device, String const& state) {
    // Asks the kernel itself and not the mirror, so the answer doesn't depend on a turn of the
    // agent. Without such a neighbour the output doesn't contain the state, and the result is
    // false.
    return blue.ip("neigh show " + addr + " dev " + device).find(state) != String::npos;
  }
  // Leaves the list empty, so the next call returns only events that came after this one.
  Lines takeEvents() { return std::exchange(events, {}); }

  template <class T> Ptr<T> entity(String const& path) { return Mirror::entityAt<T>(services.stateDatabase, path); }
  template <class T> Ptr<T> sharedTable(String const& path) {
    services.sharedMemory->doMount(path, Kuv::typeName<T>(), {});
    return boost::static_pointer_cast<T>(services.sharedMemory->getEntity(path));
  }
  U32 nsId() { return sharedTable<KernelNetInfo::NsIdMap>("kni/global/nsMap")->nsMap({{"blue"}}).nsId; }

  Net::Namespace const blue{"blue"}, host{"host"};
  // Sets the current services and keeps a copy. This has to precede the members below, so that
  // whatever they look up while they are built is found in this bed's services.
  AgentBase::Services const services = AgentBase::Services::current() = AgentBase::Services::fresh("/run/bed");
  Ptr<KernelMirror> mirror;
  VrfId vrfId = 1;
  Ptr<NetlinkSocket> const socket = Pelmo::make<NetlinkSocket>();
  Ptr<Table::Status> arpQuarm;
  Ptr<DispatchQuarmArpEntry> refreshDispatcher;
  Ptr<Quarm::Fib::ConnectedAndUnderRouteStatus> const routes = Pelmo::make<Quarm::Fib::ConnectedAndUnderRouteStatus>();
  Ptr<Quarm::Fib6::ConnectedAndUnderRouteStatus> const routes6 =
      Pelmo::make<Quarm::Fib6::ConnectedAndUnderRouteStatus>();
  Families<Ptr<Input::ConfigPerAfVrf>> config{Pelmo::make<Input::ConfigPerAfVrf>(),
                                              Pelmo::make<Input::ConfigPerAfVrf>()};
  Families<Ptr<Input::InputPerAfVrf>> input{Pelmo::make<Input::InputPerAfVrf>(), Pelmo::make<Input::InputPerAfVrf>()};
  Ptr<InputStatusVrf> const inputStatus = Pelmo::make<InputStatusVrf>();
  Families<Ptr<DispatchAttachedHost>> added{Pelmo::make<DispatchAttachedHost>(), Pelmo::make<DispatchAttachedHost>()};
  Families<Ptr<DispatchAttachedHost>> removed{Pelmo::make<DispatchAttachedHost>(), Pelmo::make<DispatchAttachedHost>()};
  Ptr<IntfLinkLocalSet> const publishedLinkLocals = Pelmo::make<IntfLinkLocalSet>(),
                              configuredLinkLocals = Pelmo::make<IntfLinkLocalSet>();
  Ptr<VrfPrefixSet> const published4and6 = Pelmo::make<VrfPrefixSet>(), configured4and6 = Pelmo::make<VrfPrefixSet>();
  Ptr<Counted<KernelNetlinkCallerV4>> const caller = Pelmo::make<Counted<KernelNetlinkCallerV4>>();
  Ptr<Counted<KernelNetlinkCallerV6>> const caller6 = Pelmo::make<Counted<KernelNetlinkCallerV6>>();
  // Null unless a test sets it before the managers are created.
  Ptr<HostInject::HostInjectConfig> hostInject;
  Ptr<FibReadyVrf> const fibReady = Pelmo::make<FibReadyVrf>();
  Ptr<ArpReviewedVrf> const reviewed = Pelmo::make<ArpReviewedVrf>();
  Ptr<AgentRunMode> const runMode = Pelmo::make<AgentRunMode>();
  Lines events;  // "+ 10.1.0.2 Ethernet1 10.1.0.0/24"
  // Declared after the dispatchers and the events, so the watches are destroyed before the things
  // they use.
  std::vector<Kuv::Watch> watches;

  KUV_CHILD(Interface::KniIntfStatusManager, intfStatusManager)
  KUV_CHILD(KernelNetInfo::ArpIntfStatusManagerRoot, neighborRoot)
  KUV_CHILD(IpIntfStatusSm, ipViews)
  KUV_CHILD(Ip6IntfStatusSm, ip6Views)
  KUV_CHILD(Routing::TrieGen, trie)
  KUV_CHILD(Routing::TrieGen, trie6)
  KUV_CHILD(Routing::ConnectedAndUnderRouteTrieBuilder, builder)
  KUV_CHILD(Routing::ConnectedAndUnderRouteTrieBuilder6, builder6)
  KUV_CHILD(ReconcileSm, reconcileSm)
  KUV_CHILD(ArpStatusManager, arpStatusManager)
  KUV_CHILD(ArpIp6StatusManager, arpIp6StatusManager)
  KUV_CHILD(ArpStatusStandbyManager, arpStatusStandbyManager)
  KUV_CHILD(ArpIp6StatusStandbyManager, arpIp6StatusStandbyManager)
};

}  // namespace Arp
