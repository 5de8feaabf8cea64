// A test environment for the monitor of one VRF, with the interfaces "Ethernet1" to "Ethernet3" and "Management1". The
// kernel is simulated by a map, and no packets are sent.
//
// The simulated kernel answers a query a second later, with all its neighbours. A living neighbour answers each probe
// at once. A neighbour that the monitor deletes is removed from the kernel and the neighbour table by the next
// settle().
#pragma once

#include "Arp/liveness/ArpMonitorSm.h"

namespace ArpMonitor {

// Runs an ArpMonitorSm with its outside world replaced: Monitor overrides the calls for queries,
// probes and deletions, and directs them to the bed's members. Tests add neighbours, change the
// settings, and call pass(), which alternates between running the activities and settle(). A
// deletion is only noted at first, so the monitor is not called back from within its own call. The
// clock belongs to the activity manager, so beds that exist at the same time share it.
struct Bed {
  struct Neighbor {
    bool alive = true;
    Seconds heard = 0;  // when the kernel last confirmed it
    // The times of the probes that were really sent. Attempts over the limit or with canBeProbed
    // off are not in it.
    std::vector<Seconds> probes = {};
    bool canBeProbed = true;
  };
  using Place = std::pair<IntfId, IpGenAddr>;

  struct Monitor : ArpMonitorSm {
    Monitor(Bed& bed, Inputs inputs) : ArpMonitorSm(std::move(inputs)), bed(bed) {}
    Bed& bed;
    // Each family has its own query, so a query for IPv4 does not confirm IPv6 neighbours.
    U64 sendArpGenGetConfirmTime(ArpGenEntryStatus const& entry, IntfId) override {
      return bed.queries[entry.ipGenAddr.isV6()].ask();
    }
    ProbeResult sendArpGenRefresh(ArpGenEntryStatus const& entry, IntfId intfId) override {
      auto const now = Kuv::System::currentTime();
      // Throws if the kernel does not have the neighbour, so a monitor that probes a neighbour
      // after its removal fails the test.
      auto& neighbor = bed.kernel.at({intfId, entry.ipGenAddr});
      if (!in.arpRefreshRateLimit->isNetlinkUnderRateLimit()) return ProbeResult::overTheLimit;
      if (!neighbor.canBeProbed) return ProbeResult::notSent;
      // Only probes that are sent count against the limit, so this comes after both refusals.
      in.arpRefreshRateLimit->sentRateLimitCountInc();
      neighbor.probes.push_back(now);
      // The monitor does not learn this now, but from the answer to a later query.
      if (neighbor.alive) neighbor.heard = now;
      return ProbeResult::sent;
    }
    void deleteArpGenEntry(ArpGenEntryStatus const& entry, IntfId intfId) override {
      bed.deleted.insert({intfId, entry.ipGenAddr});
    }
  };
  struct Query {
    U64 number = 1;
    Seconds answerTime = Kuv::never;
    // Requests made while a query is waiting share its number and its answer. Asking at 1000 gives
    // number 1, with the answer due at 1001. Asking again at 1000.5 changes nothing, and after the
    // answer the number is 2.
    U64 ask() {
      if (answerTime == Kuv::never) answerTime = Kuv::System::currentTime() + 1;
      return number;
    }
  };

  explicit Bed(Ptr<ArpRefreshRateLimit> limit = Pelmo::make<ArpRefreshRateLimit>()) : limit(std::move(limit)) {
    // The entries use a start time of zero for "not running", so the clock must not begin at zero.
    clock->nowIs(1000);
    for (auto const intfId : {intf(1), intf(2), intf(3), management1}) {
      auto const status = Pelmo::make<Interface::IntfStatus>();
      status->kuvKey = intfId;
      devices->intfStatusByIfIndexIs(ifIndexOf(intfId), {status, "et", ifIndexOf(intfId)});
      ip->l3IntfIs(intfId, {});
      config->arpIntfConfigIs(intfId.stringValue());
    }
    config->globalArpTimeoutIs(30);
    config->globalNdCacheExpireIs(30);
    // The parameter of the same name hides the member and has been moved from, hence "this".
    this->limit->sentRateLimitMaxIs(1000);
    monitor = Pelmo::make<Monitor>(
        *this, ArpMonitorSm::Inputs{.netNs = "blue",
                                    .vrfName = "blue",
                                    .vrfId = 1,
                                    .arpConfig = config,
                                    .routerAdvtStatus = routerAdvt,
                                    .ipStatus = ip,
                                    .ip6Status = Pelmo::make<Ip6::Status>(),
                                    .arpCommonData = common,
                                    .timerWheel = wheel,
                                    .arpInputStatusVrf = input,
                                    .arpRefreshRateLimit = this->limit,
                                    .refreshDispatcher = nullptr,
                                    .arpRefresh = nullptr,
                                    .neighborDel = {Pelmo::make<Arp::NetlinkSocket>(), {}, {}, devices}});
  }
  ~Bed() { clock->nowIs(0); }

