// Adds and removes a hundred VRFs while the managers use the FIB's routes. Each VRF has its own neighbours, next hops,
// routes and FECs. Afterwards, the agent's state must be as large as before, and must not contain the VRFs' names.
#include <algorithm>

#include "Arp/test/Switch.h"

namespace Arp {
namespace {

struct ManyVrfs : testing::Test {
  ToggleOverride const engine{"ArpFibRefactor", false};
  Switch sw;
  static constexpr int atOnce = 10;
  struct Place {
    VrfName vrf;
    IntfId port;
  };
  std::vector<Place> places;
  Ptr<ProactiveArp::ClientConfig> const client = sw.mounted<ProactiveArp::ClientConfig>("arp/proactive/config/bfd");

  ManyVrfs() {
    for (int i = 0; i < atOnce; ++i) {
      String const vrf = "vrf" + std::to_string(i), port = "Ethernet" + std::to_string(i + 10);
      sw.namespaceIs(vrf);
      sw.port(vrf, port, "10.0.1.1/24 2001:db8::1/64");
      for (auto const* addr : {"10.0.1.2", "2001:db8::2"}) sw.learn(vrf, addr, port, "02:00:00:00:00:02");
      sw.configure(port, "10.0.1.7", "02:00:00:00:00:07");
      places.push_back({vrf, IntfId(port)});
    }
  }
  void begin(Place const& place) {
    sw.vrfIs(place.vrf);
    FecId const fecId = 1ull << 40;
    auto const routes = sw.mounted<Quarm::Fib::RouteStatus>(vrfPath("routing", "status", place.vrf));
    routes->routeIs({Prefix("10.9.0.0/24"), fecId, Routing::Fib::RouteType::forward, 1});
    routes->nextHopIs({IpGenAddr("10.9.0.9"), IntfId()});
    sw.mounted<Quarm::FibGen::ForwardingStatus>("forwardingGen/vrf/status/" + place.vrf)
        ->fecDirectIs({fecId, {{{}, place.port}}});
    client->requestIs({{IpGenAddr("10.0.1.3"), place.port}, 0});
  }
  void end(Place const& place) {
    client->requestDel({IpGenAddr("10.0.1.3"), place.port});
    sw.vrfDel(place.vrf);
    for (auto const& table : {vrfPath("routing", "status", place.vrf), "forwardingGen/vrf/status/" + place.vrf})
      sw.others->doUnmount(table);
  }
  bool isServed(Place const& place) const {
    auto const root = sw.agent->vrfRootSm()->vrfRoot(place.vrf);
    return root && root->mnhVrfStatus()->nextHop().size() == 2 &&
           sw.agent->allFecsVrfList4()->fecVrfList(1ull << 40)->vrfNameHas(place.vrf);
  }
};

TEST_F(ManyVrfs, LeaveNothingBehind) {
  sw.start();
  std::vector<std::ptrdiff_t> objects;
  for (int round = 0; round < 100 / atOnce; ++round) {
    for (auto const& place : places) begin(place);
    ASSERT_TRUE(sw.eventually([&] { return sw.shown().size() == 3 * atOnce; }));
    EXPECT_TRUE(sw.eventually(
        [&] { return std::all_of(places.begin(), places.end(), [&](auto const& place) { return isServed(place); }); }));
    for (auto const& place : places) end(place);
    ASSERT_TRUE(sw.shows({}));
    sw.pass(60);
    auto const state = sw.agent->json();
    EXPECT_EQ(state.find(places[0].vrf), String::npos);
    objects.push_back(std::count(state.begin(), state.end(), '{'));
  }
  EXPECT_EQ(objects.back(), objects.front());
}

}  // namespace
}  // namespace Arp
