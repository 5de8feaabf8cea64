// Measures what the ring files of the trace cost: the agent's processor time while 100,000 neighbours get another MAC,
// with ring files and without.
//
// Each measurement runs in a process of its own, because a process opens its ring files only once.
#include <sys/wait.h>

#include "Arp/agent/ArpAgent.h"
#include "KernelMirror/KernelMirror.h"
#include "Kovnet/test/Net.h"
#include "bench/Ratio.h"

namespace {
using namespace Arp;
constexpr unsigned neighbors = 100'000;

String change(char const* mac) {  // a file for ip -batch
  String const path = String("/tmp/") + mac;
  auto* const file = std::fopen(path.c_str(), "we");
  for (unsigned i = 0; i < neighbors; ++i) {
    // The second number starts at 1, which keeps these addresses apart from the interface's own
    // 10.0.0.1. Neighbour 70,000 is 10.2.17.112.
    std::fprintf(file, "neigh replace 10.%u.%u.%u lladdr %s dev Ethernet1\n", 1 + (i >> 16), i >> 8 & 255, i & 255,
                 mac);
  }
  std::fclose(file);
  return path;
}

// Counts all threads of this process, but neither its waiting nor the work of the ip command,
// which is another process.
double processorTime() {
  timespec time{};
  clock_gettime(CLOCK_PROCESS_CPUTIME_ID, &time);
  return static_cast<double>(time.tv_sec) + static_cast<double>(time.tv_nsec) * 1e-9;
}

double massChange(String const& changes) {
  auto const services = AgentBase::Services::current() = AgentBase::Services::fresh("/run/agent");
  // The wait below ends when the table has 100,000 rows, so rows of an earlier measurement must
  // not be there.
  services.sharedMemory->clear();
  auto const vrf =
      Mirror::entityAt<Ip::AllVrfStatusLocal>(services.stateDatabase, "cell/0/ip/vrf/status/local")->vrfIs("default");
  vrf->networkNamespaceIs("default");
  vrf->stateIs(Ip::active);
  auto const mirror = Pelmo::make<KernelMirror>(services);
  auto const agent = Pelmo::make<Arp::Agent>();
  auto const runner = Pelmo::make<AgentBase::Runner>(agent);
  auto const turn = [] { Kuv::activityManager().turn(0.1); };
  while (!agent->mounts()->arpQuarm() || agent->mounts()->arpQuarm()->arpEntry_.size() < neighbors) turn();

  unsigned changed = 0;
  // The watch starts when the table is full, so that the neighbours' first arrival isn't counted
  // as a change.
  auto const watch = agent->mounts()->arpQuarm()->arpEntryChanged().watch([&](auto const&) { ++changed; });
  auto const start = processorTime();
  auto* const ip = popen(("ip -batch " + changes).c_str(), "re");
  while (changed < neighbors) turn();
  // The time is taken before pclose(), which waits for the ip command to end.
  auto const took = processorTime() - start;
  pclose(ip);
  return took;
}

// The child sends its time through a pipe. The parent may wait for its end before reading, because
// a single double fits into the pipe's buffer.
double inItsOwnProcess(String const& changes, bool ringFiles) {
  int result[2];
  if (pipe(result) != 0) throw Kuv::Errno(errno, "pipe");
  if (auto const child = fork()) {
    double took = 0;
    waitpid(child, nullptr, 0);
    if (read(result[0], &took, sizeof took) != sizeof took) throw std::runtime_error("the measured process has failed");
    close(result[0]);
    close(result[1]);
    return took;
  }
  // This changes the environment of the child alone, and before it creates the agent.
  ringFiles ? unsetenv("BRISKTRACE_DISABLE") : setenv("BRISKTRACE_DISABLE", "1", 1);
  auto const took = massChange(changes);
  _exit(write(result[1], &took, sizeof took) == sizeof took ? 0 : 1);
}
}  // namespace

int main() {
  Net::ip("link add Ethernet1 type veth peer name other");
  Net::ip("address add 10.0.0.1/8 dev Ethernet1");
  Net::ip("link set Ethernet1 up");
  Net::ip("link set other up");
  auto const one = change("02:00:00:00:00:01"), two = change("02:00:00:00:00:02"), three = change("02:00:00:00:00:03");
  // The neighbours exist before the first measurement, so that both kinds of runs replace MACs and
  // add nothing.
  Net::ip("-batch " + one);
  Ratios ratios;
  for (int round = 0; round < 5; ++round) {
    // This run has to end before the other starts, and the order of evaluating arguments isn't
    // fixed. By alternating between the second and third MAC, each run finds a different one in
    // the kernel. Otherwise no changes would come, and massChange() would wait for ever.
    auto const with = inItsOwnProcess(two, true);
    ratios.record("change the MACs of 100,000 neighbours: with ring files / without", with,
                  inItsOwnProcess(three, false));
  }
}
