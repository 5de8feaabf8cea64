// Measures how long the proxies take for a request. If only the default route covers the target, each shorter prefix
// has to be looked up. A probe should cost the same however many neighbours the kernel has. It also measures the
// longest turn of the event loop when a duplicate-address proxy ends that has entered 30,000 neighbours.
#include "Arp/input/test/Core.h"
#include "Arp/proxy/test/Bed.h"
#include "bench/Ratio.h"

namespace {
using namespace Arp;

double requests(ProxyArpBed& bed, char const* target) {
  return timeOf([&] {
    for (int i = 0; i < 20'000; ++i) bed.verdict(target);
  });
}

double probes(std::uint32_t known) {
  DadProxyBed bed;
  for (std::uint32_t n = 0; n < known; ++n) bed.learned(DadProxyBed::numbered(n), first);
  return timeOf([&] {
    for (std::uint32_t n = 0; n < 20'000; ++n) bed.taken(second, DadProxyBed::numbered(n % 100));
  });
}

template <class End> double longestTurn(End end) {
  constexpr U32 neighbors = 30'000;
  ConfiguredDadProxyBed bed;
  Input::Core core;
  core.proxy->vrfIs("blue", bed.input);
  bed.enter(neighbors);
  core.create();
  while (!core.ready->ready()) Kuv::activityManager().turn(0);
  auto const known = core.root->readySm()->configPerAfIp6();
  double longest = timeOf([&] { end(bed, core); });
  while (known->vrfHas("blue")) longest = std::max(longest, timeOf([] { Kuv::activityManager().turn(0); }));
  return longest;
}
}  // namespace

int main() {
  Ratios ratios;
  ProxyArpBed bed;
  bed.flags(true, false, true);
  for (int round = 0; round < 7; ++round) {
    ratios.record("ARP request for an address: with only the default route / a host route", requests(bed, "10.200.0.5"),
                  requests(bed, "10.0.1.77"));
    ratios.record("probe for a duplicate address: 100,000 kernel neighbours / 100", probes(100'000), probes(100));
    ratios.record("longest turn / 0.2 s: a DAD proxy with 30,000 neighbours is disabled",
                  longestTurn([](auto& proxy, auto&) { proxy.enabledIs(false); }), 0.2);
    ratios.record("longest turn / 0.2 s: the VRF of this proxy is removed", longestTurn([](auto& proxy, auto& core) {
                    proxy.proxies = {};
                    core.proxy->vrfDel("blue");
                  }),
                  0.2);
  }
}
