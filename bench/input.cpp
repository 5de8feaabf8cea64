// Measures the input pipeline with 100,000 configured neighbours. A change should cost the same as among 1,000, and the
// event loop should keep turning while the pipeline starts. Only its two indexes are each built in a single turn.
#include "Arp/input/test/Core.h"
#include "bench/Ratio.h"

namespace {
using namespace Arp;

constexpr std::uint32_t many = 100'000;

IpGenAddr address(std::uint32_t number) {
  return Kovnet::IpAddr(
      Kovnet::Bytes<4>{{10, std::uint8_t(number >> 16), std::uint8_t(number >> 8), std::uint8_t(number)}});
}
// Only two bytes vary, so MACs repeat after 65,536 neighbours. Within the 20,000 steps of
// changes() they are all different.
EthAddr mac(std::uint32_t number) {
  return EthAddr(Kovnet::Bytes<6>{{2, 0, 0, 0, std::uint8_t(number >> 8), std::uint8_t(number)}});
}
IntfId port(std::uint32_t number) { return IntfId((1ULL << 56) + (std::uint64_t(number) << 28)); }

struct Pipeline : Input::Core {
  // Spreads the neighbours evenly over 100 interfaces of one VRF: number 277 is on port 77. All
  // are configured before start(), so the pipeline finds them when it is created.
  explicit Pipeline(std::uint32_t configured) {
    for (std::uint32_t i = 0; i < 100; ++i) intfs->intfStatusIs(port(i))->vrfIs("red");
    for (std::uint32_t i = 0; i < configured; ++i)
      neighbors->interfaceIs(port(i % 100))->v4NeighborIs(address(i), mac(i));
  }
  // The time of create() isn't in the result, only in what the caller measures around this method.
  double start() {  // returns the longest turn
    double longest = 0;
    create();
    while (!ready->ready()) longest = std::max(longest, timeOf([] { Kuv::activityManager().turn(0); }));
    return longest;
  }
  double changes() {
    root->makeVrf("red", "red");
    auto const key = InputConfigKey{address(77), port(77)};
    auto const intf = neighbors->interface(port(77));
    return timeOf([&] {
      // Waits for each change to arrive at the lookup before making the next, so that no two are
      // merged. Each MAC differs from the one before, so an old result can't end the wait.
      for (std::uint32_t i = 0; i < 20'000; ++i) {
        intf->v4NeighborIs(address(77), mac(i + 1));
        while (root->configLookupHelper()->fromVrfConfigKey("red", key).ethAddr != mac(i + 1))
          Kuv::activityManager().turn(0);
      }
    });
  }
  // Needs a started pipeline, whose configuration it reads. The results go to new, temporary
  // directories, so the pipeline's own indexes aren't touched.
  double indexes() const {  // builds them once more
    auto const sm = root->readySm();
    return timeOf([&] {
      for (auto const& config : {sm->configPerAfIp4(), sm->configPerAfIp6()}) {
        Pelmo::make<Input::AddressIntfsSm>({config, Pelmo::make<Input::AddressIntfsPerAf>(), {}});
      }
    });
  }
};
}  // namespace

int main() {
  Ratios ratios;
  for (int round = 0; round < 7; ++round) {
    Pipeline small(1'000), large(many);
    double longest = 0;
    small.start();
    // Yields two figures at once: the time of the whole start, and through `longest` its longest
    // turn.
    auto const first = timeOf([&] { longest = large.start(); });
    ratios.record("start with 100,000 neighbours: longest turn / whole start", longest, first);
    ratios.record("start with 100,000 neighbours: build the two indexes / longest turn", large.indexes(), longest);
    ratios.record("change a neighbour: among 100,000 / among 1,000", large.changes(), small.changes());
    // Must come after the measurements above, which use the running pipeline. Only the root is
    // dropped, so the next start finds the entries that the first has left.
    large.root.reset();
    ratios.record("start: with 100,000 entries of an earlier run / without any", timeOf([&] { large.start(); }), first);
  }
}
