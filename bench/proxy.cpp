// Requests that the proxies judge: one for a target that only the default route covers costs a look at each shorter
// prefix, and a probe costs the same however many neighbours the kernel has.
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
}  // namespace

int main() {
  Ratios ratios;
  ProxyArpBed bed;
  bed.flags(true, false, true);
  for (int round = 0; round < 7; ++round) {
    ratios.record("a request that only the default route covers / one with a host route", requests(bed, "10.200.0.5"),
                  requests(bed, "10.0.1.77"));
    ratios.record("a probe beside 100,000 kernel neighbours / beside 100", probes(100'000), probes(100));
  }
}
