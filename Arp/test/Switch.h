// A switch for tests of the whole agent: VRFs with ports, a host at the other end of each cable, and an agent that the
// test starts and stops.
//
//   Switch sw;
//   sw.vrfIs("blue");
//   sw.port("blue", "Ethernet2", "10.0.2.1/24");
//   sw.configure("Ethernet2", "10.0.2.7", "02:00:00:00:00:07");
//   sw.start();
//   EXPECT_TRUE(sw.shows({"blue 10.0.2.7 Ethernet2 02:00:00:00:00:07 static"}));
//
// A host that answers requests, and a recorder of the packets on its cable:
//
//   Host& host = sw.host("blue", "Ethernet3", "10.0.3.1/24 2001:db8::1/64", "10.0.3.9/24 2001:db8::9/64");
//   Recorder wire(host.port);
//   host.answersIs(false);
//   EXPECT_TRUE(sw.eventually([&] { return wire.sent(Frame::request).size() == 3; }));
//
// A test that runs with both neighbour engines:
//
//   struct Restart : WithEitherEngine { Switch sw; };
//   TEST_P(Restart, ...) { ... byFib ... }
//   INSTANTIATE_TEST_SUITE_P(Engine, Restart, testing::Bool(), engineName);
//
// The kernel, the tables and the state database are real, and outlive the agent. The tables of other agents are written
// through a table manager of their own, as by another process, so a row can be readable before the agent is notified of
// it. The agent's clock is controlled by the test: it moves in pass(), and a little with each check in eventually().
// `left` lists the neighbours that have left the neighbour table, even if only for a moment.
#pragma once

#include <gtest/gtest.h>

#include <algorithm>
#include <list>

#include "AgentBase/Log.h"
#include "AgentBase/Toggle.h"
#include "Arp/agent/ArpAgent.h"
#include "KernelMirror/KernelMirror.h"
#include "Kovnet/test/Net.h"
#include "Neighbor/test/Recorder.h"

namespace Arp {

using Lines = std::vector<String>;

struct WithEitherEngine : testing::TestWithParam<bool> {
  bool const byFib = GetParam();  // the managers use the FIB's own routes
  ToggleOverride const engine{"ArpFibRefactor", !byFib};
};
inline String engineName(testing::TestParamInfo<bool> const& info) {
  return info.param ? "byFibRoutes" : "byConnectedRoutes";
}

// A host in a namespace of its own, with the device "eth0". The kernel there answers for the host's addresses, and
// resolves others.
struct Host {
  Host(Net::Namespace const& of, String const& device, String const& portAddress, String const& address)
      : in("host" + device), ends(Net::cable({of, device, portAddress}, {in, "eth0", address})) {}

  void answersIs(bool answers) {  // false: it receives everything, but sends nothing
    Net::run("tc -n " + in.name + " qdisc replace dev eth0 root pfifo limit " + (answers ? "1000" : "0"));
  }
  void pluggedIs(bool plugged) {  // false: the port is up without a carrier, but may take a second to notice that
    in.ip(String("link set eth0 ") + (plugged ? "up" : "down"));
    auto const isLost = [&] { return port.in.ip("link show dev " + port.device).find("NO-CARRIER") != String::npos; };
    if (!plugged) Net::eventually(isLost);
  }
  void answersForAll(String const& prefix) {  // only IPv4; for IPv6, a kernel answers only for its devices' addresses
    in.ip("route add local " + prefix + " dev eth0");
  }
  void macIs(String const& mac) {  // without an announcement
    in.ip("link set eth0 address " + mac);
    eth0.mac = EthAddr(mac);
  }

  Net::Namespace const in;
  std::pair<Net::Port, Net::Port> ends;
  Net::Port &port = ends.first, &eth0 = ends.second;
};

struct Switch {
  Switch() {
    Kuv::activityManager().clock()->nowIs(1000);
    openTables();
    EventMon_Arp::outputIs([this](std::string_view line) { records.emplace_back(line); });
    namespaceIs("hosts");
    vrfIs("default");
    mirrorIs();
    pass(0);
  }
  ~Switch() {
    for (auto const& device : devices) in("default").ip("link del " + device);
    agent = nullptr;
    runner = nullptr;
    mirror = nullptr;
    EventMon_Arp::outputIs(nullptr);
    Kuv::activityManager().clock()->nowIs(0);
    AgentBase::Services::current() = {};
  }

