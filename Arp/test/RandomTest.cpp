// Changes a switch at random. Once everything has settled, the following must be true:
//
//   - The neighbour table is the one that a new agent would create.
//   - Exactly the learned neighbours in it are aging.
//   - The host routes match the neighbour table, connected routes, leaks and settings.
//
// In half of the runs, long work is done in slices of one item. In half of them, the managers use the FIB's own routes.
#include <algorithm>
#include <random>

#include "Arp/test/HostRoutes.h"
#include "Kovkit/test/Slices.h"

namespace Arp {
namespace {

struct Random : testing::TestWithParam<unsigned> {
  ToggleOverride const engine{"ArpFibRefactor", GetParam() % 4 < 2};
  Switch sw;
  HostRoutes routes{sw};
  Kovkit::SlicesOfOne const slices{GetParam() % 2 == 1};
  std::mt19937 random{GetParam()};
  String log;  // the changes so far
  U32 lastVrfId = 100;

  unsigned any(unsigned below) { return random() % below; }
  template <class... A> void note(Pelmo::Message<sizeof...(A)> message, A const&... a) {
    log += Kuv::format(message, a...) + "\n";
  }
  void ip(VrfName const& vrf, String const& command) {
    note("{}: {}", vrf, command);
    try {
      sw.in(vrf).ip(command);
    } catch (std::runtime_error const&) {  // there was nothing to change
    }
  }
  void rename(VrfName const& vrf, String const& device, String const& name) {
    note("{}: {} becomes {}", vrf, device, name);
    if (sw.in(vrf).ifIndex(device)) sw.in(vrf).rename(device, name);
  }
  // When a device comes up, the kernel takes a second to give it an IPv6 address.
  bool isAddressed(VrfName const& vrf) {
    String const device = " dev " + port(vrf);
    return sw.in(vrf).ip("link show up" + device).empty() ||
           !sw.in(vrf).ip("-6 address show scope link -tentative" + device).empty();
  }
  static String port(VrfName const& vrf) { return vrf == "blue" ? "Ethernet2" : "Ethernet3"; }
  Lines settledNeighbors() {
    EXPECT_TRUE(sw.eventually([&] { return isAddressed("blue") && isAddressed("red"); }));
    for (int i = 0; i < 60; ++i) {
      sw.pass(1);
      poll(nullptr, 0, 1);  // gives the kernel's events time to arrive
    }
    auto const now = sw.shown();
    auto learned = now;
    std::erase_if(learned, [](String const& line) { return line.ends_with("static"); });
    EXPECT_EQ(aging(), learned) << log;
    return now;
  }
  Lines aging() {  // in the format of shown()
    Lines lines;
    for (auto const& monitor : sw.agent->vrfRootSm()->allArpMonitorSms()) {
      for (auto const& [intfId, intf] : monitor->arpMonitorIntfSm()) {
        intf->arpGenEntry_.each({}, [&](ArpMonitor::ArpGenEntryStatus const& entry) {
          lines.push_back(
              Kuv::format("{} {} {} {} learned", monitor->in.vrfName, entry.ipGenAddr, intfId, entry.ethAddr));
        });
      }
    }
    std::sort(lines.begin(), lines.end());
    return lines;
  }
  // Replaces the configuration and the list of VRFs by new objects with the same content.
  void exchange() {
    note("the configuration and the list of VRFs are exchanged");
    auto const list = Cell::path("ip/vrf/status/local", 0);
    auto const vrfs = sw.vrfs()->json();
    for (auto const& path : {list, String("arp/config")}) sw.services.stateDatabase->entityDel(path);
    sw.vrfs()->jsonIs(vrfs);
    sw.at<Config>("arp/config");
    sw.runner->mountsComplete(Statehub::mountSuccess_);
  }
  void step();
};

void Random::step() {
  VrfName const vrf = any(2) ? "blue" : "red";
  String const device = port(vrf), number = std::to_string(2 + any(4));
  String const addr = any(2)   ? "10.0." + std::to_string(any(2)) + "." + number
                      : any(2) ? "2001:db8::" + number
                               : "fe80::" + number;
  auto const names = sw.at<Vrf::VrfIdMap::NameToIdMapWrapper>(Cell::path("vrf/vrfNameStatus", 0))->nameToIdMapIs();
  auto const status = sw.vrfs()->vrf(vrf);
  bool const on = any(2);
  switch (any(16)) {
    case 0: note("{} active {}", vrf, on); return status->stateIs(on ? Ip::active : decltype(status->state())());
    case 1: {
      VrfId const id = ++lastVrfId;
      note("{} has id {}", vrf, id);
      sw.vrfIds->vrfIs({id, vrf});
      return names->vrfNameToIdIs(vrf, id);
    }
    case 2: note("{} has its routes {}", vrf, on); return sw.fibReadyIs(vrf, on);
    case 3: return ip(vrf, "link set " + device + (on ? " up" : " down"));
    case 4: return ip(vrf, String("address ") + (on ? "add" : "del") + " 10.0.1.1/24 dev " + device);
    case 5: return ip(vrf, "neigh del " + addr + " dev " + device);
    case 6:
    case 7: return ip(vrf, "neigh replace " + addr + " lladdr 02:00:00:00:00:02 dev " + device + " nud reachable");
    case 8:
      note("{} {} configured {}", device, addr, on);
      return on ? sw.configure(device, addr, "02:00:00:00:00:07") : sw.unconfigure(device, addr);
    case 9:
      note("another agent");
      sw.stop();
      sw.start();  // removals before it is built would go unnoticed
      return void(sw.eventually([&] { return sw.agent->isBuilt(); }));
    case 13: return exchange();
    case 14:
      note("a standby takes over");
      sw.stop();
      sw.supervisor(3, 3);
      sw.start();
      sw.pass(any(3));
      sw.supervisor(3, 5);
      return void(sw.eventually([&] { return sw.agent->root() != nullptr; }));
    case 11: {
      VrfId const source = names->vrfNameToId(vrf), into = any(2) ? VrfId(0) : names->vrfNameToId("red");
      Prefix const prefix(any(2) ? "10.0.0.0/24" : "10.0.1.0/24");
      note("{} of vrfId {} is leaked into {} {}", prefix, source, into, on);
      auto const leaks = sw.mounted<Routing::ConnectedRouteLeakStatus>("routing/connectedRouteLeakStatus");
      return on ? void(leaks->routeLeakedToVrfIs({{into, prefix}, source}))
                : void(leaks->routeLeakedToVrfDel({into, prefix}));
    }
    case 12: {
      note("{} is configured for host routes {}", device, on);
      auto const intf = sw.at<Ip::Status>("ip/status")->ipIntfStatus(IntfId(device));
      return intf ? intf->attachedRoutesIs(on) : void();
    }
    case 10: note("time goes by"); return sw.pass(any(40));
    case 15: return on ? rename(vrf, device, "other") : rename(vrf, "other", device);
  }
}

TEST_P(Random, TheTableDoesNotDependOnWhatHasHappened) {
  for (VrfName const vrf : {"blue", "red"}) {
    sw.vrfIs(vrf);
    sw.port(vrf, port(vrf), "10.0.0.1/24 2001:db8::1/64");
  }
  sw.start();
  for (int i = 0; i < 60; ++i) {
    step();
    if (any(2)) sw.pass(0.01);
  }
  for (VrfName const vrf : {"blue", "red"}) {
    sw.fibReadyIs(vrf, true);
    rename(vrf, "other", port(vrf));
  }
  auto const ids = sw.at<Vrf::VrfIdMap::NameToIdMapWrapper>(Cell::path("vrf/vrfNameStatus", 0))->nameToIdMap();
  sw.mounted<Routing::ConnectedRouteLeakStatus>("routing/connectedRouteLeakStatus")
      ->routeLeakedToVrfIs({{VrfId(0), Prefix("10.0.0.0/24")}, ids->vrfNameToId("blue")});
  sw.learn("blue", "10.0.0.2", port("blue"), "02:00:00:00:00:02");
  auto const now = settledNeighbors();
  EXPECT_EQ(routes.actual(), routes.wanted()) << log;
  sw.stop();
  sw.table->arpEntryDelAll();
  sw.table->neighborEntryDelAll();
  sw.start();
  EXPECT_EQ(now, settledNeighbors()) << log;
}
INSTANTIATE_TEST_SUITE_P(Seeds, Random, testing::Range(0U, 12U));

}  // namespace
}  // namespace Arp
