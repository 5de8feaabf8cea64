// Measures next hops among thousands of others. A change that affects one of them should cost the same as among a few,
// and a client that writes thousands at once should not hold up the event loop.
#include <malloc.h>

#include "Arp/nexthop/test/Bed.h"
#include "Arp/view/NexthopClients.h"
#include "Quarm/SharedMem.h"
#include "bench/Ratio.h"

namespace {
using namespace MonitoredNexthopAgent;
using Kovnet::U8;

constexpr U32 nexthops = 10'000;
Entry nexthop(U32 number, char const* intf = "Ethernet2") {
  return {Kovnet::IpAddr(Kovnet::Bytes<4>{{10, 1, U8(number >> 8), U8(number)}}), IntfId(intf)};
}
using ClientConfig = Arp::ProactiveArp::ClientConfig;
void request(Ptr<ClientConfig> const& client, U32 count) {
  for (U32 i = 0; i < count; ++i) client->requestIs({nexthop(i), 0});
}

// The neighbour of one next hop is added and removed.
double neighborChanges(U32 others) {
  Blue blue;
  request(blue.client("bfd"), others);
  auto const [addr, intf] = nexthop(others / 2);
  return timeOf([&] {
    for (int i = 0; i < 50'000; ++i) blue.monitors->handleArpOrNeighEntry({Blue::vrfId, addr, intf}, i % 2);
  });
}

// An interface gets and loses its address, while all next hops are on another interface.
double addressChanges(U32 others) {
  Blue blue;
  request(blue.client("bfd"), others);
  auto const intf = blue.ip->ipIntfStatus(IntfId("Ethernet3"));
  Kovnet::IpAddrWithMask const address("10.0.3.1/24");
  return timeOf([&] {
    for (int i = 0; i < 50'000; ++i) intf->activeAddrWithMaskIs(i % 2 ? address : Kovnet::IpAddrWithMask());
  });
}

// The tables of all clients as the agent opens them, and the table of one client as that client opens it.
struct SharedTables {
  Ptr<KuvSharedMem::EntityManager> const ours = Pelmo::make<KuvSharedMem::EntityManager>("/run/nexthops"),
                                         theirs = Pelmo::make<KuvSharedMem::EntityManager>("/run/nexthops");
  Ptr<ClientConfig> const written = table(theirs, "bfd", true);
  SharedTables() { written->requestDelAll(); }

  void mountFor(Blue& blue) const {  // the other clients' tables don't exist
    for (int i = 0; i < clients; ++i)
      blue.clients->clientConfigIs(table(ours, Kuv::stringValue(static_cast<Client>(i)), false));
  }
  static Ptr<ClientConfig> table(auto const& manager, String const& client, bool writes) {
    auto const path = "arp/proactive/config/" + client;
    manager->doMount(path, "Arp::ProactiveArp::ClientConfig", {writes, {}});
    return boost::static_pointer_cast<ClientConfig>(manager->getEntity(path));
  }
};

// A client writes all next hops at once, from another process.
struct Burst {
  double longestTurn = 0, timeToWrite = 0;
  Burst() {
    SharedTables const tables;
    Blue blue;
    tables.mountFor(blue);
    blue.start();
    timeToWrite = timeOf([&] { request(tables.written, nexthops); });
    while (blue.kernel->requests.size() < nexthops)
      longestTurn = std::max(longestTurn, timeOf([] { Kuv::activityManager().pass(0.001); }));
  }
};

// The agent starts, and finds a client's next hops.
double startWith(U32 count) {
  SharedTables const tables;
  request(tables.written, count);
  Blue blue;
  tables.mountFor(blue);
  return timeOf([&] { blue.start(); });
}

double bytesForEachMonitor() {
  Blue blue;
  auto const status = blue.statusOf("blue");
  blue.monitors = nullptr;
  for (U32 i = 0; i < nexthops; ++i) status->nextHopIs(nexthop(i));
  auto const before = mallinfo2().uordblks;
  blue.startMonitors();
  return double(mallinfo2().uordblks - before) / nexthops;
}
}  // namespace

int main() {
  Ratios ratios;
  for (int round = 0; round < 7; ++round) {
    ratios.record("add and remove a neighbour: with 10,000 next hops / with 10", neighborChanges(nexthops),
                  neighborChanges(10));
    ratios.record("change an interface's address: with 10,000 next hops / with none", addressChanges(nexthops),
                  addressChanges(0));
    Burst const burst;
    ratios.record("a client requests 10,000 next hops: longest turn / time to write them", burst.longestTurn,
                  burst.timeToWrite);
    ratios.record("longest turn / 0.2 s: start with 20,000 requested next hops", startWith(20'000), 0.2);
  }
  std::printf("%-72s %8.2f\n", "memory that a monitored next hop takes / size of its entry",
              bytesForEachMonitor() / sizeof(Entry));
}
