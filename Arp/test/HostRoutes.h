// The host routes of a switch, and a watch that none of them goes while its neighbour is there.
#pragma once

#include "Arp/test/Switch.h"

namespace Arp {

struct HostRoutes {
  explicit HostRoutes(Switch& sw) : sw(sw) {
    for (auto const& table : {v4, v6})
      watches.push_back(table->attachedRouteChanged().watch(
          [this, table = table.get()](Routing::AttachedRouteKey const& key) { handleRoute(*table, key); }));
  }
  ~HostRoutes() { EXPECT_EQ(missed, Lines()); }

  // "blue 10.0.2.2 Ethernet2 from blue host"; or "... no host" when it is not to be used as a host route.
  Lines shown() const {
    Lines lines;
    for (auto const& table : {v4, v6}) {
      for (auto const& [key, route] : table->attachedRoute())
        lines.push_back(
            Kuv::format("{} from {} {}", name(key), vrf(route.sourceVrfId), route.isHostRoute ? "host" : "no host"));
    }
    std::sort(lines.begin(), lines.end());
    return lines;
  }
  bool show(Lines wanted) {
    std::sort(wanted.begin(), wanted.end());
    if (sw.comes([&] { return shown() == wanted; })) return true;
    ADD_FAILURE() << testing::PrintToString(shown());
    return false;
  }

  VrfId idOf(VrfName const& name) const {
    for (auto const& [vrfId, vrf] : sw.vrfIds->vrf()) {
      if (vrf.vrfName == name) return vrfId;
    }
    return {};
  }

  Switch& sw;
  Ptr<Routing::AttachedRouteStatus> const v4 = sw.mounted<Routing::AttachedRouteStatus>("routing/attachedRouteStatus");
  Ptr<Routing::AttachedRouteStatus> const v6 = sw.mounted<Routing::AttachedRouteStatus>("routing6/attachedRouteStatus");
  Lines written, left, missed;

 private:
  void handleRoute(Routing::AttachedRouteStatus const& table, Routing::AttachedRouteKey const& key) {
    if (table.attachedRouteHas(key)) return written.push_back(name(key));
    left.push_back(name(key));
    auto const& neighbors = key.addr.isV4() ? sw.table->arpEntry_ : sw.table->neighborEntry_;
    bool const vrfLives = sw.vrfIds->vrfHas(key.vrfId);
    if (vrfLives && neighbors.has({key.vrfId, key.addr, key.intfId})) missed.push_back(name(key));
  }
  VrfName vrf(VrfId vrfId) const { return sw.vrfIds->vrf(vrfId).vrfName; }
  String name(Routing::AttachedRouteKey const& key) const {
    return Kuv::format("{} {} {}", vrf(key.vrfId), key.addr, key.intfId);
  }
  std::vector<Kuv::Watch> watches;
};

}  // namespace Arp
