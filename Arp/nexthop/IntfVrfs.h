// Maps interfaces to their VRFs, and VRFs to their interfaces, for one kind of next-hop request.
//
// Each kind uses its own collection of the switch's interfaces: the IPv4 status for IPv4 next hops, the IPv6 status for
// IPv6 next hops, and the configuration for requests by operational interface id. The map contains an interface while
// it is usable (T::usable) and has a VRF.
#pragma once

#include <set>
#include <tuple>

#include "Arp/view/IntfVrfSm.h"

namespace MonitoredNexthopAgent {
using Kovnet::IntfId, Kuv::Ptr, Kuv::String, L3::VrfName;

struct UsableIp4 : Arp::Ip4Intf {
  using All = Ip::Status;
  static constexpr auto intfs = &All::ipIntfStatus_;
  static constexpr auto intfsChanged = &All::ipIntfStatusChanged;
  static bool usable(Intf const& intf) {
    return intf.activeAddrWithMask() != Kovnet::IpAddrWithMask() || intf.dpRoutingAddresslessEnabled();
  }
  static constexpr std::tuple changes{&Intf::activeAddrWithMaskChanged, &Intf::dpRoutingAddresslessEnabledChanged};
};
struct UsableIp6 : Arp::Ip6Intf {
  using All = Ip6::Status;
  static constexpr auto intfs = &All::intf_;
  static constexpr auto intfsChanged = &All::intfChanged;
  static bool usable(Intf const& intf) { return !intf.addr().empty(); }
  static constexpr std::tuple changes{&Intf::addrChanged};
};
struct Configured : Arp::ConfiguredIntf {
  using All = Ip::Config;
  static constexpr auto intfs = &All::ipIntfConfig_;
  static constexpr auto intfsChanged = &All::ipIntfConfigChanged;
  static bool usable(Intf const&) { return true; }
  static constexpr std::tuple<> changes{};
};

template <class T> class IntfVrfs : public Kuv::StateMachine {
 public:
  struct Inputs {
    Ptr<typename T::All const> all;
    bool operator==(Inputs const&) const = default;
  } in;
  explicit IntfVrfs(Inputs inputs) : in(std::move(inputs)) {
    watch(in.all, T::intfsChanged, &IntfVrfs::handleIntf);
    for (auto const& [id, intf] : ((*in.all).*T::intfs).walk()) handleIntf(id);
  }
  KUV_MAP(IntfId, VrfName, vrf)

  template <class Use> void eachIntfOf(VrfName const& vrf, Use use) const {  // use() must not change the map
    for (auto at = intfsOf_.lower_bound({vrf, IntfId(0)}); at != intfsOf_.end() && at->first == vrf; ++at)
      use(at->second);
  }

  class IntfSm : public Arp::IntfVrfSm<T> {
   public:
    struct Inputs {
      Ptr<typename T::Intf const> intf;
      IntfVrfs* vrfs;
      bool operator==(Inputs const&) const = default;
    } in;
    explicit IntfSm(Inputs inputs) : in(std::move(inputs)) { begin(); }
    void inputsIs(Inputs next) {
      in = std::move(next);
      begin();
    }

   private:
    void begin() {
      this->follow(in.intf);
      std::apply([this](auto... changed) { (this->watch(in.intf, changed, &IntfSm::handleVrf), ...); }, T::changes);
    }
    void handleVrf() override { in.vrfs->intfVrfIs(in.intf->intfId(), T::usable(*in.intf) ? this->vrf() : VrfName()); }
  };
  KUV_CHILDREN(IntfId, IntfSm, intfSm)

 private:
  void handleIntf(IntfId const& id) {
    if (auto const intf = ((*in.all).*T::intfs).get(id)) {
      intfSmIs(id, {.intf = intf, .vrfs = this});
    } else {
      intfSmDel(id);
      intfVrfIs(id, {});
    }
  }
  void intfVrfIs(IntfId const& id, VrfName const& now) {
    auto const old = vrf(id);
    if (now == old) return;
    intfsOf_.erase({old, id});
    if (now.empty()) return void(vrfDel(id));
    intfsOf_.emplace(now, id);
    vrfIs(id, now);
  }
  std::set<std::pair<VrfName, IntfId>> intfsOf_;
};

}  // namespace MonitoredNexthopAgent
