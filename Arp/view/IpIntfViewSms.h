// These state machines keep each interface of the switch in the view of its VRF, and in no other.
//
// There are three of them, with the same design, for the three collections of interfaces: the IP configuration, the
// IPv4 status and the IPv6 status. IntfVrfSm.h explains how an interface is connected with its VRF. All changes of the
// views are made by one function, sortIntf. It compares the interface's current VRF with the view that contains the
// interface, and moves the interface if they differ. It is called for all interfaces at the start, and for a single one
// when its entry, the entry's L3 entity or the VRF name there changes. An interface that no longer names a VRF stays in
// its view for as long as that VRF exists.
//
// The status of router advertisements doesn't name a VRF. It is in the same VRF as the IPv6 status of its interface, or
// in none.
//
// A VRF's managers request its views (create...), and the views are dropped when the VRF ends (del...). A dropped view
// that still has interfaces is put on delList. It is deleted with its last interface, unless it has been requested
// again.
#pragma once

#include "Arp/view/IntfVrfSm.h"
#include "Arp/view/IpIntfViews.h"

namespace Arp {

// The common part of the three. T names the differences: the interface's entity, how its VRF is found, and the view.
template <class T> class IpIntfViewSm : public Kuv::StateMachine {
 public:
  using IntfId = Kovnet::IntfId;
  using VrfName = L3::VrfName;
  using Intf = typename T::Intf;
  using View = typename T::View;

  // Follows the VRF of one interface, and calls sortIntf when it changes.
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

  KUV_MAP(IntfId, VrfName, intfIdVrf)  // the VRF whose view has the interface
  KUV_SET(VrfName, delList)            // dropped while they still had interfaces
  KUV_SET(VrfName, askedFor)           // requested, and not dropped since

 protected:
  virtual Kuv::Children<IntfId, Intf> const& intfs() const = 0;  // of the switch
  virtual Kuv::Children<IntfId, IntfSm>& intfSms() = 0;
  virtual Kuv::Children<VrfName, View>& views() = 0;

  void handleIntfs();
  void handleIntf(IntfId const& intf);  // it was added, removed or replaced
  void sortIntf(IntfId const& intf);
  VrfName const& noteRequest(VrfName const& vrf);  // returns its argument
  void drop(VrfName const& vrf);
  void completeDrop(VrfName const& vrf);
  bool isDropped(VrfName const& vrf) const { return delListHas(vrf) && !askedForHas(vrf); }

  // Overridden for IPv6, where each VRF has a second view, for router advertisements.
  virtual void handleMove(IntfId const&, VrfName const& /*old*/, VrfName const& /*now*/) {}
  virtual bool isEmpty(VrfName const& vrf);
  virtual void viewsDel(VrfName const& vrf) { views().del(vrf); }
};

struct IpIntfConfigTrait : ConfiguredIntf {
  using View = ArpIpConfig;
  static constexpr auto viewIntfs = &View::ipIntfConfig_;
  static constexpr char machine[] = "IpIntfConfigSm", intfMachine[] = "IpIntfConfigSm::KuvIpConfig";
  static constexpr char removedTrace[] = "deleting {} from vrf {}", vrfTrace[] = "for {} with vrf {}";
};
struct IpIntfStatusTrait : Ip4Intf {
  using View = ArpIpStatus;
  static constexpr auto viewIntfs = &View::ipIntfStatus_;
  static constexpr char machine[] = "IpIntfStatusSm", intfMachine[] = "IpIntfStatusSm::KuvIpIntfStatus";
  static constexpr char removedTrace[] = "deleting {} from vrf {}", vrfTrace[] = "on {} vrf {}";
};
struct Ip6IntfStatusTrait : Ip6Intf {
  using View = ArpIp6Status;
  static constexpr auto viewIntfs = &View::ip6IntfStatus_;
  static constexpr char machine[] = "Ip6IntfStatusSm", intfMachine[] = "Ip6IntfStatusSm::KuvIp6IntfStatus";
  static constexpr char removedTrace[] = "deleteing {} from vrf {}", vrfTrace[] = "on {} vrf {}";
};

class IpIntfConfigSm : public IpIntfViewSm<IpIntfConfigTrait> {
 public:
  struct Inputs {
    Kuv::Ptr<Ip::Config const> intfConfig;
    bool operator==(Inputs const&) const = default;
  } in;
  explicit IpIntfConfigSm(Inputs inputs);

  Kuv::Ptr<ArpIpConfig> createArpIpConfig(VrfName const& vrf) { return arpIpConfigIs(noteRequest(vrf)); }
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

  Kuv::Ptr<ArpIpStatus> createArpIpStatus(VrfName const& vrf) { return arpIpStatusIs(noteRequest(vrf)); }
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

  // A VRF's two views are always dropped together.
  Kuv::Ptr<ArpIp6Status> createArpIp6Status(VrfName const& vrf) { return arpIpStatusIs(noteRequest(vrf)); }
  Kuv::Ptr<ArpRouterAdvtStatus> createArpRAStatus(VrfName const& vrf) { return arpRAStatusIs(noteRequest(vrf)); }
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
