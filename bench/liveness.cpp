// Measures what aging costs:
//
//   - a tick and a query of 100,000 neighbours, compared with the least time that they could take
//   - the number of queries with many interfaces, compared with one interface
//   - the longest turn of the event loop when very many neighbours are refreshed or withdrawn at once, compared with
//     the 0.2 seconds that a turn may take
//
// The kernel's neighbours are real, but no host answers at the other end of the cable.
#include <libmnl/libmnl.h>
#include <linux/rtnetlink.h>

#include <algorithm>

#include "Arp/liveness/MonitorMacSm.h"
#include "Arp/liveness/MonitorTrace.h"
#include "Arp/liveness/test/Bed.h"
#include "Kovnet/test/Net.h"
#include "bench/Ratio.h"

namespace {
using namespace ArpMonitor;

constexpr U32 neighbors = 100'000, behindPort = 10'000;
constexpr Seconds turnLimit = 0.2;
IntfId const vlan10("Vlan10"), ethernet5("Ethernet5");

IpGenAddr addrOf(U32 i) { return IpGenAddr(Kuv::format("10.{}.{}.{}", 1 + (i >> 16), i >> 8 & 255, i & 255)); }
// The low 24 bits of the number become the last three bytes: 70,000, or 0x11170, gives
// 02:00:00:01:11:70. The leading 2 marks a locally administered unicast address.
EthAddr macOf(U32 i) { return EthAddr(Kovnet::Bytes<6>{{2, 0, 0, U8(i >> 16), U8(i >> 8), U8(i)}}); }

// A VRF with real neighbours, and the state machines that serve it.
struct Vrf {
  Net::Namespace const ns{"blue"};
  Ptr<Interface::DeviceIntfStatusDir> const devices = Pelmo::make<Interface::DeviceIntfStatusDir>();
  Ptr<Interface::AllIntfStatusDir> const intfs = Pelmo::make<Interface::AllIntfStatusDir>();
  Ptr<Interface::EthIntfStatus> const port = Pelmo::make<Interface::EthIntfStatus>();
  Ptr<Ip::Status> const ip = Pelmo::make<Ip::Status>();
  Ptr<Arp::NetlinkSocket> const socket = Pelmo::make<Arp::NetlinkSocket>();
  Ptr<Arp::Config> const config = Pelmo::make<Arp::Config>();
  Ptr<ArpRefreshRateLimit> const limit = Pelmo::make<ArpRefreshRateLimit>();
  Ptr<Kuv::Clock> const clock = Kuv::activityManager().clock();
  Ptr<ArpMonitorSm> monitor;
  U32 ifIndex = 0;

