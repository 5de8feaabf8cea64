// Determines the VRF of an interface, and notifies the derived class when it changes.
//
// The switch has three collections of its interfaces: the IP configuration, the IPv4 status and the IPv6 status. An
// entry refers to the interface's L3 entity, which names the VRF. Both the reference and the name can be missing or
// change. After each change, handleVrf() is called, and vrf() returns the current VRF.
#pragma once

#include "Kuv/StateMachine.h"
#include "Model/Ip.h"

namespace Arp {

struct ConfiguredIntf {
  using Intf = Ip::IpIntfConfig;
  static Kuv::Ptr<L3::Intf::Config const> l3(Intf const& intf) { return intf.l3Config(); }
  static constexpr auto l3Changed = &Intf::l3ConfigChanged;
};
struct Ip4Intf {
  using Intf = Ip::IpIntfStatus;
  static Kuv::Ptr<L3::Intf::Status const> l3(Intf const& intf) { return intf.l3Status(); }
  static constexpr auto l3Changed = &Intf::l3StatusChanged;
};
struct Ip6Intf {
  using Intf = Ip6::IntfStatus;
  static Kuv::Ptr<L3::Intf::Status const> l3(Intf const& intf) { return intf.l3Status(); }
  static constexpr auto l3Changed = &Intf::l3StatusChanged;
};

template <class T> class IntfVrfSm : public Kuv::StateMachine {
 public:
  using Intf = typename T::Intf;
  L3::VrfName vrf() const { return l3_ ? l3_->vrf() : L3::VrfName(); }  // empty: none

 protected:
  void follow(Kuv::Ptr<Intf const> intf) {  // replaces the interface, and calls handleVrf()
    unwatch(intf_);
    intf_ = std::move(intf);
    watch(intf_, T::l3Changed, &IntfVrfSm::handleL3);
    handleL3();
  }
  virtual void handleVrf() = 0;

 private:
  using L3Entity = typename decltype(T::l3(std::declval<Intf const&>()))::element_type;
  void handleL3() {
    unwatch(l3_);
    l3_ = T::l3(*intf_);
    watch(l3_, &L3Entity::vrfChanged, &IntfVrfSm::handleVrf);
    handleVrf();
  }
  Kuv::Ptr<Intf const> intf_;
  Kuv::Ptr<L3Entity> l3_;
};

}  // namespace Arp
