// Tests that each request is filed in its VRF, in whatever order the switch's state changes.
#include <gtest/gtest.h>

#include <random>

#include "Arp/nexthop/test/Bed.h"

namespace MonitoredNexthopAgent {
namespace {
using Arp::ProactiveArp::OpIntfIdEntry;

// Computes the expected result from the state of the switch.
struct Input : Bed {
  // An empty name stands for "in no VRF" in all overloads, so a missing L3 entity and one without
  // a VRF give the same result.
  static VrfName vrfOf(auto const& l3) { return l3 ? l3->vrf() : VrfName(); }
  // For IPv4 the interface needs an active address, whose mask length is then not zero, or the
  // flag for routing without one. For IPv6 it needs at least one address.
  VrfName vrfOf(Entry const& key) const {
    if (key.ipGenAddr.isV4()) {
      auto const intf = ip->ipIntfStatus(key.intfId);
      bool const usable = intf && (intf->activeAddrWithMask().len() || intf->dpRoutingAddresslessEnabled());
      return usable ? vrfOf(intf->l3Status()) : "";
    }
    auto const intf = ip6->intf(key.intfId);
    return intf && !intf->addr().empty() ? vrfOf(intf->l3Status()) : "";
  }
  // Without an interface the VRF comes from the id in the key. With one, the id is ignored and the
  // interface's configuration decides, not its status as for the other kind of request.
  VrfName vrfOf(OpIntfIdEntry const& key) const {
    if (key.intfId == IntfId()) return vrfIds->vrf(key.vrfId).vrfName;
    auto const intf = config->ipIntfConfig(key.intfId);
    return intf ? vrfOf(intf->l3Config()) : "";
  }

