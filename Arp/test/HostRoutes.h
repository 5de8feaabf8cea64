// The host routes of a switch. It also checks that no host route is removed while its neighbour is still there.
#pragma once

#include <algorithm>

#include "Arp/test/Switch.h"

namespace Arp {

// Records what happens to the rows from its construction on, and gives the current rows as sorted
// lines. Tests compare shown() with lines written by hand, while wanted() and actual() form a pair
// that needs no such list.
struct HostRoutes {
  explicit HostRoutes(Switch& sw) : sw(sw) {
    // The callbacks hold this object and a plain pointer to the table. The members v4 and v6 keep
    // the tables alive for as long as the watches exist.
    for (auto const& table : {v4, v6})
      watches.push_back(table->attachedRouteChanged().watch(
          [this, table = table.get()](Routing::AttachedRouteKey const& key) { handleRoute(*table, key); }));
  }
  // A test that deletes rows itself while their neighbours remain has to clear this list before
  // its end.
  ~HostRoutes() { EXPECT_EQ(removedTooEarly, Lines()); }

  // Lines such as "blue 10.0.2.2 Ethernet2 from blue host", or "... no host" if the row is not to be used as a host
  // route.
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
  bool shows(Lines wanted) {
    // Sorted in the same way as in shown(), so that callers may list the lines in any order.
    std::sort(wanted.begin(), wanted.end());
    if (sw.eventually([&] { return shown() == wanted; })) return true;
    ADD_FAILURE() << testing::PrintToString(shown());
    return false;
  }

  // The expected host routes once everything has settled, calculated from the neighbour table, connected routes, leaks
  // and settings. Two things are left out here and in actual(): copies in a VRF that isn't served, and the flags of
  // neighbours that need no route, because these flags keep their last value.
  Lines wanted() const {
    std::map<Routing::AttachedRouteKey, String> all;
    for (auto const* neighbors : {&sw.table->arpEntry_, &sw.table->neighborEntry_}) {
      for (auto const& [key, entry] : neighbors->walk()) {
        auto const& [vrfId, addr, intfId] = key;
        // A neighbour whose longest connected route is its own /32 needs no host route, so its row
        // is expected without the flag.
        bool const host = !connectedRoute(vrfId, addr).isHost() && usesHostRoutes(addr, intfId);
        all[{vrfId, addr, intfId}] = line({{vrfId, addr, intfId}, vrfId, host});
      }
    }
    for (auto const& [leaked, leak] : sw.mounted<Routing::ConnectedRouteLeakStatus>(leakTable)->routeLeakedToVrf()) {
      auto const& [vrfId, prefix] = leaked;
      if (!isServed(vrfId)) continue;
      for (auto const& [key, entry] : sw.table->arpEntry()) {
        Routing::AttachedRouteKey const copy{vrfId, key.addr, key.intfId};
        // Skips neighbours of other VRFs, those whose longest route in the source isn't the leaked
        // prefix, and those that the destination has learned itself on the same interface. The
        // last ones already have a row with the same key.
        if (key.vrfId != leak.sourceVrfId || connectedRoute(key.vrfId, key.addr) != prefix ||
            sw.table->arpEntryHas({vrfId, key.addr, key.intfId}))
          continue;
        // If the destination has no route for the prefix, or a longer one for this address, the
        // copy is expected without the flag. If the prefix is its own best route, that route must
        // lead to the neighbour's interface, and the flag follows the setting of the interface.
        bool const isItsRoute = connectedRoute(vrfId, key.addr) == prefix;
        if (isItsRoute && !leadsTo(vrfId, prefix, key.intfId)) continue;
        all[copy] = line({copy, key.vrfId, isItsRoute && usesHostRoutes(key.addr, key.intfId)});
      }
    }
    return sorted(all);
  }
  Lines actual() const {
    std::map<Routing::AttachedRouteKey, String> all;
    for (auto const& table : {v4, v6}) {
      for (auto const& [key, route] : table->attachedRoute()) {
        if (route.sourceVrfId == key.vrfId || isServed(key.vrfId)) all[key] = line(route);
      }
    }
    return sorted(all);
  }

  // An unknown name gives a default VrfId and no error. If two ids have the same name, the first
  // one in the table is taken.
  VrfId idOf(VrfName const& name) const {
    for (auto const& [vrfId, vrf] : sw.vrfIds->vrf()) {
      if (vrf.vrfName == name) return vrfId;
    }
    return {};
  }

