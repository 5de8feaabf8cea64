// Measures a VRF with 262,144 learned neighbours:
//
//   - the longest turn of the event loop when much changes at once
//   - how often kernel events are lost while every neighbour gets another MAC
//   - the time from a start until the neighbour table is complete, compared with an `ip neigh` that prints the same
//
// The kernel's neighbours, the mirror and the agent are all real. Both neighbour engines are measured.
#include <libmnl/libmnl.h>
#include <linux/neighbour.h>
#include <linux/rtnetlink.h>
#include <sys/wait.h>
#include <unistd.h>

#include <thread>

#include "AgentBase/Toggle.h"
#include "Arp/agent/ArpAgent.h"
#include "KernelMirror/KernelMirror.h"
#include "Kovnet/test/Net.h"
#include "bench/Ratio.h"

namespace {
using namespace Arp;

constexpr unsigned neighbors = 1 << 18, configured = 20'000;
constexpr double turnLimit = 0.2;  // seconds for the longest turn
constexpr U8 gone = 0;

IpAddr address(unsigned number) {
  return IpAddr(Kovnet::Bytes<4>{{10, U8(1 + (number >> 16)), U8(number >> 8), U8(number)}});
}

// Gives the first `count` neighbours this MAC, or deletes them (gone), evenly spread over `seconds`. A datagram
// contains many requests that need no answer, because `ip` would take longer than what is to be measured.
void macsAre(U8 mac, unsigned count = neighbors, double seconds = 0) {
  Kovnet::Descriptor const socket(Kovnet::socketAt(AF_NETLINK, SOCK_RAW, NETLINK_ROUTE, "blue"));
  Kovnet::InNetNs const inside("blue");
  int const ifIndex = int(if_nametoindex("Ethernet1"));
  auto const start = std::chrono::steady_clock::now();
  constexpr unsigned perDatagram = 256;
  for (unsigned i = 0; i < count; i += perDatagram) {
    char datagram[perDatagram * 64];
    auto* next = datagram;
    for (unsigned number = i; number < i + perDatagram; ++number) {
      auto* const message = mnl_nlmsg_put_header(next);
      message->nlmsg_type = mac == gone ? RTM_DELNEIGH : RTM_NEWNEIGH;
      message->nlmsg_flags = mac == gone ? NLM_F_REQUEST : NLM_F_REQUEST | NLM_F_CREATE | NLM_F_REPLACE;
      auto& neighbor = *static_cast<ndmsg*>(mnl_nlmsg_put_extra_header(message, sizeof(ndmsg)));
      neighbor.ndm_family = AF_INET;
      neighbor.ndm_ifindex = ifIndex;
      neighbor.ndm_state = NUD_REACHABLE;
      neighbor.ndm_flags = NTF_EXT_LEARNED;  // the kernel keeps any number of them
      auto const addr = address(number);
      U8 const lladdr[] = {2, 0, 0, 0, 0, mac};
      mnl_attr_put(message, NDA_DST, sizeof addr, &addr);
      if (mac != gone) mnl_attr_put(message, NDA_LLADDR, sizeof lladdr, lladdr);
      next += message->nlmsg_len;
    }
    if (send(socket.get(), datagram, next - datagram, 0) < 0) throw Kuv::Errno(errno, "send");
    std::this_thread::sleep_until(start + std::chrono::duration<double>(seconds * i / count));
  }
}

// In processor time, so that waiting and other programs do not count.
double processorTime() {
  timespec time{};
  clock_gettime(CLOCK_THREAD_CPUTIME_ID, &time);
  return double(time.tv_sec) + double(time.tv_nsec) * 1e-9;
}
template <class Done> double longestTurnUntil(Done done) {
  double longest = 0;
  for (auto last = processorTime(); !done(); last = processorTime()) {
    Kuv::activityManager().turn(0.01);
    longest = std::max(longest, processorTime() - last);
  }
  return longest;
}

struct Switch {
  Switch() {
    services.sharedMemory->clear();
    for (VrfName const name : {"default", "blue"}) {
      vrfs->vrfIs(name)->networkNamespaceIs(name);
      vrfs->vrf(name)->stateIs(Ip::active);
    }
    mirror = Pelmo::make<KernelMirror>(services);
    services.sharedMemory->doMount("kni/ns/blue/status", Kuv::typeName<KernelNetInfo::Status>(), {});
    runner = Pelmo::make<AgentBase::Runner>(agent = Pelmo::make<Arp::Agent>());
  }
  std::size_t size() const {
    auto const table = agent->mounts()->arpQuarm();
    return table ? table->arpEntry_.size() : 0;
  }
  bool hasMac(U8 mac) const {  // checks the first and the last neighbour
    for (unsigned const number : {0U, neighbors - 1}) {
      auto const row = agent->mounts()->arpQuarm()->arpEntry({VrfId(1), address(number), IntfId("Ethernet1")});
      if (row.ethAddr.b[5] != mac) return false;
    }
    return true;
  }
  U32 changeCount() const {
    auto const devices = services.sharedMemory->getEntity("kni/ns/blue/status");
    return boost::static_pointer_cast<KernelNetInfo::Status>(devices)->interface(ifIndex).changeCount;
  }

