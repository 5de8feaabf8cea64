// Provides the state machines for next hops with all their inputs, such as the clients' tables and the switch's
// interfaces, but without a network.
//
//   Blue blue;
//   blue.client("bfd")->requestIs({{IpGenAddr("10.0.2.9"), IntfId("Ethernet2")}, 0});
//   EXPECT_EQ(blue.shown(), Lines{"blue 10.0.2.9 Ethernet2 bfd"});
//   blue.pass(10);
//   EXPECT_EQ(blue.kernel->requests, (Steps{{0, "10.0.2.9 on 2"}, {4, "10.0.2.9 on 2"}}));
//
// The tests control the clock.
#pragma once

#include <cmath>

#include "Arp/nexthop/ConvertToProactiveArpInputSm.h"
#include "Arp/nexthop/MonitoredNexthopSm.h"
#include "Arp/nexthop/ProactiveArpInputSm.h"

namespace MonitoredNexthopAgent {
using Lines = std::set<String>;
using Steps = std::vector<std::pair<int, String>>;

struct Bed {
  Ptr<Arp::ProactiveArp::AllClientsConfig> const clients = Pelmo::make<Arp::ProactiveArp::AllClientsConfig>();
  Ptr<Arp::ProactiveArp::OpIntfIdClientsConfig> const opClients =
      Pelmo::make<Arp::ProactiveArp::OpIntfIdClientsConfig>();
  Ptr<Ip::Status> const ip = Pelmo::make<Ip::Status>();
  Ptr<Ip6::Status> const ip6 = Pelmo::make<Ip6::Status>();
  Ptr<Ip::Config> const config = Pelmo::make<Ip::Config>();
  Ptr<Vrf::VrfIdMap::Status> const vrfIds = Pelmo::make<Vrf::VrfIdMap::Status>();
  Ptr<Arp::MonitoredNexthop::Status> const status = Pelmo::make<Arp::MonitoredNexthop::Status>();
  Ptr<Arp::MonitoredNexthop::VrfStatusDir> const statuses = Pelmo::make<Arp::MonitoredNexthop::VrfStatusDir>();
  Ptr<Arp::AggNexthopRequestConfig> const requests = Pelmo::make<Arp::AggNexthopRequestConfig>();
  Ptr<ProactiveArpInputSm> sm;

  Bed() {
    for (char const* const app : {"bfd", "urib"})
      clients->clientConfigIs(Pelmo::make<Arp::ProactiveArp::ClientConfig>(app));
    for (char const* const app : {"sflowaccel", "testOpIntfId"})
      opClients->clientConfigIs(Pelmo::make<Arp::ProactiveArp::OpIntfIdClientConfig>(app));
  }
  void start() {
    sm = Pelmo::make<ProactiveArpInputSm>({clients, opClients, ip, ip6, status, statuses, requests, vrfIds, config});
  }
  Ptr<Arp::ProactiveArp::ClientConfig> client(String const& app) const { return clients->clientConfig(app); }
  Ptr<Arp::MonitoredNexthop::Status> statusOf(VrfName const& vrf) const {
    return vrf == "default" ? status : statuses->vrfStatus(vrf);
  }
  void intfIs(String const& name, VrfName const& vrf) {  // with addresses of both families
    IntfId const intf(name);
    auto const l3 = Pelmo::make<L3::Intf::Status>();
    l3->vrfIs(vrf);
    ip->ipIntfStatusIs(intf)->activeAddrWithMaskIs(Kovnet::IpAddrWithMask("10.0.0.1/24"));
    ip->ipIntfStatus(intf)->l3StatusIs(l3);
    ip6->intfIs(intf)->addrIs(Kovnet::Ip6AddrWithMask("2001:db8::1/64"), {true});
    ip6->intf(intf)->l3StatusIs(l3);
  }

