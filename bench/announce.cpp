// Measures what it costs to announce 5,000 addresses four times: in 100 VRFs, each with its own socket, compared with
// one VRF. It also compares a new address among 5,000 others with a new address beside a single other one.
#include "Arp/agent/ArpAgent.h"
#include "KernelMirror/KernelMirror.h"
#include "Kovnet/test/Net.h"
#include "bench/Ratio.h"

namespace {
using namespace Arp;

// Must divide without a remainder, so that both setups announce equally many addresses: 5,000 /
// 100 gives 50 in each VRF.
constexpr unsigned addresses = 5'000, vrfs = 100;

struct NamespaceWithAddresses : Net::Namespace {
  NamespaceWithAddresses(String const& name, String const& device, unsigned count)
      : Namespace(name), device(device), count(count) {
    ip("link add " + device + " type veth peer name other");
    ip("link set " + device + " up");
    ip("link set other up");
    // One `ip` process reads all commands from the pipe. A process for each of the 5,000 addresses
    // would make the preparation far longer.
    auto* const batch = popen(("ip -n " + name + " -batch -").c_str(), "we");
    // Splits the number into two bytes, so that each address is used once: 4,999 becomes
    // 10.0.19.135. Every namespace begins again at 10.0.0.0.
    for (unsigned i = 0; i < count; ++i)
      std::fprintf(batch, "address add 10.0.%u.%u/32 dev %s\n", i >> 8, i & 255, device.c_str());
    // Waits until `ip` has ended, so all addresses exist in the kernel once the constructor
    // returns.
    if (pclose(batch) != 0) throw std::runtime_error("`ip` has failed to add the addresses");
  }
  String const device;
  unsigned const count;
};
using Namespaces = std::vector<std::unique_ptr<NamespaceWithAddresses>>;

struct Figures {
  double busy = 0, longestTurn = 0;  // until all addresses are announced
  double oneMore = 0;                // for another address after that
};

// Runs a new mirror and agent over the given namespaces, which outlive the call and serve every
// round. The VRFs are entered as active before the mirror and the agent are made.
Figures figuresOf(Namespaces const& namespaces) {
  auto const services = AgentBase::Services::current() = AgentBase::Services::fresh("/run/agent");
  services.sharedMemory->clear();
  auto const status =
      Mirror::entityAt<Ip::AllVrfStatusLocal>(services.stateDatabase, Cell::path("ip/vrf/status/local", 0));
  for (auto const& ns : namespaces) {
    auto const vrf = status->vrfIs(VrfName(ns->name));
    vrf->networkNamespaceIs(NamespaceName(ns->name));
    vrf->stateIs(Ip::active);
  }
  auto const clock = Kuv::activityManager().clock();
  clock->nowIs(1000);
  auto const mirror = Pelmo::make<KernelMirror>(services);
  auto const agent = Pelmo::make<Arp::Agent>();
  auto const runner = Pelmo::make<AgentBase::Runner>(agent);
  // The state machine can still be null in the first turns. That counts as nothing pending.
  auto const pending = [&] { return agent->arpGratuitousSm() ? agent->arpGratuitousSm()->gratCodef().size() : 0; };
  std::chrono::steady_clock::time_point start;  // slices end after real time, as in the running agent
  auto const queue = Kovkit::RunQueue::on(clock);
  queue->yieldInTest = [&] { return std::chrono::steady_clock::now() - start > std::chrono::milliseconds(10); };
  auto const turn = [&] {
    clock->nowIs(clock->now() + 0.001);
    // Must be set before each turn, because yieldInTest measures the 10 ms from here.
    start = std::chrono::steady_clock::now();
    return timeOf([] { Kuv::activityManager().turn(0); });
  };
  Figures figures;
  unsigned all = 0;
  // The turns until all addresses are pending aren't counted, so `busy` holds the announcements
  // without the load from the kernel.
  for (auto const& ns : namespaces) all += ns->count;
  while (pending() < all) turn();
  while (pending() > 0) {
    auto const time = turn();
    figures.busy += time;
    figures.longestTurn = std::max(figures.longestTurn, time);
  }
  // Enters the address directly in the agent's input, without the kernel. It lies outside the
  // range of the others, so it is new. The loop below relies on it being pending at once,
  // otherwise `oneMore` would stay 0.
  Mirror::entityAt<Ip::Status>(services.stateDatabase, "ip/status")
      ->ipIntfStatus(IntfId(namespaces.front()->device))
      ->activeSecondaryWithMaskIs(Kovnet::IpAddrWithMask("10.9.9.9/32"), true);
  while (pending() > 0) figures.oneMore += turn();
  // The function refers to the local `start`, so it has to be removed before this call returns.
  queue->yieldInTest = {};
  clock->nowIs(0);
  return figures;
}
}  // namespace

int main() {
  Namespaces one, many, withOneAddress;
  withOneAddress.push_back(std::make_unique<NamespaceWithAddresses>("single", "Management998", 1));
  one.push_back(std::make_unique<NamespaceWithAddresses>("all", "Management999", addresses));
  for (unsigned i = 0; i < vrfs; ++i) {
    many.push_back(std::make_unique<NamespaceWithAddresses>("vrf" + std::to_string(i),
                                                            "Management" + std::to_string(1 + i), addresses / vrfs));
  }
  Ratios ratios;
  for (int round = 0; round < 3; ++round) {
    auto const inOne = figuresOf(one), inMany = figuresOf(many), alone = figuresOf(withOneAddress);
    ratios.record("announce 5,000 addresses: in 100 VRFs / in one", inMany.busy, inOne.busy);
    ratios.record("longest turn while they are announced: in 100 VRFs / in one", inMany.longestTurn, inOne.longestTurn);
    ratios.record("announce a new address: among 5,000 / with one other", inOne.oneMore, alone.oneMore);
  }
}