  Switch& sw;
  Ptr<Routing::AttachedRouteStatus> const v4 = sw.ofAgent<Routing::AttachedRouteStatus>("routing/attachedRouteStatus");
  Ptr<Routing::AttachedRouteStatus> const v6 = sw.ofAgent<Routing::AttachedRouteStatus>("routing6/attachedRouteStatus");
  // One line per event, in the order of the events. A row that is added or changed goes to
  // written, and a removed one to left. Lines in removedTooEarly were also added to left.
  Lines written, left, removedTooEarly;

 private:
  static constexpr char leakTable[] = "routing/connectedRouteLeakStatus";
  static String line(Routing::AttachedRoute const& route) {
    // For link-local addresses just the key is compared, so that a differing flag doesn't matter.
    return route.key.addr.isV6LinkLocal() ? Kuv::text(route.key) : Kuv::text(route);
  }
  static Lines sorted(std::map<Routing::AttachedRouteKey, String> const& all) {
    Lines lines;
    for (auto const& [key, line] : all) lines.push_back(line);
    return lines;
  }
  bool isServed(VrfId vrfId) const {
    if (vrfId == VrfId(0)) return true;
    auto const root = sw.agent->vrfRootSm()->vrfRoot(vrf(vrfId));
    // The name may already be served under another id, so the id must match as well.
    return root && root->in.vrf.vrfId == vrfId;
  }
  Ptr<Quarm::Fib::ConnectedAndUnderRouteStatus> connected(VrfId vrfId) const {
    return sw.mounted<Quarm::Fib::ConnectedAndUnderRouteStatus>(
        vrfId == VrfId(0) ? "routing/connectedAndUnderRouteStatus"
                          : "routing/vrf/connectedAndUnderRouteStatus/" + vrf(vrfId));
  }
  IpGenPrefix connectedRoute(VrfId vrfId, IpGenAddr const& addr) const {
    Prefix longest;
    if (!addr.isV4()) return longest;
    for (auto const& [prefix, route] : connected(vrfId)->route()) {
      if (prefix.contains(addr.v4Addr()) && prefix.len() > longest.len()) longest = prefix;
    }
    return longest;
  }
  bool leadsTo(VrfId vrfId, IpGenPrefix const& prefix, IntfId intfId) const {
    auto const intfs = connected(vrfId)->route(prefix.v4Prefix()).intfId;
    return std::find(intfs.begin(), intfs.end(), intfId) != intfs.end();
  }
  bool usesHostRoutes(IpGenAddr const& addr, IntfId intfId) const {
    auto const v4 = sw.at<Ip::Status>("ip/status")->ipIntfStatus(intfId);
    auto const v6 = sw.at<Ip6::Status>("ip6/status")->intf(intfId);
    // An interface without a status row counts as one that uses host routes.
    return addr.isV4() ? !v4 || v4->attachedRoutes() : !v6 || v6->attachedRoutes();
  }
  void handleRoute(Routing::AttachedRouteStatus const& table, Routing::AttachedRouteKey const& key) {
    // The watch passes just the key, so the table has to tell whether the row was written or
    // removed.
    if (table.attachedRouteHas(key)) return written.push_back(name(key));
    left.push_back(name(key));
    auto const& neighbors = key.addr.isV4() ? sw.table->arpEntry_ : sw.table->neighborEntry_;
    bool const vrfExists = sw.vrfIds->vrfHas(key.vrfId);
    // The key of a copy names the destination VRF, so a copy may go while the neighbour remains in
    // the source VRF. Nor is a removal too early once the VRF has lost its id.
    if (vrfExists && neighbors.has({key.vrfId, key.addr, key.intfId})) removedTooEarly.push_back(name(key));
  }
  VrfName vrf(VrfId vrfId) const { return sw.vrfIds->vrf(vrfId).vrfName; }
  String name(Routing::AttachedRouteKey const& key) const {
    return Kuv::format("{} {} {}", vrf(key.vrfId), key.addr, key.intfId);
  }
  // Declared last and so destroyed first, before the lists and tables that the callbacks use.
  std::vector<Kuv::Watch> watches;
};

}  // namespace Arp
