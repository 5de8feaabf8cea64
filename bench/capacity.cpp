// Measures what interfaces with a capacity limit cost: a learned neighbour with 1,000 such interfaces, compared with
// none, and loading the neighbours of one interface from a full table, compared with a plain walk over the table.
#include "AgentBase/Log.h"
#include "Arp/capacity/CacheCapacitySm.h"
#include "bench/Ratio.h"

namespace {
using namespace Arp;
using namespace Arp::CacheCapacity;

// The number of rows is also the capacity of each limited interface, so no limit is ever exceeded
// here.
constexpr unsigned rows = 262'144, interfaces = 1'000;

IpGenAddr address(unsigned i) { return Kovnet::IpAddr(Kovnet::Bytes<4>{{10, U8(i >> 16), U8(i >> 8), U8(i)}}); }
IntfId interface(unsigned i) { return IntfId("Ethernet" + std::to_string(1 + i)); }

struct Fixture {
  // Limits come first and the VRF after them. The work this causes is finished before the
  // constructor returns, so it isn't part of a later measurement.
  explicit Fixture(unsigned limited) {
    for (unsigned i = 0; i < limited; ++i) limit(i);
    auto const devices = Pelmo::make<Interface::DeviceIntfStatusDir>();
    sm->handleVrfAdd(1, {Pelmo::make<NetlinkSocket>(), devices, Pelmo::make<MonitoredNexthop::Status>()});
    settle();
  }
  void limit(unsigned i) {
    l3->intfStatusIs(interface(i))->vrfIdIs(1);
    config->arpIntfConfigIs("Ethernet" + std::to_string(1 + i))->arpCacheCapacityIs(ArpCacheCapacity{rows});
  }
  // There is no signal for the end of the work, so the turns are timed. Three turns in a row below
  // 10 µs count as the end. A longer one starts the count again: after two short turns and one of
  // 50 µs, three more short ones are needed.
  double settle() {  // returns the longest turn
    double longest = 0;
    for (int quiet = 0; quiet < 3;) {
      auto const time = timeOf([] { Kuv::activityManager().turn(0); });
      longest = std::max(longest, time);
      quiet = time < 1e-5 ? quiet + 1 : 0;
    }
    return longest;
  }
  // Adds 100 neighbours to each of the first 100 interfaces. Settling is included, so that work
  // put off to later turns counts too.
  double learn() {
    return timeOf([&] {
      for (unsigned i = 0; i < 10'000; ++i) table->arpEntryIs({{1, address(i), interface(i % 100)}, {}, false, 1});
      settle();
    });
  }
  Ptr<Config> const config = Pelmo::make<Config>();
  Ptr<Table::Status> const table = Pelmo::make<Table::Status>("arp/status");
  Ptr<L3::Intf::StatusDir> const l3 = Pelmo::make<L3::Intf::StatusDir>();
  Ptr<StatusDir> const status = Pelmo::make<StatusDir>();
  // Declared last, because its inputs are the members above, which must be initialized before it.
  Ptr<CacheCapacitySm> const sm = Pelmo::make<CacheCapacitySm>(CacheCapacitySm::Inputs{config, table, l3, status});
};
}  // namespace

int main() {
  // Discards log messages, so that printing them doesn't distort the times.
  Kuv::logSinkIs([](int, std::string_view) {});
  Ratios ratios;
  for (int round = 0; round < 3; ++round) {
    double const none = Fixture(0).learn();
    ratios.record("learn a neighbour: with limits on 1,000 interfaces / with none", Fixture(interfaces).learn(), none);

    // Begins without limits. The limit set below then makes the state machine find the 2,622
    // neighbours of the first interface in a table that is already full.
    Fixture full(0);
    for (unsigned i = 0; i < rows; ++i) full.table->arpEntryIs({{1, address(i), interface(i % 100)}, {}, false, 1});
    std::size_t walked = 0;
    double const walk = timeOf([&] {
      for (auto const& [key, entry] : full.table->arpEntry()) walked += entry.isStatic + 1;
    });
    double longest = 0;
    double const load = timeOf([&] {
      full.limit(0);
      longest = full.settle();
    });
    ratios.record("count an interface's neighbours among 262,144 / walk the table", load, walk);
    ratios.record("count an interface's neighbours: longest turn / whole time", longest, load);
  }
}
