// What a table in shared memory costs: 262,144 neighbours in "arp/status", against the same ones in an in-process hash
// map.
//
// Every figure is a ratio within one round, and the median of the rounds is shown. The other processes are forked from
// this one, which itself never turns the loop.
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
#include "Quarm/SharedMem.h"

namespace {
using Arp::Table::ArpEntry, Arp::Table::ArpKey, Arp::Table::Status;
using Pelmo::Ptr, Pelmo::String;

constexpr std::uint32_t rows = 262'144;
constexpr int rounds = 7;

struct Hash {
  std::size_t operator()(ArpKey const& key) const {
    std::uint32_t address;
    auto const v4 = key.addr.v4Addr();
    std::memcpy(&address, v4.b.data(), sizeof address);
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

double timeOf(std::function<void()> const& work) {
  auto const start = std::chrono::steady_clock::now();
  work();
  return std::chrono::duration<double>(std::chrono::steady_clock::now() - start).count();
}

struct Result {
  char const* what;
  std::vector<double> ratios, times;
};
std::vector<Result> results;

void record(char const* what, double table, double against) {
  auto known = std::find_if(results.begin(), results.end(), [&](auto const& result) { return result.what == what; });
  if (known == results.end()) known = results.insert(known, Result{what, {}, {}});
  known->ratios.push_back(table / against);
  known->times.push_back(table);
}

double median(std::vector<double> all) {
  std::nth_element(all.begin(), all.begin() + all.size() / 2, all.end());
  return all[all.size() / 2];
}

std::atomic<std::uint64_t> sum = 0;  // what is read must not be left out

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

// What the other processes tell.
struct Reports {
  std::atomic<double> lookUp{0}, walk{0};
  std::atomic<std::uint32_t> told{0};
  std::atomic<bool> ready{false};
};

template <class Run> pid_t another(Run run) {
  pid_t const id = fork();
  if (id) return id;
  run();
  _exit(0);
}

// Reads the table as another process does.
void readElsewhere(String const& file, Entries const& all, Reports& reports) {
  auto const table = Pelmo::make<Status>();
  table->arpEntry_.attach(file);
  reports.lookUp = timeOf([&] { lookUpAll(*table, all); });
  reports.walk = timeOf([&] { walkAll(*table); });
}

// Counts the rows of that version it has been told of.
void watchElsewhere(String const& directory, std::uint8_t version, Reports& reports) {
  auto const manager = Pelmo::make<KuvSharedMem::EntityManager>(directory);
  manager->doMount("arp/status", "Arp::Table::Status", {});
  auto const table = boost::dynamic_pointer_cast<Status>(manager->getEntity("arp/status"));
  std::vector<bool> known(rows);
  auto const watch = table->arpEntryChanged().watch([&](ArpKey const& key) {
    auto const mac = table->arpEntry(key).ethAddr.b;
    auto const number = mac[3] << 16 | mac[4] << 8 | mac[5];
    if (mac[1] != version || known[number]) return;
    known[number] = true;
    ++reports.told;
  });
  reports.ready = true;
  while (reports.told < rows) Kuv::activityManager().turn();
}

void round(String const& directory, Reports& reports) {
  static Entries const first = entries(1), second = entries(2), third = entries(3);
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

  record("insert", write(first), fill(first));
  auto const replacing = write(second);
  record("replace", replacing, fill(second));

  std::uint64_t found = 0;
  auto const lookUp = timeOf([&] {
    for (auto const& entry : third) found += map.find(entry.key)->second.ethAddr.b[5];
  });
  auto const walk = timeOf([&] {
    for (auto const& [key, entry] : map) found += entry.ethAddr.b[5];
  });
  sum += found;
  record("look-up at random", timeOf([&] { lookUpAll(*table, third); }), lookUp);
  auto const walkHere = timeOf([&] { walkAll(*table); });
  record("walk", walkHere, walk);
  waitpid(another([&] { readElsewhere(file, third, reports); }), nullptr, 0);
  record("look-up at random from a second process", reports.lookUp, lookUp);
  record("walk from a second process", reports.walk, walk);

  reports.told = 0;
  reports.ready = false;
  auto const watcher = another([&] { watchElsewhere(directory, 3, reports); });
  while (!reports.ready && waitpid(watcher, nullptr, WNOHANG) == 0) usleep(100);
  record("all replaced until another process was told, against the writing", timeOf([&] {
           for (std::size_t i = 0; i < third.size(); ++i) {
             table->arpEntryIs(third[i]);
             if (i % 1000 == 999) table->arpEntry_.ring();  // as at the end of a turn
           }
           table->arpEntry_.ring();
           waitpid(watcher, nullptr, 0);
         }),
         replacing);

  table->arpEntry_.release();
  auto const next = Pelmo::make<Status>();
  record("opening it as its next writer, against a walk", timeOf([&] { next->arpEntry_.create(file, rows); }),
         walkHere);
  table = next;
  auto const removing = timeOf([&] {
    for (auto const& entry : second) table->arpEntryDel(entry.key);
  });
  record("delete", removing, timeOf([&] {
           for (auto const& entry : second) map.erase(entry.key);
         }));
}
}  // namespace

int main() {
  String const directory = "/dev/shm/tables." + std::to_string(getpid());
  auto* const memory = mmap(nullptr, sizeof(Reports), PROT_READ | PROT_WRITE, MAP_SHARED | MAP_ANONYMOUS, -1, 0);
  auto& reports = *new (memory) Reports();
  for (int i = 0; i < rounds; ++i) {
    std::filesystem::create_directory(directory);
    round(directory, reports);
    std::filesystem::remove_all(directory);
  }
  std::printf("%-66s ratio   ns a row\n", "262,144 rows, against std::unordered_map");
  for (auto const& result : results) {
    std::printf("%-66s %5.1f %10.0f\n", result.what, median(result.ratios), median(result.times) / rows * 1e9);
  }
}