  Vrf() {
    // The link must exist before its index and MAC are read below. Both ends of the cable are set
    // up, or it would have no carrier.
    ns.ip("link add Vlan10 type veth peer name other");
    ns.ip("address add 10.0.0.1/8 dev Vlan10");
    ns.ip("link set Vlan10 up");
    ns.ip("link set other up");
    ifIndex = ns.ifIndex("Vlan10");
    auto const status = Pelmo::make<Interface::EthIntfStatus>();
    status->kuvKey = vlan10;
    status->routedAddrIs(ns.mac("Vlan10"));
    devices->intfStatusAndDeviceNameIs(vlan10, {status, "Vlan10", ifIndex});
    devices->intfStatusByIfIndexIs(ifIndex, {status, "Vlan10", ifIndex});
    port->kuvKey = ethernet5;
    port->operStatusIs(Interface::OperStatus::up);
    intfs->intfStatusIs(port);
    ip->l3IntfIs(vlan10, {})->activeAddrWithMaskIs(Kovnet::IpAddrWithMask("10.0.0.1/8"));
    config->monitorMacIs(true);
    limit->sentRateLimitMaxIs(1'000'000'000);
    socket->open("blue");
    auto const ip6 = Pelmo::make<Ip6::Status>();
    monitor = Pelmo::make<ArpMonitorSm>(
        {.netNs = "blue",
         .vrfName = "blue",
         .vrfId = 1,
         .arpConfig = config,
         .routerAdvtStatus = Pelmo::make<Arp::ArpRouterAdvtStatus>(),
         .ipStatus = ip,
         .ip6Status = ip6,
         .arpCommonData = Pelmo::make<Arp::CommonData>(),
         .timerWheel = Pelmo::make<Kovkit::TimerWheel>({clock, 100, 256, false, 1024}),
         .arpInputStatusVrf = nullptr,
         .arpRefreshRateLimit = limit,
         .refreshDispatcher = nullptr,
         .arpRefresh = Pelmo::make<Arp::ArpRefresh>(
             {"blue", socket, devices, ip, ip6, Pelmo::make<Arp::ArpVirtualSubnetStatusDir>()}),
         .neighborDel = neighborDel()});
  }
  Arp::KernelNeighborDel neighborDel() const {
    return {socket, Pelmo::make<Arp::KernelNetlinkCallerV4>(), Pelmo::make<Arp::KernelNetlinkCallerV6>(), devices};
  }
  static Arp::Table::ArpEntry entry(U32 i) { return {{1, addrOf(i), vlan10}, macOf(i), false, 1}; }
  // One `ip` process reads all commands from its standard input. `replace` adds or overwrites, so
  // the method can be called again in a later round. The kernel does not probe a stale entry until
  // something uses it.
  void fill(U32 count) const {
    auto* const batch = popen("ip -n blue -batch -", "we");
    for (U32 i = 0; i < count; ++i)
      std::fprintf(batch, "neigh replace %s lladdr %s dev Vlan10 nud stale\n", addrOf(i).stringValue().c_str(),
                   macOf(i).stringValue().c_str());
    // pclose() waits for `ip` to exit, so the neighbours are in the kernel when fill() returns. A
    // status other than 0 means failure.
    if (pclose(batch) != 0) throw std::runtime_error("`ip` has failed to add the neighbours");
  }
  std::size_t kernelHas() const {
    auto const list = ns.ip("neigh show");
    return std::size_t(std::count(list.begin(), list.end(), '\n'));
  }
};

template <class Condition> double longestTurnUntil(Condition holds) {
  // Stays 0 if the condition holds at the start, since it is checked before each turn. Nothing
  // else ends the loop, so the condition must be one that turns of the event loop bring about.
  double longest = 0;
  while (!holds()) longest = std::max(longest, timeOf([] { Kuv::activityManager().turn(0.01); }));
  return longest;
}

void tick(Ratios& ratios) {
  Bed bed;
  // Far longer than the 36 seconds or so that all passes below cover, so no neighbour expires
  // during the measurement.
  bed.config->globalArpTimeoutIs(1'000'000);
  bed.config->globalNdCacheExpireIs(100);  // a tick every two seconds
  std::vector<ArpGenEntryStatus> plain(neighbors);
  for (U32 i = 0; i < neighbors; ++i) {
    bed.monitor->handleArpGenEntryAdd({{1, addrOf(i), bed.intf(1)}, macOf(i), false, 1});
    plain[i].timeLeft = 1'000'000;
  }
  // Slightly more than the two seconds between ticks, so that a pass contains one. Over the 18
  // passes, the surplus adds up to 0.36 seconds, too little for another tick.
  auto const aging = [] { Kuv::activityManager().pass(2.02); };
  auto const loop = [&] {
    // The lower bound for a tick: it takes two seconds off every entry and does nothing else. The
    // entries are full-sized, so the loop also pays for walking through their memory.
    for (auto& entry : plain) entry.timeLeft -= 2;
  };
  for (int round = 0; round < 9; ++round) {
    aging();  // fills the processor's cache, as loop() does below
    auto const tick = timeOf(aging);
    loop();
    ratios.record("age 100,000 neighbours / count them down in a plain loop", tick, timeOf(loop));
  }
}

void queries(Ratios& ratios) {
  auto const count = [](U32 intfs) {
    Bed bed;
    for (U32 number = 1; number <= intfs; ++number) {
      bed.ip->l3IntfIs(bed.intf(number), {});
      auto const status = Pelmo::make<Interface::IntfStatus>();
      status->kuvKey = bed.intf(number);
      bed.devices->intfStatusByIfIndexIs(Bed::ifIndexOf(bed.intf(number)), {status, "et", number});
    }
    // The neighbours are dealt out in turn: with 1,000 interfaces, each gets 5; with one, it gets
    // all 5,000. The total is the same, so a higher count comes from the interfaces.
    for (U32 i = 0; i < 5000; ++i) bed.add(bed.intf(1 + i % intfs), addrOf(i), true);
    bed.pass(300);
    return double(bed.queries[0].number);
  };
  ratios.record("queries for 5,000 neighbours in 5 min: on 1,000 interfaces / on one", count(1000), count(1));
}

double bareDump() {
  Kovnet::netlinkHandle handle;
  Kovnet::createNetlinkSocket(handle, 0, "blue", SOCK_DGRAM, true, 0);
  Kovnet::Descriptor const socket(handle.fd);
  alignas(nlmsghdr) static char buffer[16384];
  return timeOf([&] {
    // The request is built anew in each call, because the answer is received into the same static
    // buffer. libmnl clears the headers and keeps nlmsg_len up to date.
    auto* const header = mnl_nlmsg_put_header(buffer);
    header->nlmsg_type = RTM_GETNEIGH;
    header->nlmsg_flags = NLM_F_REQUEST | NLM_F_DUMP;
    static_cast<ndmsg*>(mnl_nlmsg_put_extra_header(header, sizeof(ndmsg)))->ndm_family = AF_INET;
    // The kernel prepares the next part of a dump while the last one is received. With
    // MSG_DONTWAIT, recv() thus returns -1 after the dump instead of blocking, which ends the
    // loop.
    send(socket.get(), buffer, header->nlmsg_len, 0);
    while (recv(socket.get(), buffer, sizeof buffer, MSG_DONTWAIT) > 0) continue;
  });
}

void kernel(Ratios& ratios) {
  Vrf vrf;
  vrf.fill(neighbors);
  for (U32 i = 0; i < neighbors; ++i) vrf.monitor->handleArpGenEntryAdd(Vrf::entry(i));
  auto const& channel = vrf.monitor->ip4Channel();
  for (int round = 0; round < 7; ++round) {
    channel->request(addrOf(0), vlan10);
    Kuv::activityManager().turn(2);  // sends the query
    // Taken after the query is sent, so that the loop below goes on until messages have been read
    // since then. An idle channel alone would not prove that the answer has come.
    auto const before = channel->netlinkNeighMsgRead();
    auto const reading = timeOf([&] {
      do Kuv::activityManager().turn(0);
      while (channel->busy() || channel->netlinkNeighMsgRead() == before);
    });
    ratios.record("query 100,000 neighbours / only receive the kernel's dump", reading, bareDump());
  }

  // No host answers, so all neighbours are probed three times, and then deleted.
  vrf.monitor->doRefreshArpForVrf({});
  auto const intf = vrf.monitor->arpMonitorIntfSm(vlan10);
  // The turns run until the interface's count of deleted neighbours reaches 100,000. The
  // denominator is the limit itself, so a ratio above 1 means that a turn took too long.
  ratios.record("longest turn / 0.2 s: 100,000 neighbours are refreshed",
                longestTurnUntil([&] { return intf->arpGenEntryDeleted() >= neighbors; }), turnLimit);
}

void withdrawals(Ratios& ratios) {
  Vrf vrf;
  auto const bridging = Pelmo::make<Quarm::Bridging::Status>("status");
  auto const table = Pelmo::make<Arp::Table::Status>("status");
  auto const macs = Pelmo::make<Arp::MonitorMacSm>({.vrfName = "blue",
                                                    .vrfId = 1,
                                                    .arpConfig = vrf.config,
                                                    .bridgingStatus = bridging,
                                                    .allIntfStatusDir = vrf.intfs,
                                                    .clock = vrf.clock,
                                                    .arpQuarm = table,
                                                    .neighborDel = vrf.neighborDel()});
  for (bool const oneByOne : {false, true}) {
    // Both steps are needed again in the second round: the first has emptied the kernel's table
    // and left the port down.
    vrf.fill(behindPort);
    vrf.port->operStatusIs(Interface::OperStatus::up);
    for (U32 i = 0; i < behindPort; ++i) {
      bridging->hostIs({{10, macOf(i)}, ethernet5});
      macs->handleArpGenEntryAdd(Vrf::entry(i));
    }
    auto const begin = timeOf([&] {
      if (!oneByOne) return vrf.port->operStatusIs(Interface::OperStatus::down);
      for (U32 i = 0; i < behindPort; ++i) bridging->hostDel({10, macOf(i)});
    });
    auto const longest = longestTurnUntil([&] { return macs->l2IntfArpDelCodef()->backlog().empty(); });
    // Shows that the deletions have reached the kernel. Without this check, work that was dropped
    // would look like a short turn.
    if (vrf.kernelHas() > 0) throw std::runtime_error("the kernel still has neighbours");
    // The port's change is a single call and counts whole. The 10,000 deletions stand for separate
    // events, so their time is divided: 0.5 s in total would count as 50 µs.
    ratios.record(oneByOne ? "longest turn / 0.2 s: 10,000 MACs leave the bridging table singly"
                           : "longest turn / 0.2 s: a port with 10,000 neighbours goes down",
                  std::max(longest, oneByOne ? begin / behindPort : begin), turnLimit);
    // Empties the state machine, so that the second round adds its neighbours afresh.
    for (U32 i = 0; i < behindPort; ++i) macs->handleArpGenEntryDel(Vrf::entry(i).key);
  }
}
}  // namespace

int main() {
  ArpMonitor::doInit();
  Ratios ratios;
  tick(ratios);
  queries(ratios);
  kernel(ratios);
  withdrawals(ratios);
}
