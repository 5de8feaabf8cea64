// Changes routes, links, device names, configuration and kernel neighbours at random, and restarts the manager in
// between. Once everything has settled, the neighbour table and the kernel must match a plain function of the inputs
// (World). In half of the runs, long work is done in slices of one item, so that changes can come between any two
// items.
#include <algorithm>
#include <random>

#include "Arp/manager/test/Bed.h"
#include "Kovkit/test/Slices.h"

namespace Arp {
namespace {

struct World {
  struct Configured {
    String mac;
    ArpSource source;
  };
  std::map<String, std::set<IntfId>> routes;                   // by prefix
  std::map<std::pair<String, IntfId>, Configured> configured;  // empty interface: on all of its route's interfaces
  std::map<std::pair<String, IntfId>, String> learned;         // MAC in the kernel
  std::set<IntfId> up{e1, e2};

  bool covers(String const& addr, IntfId intfId) const {
    std::set<IntfId> const* intfs = nullptr;
    int longest = -1;
    for (auto const& [prefix, on] : routes) {
      IpGenPrefix const route(prefix);
      if (!route.contains(IpGenAddr(addr)) || route.len() <= longest) continue;
      longest = route.len();
      intfs = &on;
    }
    return intfs && intfs->contains(intfId);
  }
  Configured const* configuredOn(String const& addr, IntfId intfId) const {
    for (auto const& key : {std::pair(addr, intfId), std::pair(addr, IntfId())}) {
      if (auto const found = configured.find(key); found != configured.end()) return &found->second;
    }
    return nullptr;
  }
  Bed::Lines published() const {
    Bed::Lines lines;
    for (auto const& [key, mac] : learned) {
      auto const& [addr, intfId] = key;
      if (covers(addr, intfId)) lines.push_back(Kuv::format("{} {} {} learned 1", addr, intfId, mac));
    }
    for (auto const* addr : {"10.1.0.7", "10.1.1.7", "10.1.1.8"}) {
      for (auto const intfId : up) {
        auto const* const entry = configuredOn(addr, intfId);
        if (entry && covers(addr, intfId))
          lines.push_back(Kuv::format("{} {} {} static {}", addr, intfId, entry->mac, entry->source));
      }
    }
    std::sort(lines.begin(), lines.end());
    return lines;
  }
};

struct Random : testing::TestWithParam<unsigned> {
  Ptr<Bed> const bed = Pelmo::make<Bed>();
  World world;
  std::mt19937 random{GetParam()};
  std::vector<String> done;
  std::map<String, String> announcedRoutes;  // the route of a neighbour's last event, by "address interface"
  Kovkit::SlicesOfOne const slices{GetParam() % 2 == 1};

  std::size_t upTo(std::size_t count) { return random() % count; }
  template <class T, std::size_t n> T any(T const (&all)[n]) { return all[upTo(n)]; }
  String mac() { return Kuv::format("02:00:00:00:00:{}", 10 + upTo(80)); }
  IntfId intf() { return upTo(2) ? e1 : e2; }

