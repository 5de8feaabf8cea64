// What it costs to announce 5,000 addresses four times: in 100 VRFs, each with a socket of its own, against one VRF.
#include "Arp/agent/ArpAgent.h"
#include "KernelMirror/KernelMirror.h"
#include "Kovnet/test/Net.h"
#include "bench/Ratio.h"

namespace {
using namespace Arp;

constexpr unsigned addresses = 5'000, vrfs = 100;

struct Managed : Net::Namespace {
  Managed(String const& name, String const& device, unsigned count) : Namespace(name), device(device) {
    ip("link add " + device + " type veth peer name other");
    ip("link set " + device + " up");
    ip("link set other up");
    auto* const batch = popen(("ip -n " + name + " -batch -").c_str(), "we");
    for (unsigned i = 0; i < count; ++i)
      std::fprintf(batch, "address add 10.0.%u.%u/32 dev %s\n", i >> 8, i & 255, device.c_str());
    if (pclose(batch) != 0) throw std::runtime_error("no addresses");
  }
  String const device;
};
using Namespaces = std::vector<std::unique_ptr<Managed>>;

struct Figures {
  double busy = 0, longestTurn = 0;  // until all is announced
};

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
  auto const pending = [&] { return agent->arpGratuitousSm() ? agent->arpGratuitousSm()->gratCodef().size() : 0; };
  auto const turn = [&] {
    clock->nowIs(clock->now() + 0.001);
    return timeOf([] { Kuv::activityManager().turn(0); });
  };
  Figures figures;
  while (pending() < addresses) turn();
  while (pending() > 0) {
    auto const time = turn();
    figures.busy += time;
    figures.longestTurn = std::max(figures.longestTurn, time);
  }
  clock->nowIs(0);
  return figures;
}
}  // namespace

int main() {
  Namespaces one, many;
  one.push_back(std::make_unique<Managed>("all", "Management999", addresses));
  for (unsigned i = 0; i < vrfs; ++i) {
    many.push_back(
        std::make_unique<Managed>("vrf" + std::to_string(i), "Management" + std::to_string(1 + i), addresses / vrfs));
  }
  Ratios ratios;
  for (int round = 0; round < 3; ++round) {
    auto const inOne = figuresOf(one), inMany = figuresOf(many);
    ratios.record("5,000 addresses announced in 100 VRFs / in one: time busy", inMany.busy, inOne.busy);
    ratios.record("the same: longest turn", inMany.longestTurn, inOne.longestTurn);
  }
}
