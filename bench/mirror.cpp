// A namespace with 262,144 neighbours: how long the kernel mirror keeps the loop at most, whether kernel events are
// lost while all of them change, and how soon after a start the agent's table is complete, against `ip neigh` that
// prints the same.
#include <libmnl/libmnl.h>
#include <linux/neighbour.h>
#include <linux/rtnetlink.h>
#include <sys/wait.h>
#include <unistd.h>

#include <thread>

#include "Arp/agent/ArpAgent.h"
#include "KernelMirror/KernelMirror.h"
#include "Kovnet/test/Net.h"
#include "bench/Ratio.h"

namespace {
using namespace Arp;

constexpr unsigned neighbors = 1 << 18;
constexpr double wanted = 0.2;  // seconds for the longest turn

// All of them get the MAC, in even steps over so many seconds. Many in one datagram and without an answer: `ip` would
// take longer than the whole that is to be measured.
void macsAre(U8 mac, double seconds = 0) {
  Kovnet::Descriptor const socket(Kovnet::socketAt(AF_NETLINK, SOCK_RAW, NETLINK_ROUTE, Kovnet::DEFAULT_NS));
  U32 const ifIndex = if_nametoindex("Ethernet1");
  auto const start = std::chrono::steady_clock::now();
  constexpr unsigned together = 256;
  for (unsigned i = 0; i < neighbors; i += together) {
    char datagram[together * 64];
    auto* next = datagram;
    for (unsigned number = i; number < i + together; ++number) {
      auto* const message = mnl_nlmsg_put_header(next);
      message->nlmsg_type = RTM_NEWNEIGH;
      message->nlmsg_flags = NLM_F_REQUEST | NLM_F_CREATE | NLM_F_REPLACE;
      auto& neighbor = *static_cast<ndmsg*>(mnl_nlmsg_put_extra_header(message, sizeof(ndmsg)));
      neighbor.ndm_family = AF_INET;
      neighbor.ndm_ifindex = int(ifIndex);
      neighbor.ndm_state = NUD_PERMANENT;
      U8 const address[] = {10, U8(1 + (number >> 16)), U8(number >> 8), U8(number)}, lladdr[] = {2, 0, 0, 0, 0, mac};
      mnl_attr_put(message, NDA_DST, sizeof address, address);
      mnl_attr_put(message, NDA_LLADDR, sizeof lladdr, lladdr);
      next += message->nlmsg_len;
    }
    if (send(socket.get(), datagram, next - datagram, 0) < 0) throw Kuv::Errno(errno, "send");
    std::this_thread::sleep_until(start + std::chrono::duration<double>(seconds * i / neighbors));
  }
}

struct Running {
  explicit Running(bool withAgent) {
    services.sharedMemory->clear();
    auto const vrf =
        Mirror::entityAt<Ip::AllVrfStatusLocal>(services.stateDatabase, "cell/0/ip/vrf/status/local")->vrfIs("default");
    vrf->networkNamespaceIs("default");
    vrf->stateIs(Ip::active);
    mirror = Pelmo::make<KernelMirror>(services);
    kernel = read<KernelNetInfo::ArpIntfStatus>("kni/global/arpIntfStatus");
    devices = read<KernelNetInfo::Status>("kni/ns/default/status");
    if (withAgent) runner = Pelmo::make<AgentBase::Runner>(agent = Pelmo::make<Arp::Agent>());
  }
  template <class T> Ptr<T> read(String const& path) {
    services.sharedMemory->doMount(path, Kuv::typeName<T>(), {});
    return boost::static_pointer_cast<T>(services.sharedMemory->getEntity(path));
  }
  // In processor time, so that waiting and other programs do not count.
  template <class Done> static double longestTurn(Done done) {
    double longest = 0;
    for (auto last = processorTime(); !done(); last = processorTime()) {
      Kuv::activityManager().turn(0.01);
      longest = std::max(longest, processorTime() - last);
    }
    return longest;
  }
  static double processorTime() {
    timespec time{};
    clock_gettime(CLOCK_THREAD_CPUTIME_ID, &time);
    return double(time.tv_sec) + double(time.tv_nsec) * 1e-9;
  }
  bool has(std::size_t count) const { return kernel->arpEntry().size() == count; }
  bool hasMac(U8 mac) const {  // the first one and the last one
    for (auto const* address : {"10.1.0.0", "10.4.255.255"}) {
      if (kernel->arpEntry({ifIndex, IpAddr(address), 0}).ethAddr.b[5] != mac) return false;
    }
    return true;
  }
  U32 changeCount() const { return devices->interface(ifIndex).changeCount; }

  U32 const ifIndex = if_nametoindex("Ethernet1");
  AgentBase::Services const services = AgentBase::Services::current() = AgentBase::Services::fresh("/run/mirror");
  Ptr<KernelMirror> mirror;
  Ptr<KernelNetInfo::ArpIntfStatus> kernel;
  Ptr<KernelNetInfo::Status> devices;
  Ptr<Arp::Agent> agent;
  Ptr<AgentBase::Runner> runner;
};

void turns(Ratios& ratios) {
  auto const record = [&](char const* event, double time) {
    ratios.record(std::string("the mirror's longest turn / 0.2 s: ") + event, time, wanted);
  };
  Running running(false);
  record("first load", running.longestTurn([&] { return running.has(neighbors); }));
  macsAre(9);  // nobody reads meanwhile, so events are lost
  record("kernel events lost", running.longestTurn([&] { return running.hasMac(9); }));
  Net::ip("link set Ethernet1 down");
  record("link down", running.longestTurn([&] { return running.has(0); }));
  Net::ip("link set Ethernet1 up");
  macsAre(2);
}

void start(Ratios& ratios) {
  Running running(true);
  double const complete = timeOf([&] {
    running.longestTurn([&] {
      auto const table = running.agent->mounts() ? running.agent->mounts()->arpQuarm() : nullptr;
      return table && table->arpEntry_.size() == neighbors;
    });
  });
  ratios.record("a complete table after a start / `ip neigh` printing the same", complete,
                timeOf([] { Net::run("ip neigh show"); }));

  auto const before = running.changeCount();
  auto const child = fork();
  if (child == 0) {
    macsAre(7, 4);
    _exit(0);
  }
  running.longestTurn([&] { return waitpid(child, nullptr, WNOHANG) == child; });
  running.longestTurn([&] { return running.hasMac(7); });
  ratios.record("times that kernel events were lost while every MAC changed within 4 s", running.changeCount() - before,
                1);
}
}  // namespace

int main() {
  Net::ip("link add Ethernet1 type veth peer name other");
  Net::ip("address add 10.0.0.1/8 dev Ethernet1");
  Net::ip("link set Ethernet1 up");
  Net::ip("link set other up");
  macsAre(2);
  Ratios ratios;
  for (int round = 0; round < 3; ++round) {
    turns(ratios);
    start(ratios);
  }
}