  // ---- the agent
  void start(Ptr<Agent> other = nullptr) {
    agent = other ? other : Pelmo::make<Agent>();
    srand48(1);  // the agent's random times are the same in every run of a test
    runner = Pelmo::make<AgentBase::Runner>(agent);
  }
  void stop() {
    agent = nullptr;
    runner = nullptr;
  }
  // Reboots the whole switch. It still has its ports, hosts and VRFs, but no neighbours, tables or configuration.
  void reboot() {
    stop();
    mirror = nullptr;
    watches.clear();
    table = nullptr;
    vrfIds = nullptr;
    others = nullptr;
    std::vector<VrfName> names;
    for (auto const& [name, vrf] : vrfs()->vrf()) names.push_back(name);
    for (auto const& [name, ns] : namespaces) {
      ns->ip("neigh flush all");
      ns->ip("neigh flush all nud permanent");
    }
    services = AgentBase::Services::current() = {};
    services = AgentBase::Services::current() = AgentBase::Services::fresh("/run/switch");
    openTables();
    for (auto const& name : names) vrfIs(name);
    mirrorIs();
  }
  void mirrorIs() {  // replaces the mirror by a new one
    mirror = nullptr;
    auto theirs = services;
    theirs.sharedMemory = others;
    mirror = Pelmo::make<KernelMirror>(theirs);
  }
  void supervisor(U32 protocol, U8 mode) {  // protocol 3: one of two supervisors; mode 3: standby, 5: active
    auto const status = at<Redundancy::RedundancyStatus>("redundancy/status");
    status->protocolIs(protocol);
    status->modeIs(mode);
  }

  // ---- the switch
  void vrfIs(VrfName const& vrf) {  // waits until the mirror knows it
    namespaceIs(vrf);
    auto const status = vrfs()->vrfIs(vrf);
    status->networkNamespaceIs(NamespaceName(vrf));
    status->stateIs(Ip::active);
    if (mirror) pass(1);
  }
  void vrfDel(VrfName const& vrf) { vrfs()->vrfDel(vrf); }
  void namespaceIs(VrfName const& ns) {
    if (!namespaces.count(ns)) namespaces.emplace(ns, std::make_unique<Net::Namespace>(String(ns)));
  }
  // The other end of the cable is the device "to<device>" in the namespace "hosts".
  Net::Port port(VrfName const& vrf, String const& device, String const& address) {
    if (vrf == "default") devices.push_back(device);
    return Net::cable({in(vrf), device, address}, {in("hosts"), "to" + device}).first;
  }
  // A port with a host, which exists as long as the switch. Without an address, the port can join a bridge.
  Host& host(VrfName const& vrf, String const& device, String const& portAddress, String const& address) {
    if (vrf == "default") devices.push_back(device);
    return hosts.emplace_back(in(vrf), device, portAddress, address);
  }
  Net::Namespace const& in(VrfName const& ns) const { return *namespaces.at(ns); }
  void learn(VrfName const& vrf, String const& addr, String const& device, String const& mac) {
    in(vrf).ip("neigh replace " + addr + " lladdr " + mac + " dev " + device + " nud reachable");
  }
  void configure(String const& device, String const& addr, String const& mac) {
    IpGenAddr const address(addr);
    address.isV4() ? configured(device)->v4NeighborIs(address, EthAddr(mac))
                   : configured(device)->v6NeighborIs(address, EthAddr(mac));
  }
  void unconfigure(String const& device, String const& addr) {
    IpGenAddr const address(addr);
    address.isV4() ? configured(device)->v4NeighborDel(address) : configured(device)->v6NeighborDel(address);
  }
  Ptr<Lib::NeighborResolution::Config::Interface> configured(String const& device) {
    return at<Lib::NeighborResolution::Config::SourceRoot>("arp/neighborResolution/config/cli")
        ->interfaceIs(IntfId(device));
  }
  void fibReadyIs(VrfName const& vrf, bool ready) {
    auto const status = Pelmo::make<TormelReady::FibReady>();
    status->vrfReadyIs(ready);
    at<Kuv::Dir>(Cell::path("routing/fibReady", 0))->entityPtrIs(vrf, status);
  }

