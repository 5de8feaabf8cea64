// Measures what many VRFs cost the agent: 262,144 neighbours in 400 VRFs, compared with the same number in one VRF. It
// also measures the longest turn of the event loop when the agent starts, when an object that all VRFs use is replaced,
// and when all VRFs are removed.
//
// The neighbours are real. They are in the kernels of their namespaces and in the mirror's tables before the agent
// starts.
#include <ctime>

#include "Arp/agent/ArpAgent.h"
#include "KernelMirror/KernelMirror.h"
#include "Kovnet/test/Net.h"
#include "bench/Ratio.h"

namespace {
using namespace Arp;

constexpr unsigned neighbors = 262'144, vrfs = 400;
constexpr double turnLimit = 0.2;  // the longest turn of the loop, in seconds

struct Filled : Net::Namespace {
  unsigned const count;
  Filled(String const& name, String const& port, unsigned count) : Namespace(name), count(count) {
    ip("link add " + port + " type veth peer name other");
    ip("address add 10.0.0.1/8 dev " + port);
    ip("link set " + port + " up");
    ip("link set other up");
    auto* const batch = popen(("ip -n " + name + " -batch -").c_str(), "we");
    for (unsigned i = 0; i < count; ++i) {
      std::fprintf(batch, "neigh add 10.%u.%u.%u lladdr 02:00:00:00:00:02 dev %s\n", 1 + (i >> 16), i >> 8 & 255,
                   i & 255, port.c_str());
    }
    if (pclose(batch) != 0) throw std::runtime_error("`ip` has failed to add the neighbours");
  }
};
using Namespaces = std::vector<std::unique_ptr<Filled>>;

// Measures processor time, so that other programs on the machine don't count.
template <class Work> double processorTimeOf(Work work) {
  auto const before = std::clock();
  work();
  return static_cast<double>(std::clock() - before) / CLOCKS_PER_SEC;
}
template <class Done> double longestTurnUntil(Done done) {
  double longest = 0;
  while (!done()) longest = std::max(longest, processorTimeOf([] { Kuv::activityManager().turn(0.01); }));
  return longest;
}

struct Figures {
  double processorTime = 0;                    // of the start
  double start = 0, replacement = 0, end = 0;  // the longest turn of each
};

Figures figuresOf(Namespaces const& namespaces) {
  auto const services = AgentBase::Services::current() = AgentBase::Services::fresh("/run/agent");
  services.sharedMemory->clear();
  auto const status =
      Mirror::entityAt<Ip::AllVrfStatusLocal>(services.stateDatabase, Cell::path("ip/vrf/status/local", 0));
  std::size_t all = 0;
  for (auto const& ns : namespaces) {
    auto const vrf = status->vrfIs(VrfName(ns->name));
    vrf->networkNamespaceIs(NamespaceName(ns->name));
    vrf->stateIs(Ip::active);
    all += ns->count;
  }
  auto const mirror = Pelmo::make<KernelMirror>(services);
  services.sharedMemory->doMount("kni/global/nsMap", Kuv::typeName<KernelNetInfo::NsIdMap>(), {});
  auto const mirrored =
      boost::static_pointer_cast<KernelNetInfo::NsIdMap>(services.sharedMemory->getEntity("kni/global/nsMap"));
  longestTurnUntil([&] { return mirrored->nsMap().size() >= namespaces.size(); });

  auto const agent = Pelmo::make<Arp::Agent>();
  auto const runner = Pelmo::make<AgentBase::Runner>(agent);
  auto const eachServed = [&](auto holds) {  // each VRF has the current configuration and has ended its review
    if (!agent->isBuilt() || !agent->reconcileSm()->restartingVrfV4().empty()) return false;
    auto const config = agent->mounts()->arpConfig()->arpManagerConfig();
    for (auto const& ns : namespaces) {
      auto const root = agent->vrfRootSm()->vrfRoot(VrfName(ns->name));
      auto const manager = root ? root->arpStatusManager() : nullptr;
      if (!manager || manager->in.active.arpManagerConfig != config) return false;
    }
    return holds();
  };
  auto const complete = [&] { return agent->mounts()->arpQuarm()->arpEntry_.size() >= all; };

  Figures figures;
  figures.processorTime =
      processorTimeOf([&] { figures.start = longestTurnUntil([&] { return eachServed(complete); }); });

  services.stateDatabase->entityDel("arp/config");
  services.stateDatabase->entityIs("arp/config");
  figures.replacement = processorTimeOf([&] { runner->mountsComplete(Statehub::mountSuccess_); });
  figures.replacement = std::max(figures.replacement, longestTurnUntil([&] { return eachServed(complete); }));

  for (auto const& ns : namespaces) status->vrf(VrfName(ns->name))->stateIs({});
  figures.end = longestTurnUntil([&] { return agent->vrfRootSm()->vrfRoot().empty(); });
  return figures;
}
}  // namespace

int main() {
  Namespaces many, one;
  for (unsigned i = 0; i < vrfs; ++i)
    many.push_back(
        std::make_unique<Filled>("vrf" + std::to_string(i), "Ethernet" + std::to_string(i), neighbors / vrfs));
  one.push_back(std::make_unique<Filled>("one", "Ethernet1", neighbors / vrfs * vrfs));
  Ratios ratios;
  for (int round = 0; round < 3; ++round) {
    auto const inMany = figuresOf(many), inOne = figuresOf(one);
    ratios.record("start with 262,144 neighbours: in 400 VRFs / in one", inMany.processorTime, inOne.processorTime);
    ratios.record("longest turn / 0.2 s: start with 400 VRFs", inMany.start, turnLimit);
    ratios.record("longest turn / 0.2 s: \"arp/config\" is replaced for 400 VRFs", inMany.replacement, turnLimit);
    ratios.record("longest turn / 0.2 s: 400 VRFs are removed", inMany.end, turnLimit);
  }
}