  void changeRoute() {
    auto const prefix = any<String>({"10.1.0.0/16", "10.1.1.0/24", "10.1.1.0/28"});
    std::set<IntfId> on;
    if (upTo(3)) on.insert(intf());
    if (upTo(2)) on.insert(intf());
    if (on.empty()) {
      world.routes.erase(prefix);
      bed->routeDel(prefix);
    } else {
      world.routes[prefix] = on;
      bed->routeIs(prefix, {on.begin(), on.end()});
    }
    done.push_back(Kuv::format("route {} on {} interfaces", prefix, on.size()));
  }
  void changeConfig() {
    auto const addr = any<String>({"10.1.0.7", "10.1.1.7", "10.1.1.8"});
    IntfId const intfId = addr == "10.1.1.8" ? IntfId() : intf();
    if (upTo(3)) {
      World::Configured const entry{mac(), ArpSource(U8(40 + upTo(3)))};
      world.configured[{addr, intfId}] = entry;
      bed->configure(addr, intfId, entry.mac, entry.source);
    } else {
      world.configured.erase({addr, intfId});
      bed->unconfigure(addr, intfId);
    }
    done.push_back(Kuv::format("config {} {}", addr, intfId));
  }
  void changeKernel() {
    auto const intfId = intf();
    if (!world.up.contains(intfId)) return;
    auto const device = " dev " + intfId.stringValue();
    auto const learned = any<String>({"10.1.0.3", "10.1.1.3", "10.1.1.99"});
    if (upTo(3)) {
      auto const mac = world.learned[{learned, intfId}] = this->mac();
      bed->blue.ip("neigh replace " + learned + " lladdr " + mac + device + " nud reachable");
    } else if (world.learned.erase({learned, intfId})) {
      bed->blue.ip("neigh del " + learned + device);
    }
    // Another process changes a configured neighbour.
    if (auto const* addr = "10.1.1.7"; world.configuredOn(addr, intfId) && world.covers(addr, intfId))
      bed->blue.ip(String("neigh replace ") + addr + " lladdr " + mac() + device + (upTo(2) ? " nud reachable" : ""));
    done.push_back("kernel" + device);
  }
  void changeLink() {
    auto const intfId = intf();
    bool const up = world.up.erase(intfId) == 0;
    if (up) world.up.insert(intfId);
    std::erase_if(world.learned, [&](auto const& each) { return each.first.second == intfId; });
    bed->blue.ip("link set " + intfId.stringValue() + (up ? " up" : " down"));
    done.push_back(Kuv::format("link {} up {}", intfId, up));
  }
  // The two devices swap their names, and the kernel's neighbours stay with the devices.
  void swapNames() {
    auto const rename = [&](IntfId intfId, char const* from, char const* to) {
      if (!bed->blue.rename(from, to))
        std::erase_if(world.learned, [&](auto const& each) { return each.first.second == intfId; });
    };
    rename(e1, "Ethernet1", "other");
    if (upTo(2)) Kuv::activityManager().turn(0);
    rename(e2, "Ethernet2", "Ethernet1");
    rename(e1, "other", "Ethernet2");
    auto const other = [](IntfId intfId) { return intfId == e1 ? e2 : e1; };
    std::map<std::pair<String, IntfId>, String> learned;
    for (auto const& [key, mac] : world.learned) learned[{key.first, other(key.second)}] = mac;
    world.learned = learned;
    if (world.up.size() == 1) world.up = {other(*world.up.begin())};
    done.push_back("swap names");
  }
  // Once everything has settled, the last event of each neighbour must name the route that covers it.
  void checkEvents() {
    for (auto const& event : bed->takeEvents()) {
      auto const route = event.rfind(' ');
      auto const neighbor = event.substr(2, route - 2);
      event[0] == '+' ? void(announcedRoutes[neighbor] = event.substr(route + 1))
                      : void(announcedRoutes.erase(neighbor));
    }
    for (auto const& [neighbor, prefix] : announcedRoutes) {
      IpGenAddr const addr(neighbor.substr(0, neighbor.find(' ')));
      EXPECT_EQ(IpGenPrefix(prefix), bed->trie()->longestMatch(IpGenPrefix(addr)))
          << neighbor << " after " << testing::PrintToString(done);
    }
  }
  // Leaves out neighbours on links that are down. There the kernel may have permanent neighbours or not: it accepts
  // them, but deletes them when the link goes down.
  Bed::Lines published() const {
    auto lines = bed->published();
    std::erase_if(lines, [&](String const& line) {
      auto const down = [&](IntfId intfId) {
        return !world.up.contains(intfId) && line.find(intfId.stringValue()) != String::npos;
      };
      return down(e1) || down(e2);
    });
    return lines;
  }
  void restart() {
    bed->endManagers();
    bed->takeEvents();
    announcedRoutes.clear();  // the next manager doesn't have to report all neighbours again
    if (upTo(2)) changeRoute();
    if (upTo(2)) changeConfig();
    if (upTo(2)) changeKernel();
    bed->startActive();
    done.push_back("restart");
  }
};

TEST_P(Random, TableAndKernelMatchTheInputs) {
  bed->cable("Ethernet1", "10.1.0.1/24");
  bed->cable("Ethernet2", "10.1.1.1/24");
  bed->startActive();
  for (int round = 0; round < 40; ++round) {
    done.clear();
    for (auto changes = 1 + upTo(6); changes > 0; --changes) {
      switch (upTo(12)) {
        case 0: restart(); break;
        case 1: upTo(3) ? changeLink() : swapNames(); break;
        case 2:
        case 3:
        case 4: changeRoute(); break;
        case 5:
        case 6:
        case 7: changeConfig(); break;
        default: changeKernel();
      }
      if (upTo(2)) Kuv::activityManager().turn(0);
    }
    auto const wanted = world.published();
    ASSERT_TRUE(eventually([&] { return pass(0.5), published() == wanted; }))
        << "round " << round << " after " << testing::PrintToString(done) << "\nis     "
        << testing::PrintToString(published()) << "\nwanted " << testing::PrintToString(wanted) << "\nkernel\n"
        << bed->blue.ip("-4 neigh");

    // A minute later, the kernel must have no neighbours left that no route covers, and the manager must send no more
    // requests.
    pass(70);
    std::erase_if(world.learned, [&](auto const& each) { return !world.covers(each.first.first, each.first.second); });
    ASSERT_TRUE(eventually([&] {
      auto const& rows = bed->neighborRoot()->in.kniArpStatus->arpEntry();
      return rows.size() == bed->published().size();
    })) << "round "
        << round << " after " << testing::PrintToString(done) << "\n"
        << bed->blue.ip("-4 neigh");
    ASSERT_TRUE(eventually([&] {
      int const kernelCalls = bed->caller->adds + bed->caller->deletes;
      pass(100);
      return bed->caller->adds + bed->caller->deletes == kernelCalls;
    })) << testing::PrintToString(done);
    checkEvents();
  }
}
INSTANTIATE_TEST_SUITE_P(Seeds, Random, testing::Values(1u, 2u, 3u, 4u, 5u, 6u, 11u));

}  // namespace
}  // namespace Arp
