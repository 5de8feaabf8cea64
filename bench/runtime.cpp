// Measures what change notifications cost: writes to an attribute, compared with plain stores, and an ordered
// collection that is watched and walked, compared with std::map.
#include <atomic>
#include <map>

#include "Kuv/StateMachine.h"
#include "bench/Ratio.h"

namespace {

struct Port : Kuv::Entity {
  KUV_ATTRIBUTE(std::uint32_t, speed)
  KUV_MAP(std::uint32_t, std::uint64_t, counter)
};

// The handler only counts, so the figure for a watched write is close to the bare price of
// delivering a notification. Both notifications lead to the same counter.
struct Watcher : Kuv::StateMachine {
  struct Inputs {
    Kuv::Ptr<Port const> port;
    bool operator==(Inputs const&) const = default;
  } in;
  std::uint64_t calls = 0;
  explicit Watcher(Inputs inputs) : in(std::move(inputs)) {
    watch(in.port, &Port::speedChanged, &Watcher::handle);
    watch(in.port, &Port::counterChanged, &Watcher::handle);
  }
  void handle() { ++calls; }
};

}  // namespace

int main() {
  constexpr std::uint32_t writes = 10'000'000, entries = 300'000;
  Ratios ratios;
  std::atomic<std::uint64_t> sum = 0;
  for (int round = 0; round < 7; ++round) {
    // The watcher gets only one of the two ports. It has to live to the end of the round, or the
    // writes to the watched port would notify nobody.
    auto const quiet = Pelmo::make<Port>(), port = Pelmo::make<Port>();
    auto const watcher = Pelmo::make<Watcher>(Watcher::Inputs{port});
    // Being volatile, it must take all ten million stores. Otherwise the compiler could keep just
    // the last one, and the time that both ratios divide by would shrink to almost nothing.
    std::uint32_t volatile plain = 0;
    auto const store = timeOf([&] {
      for (std::uint32_t i = 1; i <= writes; ++i) plain = i;
    });
    ratios.record("write without watchers / plain store", timeOf([&] {
                    for (std::uint32_t i = 1; i <= writes; ++i) quiet->speedIs(i);
                  }),
                  store);
    ratios.record("write with one watcher / plain store", timeOf([&] {
                    for (std::uint32_t i = 1; i <= writes; ++i) port->speedIs(i);
                  }),
                  store);

    std::map<std::uint32_t, std::uint64_t> map;
    auto const insert = [](auto put) {
      return timeOf([&] {
        // The factor is odd, so the product modulo 2^32 gives 300,000 different keys, and in
        // scattered order: 0, 2654435761, 1013904226 and so on. Both containers get the same
        // sequence.
        for (std::uint32_t i = 0; i < entries; ++i) put(i * 2654435761U, i + 1);
      });
    };
    ratios.record("insert into a watched collection / std::map",
                  insert([&](std::uint32_t key, std::uint64_t value) { port->counterIs(key, value); }),
                  insert([&](std::uint32_t key, std::uint64_t value) { map[key] = value; }));
    ratios.record("walk of a collection / std::map", timeOf([&] {
                    // Adding to the atomic sum keeps this walk from being optimized away. The walk
                    // of the map pays the same price for each element.
                    for (auto const& [key, value] : port->counter()) sum += value;
                  }),
                  timeOf([&] {
                    for (auto const& [key, value] : map) sum += value;
                  }));
  }
}
