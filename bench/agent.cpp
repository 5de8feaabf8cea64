// What VRFs cost the whole agent: 100,000 neighbours in 100 of them against the same number in one, and one that goes
// and comes back beside the others against the same alone.
//
// The kernels' neighbours are real, and stand in the tables of the kernel mirror before the agent starts.
#include "Arp/agent/ArpAgent.h"
#include "KernelMirror/KernelMirror.h"
#include "Kovnet/test/Net.h"
#include "bench/Ratio.h"

namespace {
using namespace Arp;

constexpr unsigned neighbors = 100'000, vrfs = 100;

struct Filled : Net::Namespace {
  unsigned const count;
  Filled(String const& name, unsigned count) : Namespace(name), count(count) {
    ip("link add Ethernet1 type veth peer name other");
    ip("address add 10.0.0.1/8 dev Ethernet1");
    ip("link set Ethernet1 up");
    ip("link set other up");
    auto* const batch = popen(("ip -n " + name + " -batch -").c_str(), "we");
    for (unsigned i = 0; i < count; ++i) {
      std::fprintf(batch, "neigh add 10.%u.%u.%u lladdr 02:00:00:00:00:02 dev Ethernet1\n", 1 + (i >> 16), i >> 8 & 255,
                   i & 255);
    }
    if (pclose(batch) != 0) throw std::runtime_error("no neighbours");
  }
};

using Namespaces = std::vector<std::unique_ptr<Filled>>;

struct Figures {
  double start = 0;  // until the table has all neighbours
  double longestTurn = 0;
  double comesBack = 0;  // the first VRF goes and comes, until it has all of its neighbours again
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
  auto const served =
      boost::static_pointer_cast<KernelNetInfo::NsIdMap>(services.sharedMemory->getEntity("kni/global/nsMap"));
  while (served->nsMap().size() < namespaces.size()) Kuv::activityManager().turn(0);
  auto const agent = Pelmo::make<Arp::Agent>();
  auto const runner = Pelmo::make<AgentBase::Runner>(agent);

  Figures figures;
  auto const untilComplete = [&] {
    while (!agent->mounts()->arpQuarm() || agent->mounts()->arpQuarm()->arpEntry_.size() < all)
      figures.longestTurn = std::max(figures.longestTurn, timeOf([] { Kuv::activityManager().turn(0); }));
  };
  figures.start = timeOf(untilComplete);
  figures.comesBack = timeOf([&] {
    auto const vrf = status->vrf(VrfName(namespaces.front()->name));
    vrf->stateIs({});
    vrf->stateIs(Ip::active);
    untilComplete();
  });
  return figures;
}
}  // namespace

int main() {
  Namespaces many, one, small;
  for (unsigned i = 0; i < vrfs; ++i)
    many.push_back(std::make_unique<Filled>("vrf" + std::to_string(i), neighbors / vrfs));
  one.push_back(std::make_unique<Filled>("one", neighbors));
  small.push_back(std::make_unique<Filled>("small", neighbors / vrfs));
  Ratios ratios;
  for (int round = 0; round < 5; ++round) {
    auto const inMany = figuresOf(many), inOne = figuresOf(one), alone = figuresOf(small);
    ratios.record("a complete table of 100,000 neighbours: in 100 VRFs / in one", inMany.start, inOne.start);
    ratios.record("the longest turn of the loop meanwhile: 100 VRFs / one", inMany.longestTurn, inOne.longestTurn);
    ratios.record("a VRF of 1,000 neighbours goes and comes back: beside 99,000 others / alone", inMany.comesBack,
                  alone.comesBack);
  }
}
