// Measures costs that should not grow with the switch: those of an interface that changes its VRF, and of a route
// look-up. It also measures the memory that a neighbour takes in the sets.
#include <malloc.h>

#include "Arp/view/IpIntfViewSms.h"
#include "Arp/view/PrefixAddrSet.h"
#include "Arp/view/RouteLookup.h"
#include "bench/Ratio.h"

namespace {
using Kovnet::IntfId, Kovnet::IpAddr, Pelmo::make;

// Only the lower 24 bits of the number fit after the 10; higher ones are dropped.
IpAddr address(std::uint32_t number) {
  return IpAddr(Kovnet::Bytes<4>{{10, std::uint8_t(number >> 16), std::uint8_t(number >> 8), std::uint8_t(number)}});
}
IntfId port(unsigned number) { return IntfId(Kuv::format("Ethernet{}", number)); }

double moves(unsigned interfaces) {
  auto const config = make<Ip::Config>();
  for (unsigned i = 0; i < interfaces; ++i) config->ipIntfConfigIs(port(i))->l3ConfigIs()->vrfIs("red");
  // Nothing reads this variable, but it keeps the state machine alive that has to react to the
  // moves.
  auto const views = make<Arp::IpIntfConfigSm>({.intfConfig = config});
  auto const moved = config->ipIntfConfig(port(interfaces / 2))->l3Config();
  return timeOf([&] {
    // The interface starts in "red" and the first write says "blue", so each of the 50,000 writes
    // is a real change.
    for (int i = 0; i < 50'000; ++i) moved->vrfIs(i % 2 ? "red" : "blue");
  });
}

double lookups(std::uint32_t routes, unsigned vias) {
  auto const table = make<Quarm::Fib::RouteStatus>();
  auto const trie = make<Routing::Trie>();
  for (std::uint32_t i = 0; i < routes; ++i) {
    // Each route covers 16 addresses and borders on the next without overlap. 100,000 of them need
    // 1,600,000 addresses, well within the 24 bits of address().
    Kovnet::Prefix const prefix(address(i << 4), 28);
    table->routeIs({prefix, 1, Routing::Fib::RouteType::forward, 0});
    trie->routeIs(prefix);
  }
  Quarm::FibGen::Fec fec{1, {}};
  for (unsigned i = 0; i < vias; ++i) fec.via.push_back({address(i), port(i)});
  auto const fecs = make<Arp::ForwardingStatus>();
  fecs->fecDirectIs(fec);
  return timeOf([&] {
    for (std::uint32_t i = 0; i < 100'000; ++i) {
      // The factor has no common divisor with 100 or 100,000, so the look-ups jump about and still
      // reach all routes. With 100 routes, the second look-up goes to route 19, as 7919 % 100 is
      // 19, and asks for 10.0.1.48.
      auto const match = trie->longestMatch(Kovnet::Prefix(address(i * 7919 % routes << 4), 32));
      // All routes have FEC 1, so an id of zero means that the look-up missed. The check also
      // makes the result count.
      if (!Arp::getRouteAndFecInfoWoAdjToPrefix(match, *table, *fecs, *trie).route.fecId.id()) std::abort();
    }
  });
}

double bytesForEachNeighbor() {
  constexpr std::uint32_t neighbors = 262'144;
  auto const set = make<Arp::PrefixAddrSet>();
  // The empty set is allocated before this reading, so only what the neighbours add is counted,
  // including the set's own bookkeeping.
  auto const before = mallinfo2().uordblks;
  for (std::uint32_t i = 0; i < neighbors; ++i) set->addrsPerPrefixIs(address(i))->intfsPerPrefixIs(port(1));
  return double(mallinfo2().uordblks - before) / neighbors;
}
}  // namespace

int main() {
  Ratios ratios;
  for (int round = 0; round < 7; ++round) {
    ratios.record("move an interface to another VRF: among 10,000 / among 10", moves(10'000), moves(10));
    // One base for both ratios: against it, the first changes only the number of routes and the
    // second only the number of vias.
    auto const plain = lookups(100, 1);
    ratios.record("look up a route: among 100,000 / among 100", lookups(100'000, 1), plain);
    ratios.record("look up a route: with 64 vias / with one", lookups(100, 64), plain);
  }
  std::printf("%-72s %8.2f\n", "memory that a neighbour takes in the sets / its address and interface",
              bytesForEachNeighbor() / (sizeof(Kovnet::IpGenAddr) + sizeof(IntfId)));
}
