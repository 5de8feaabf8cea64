// Keep each interface of the switch in the view of its VRF, and in no other.
//
// The switch has the IP configuration, the IPv4 status and the IPv6 status of all interfaces in one collection each. An
// entry refers to the interface's L3 entity, and that one names the VRF. So there are three machines of one shape with
// one step, "sort this interface": it compares what the switch has now with where the interface stood, and nothing else
// changes what a view holds. It is taken for every interface at the start, and again when its entry, the entry's L3
// entity or that one's VRF name changes. An interface that no longer names a VRF stays where it was, as long as
// that VRF is there.
//
// Router advertisements name no VRF. They stand beside the IPv6 status of their interface, or nowhere.
//
// A VRF's managers ask for its views (create...), and its end drops them (del...). A view in which interfaces are left
// is put on delList instead, and goes with its last interface, unless somebody has asked for it again.
#pragma once

#include "Arp/view/IntfVrfSm.h"
#include "Arp/view/IpIntfViews.h"

namespace Arp {

// What the machines have in common. T names what differs: the interface's entity, its way to the VRF, and the view.
template <class T> class IpIntfViewSm : public Kuv::StateMachine {
 public:
  using IntfId = Kovnet::IntfId;
  using VrfName = L3::VrfName;
  using Intf = typename T::Intf;
  using View = typename T::View;

  // Follows one interface, and has it sorted.
  class IntfSm : public IntfVrfSm<T> {
   public:
    struct Inputs {
      Kuv::Ptr<Intf const> intf;
      IpIntfViewSm* views;
      bool operator==(Inputs const&) const = default;
    } in;
    explicit IntfSm(Inputs inputs);
    void inputsIs(Inputs next);

   private:
    void handleVrf() override;
  };

  KUV_MAP(IntfId, VrfName, intfIdVrf)  // in whose view an interface stands
  KUV_SET(VrfName, delList)            // dropped while interfaces were left
  KUV_SET(VrfName, askedFor)           // asked for, and not dropped since

 protected:
  virtual Kuv::Children<IntfId, Intf> const& intfs() const = 0;  // the switch's
  virtual Kuv::Children<IntfId, IntfSm>& intfSms() = 0;
  virtual Kuv::Children<VrfName, View>& views() = 0;

  void handleIntfs();
  void handleIntf(IntfId const& intf);  // it has come, gone or been replaced
  void sortIntf(IntfId const& intf);
  VrfName const& ask(VrfName const& vrf);  // gives it back
  void drop(VrfName const& vrf);
  void completeDrop(VrfName const& vrf);
  bool isDropped(VrfName const& vrf) const { return delListHas(vrf) && !askedForHas(vrf); }

  // The IPv6 machine has a second view of each VRF.
  virtual void handleMove(IntfId const&, VrfName const& /*old*/, VrfName const& /*now*/) {}
  virtual bool isEmpty(VrfName const& vrf);
  virtual void viewsDel(VrfName const& vrf) { views().del(vrf); }
};

struct IpIntfConfigTrait : ConfiguredIntf {
  using View = ArpIpConfig;
  static constexpr auto shown = &View::ipIntfConfig_;
  static constexpr char machine[] = "IpIntfConfigSm", intfMachine[] = "IpIntfConfigSm::KuvIpConfig";
  static constexpr char gone[] = "deleting {} from vrf {}", inVrf[] = "for {} with vrf {}";
};
struct IpIntfStatusTrait : Ip4Intf {
  using View = ArpIpStatus;
  static constexpr auto shown = &View::ipIntfStatus_;
  static constexpr char machine[] = "IpIntfStatusSm", intfMachine[] = "IpIntfStatusSm::KuvIpIntfStatus";
  static constexpr char gone[] = "deleting {} from vrf {}", inVrf[] = "on {} vrf {}";
};
struct Ip6IntfStatusTrait : Ip6Intf {
  using View = ArpIp6Status;
  static constexpr auto shown = &View::ip6IntfStatus_;
  static constexpr char machine[] = "Ip6IntfStatusSm", intfMachine[] = "Ip6IntfStatusSm::KuvIp6IntfStatus";
  static constexpr char gone[] = "deleteing {} from vrf {}", inVrf[] = "on {} vrf {}";
};

class IpIntfConfigSm : public IpIntfViewSm<IpIntfConfigTrait> {
 public:
  struct Inputs {
    Kuv::Ptr<Ip::Config const> intfConfig;
    bool operator==(Inputs const&) const = default;
  } in;
  explicit IpIntfConfigSm(Inputs inputs);