  Lines shown() const {  // "blue 10.0.2.9 Ethernet2 bfd"
    Lines lines;
    auto const add = [&](VrfName const& vrf, Arp::MonitoredNexthop::Status const& in) {
      for (auto const& [key, nexthop] : in.nextHop()) {
        if (nexthop->client().empty()) lines.insert(Kuv::format("{} {} {} nobody", vrf, key.ipGenAddr, key.intfId));
        for (auto const& [app, requests] : nexthop->client())
          lines.insert(Kuv::format("{} {} {} {}", vrf, key.ipGenAddr, key.intfId, app));
      }
    };
    add("default", *status);
    for (auto const& [vrf, in] : statuses->vrfStatus()) add(vrf, *in);
    return lines;
  }
};

// The VRF "blue" with Ethernet2 and Ethernet3, its monitors, the requests of the routing agent, and a substitute for
// the kernel that only records requests.
struct Blue : Bed {
  using Input = Arp::MonitoredNexthop::Input::Status;
  Ptr<Arp::MonitoredNexthop::Input::VrfStatusDir> const rib = Arp::MonitoredNexthop::Input::vrfStatusDirFactory("rib");
  Ptr<Arp::MonitoredNexthop::Input::VrfStatusDir> const aggOpIntfId =
      Arp::MonitoredNexthop::Input::vrfStatusDirFactory("aggOpIntfId");
  Ptr<Kuv::Dir> const ribRequests = Pelmo::make<Kuv::Dir>();
  Ptr<Arp::RibNextHop::ResponseSet> const answers = Pelmo::make<Arp::RibNextHop::ResponseSet>();
  Ptr<Arp::Table::Status> const table = Pelmo::make<Arp::Table::Status>();
  Ptr<Arp::Input::InputPerAfVrf> const configured = Pelmo::make<Arp::Input::InputPerAfVrf>();
  Ptr<Arp::Input::InputPerAfVrf> const configured6 = Pelmo::make<Arp::Input::InputPerAfVrf>();
  Ptr<Interface::DeviceIntfStatusDir> const devices = Pelmo::make<Interface::DeviceIntfStatusDir>();
  Ptr<Kovkit::TimerWheel> const wheel =
      Pelmo::make<Kovkit::TimerWheel>({Kuv::activityManager().clock(), 100, 256, false, 1024});
  Ptr<Arp::NetlinkSocket> const socket = Pelmo::make<Arp::NetlinkSocket>();  // closed
  Ptr<Arp::ArpRefresh> const refresh =
      Pelmo::make<Arp::ArpRefresh>({"blue", socket, devices, ip, ip6, Pelmo::make<Arp::ArpVirtualSubnetStatusDir>()});
  Ptr<ConvertToProactiveArpInputSm> converter;
  Ptr<MonitoredNexthopSm> monitors;

  struct Caller : Arp::KernelNetlinkCallerBase {
    Steps requests;  // the time, and "10.0.2.9 on 2" with the kernel's index
    int ipNeighAdd(int, unsigned ifIndex, IpGenAddr const& addr, Kovnet::EthAddr const&,
                   Arp::NeighState const& state) override {
      if (state != Arp::NeighState::resolve) return -1;
      requests.emplace_back(std::lround(Kuv::System::currentTime() - 1000), Kuv::format("{} on {}", addr, ifIndex));
      return 0;
    }
    int ipNeighDel(int, unsigned, IpGenAddr const&, Arp::NeighState const&) override { return 0; }
  };
  Ptr<Caller> const kernel = Pelmo::make<Caller>();

  Blue() {
    Kuv::activityManager().clock()->nowIs(1000);
    for (U32 const number : {2, 3}) {
      auto const name = Kuv::format("Ethernet{}", number);
      intfIs(name, "blue");
      devices->intfStatusAndDeviceNameIs(IntfId(name), {nullptr, name, number});
    }
    statuses->vrfStatusIs("blue");
    rib->vrfStatusIs("blue");
    converter = Pelmo::make<ConvertToProactiveArpInputSm>({aggOpIntfId, rib, clients});
    start();
    startMonitors();
  }
  ~Blue() { Kuv::activityManager().clock()->nowIs(0); }
  void startMonitors() {
    monitors = nullptr;
    monitors = Pelmo::make<MonitoredNexthopSm>({"blue", vrfId, statusOf("blue"), configured, configured6, table,
                                                devices, socket, kernel, kernel, refresh, wheel, rib->vrfStatus("blue"),
                                                ribRequests, answers});
  }
  void pass(Kuv::Seconds time) { Kuv::activityManager().pass(time); }

  void neighborIs(Entry const& neighbor, bool there, bool isStatic = false) {
    Arp::Table::ArpKey const key{vrfId, neighbor.ipGenAddr, neighbor.intfId};
    auto& rows = neighbor.ipGenAddr.isV4() ? table->arpEntry_ : table->neighborEntry_;
    there ? void(rows.set({key, Kovnet::EthAddr("02:00:00:00:00:09"), isStatic, {}})) : void(rows.del(key));
    monitors->handleArpOrNeighEntry(key, there);
  }
  static constexpr VrfId vrfId = 7;
};

}  // namespace MonitoredNexthopAgent