  AgentBase::Services const services = AgentBase::Services::current() = AgentBase::Services::fresh("/run/large");
  Ptr<Ip::AllVrfStatusLocal> const vrfs =
      Mirror::entityAt<Ip::AllVrfStatusLocal>(services.stateDatabase, Cell::path("ip/vrf/status/local", 0));
  U32 const ifIndex = [] {
    Kovnet::InNetNs const inside("blue");
    return if_nametoindex("Ethernet1");
  }();
  Ptr<KernelMirror> mirror;
  Ptr<Arp::Agent> agent;
  Ptr<AgentBase::Runner> runner;
};

void measure(Ratios& ratios) {
  Switch sw;
  auto const record = [&](char const* event, auto done) {
    ratios.record(std::string("longest turn / 0.2 s: ") + event, longestTurnUntil(done), turnLimit);
  };
  auto const meanwhile = [&](char const* event, auto change, auto done) {  // another process makes the change
    auto const other = fork();
    if (other == 0) {
      change();
      _exit(0);
    }
    bool made = false;
    record(event, [&] { return (made = made || waitpid(other, nullptr, WNOHANG) == other) && done(); });
  };
  auto const has = [&](unsigned count) { return [&sw, count] { return sw.size() == count; }; };
  auto const hasMac = [&](U8 mac) { return [&sw, mac] { return sw.size() == neighbors && sw.hasMac(mac); }; };
  auto const ip = [](char const* command) { return [command] { Net::ip(std::string("-n blue ") + command); }; };

  double const complete = timeOf([&] { record("first load", has(neighbors)); });
  ratios.record("load the neighbour table at the start / print it with `ip neigh`", complete, timeOf(ip("neigh show")));

  auto const before = sw.changeCount();
  meanwhile(
      "every MAC changes", [] { macsAre(7, neighbors, 4); }, hasMac(7));
  ratios.record("losses of kernel events while every MAC changes within 4 s", sw.changeCount() - before, 1);

  meanwhile(
      "half of the neighbours leave", [] { macsAre(gone, neighbors / 2); }, has(neighbors / 2));
  meanwhile(
      "half of the neighbours return", [] { macsAre(7, neighbors / 2); }, has(neighbors));
  meanwhile("address removed", ip("address del 10.0.0.1/8 dev Ethernet1"), has(0));
  meanwhile(
      "address added",
      [&] {
        ip("address add 10.0.0.1/8 dev Ethernet1")();
        macsAre(7);  // on a slow machine, some have been deleted because they waited too long
      },
      has(neighbors));
  macsAre(9);  // the events aren't read meanwhile
  record("kernel events lost", hasMac(9));
  meanwhile("link down", ip("link set Ethernet1 down"), has(0));
  ip("link set Ethernet1 up")();
  meanwhile(
      "link up", [] { macsAre(2); }, hasMac(2));

  auto const& mounts = *sw.agent->mounts();
  auto const port = Mirror::entityAt<Lib::NeighborResolution::Config::SourceRoot>(sw.services.stateDatabase,
                                                                                  "arp/neighborResolution/config/cli")
                        ->interfaceIs(IntfId("Ethernet1"));
  for (unsigned number = 0; number < configured; ++number)
    port->v4NeighborIs(address(number), EthAddr("02:00:00:00:00:03"));
  record("20,000 neighbours are configured", [&] {
    return mounts.arpQuarm()->arpEntry({VrfId(1), address(configured - 1), IntfId("Ethernet1")}).isStatic;
  });
  sw.vrfs->vrfDel("blue");
  record("the VRF is removed, but its namespace stays",
         [&] { return sw.size() == 0 && !mounts.arpInputStatus()->vrfHas("blue"); });
  macsAre(2);
}
}  // namespace

int main() {
  Net::Namespace const blue("blue");
  blue.ip("link add Ethernet1 type veth peer name other");
  for (auto const* address : {"192.0.2.1/24", "10.0.0.1/8"})  // without any address, the port would lose its neighbours
    blue.ip(std::string("address add ") + address + " dev Ethernet1");
  blue.ip("link set Ethernet1 up");
  blue.ip("link set other up");
  macsAre(2);
  for (bool const byConnectedRoutes : {true, false}) {
    if (!byConnectedRoutes) std::puts("The same with FIB routes:");
    ToggleOverride const engine("ArpFibRefactor", byConnectedRoutes);
    Ratios ratios;
    for (int round = 0; round < 3; ++round) measure(ratios);
  }
}