  Kuv::Ptr<ArpIpConfig> createArpIpConfig(VrfName const& vrf) { return arpIpConfigIs(ask(vrf)); }
  void delArpIpConfig(VrfName const& vrf) { drop(vrf); }

  KUV_CHILDREN(VrfName, ArpIpConfig, arpIpConfig)
  KUV_CHILDREN(IntfId, IntfSm, ipConfig)

  void handleIntfConfig() { handleIntfs(); }
  void handleIntfConfig(IntfId const& intf) { sortIntf(intf); }

 private:
  Kuv::Children<IntfId, Intf> const& intfs() const override { return in.intfConfig->ipIntfConfig_; }
  Kuv::Children<IntfId, IntfSm>& intfSms() override { return ipConfig_; }
  Kuv::Children<VrfName, View>& views() override { return arpIpConfig_; }
};

class IpIntfStatusSm : public IpIntfViewSm<IpIntfStatusTrait> {
 public:
  struct Inputs {
    Kuv::Ptr<Ip::Status const> ipStatus;
    bool operator==(Inputs const&) const = default;
  } in;
  explicit IpIntfStatusSm(Inputs inputs);

  Kuv::Ptr<ArpIpStatus> createArpIpStatus(VrfName const& vrf) { return arpIpStatusIs(ask(vrf)); }
  void delArpIpStatus(VrfName const& vrf) { drop(vrf); }

  KUV_CHILDREN(VrfName, ArpIpStatus, arpIpStatus)
  KUV_CHILDREN(IntfId, IntfSm, ipIntfStatus)

  void handleIntfStatus() { handleIntfs(); }
  void handleIntfStatus(IntfId const& intf) { sortIntf(intf); }

 private:
  Kuv::Children<IntfId, Intf> const& intfs() const override { return in.ipStatus->ipIntfStatus_; }
  Kuv::Children<IntfId, IntfSm>& intfSms() override { return ipIntfStatus_; }
  Kuv::Children<VrfName, View>& views() override { return arpIpStatus_; }
};

class Ip6IntfStatusSm : public IpIntfViewSm<Ip6IntfStatusTrait> {
 public:
  struct Inputs {
    Kuv::Ptr<Ip6::Status const> ip6Status;
    Kuv::Ptr<RouterAdvt::Status const> routerAdvtStatus;
    bool operator==(Inputs const&) const = default;
  } in;
  explicit Ip6IntfStatusSm(Inputs inputs);

  // A VRF's two views are dropped together.
  Kuv::Ptr<ArpIp6Status> createArpIp6Status(VrfName const& vrf) { return arpIpStatusIs(ask(vrf)); }
  Kuv::Ptr<ArpRouterAdvtStatus> createArpRAStatus(VrfName const& vrf) { return arpRAStatusIs(ask(vrf)); }
  void delArpIp6Status(VrfName const& vrf) { drop(vrf); }
  void delArpRAStatus(VrfName const& vrf) { drop(vrf); }

  KUV_CHILDREN(VrfName, ArpIp6Status, arpIpStatus)
  KUV_CHILDREN(VrfName, ArpRouterAdvtStatus, arpRAStatus)
  KUV_CHILDREN(IntfId, IntfSm, ip6IntfStatus)

  void handleIntfStatus() { handleIntfs(); }
  void handleIntfStatus(IntfId const& intf) { sortIntf(intf); }
  void handleIntfRAStatus();
  void handleIntfRAStatus(IntfId const& intf);
  void updateIntfRAStatusVrf(IntfId const& intf, VrfName const& old, VrfName const& now);

 private:
  Kuv::Children<IntfId, Intf> const& intfs() const override { return in.ip6Status->intf_; }
  Kuv::Children<IntfId, IntfSm>& intfSms() override { return ip6IntfStatus_; }
  Kuv::Children<VrfName, View>& views() override { return arpIpStatus_; }
  void handleMove(IntfId const& intf, VrfName const& old, VrfName const& now) override {
    updateIntfRAStatusVrf(intf, old, now);
  }
  bool isEmpty(VrfName const& vrf) override;
  void viewsDel(VrfName const& vrf) override;
};

}  // namespace Arp
