// What it costs to begin with a namespace of 100,000 neighbours: the kernel mirror's first pass, up to tables that are
// complete, against a dump of the same neighbours from the kernel that nobody looks at.
#include <linux/rtnetlink.h>
#include <sys/socket.h>

#include "KernelMirror/KernelMirror.h"
#include "Kovnet/test/Net.h"
#include "bench/Ratio.h"

namespace {
constexpr int neighbors = 100'000;

void makeNeighbors() {
  Net::ip("link add Ethernet1 type veth peer name other");
  Net::ip("link set Ethernet1 up");
  auto* const ip = popen("ip -batch -", "we");
  for (int i = 0; i < neighbors; ++i) {
    std::fprintf(ip, "neigh add 10.%d.%d.%d lladdr 02:00:00:00:00:02 dev Ethernet1\n", i >> 16, i >> 8 & 255, i & 255);
  }
  if (pclose(ip) != 0) throw std::runtime_error("no neighbours");
}

void dump() {
  Kovnet::Descriptor const socket(Kovnet::socketAt(AF_NETLINK, SOCK_RAW, NETLINK_ROUTE, Kovnet::DEFAULT_NS));
  struct {
    nlmsghdr header;
    ndmsg neighbors;
  } request{};
  request.header = {sizeof request, RTM_GETNEIGH, NLM_F_REQUEST | NLM_F_DUMP, 0, 0};
  send(socket.get(), &request, sizeof request, 0);
  static char answer[1 << 16];
  while (recv(socket.get(), answer, sizeof answer, MSG_DONTWAIT) > 0) continue;  // the next part is ready after each
}
}  // namespace

int main() {
  makeNeighbors();
  Ratios ratios;
  for (int round = 0; round < 7; ++round) {
    auto const services = AgentBase::Services::fresh("/run/mirror");
    services.sharedMemory->clear();
    Mirror::entityAt<Ip::AllVrfStatusLocal>(services.stateDatabase, "cell/0/ip/vrf/status/local")
        ->vrfIs("default")
        ->networkNamespaceIs("default");
    Pelmo::Ptr<KernelMirror> mirror;
    auto const pass = timeOf([&] { mirror = Pelmo::make<KernelMirror>(services); });
    ratios.record("the mirror's first pass over 100,000 neighbours / a bare netlink dump", pass, timeOf(dump));
  }
}