  Lines wanted() const {
    Lines lines;
    for (auto const& [app, table] : clients->clientConfig()) {
      for (auto const& [key, request] : table->request()) {
        // A request counts only while its VRF has a status to file it in. When that status is
        // removed and comes back, the line must come back too.
        if (auto const vrf = vrfOf(key); !vrf.empty() && statusOf(vrf))
          lines.insert(Kuv::format("{} {} {} {}", vrf, key.ipGenAddr, key.intfId, app));
      }
    }
    return lines;
  }
  // Several requests of a client for one address in a VRF share an entry, with the interface of any of them.
  using Shared = std::map<String, std::set<IntfId>>;
  Shared wantedByVrfId() const {
    Shared all;
    for (auto const& [app, table] : opClients->clientConfig()) {
      for (auto const& [key, request] : table->request()) {
        if (auto const vrf = vrfOf(key); !vrf.empty())
          all[Kuv::format("{} {} {}", vrf, key.ipGenAddr, app)].insert(key.intfId);
      }
    }
    return all;
  }
  // Strikes each entry found off the list of wanted ones, so that whatever is left at the end is
  // missing.
  void expectByVrfId() const {
    auto wanted = wantedByVrfId();
    for (auto const& [vrf, in] : requests->nexthopConfig()) {
      for (auto const* const family : {&in->ipRequest_, &in->ip6Request_}) {
        for (auto const& [key, request] : family->walk()) {
          auto const line = Kuv::format("{} {} {}", vrf, key.ipAddr, key.client);
          // An entry that nobody wants makes operator[] insert an empty set, whose count is 0, so
          // the check fails with the line in its message.
          EXPECT_TRUE(wanted[line].count(request.intfId)) << line << " " << request.intfId.stringValue();
          wanted.erase(line);
        }
      }
    }
    // GoogleTest evaluates the message only when the check fails, so begin() is read only if the
    // map has an entry.
    EXPECT_TRUE(wanted.empty()) << "missing: " << wanted.begin()->first;
  }
};

TEST(ProactiveArpInput, FilesEveryRequestWhereItBelongs) {
  // The empty name is last, so any(4) can also choose "no VRF" while any(3) picks a real name.
  VrfName const vrfs[] = {"default", "red", "blue", ""};
  IpGenAddr const addrs[] = {IpGenAddr("10.0.0.1"), IpGenAddr("10.0.0.2"), IpGenAddr("2001:db8::1")};
  for (unsigned seed = 1; seed <= 30; ++seed) {
    SCOPED_TRACE(seed);
    Input bed;
    std::mt19937 random(seed);
    // The sequence of mt19937 is fixed by the C++ standard, so a failing seed repeats the same
    // steps.
    auto const any = [&](unsigned n) { return random() % n; };
    auto const l3 = [&] {
      auto const entity = Pelmo::make<L3::Intf::Status>();
      entity->vrfIs(vrfs[any(4)]);
      return entity;
    };
    // The newest L3 status made for each interface. It outlives the interface's own entries, so
    // IPv4 and IPv6 can share it and its VRF can change while either, both or neither refers to
    // it.
    std::map<IntfId, Ptr<L3::Intf::Status>> l3s;
    for (int step = 0; step < 600; ++step) {
      IntfId const intf(Kuv::format("Ethernet{}", any(3)));
      auto const vrf = vrfs[any(3)];
      bool const there = any(2);
      auto const ip = bed.ip->ipIntfStatus(intf);
      auto const ip6 = bed.ip6->intf(intf);
      auto const config = bed.config->ipIntfConfig(intf);
      // The values 15 and 16 both reach the default case, so ordinary requests change twice as
      // often as each other kind of state.
      switch (any(17)) {
        case 0: bed.ip->ipIntfStatusIs(intf, Pelmo::make<Ip::IpIntfStatus>()); break;
        case 1: bed.ip->ipIntfStatusDel(intf); break;
        case 2:
          if (ip) ip->activeAddrWithMaskIs(Kovnet::IpAddrWithMask(there ? "10.0.0.9/24" : ""));
          break;
        case 3:
          if (ip) ip->dpRoutingAddresslessEnabledIs(there);
          break;
        case 4:
          // A new entity is also remembered for cases 8 and 9. Clearing leaves the remembered one
          // alone, so IPv6 may go on using it.
          if (ip) ip->l3StatusIs(there ? l3s[intf] = l3() : nullptr);
          break;
        case 5: bed.ip6->intfIs(intf, Pelmo::make<Ip6::IntfStatus>()); break;
        case 6: bed.ip6->intfDel(intf); break;
        case 7:
          if (ip6) there ? ip6->addrIs(Kovnet::Ip6AddrWithMask("2001:db8::9/64"), {true}) : ip6->addrDelAll();
          break;
        case 8:
          if (ip6) ip6->l3StatusIs(l3s[intf]);
          break;
        case 9:
          if (l3s[intf]) l3s[intf]->vrfIs(vrfs[any(4)]);
          break;
        case 10: there ? void(bed.config->ipIntfConfigIs(intf)) : void(bed.config->ipIntfConfigDel(intf)); break;
        case 11:
          if (config) there ? config->l3ConfigIs()->vrfIs(vrf) : void(config->l3ConfigDel());
          break;
        case 12:
          // Puts in a fresh, empty status three times out of four, which the state machine must
          // fill again. Only "red" and "blue" are touched here.
          if (there || any(2)) {
            bed.statuses->vrfStatusIs(vrfs[1 + any(2)], Pelmo::make<Arp::MonitoredNexthop::Status>());
          } else {
            bed.statuses->vrfStatusDel(vrfs[1 + any(2)]);
          }
          break;
        case 13: there ? void(bed.vrfIds->vrfIs({any(3), vrf})) : void(bed.vrfIds->vrfDel(any(3))); break;
        case 14: {
          // Half of these keys have no interface, so that both ways to find the VRF are used.
          OpIntfIdEntry const key{addrs[any(3)], any(2) ? intf : IntfId(), any(3)};
          auto const table = bed.opClients->clientConfig(any(2) ? "sflowaccel" : "testOpIntfId");
          there ? void(table->requestIs({key})) : void(table->requestDel(key));
          break;
        }
        default: {
          Entry const key{addrs[any(3)], intf};
          auto const bfd = bed.client("bfd"), urib = bed.client("urib"), table = any(2) ? bfd : urib;
          there ? void(table->requestIs({key, any(3)})) : void(table->requestDel(key));
          // The next hop carries the sum of both clients' triggers: with bfd at 2 and urib at 1 it
          // must show 3, so a raise by either client is seen.
          if (auto const status = bed.sm && there ? bed.statusOf(bed.vrfOf(key)) : nullptr) {
            EXPECT_EQ(status->nextHop(key)->triggerResolution(),
                      bfd->request(key).triggerResolution + urib->request(key).triggerResolution);
          }
        }
      }
      // The first hundred changes happen before any state machine exists, and those between 300
      // and 400 while there is none. Each start must therefore build its result from the tables
      // alone.
      if (step == 100 || step == 400) bed.start();  // the second state machine finds the results of the first
      if (step == 300) bed.sm = nullptr;
      if (!bed.sm) continue;
      ASSERT_EQ(bed.shown(), bed.wanted()) << step;
      bed.expectByVrfId();
      // expectByVrfId() doesn't end the test by itself. Without this return, one wrong entry would
      // be reported again at each later step.
      if (testing::Test::HasFailure()) return;
    }
  }
}

// The statuses stay when the agent ends. The state machine must not touch the requests of clients that it doesn't know.
TEST(ProactiveArpInput, ARestartRemovesOnlyRequestsThatAreInNoTable) {
  Input bed;
  IntfId const intf("Ethernet1");
  bed.intfIs("Ethernet1", "blue");
  Entry const stays{IpGenAddr("10.0.0.1"), intf}, removed{IpGenAddr("10.0.0.2"), intf},
      other{IpGenAddr("10.0.0.3"), intf};
  auto const blue = bed.statuses->vrfStatusIs("blue");
  // Written before the start, as if an earlier agent had left them. Only the first of these
  // requests is also in a client's table.
  for (auto const& entry : {stays, removed}) blue->nextHopIs(entry)->clientIs("bfd", true);
  blue->nextHopIs(other)->clientIs("laboratory", true);
  // With a second client on the same next hop, both must be removed before the entry itself can
  // go.
  blue->nextHopIs(removed)->clientIs("urib", true);
  bed.client("bfd")->requestIs({stays, 0});

  Lines events;
  auto const watch =
      blue->nextHopChanged().watch([&](Entry const& entry) { events.insert(entry.ipGenAddr.stringValue()); });
  bed.start();
  EXPECT_EQ(bed.shown(), (Lines{"blue 10.0.0.1 Ethernet1 bfd", "blue 10.0.0.3 Ethernet1 laboratory"}));
  // Ended before the events are compared, so that a change made while the state machine is
  // destroyed would show too.
  bed.sm = nullptr;
  // The next hops that stay must not be touched at all, not even rewritten with the same content.
  EXPECT_EQ(events, Lines{"10.0.0.2"});
}

// Client tables are written by other processes.
TEST(ProactiveArpInput, ABadRowIsTracedAndIgnored) {
  Input bed;
  IntfId const intf("Ethernet1");
  bed.intfIs("Ethernet1", "default");
  bed.start();
  Pelmo::TraceCapture traces;
  // The family 7 is neither IPv4 nor IPv6.
  IpGenAddr const addr("10.0.0.1"), noFamily(Kovnet::AddressFamily{7}, {{1}});
  bed.client("bfd")->requestIs({{addr, IntfId()}, 0});
  bed.client("bfd")->requestIs({{noFamily, intf}, 0});
  // The good row comes after two bad ones, which shows that they don't stop the processing of
  // their table.
  bed.client("bfd")->requestIs({{addr, intf}, 0});
  bed.opClients->clientConfig("sflowaccel")->requestIs({{noFamily, intf, 0}});
  // No VRF has the id 99, so this row has no place to be filed.
  bed.opClients->clientConfig("sflowaccel")->requestIs({{addr, IntfId(), 99}});

  EXPECT_EQ(bed.shown(), Lines{"default 10.0.0.1 Ethernet1 bfd"});
  bed.expectByVrfId();
  Lines reports;
  for (auto const& record : traces.records) {
    // Cuts off the part that names the row. A text without " for " is kept whole, since find()
    // then returns npos.
    if (record.level == 0) reports.insert(record.text.substr(0, record.text.find(" for ")));
  }
  EXPECT_EQ(reports, (Lines{"ProactiveArp entry", "invalid af", "invalid address family"}));
}

}  // namespace
}  // namespace MonitoredNexthopAgent