  // ---- the results
  Lines shown() const {  // sorted: "blue 10.0.2.7 Ethernet2 02:00:00:00:00:07 static", or "... learned"
    Lines lines;
    for (auto const* rows : {&table->arpEntry_, &table->neighborEntry_}) {
      for (auto const& [key, entry] : rows->walk())
        lines.push_back(Kuv::format("{} {} {}", name(key), entry.ethAddr, entry.isStatic ? "static" : "learned"));
    }
    std::sort(lines.begin(), lines.end());
    return lines;
  }
  template <class Condition> bool eventually(Condition holds) {
    return Net::eventually([&] {
      pass(0.01);
      return holds();
    });
  }
  void pass(Kuv::Seconds time) { Kuv::activityManager().pass(time); }
  bool shows(Lines wanted) {
    std::sort(wanted.begin(), wanted.end());
    if (eventually([&] { return shown() == wanted; })) return true;
    ADD_FAILURE() << testing::PrintToString(shown());
    return false;
  }
  bool inKernel(VrfName const& vrf, String const& addr, String const& text) const {
    return in(vrf).ip("neigh show " + addr).find(text) != String::npos;
  }

  void openTables() {
    services.sharedMemory->clear();
    others = Pelmo::make<KuvSharedMem::EntityManager>("/run/switch");
    table = ofAgent<Table::Status>("arp/status");
    vrfIds = mounted<Vrf::VrfIdMap::Status>("vrf/vrfIdMapStatus");
    watches.push_back(table->arpEntryChanged().watch([this](Table::ArpKey const& key) {
      if (!table->arpEntryHas(key)) left.push_back(name(key));
    }));
    watches.push_back(table->neighborEntryChanged().watch([this](Table::ArpKey const& key) {
      if (!table->neighborEntryHas(key)) left.push_back(name(key));
    }));
  }
  template <class T> Ptr<T> at(String const& path) { return Mirror::entityAt<T>(services.stateDatabase, path); }
  Ptr<Ip::AllVrfStatusLocal> vrfs() { return at<Ip::AllVrfStatusLocal>(Cell::path("ip/vrf/status/local", 0)); }
  // A table that another agent writes, and one that this agent writes. The tests may write both.
  template <class T> Ptr<T> mounted(String const& path) { return mountedBy<T>(*others, path); }
  template <class T> Ptr<T> ofAgent(String const& path) { return mountedBy<T>(*services.sharedMemory, path); }
  template <class T> static Ptr<T> mountedBy(KuvSharedMem::EntityManager& manager, String const& path) {
    manager.doMount(path, Kuv::typeName<T>(), {true, {}});
    return boost::static_pointer_cast<T>(manager.getEntity(path));
  }
  String name(Table::ArpKey const& key) const {  // "blue 10.0.2.7 Ethernet2"
    return Kuv::format("{} {} {}", vrfIds->vrf(key.vrfId).vrfName, key.addr, key.intfId);
  }

  // Without this, the agent would announce each port when it starts. So the hosts receive only what a test causes.
  std::optional<ToggleOverride> quiet{std::in_place, "ArpGratuitousNeighborResolution", false};
  AgentBase::Services services = AgentBase::Services::current() = AgentBase::Services::fresh("/run/switch");
  Ptr<KuvSharedMem::EntityManager> others;
  std::map<VrfName, std::unique_ptr<Net::Namespace>> namespaces;
  std::list<Host> hosts;
  Ptr<Table::Status> table;
  Ptr<Vrf::VrfIdMap::Status> vrfIds;
  Ptr<KernelMirror> mirror;
  Ptr<Agent> agent;
  Ptr<AgentBase::Runner> runner;
  Lines records, left;
  Lines devices;  // in the program's own namespace, which outlives this object
  std::vector<Kuv::Watch> watches;
};

}  // namespace Arp