  static IntfId intf(U32 number) { return IntfId("Ethernet" + std::to_string(number)); }
  // The kind keeps interfaces with equal numbers apart, as long as the numbers are below 100.
  static U32 ifIndexOf(IntfId intfId) { return intfId.kind() * 100 + intfId.number(); }
  Ptr<Arp::ArpIntfConfig> configOf(IntfId intfId) { return config->arpIntfConfig(intfId.stringValue()); }
  // If the neighbour exists, try_emplace() keeps it with its "alive" and its times, but the
  // monitor is told again.
  void add(IntfId intfId, IpGenAddr const& addr, bool alive, Arp::ArpSource source = 1) {
    kernel.try_emplace({intfId, addr}, Neighbor{alive, Kuv::System::currentTime()});
    monitor->handleArpGenEntryAdd({{1, addr, intfId}, EthAddr("02:00:00:00:00:09"), false, source});
  }
  // The place must not be a reference into the kernel's map or the deleted set, because it is used
  // after both have been erased.
  void del(Place const& place) {
    kernel.erase(place);
    deleted.erase(place);
    monitor->handleArpGenEntryDel({1, place.second, place.first});
  }
  void answer(bool v6) {
    auto const number = queries[v6].number++;
    // Reset before the monitor is called, so that a query it makes while handling this answer gets
    // a new number and its own time.
    queries[v6].answerTime = Kuv::never;
    // The monitor may probe or delete neighbours during this loop. Neither adds to the map nor
    // removes from it, so the iteration stays valid.
    for (auto const& [place, neighbor] : kernel) {
      if (place.second.isV6() == v6)
        monitor->processNeighborConfirmed(place.second, ifIndexOf(place.first),
                                          Kuv::System::currentTime() - neighbor.heard, neighbor.alive ? 2 : 4, number);
    }
    monitor->nlSentToArpNeeded(v6 ? Kovnet::ipv6() : Kovnet::ipv4(), number);
  }
  void settle() {  // answers the queries that are due, and removes deleted neighbours
    for (bool const v6 : {false, true})
      if (queries[v6].answerTime <= Kuv::System::currentTime()) answer(v6);
    // Walks through a copy, because del() erases from the set.
    for (auto const& place : std::set(deleted)) del(place);
  }
  void pass(Seconds time) {
    for (auto const end = Kuv::System::currentTime() + time; Kuv::System::currentTime() < end;) {
      // Short steps keep answers from being more than about a quarter of a second late. The last
      // step is cut to end on time: 0.6 s is passed as 0.25, 0.25 and 0.1.
      Kuv::activityManager().pass(std::min(0.25, end - Kuv::System::currentTime()));
      settle();
    }
  }
  // Returns a copy, or a default entry if the interface or the address is unknown, so callers need
  // no check for null.
  ArpGenEntryStatus entry(IntfId intfId, IpGenAddr const& addr) {
    auto const sm = monitor->arpMonitorIntfSm(intfId);
    auto const* const entry = sm ? sm->arpGenEntry_.find(addr) : nullptr;
    return entry ? *entry : ArpGenEntryStatus();
  }

  IntfId const management1{"Management1"};
  Ptr<Kuv::Clock> const clock = Kuv::activityManager().clock();
  Ptr<Kovkit::TimerWheel> const wheel = Pelmo::make<Kovkit::TimerWheel>({clock, 100, 256, false, 1024});
  Ptr<Arp::Config> const config = Pelmo::make<Arp::Config>();
  Ptr<Arp::ArpRouterAdvtStatus> const routerAdvt = Pelmo::make<Arp::ArpRouterAdvtStatus>();
  Ptr<Ip::Status> const ip = Pelmo::make<Ip::Status>();
  Ptr<Arp::CommonData> const common = Pelmo::make<Arp::CommonData>();
  Ptr<Arp::InputStatusVrf> const input = Pelmo::make<Arp::InputStatusVrf>();
  Ptr<ArpRefreshRateLimit> const limit;
  Ptr<Interface::DeviceIntfStatusDir> const devices = Pelmo::make<Interface::DeviceIntfStatusDir>();
  std::map<Place, Neighbor> kernel;
  std::set<Place> deleted;  // by the monitor; settle() removes them
  Query queries[2];
  // Declared last, so that it is released before the members that its overrides use.
  Ptr<Monitor> monitor;
};

}  // namespace ArpMonitor
