// Helpers for the tests of the tables: rows, a temporary directory, other processes, and waiting in the event loop.
#pragma once

#include <gtest/gtest.h>
#include <signal.h>
#include <sys/wait.h>
#include <unistd.h>

#include <filesystem>
#include <random>

#include "Brisktrace/Trace.h"
#include "Kuv/Dir.h"
#include "Quarm/SharedMem.h"

namespace QuarmTest {
using Kuv::Ptr, Kuv::String, Quarm::Found;

struct HostKey {
  std::uint32_t vrf = 0, address = 0;
  KUV_VALUE(HostKey, vrf, address)
};
struct Host {
  HostKey key;
  std::uint64_t value = 0;
  bool isStatic = false;
  KUV_VALUE(Host, key, value, isStatic)
};
struct Via {
  std::uint8_t family = 0;  // followed by padding, which must not be stored
  std::uint64_t hop = 0, intf = 0;
  KUV_VALUE(Via, family, hop, intf)
};
struct Fec {
  std::uint64_t id = 0;
  std::vector<Via> via;
  String name;
  std::vector<String> tag;
  KUV_VALUE(Fec, id, via, name, tag)
};

// Makes a row whose content depends on `seed`. The seed is also in its name, so a test can check a row without other
// data.
inline Fec fecOf(std::uint64_t id, std::uint64_t seed, std::size_t vias) {
  Fec fec{id, std::vector<Via>(vias), "fec " + std::to_string(seed), {}};
  for (auto& via : fec.via) {
    via.hop = seed = seed * 6364136223846793005 + 1442695040888963407;
    via.intf = seed >> 32;
    via.family = static_cast<std::uint8_t>(seed >> 56);
  }
  fec.tag.assign(seed % 3, fec.name + "!");
  return fec;
}

struct Tables : Quarm::Table {
  using Table::Table;
  QUARM_ROWS(Host, host)
  QUARM_ROWS(Fec, fec)
};

struct Directory {
  Directory() {
    String name = (std::filesystem::temp_directory_path() / "tables.XXXXXX").string();
    path = mkdtemp(name.data());
  }
  Directory(Directory const&) = delete;
  ~Directory() { std::filesystem::remove_all(path); }
  String path;
};

// Runs a function in another process. The destructor kills the process if it still runs.
class Process {
 public:
  template <class Run> explicit Process(Run run) : id_(fork()) {
    if (id_ == 0) _exit(run());
  }
  Process(Process const&) = delete;
  ~Process() { kill(); }
  void kill() {
    if (id_ <= 0) return;
    ::kill(id_, SIGKILL);
    waitpid(std::exchange(id_, 0), nullptr, 0);
  }
  bool runs() {
    if (waitpid(id_, nullptr, WNOHANG) == 0) return true;
    id_ = 0;
    return false;
  }
  int end() {
    int status = -1;
    waitpid(std::exchange(id_, 0), &status, 0);
    return status;
  }

 private:
  pid_t id_;
};

// Runs the event loop until the condition holds. Fails if this takes too long.
template <class Holds> testing::AssertionResult eventually(Holds holds) {
  auto const end = Kuv::System::currentTime() + 20;
  while (!holds()) {
    if (Kuv::System::currentTime() > end)
      return testing::AssertionFailure() << "the condition did not become true within 20 seconds";
    Kuv::activityManager().turn(1);
  }
  return testing::AssertionSuccess();
}

}  // namespace QuarmTest
