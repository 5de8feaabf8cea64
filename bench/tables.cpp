// Measures what tables in shared memory cost. 262,144 neighbours in "arp/status" are compared with the same ones in a
// hash map of this process. For a FIB of 1,000,000 routes, a trie that looks up the routes in the table is compared
// with one that copies them. It also measures how long the FIB's first watcher holds up the event loop.
//
// Every figure is a ratio within one round, and the median of the rounds is printed. The other processes are forked
// from this one before it runs the event loop.
#include <sys/mman.h>
#include <sys/wait.h>
#include <unistd.h>

#include <algorithm>
#include <atomic>
#include <chrono>
#include <cstdio>
#include <cstring>
#include <filesystem>
#include <functional>
#include <random>
#include <unordered_map>

#include "Model/ArpTable.h"
#include "Model/MountedTable.h"
#include "Model/Routing.h"
#include "Quarm/SharedMem.h"
#include "bench/Ratio.h"

namespace {
using Arp::Table::ArpEntry, Arp::Table::ArpKey, Arp::Table::Status;
using Pelmo::Ptr, Pelmo::String;

// The row number must fit into the last three bytes of an address, see entries(). 262,144 is 2^18,
// so it does.
constexpr std::uint32_t rows = 262'144;
constexpr int rounds = 7;

struct Hash {
  std::size_t operator()(ArpKey const& key) const {
    std::uint32_t address;
    auto const v4 = key.addr.v4Addr();
    // The bytes are taken in the order of the host. That is enough for a hash, which only has to
    // give equal keys equal values within this process.
    std::memcpy(&address, v4.b.data(), sizeof address);
    // The multiplication carries the differences between low bits upwards, and the shift keeps the
    // upper half of the 64-bit product, where they have mixed.
    return (address ^ key.intfId.value() << 32 ^ key.vrfId.value) * 0x9E3779B97F4A7C15U >> 32;
  }
};
using Map = std::unordered_map<ArpKey, ArpEntry, Hash>;
using Entries = std::vector<ArpEntry>;

Entries entries(std::uint8_t version) {
  Entries all(rows);
  for (std::uint32_t i = 0; i < rows; ++i) {
    Kovnet::IpAddr addr;
    addr.b = {10, static_cast<std::uint8_t>(i >> 16), static_cast<std::uint8_t>(i >> 8), static_cast<std::uint8_t>(i)};
    all[i].key = {0, addr, Kovnet::IntfId(1 + i % 64)};
    all[i].ethAddr.b = {2, version, addr.b[0], addr.b[1], addr.b[2], addr.b[3]};
  }
  std::shuffle(all.begin(), all.end(), std::mt19937(version));
  return all;
}

// main() sets this before the first measurement; record() and Fib::measure() use it unchecked.
Ratios* ratios;
void record(char const* what, double time, double against) { ratios->record(what, time, against); }

std::atomic<std::uint64_t> sum = 0;  // keeps the compiler from leaving out the reads

// The bytes are added up in a local variable and reach the atomic once, so that its cost isn't
// part of each look-up.
void lookUpAll(Status const& table, Entries const& all) {
  std::uint64_t found = 0;
  for (auto const& entry : all) found += table.arpEntry(entry.key).ethAddr.b[5];
  sum += found;
}
void walkAll(Status const& table) {
  std::uint64_t found = 0;
  for (auto const& [key, entry] : table.arpEntry()) found += entry.ethAddr.b[5];
  sum += found;
}

// The results of the other processes.
struct Reports {
  // main() places this struct in memory that is shared across fork(), so the parent sees what a
  // child stores here.
  std::atomic<double> lookUp{0}, walk{0};
  std::atomic<std::uint32_t> notified{0};
  std::atomic<bool> ready{false};
};

// Only the parent returns from here. The child leaves through _exit(), which runs no destructors
// of the objects it has inherited and doesn't flush stdio buffers, whose contents would otherwise
// be printed twice.
template <class Run> pid_t forked(Run run) {
  pid_t const id = fork();
  if (id) return id;
  run();
  _exit(0);
}

// Reads the table as another process does.
void readElsewhere(String const& file, Entries const& all, Reports& reports) {
  auto const table = Pelmo::make<Status>();
  // The child opens the file itself instead of using the parent's table, which it has inherited.
  // Attaching isn't part of the measured times.
  table->arpEntry_.attach(file);
  reports.lookUp = timeOf([&] { lookUpAll(*table, all); });
  reports.walk = timeOf([&] { walkAll(*table); });
}

// Counts the rows of this version of which it has been notified.
void watchElsewhere(String const& directory, std::uint8_t version, Reports& reports) {
  auto const manager = Pelmo::make<KuvSharedMem::EntityManager>(directory);
  manager->doMount("arp/status", "Arp::Table::Status", {});
  auto const table = boost::dynamic_pointer_cast<Status>(manager->getEntity("arp/status"));
  // A row may be notified more than once. It counts the first time only, so the count reaches the
  // number of rows when the last one has been seen.
  std::vector<bool> known(rows);
  auto const watch = table->arpEntryChanged().watch([&](ArpKey const& key) {
    auto const mac = table->arpEntry(key).ethAddr.b;
    // Puts the row number together again: for a MAC that ends in 01:11:70 it is 70,000.
    auto const number = mac[3] << 16 | mac[4] << 8 | mac[5];
    if (mac[1] != version || known[number]) return;
    known[number] = true;
    ++reports.notified;
  });
  // This must follow the registration of the watch, because the parent starts to replace rows as
  // soon as it sees the flag.
  reports.ready = true;
  while (reports.notified < rows) Kuv::activityManager().turn();
}

// The steps build on each other: the table and the map are filled with the first version, get the
// second, and are read in the order of the third, which is also what the watching process waits
// for. Deletion comes last. The three versions are made once and shared by all rounds.
void round(String const& directory, Reports& reports) {
  static Entries const first = entries(1), second = entries(2), third = entries(3);
  // watchElsewhere() finds the same file by mounting "arp/status", so this name has to agree with
  // that path.
  String const file = directory + "/arp+status.arpEntry";
  auto table = Pelmo::make<Status>();
  table->arpEntry_.create(file, rows);
  Map map;
  auto const write = [&](Entries const& all) {
    return timeOf([&] {
      for (auto const& entry : all) table->arpEntryIs(entry);
    });
  };
  auto const fill = [&](Entries const& all) {
    return timeOf([&] {
      for (auto const& entry : all) map[entry.key] = entry;
    });
  };

  record("neighbour table / hash map: insert", write(first), fill(first));
  // This time is used twice: against the hash map, and as the base for replacing with a watcher in
  // another process.
  auto const replacing = write(second);
  record("neighbour table / hash map: replace", replacing, fill(second));

  std::uint64_t found = 0;
  auto const lookUp = timeOf([&] {
    // The result of find() needs no check, since each version has the same keys.
    for (auto const& entry : third) found += map.find(entry.key)->second.ethAddr.b[5];
  });
  auto const walk = timeOf([&] {
    for (auto const& [key, entry] : map) found += entry.ethAddr.b[5];
  });
  sum += found;
  record("neighbour table / hash map: look up at random", timeOf([&] { lookUpAll(*table, third); }), lookUp);
  auto const walkHere = timeOf([&] { walkAll(*table); });
  record("neighbour table / hash map: walk", walkHere, walk);
  // The child has to end before its two times are read from the shared memory.
  waitpid(forked([&] { readElsewhere(file, third, reports); }), nullptr, 0);
  record("neighbour table / hash map: look up at random, second process", reports.lookUp, lookUp);
  record("neighbour table / hash map: walk, second process", reports.walk, walk);

  // Both are left over from the round before. They are reset before the fork: with the old count
  // the new watcher would leave its loop at once.
  reports.notified = 0;
  reports.ready = false;
  auto const watcher = forked([&] { watchElsewhere(directory, 3, reports); });
  while (!reports.ready && waitpid(watcher, nullptr, WNOHANG) == 0) usleep(100);
  record("replace all rows until another process has seen it / replace them", timeOf([&] {
           for (std::size_t i = 0; i < third.size(); ++i) {
             table->arpEntryIs(third[i]);
             if (i % 1000 == 999) table->arpEntry_.ring();  // as at the end of a turn
           }
           // The ring in the loop last comes after row 261,999. This one announces the remaining
           // 144 rows, without which the watcher would not finish.
           table->arpEntry_.ring();
           // The watcher exits when it has seen all rows of the third version, so waiting for its
           // end within the measured time includes the delivery.
           waitpid(watcher, nullptr, 0);
         }),
         replacing);

  // The old writer gives up the table before the next one opens the same file. The rows stay in
  // it, and the deletions below go through the new writer.
  table->arpEntry_.resign();
  auto const next = Pelmo::make<Status>();
  record("open the table as its next writer / walk it", timeOf([&] { next->arpEntry_.create(file, rows); }), walkHere);
  table = next;
  auto const removing = timeOf([&] {
    for (auto const& entry : second) table->arpEntryDel(entry.key);
  });
  record("neighbour table / hash map: delete", removing, timeOf([&] {
           for (auto const& entry : second) map.erase(entry.key);
         }));
}

// ---- a FIB

struct V4 {
  using Status = Quarm::Fib::RouteStatus;
  using Trie = Routing::Trie;
  using Builder = Routing::TrieBuilder;
  static constexpr char const* name = "IPv4";
  // A length is drawn evenly from these 16 places, so repeating one gives it weight: 5 of 16
  // routes, about 31 percent, are /24.
  static constexpr std::uint8_t lengths[] = {24, 24, 24, 24, 24, 23, 22, 22, 21, 20, 19, 18, 17, 16, 14, 32};
};
struct V6 {
  using Status = Quarm::Fib6::RouteStatus;
  using Trie = Routing6::Trie;
  using Builder = Routing6::TrieBuilder;
  static constexpr char const* name = "IPv6";
  static constexpr std::uint8_t lengths[] = {48, 48, 48, 48, 48, 47, 46, 44, 44, 40, 36, 33, 32, 32, 64, 128};
};

template <class Family> struct Fib {
  using Prefix = decltype(std::declval<typename Family::Trie>().changedRoute());
  static constexpr char const* path = "routing/status";
  static constexpr std::size_t routes = 1'000'000, lookUps = 200'000;

  explicit Fib(String const& directory) : directory(directory) {
    // The fixed seed gives every run the same routes and look-ups.
    std::mt19937_64 random(1);
    while (all.size() < routes) {
      auto address = Prefix().addr();
      for (auto& byte : address.b) byte = static_cast<std::uint8_t>(random());
      all.emplace_back(address, Family::lengths[random() % std::size(Family::lengths)]);
      // The first 200,000 addresses are looked up at full length. Each comes from a route in the
      // table, so each look-up has a match.
      if (all.size() <= lookUps) lookedUp.emplace_back(address, address.width());
    }
    std::shuffle(lookedUp.begin(), lookedUp.end(), random);
  }

  // The range must lie within the 200,000 prepared look-ups; nothing checks it. Adding up the
  // matched lengths keeps the look-ups from being optimized away.
  double lookUp(typename Family::Trie const& trie, std::size_t from = 0, std::size_t count = lookUps) const {
    std::uint64_t found = 0;
    auto const time = timeOf([&] {
      for (auto at = from; at < from + count; ++at) found += trie.longestMatch(lookedUp[at]).len();
    });
    sum += found;
    return time;
  }

  // Measures the trie over the mounted table. A pass over the routes finds out which prefix lengths exist. Until it has
  // ended, a look-up tries all lengths.
  void measure(Ptr<KuvSharedMem::EntityManager> const& manager, char const* whose, double copying,
               double copied) const {
    auto const record = [&](char const* what, double time, double against) {
      ratios->record(Kuv::format("{} trie {}: {}", Family::name, whose, what), time, against);
    };
    constexpr std::size_t share = 100;
    Model::MountedTable<typename Family::Status> const table(manager, path);
    auto const trie = Pelmo::make<typename Family::Trie>();
    Ptr<typename Family::Builder> builder;
    auto const beginning = timeOf([&] { builder = Pelmo::make<typename Family::Builder>({table(), trie}); });
    // This local variable is a time, and hides the member of the same name that holds the routes.
    auto longest = beginning, all = beginning;
    // Only 2,000 look-ups are made here, before the event loop has had a turn. Their time is
    // multiplied by 100 to compare with 200,000 in the copy.
    record("first look-ups / look-ups in a copied trie", share * lookUp(*trie, 0, lookUps / share), copied);
    for (std::size_t at = 0; at < lookUps;) {  // for a hundredth of a second in each turn
      double slice = 0;
      // The clock is checked after every 100 look-ups. 200,000 is a multiple of that, so the last
      // share ends exactly at the end.
      for (; slice < 0.01 && at < lookUps; at += share) slice += lookUp(*trie, at, share);
      auto const turn = timeOf([] { Kuv::activityManager().turn(0); });
      // Only the turns count here, not the look-ups between them, which stand for other work of
      // the process.
      longest = std::max(longest, turn);
      all += slice + turn;
    }
    // Both sides cover the whole way from having no trie to 200,000 answers.
    record("start and look-ups / copy and look-ups", all, copying + copied);
    record("look-ups / look-ups in a copied trie", lookUp(*trie), copied);
    record("longest turn / 0.2 s", longest, 0.2);
  }

  void round() const {
    auto const copy = Pelmo::make<typename Family::Trie>();
    auto const copying = timeOf([&] {
      for (auto const& route : all) copy->routeIs(route);
    });
    auto const copied = lookUp(*copy);
    auto const ours = Pelmo::make<KuvSharedMem::EntityManager>(directory);
    auto const theirs = Pelmo::make<KuvSharedMem::EntityManager>(directory);
    // The writer's table stays open while both tries are measured. The reader has its own manager
    // for the same directory, but runs in this process.
    Model::WrittenTable<typename Family::Status> const written(ours, path);
    for (auto const& route : all) written->routeIs({route, {}});
    measure(ours, "in the writer", copying, copied);
    measure(theirs, "in a reader", copying, copied);
  }

  String const directory;
  std::vector<Prefix> all, lookedUp;
};

template <class Family> void measureFib(String const& directory) {
  Fib<Family> const fib(directory);
  for (int i = 0; i < 3; ++i) {
    std::filesystem::create_directory(directory);
    fib.round();
    std::filesystem::remove_all(directory);
  }
}
}  // namespace

int main() {
  Ratios all;
  ratios = &all;
  // The files lie in memory, so no disk is measured. The process number keeps runs at the same
  // time apart.
  String const directory = "/dev/shm/tables." + std::to_string(getpid());
  // With a private mapping, the children would write their results into copies of their own.
  auto* const memory = mmap(nullptr, sizeof(Reports), PROT_READ | PROT_WRITE, MAP_SHARED | MAP_ANONYMOUS, -1, 0);
  auto& reports = *new (memory) Reports();
  for (int i = 0; i < rounds; ++i) {
    std::filesystem::create_directory(directory);
    round(directory, reports);
    std::filesystem::remove_all(directory);
  }
  // The FIB comes after the neighbour rounds because it runs the event loop in this process, and
  // those rounds fork.
  measureFib<V4>(directory);
  measureFib<V6>(directory);
}
