// Creates and removes the roots of all VRFs except the default VRF.
//
// A VRF gets a root when its status is active and names a namespace, and the VRF has an id. The root is removed when
// the VRF is no longer active. If the VRF gets another id or namespace, or its namespace another id, it counts as
// another VRF: its root is removed, and a new one is created. If an id is only missing for a while, the root stays,
// unless another VRF gets the missing VRF id.
//
// Three functions clean up, at different times:
//
//   VrfRoot::handleDestruction   when the root ends, for whatever reason: ends the VRF's state machines. Nothing else
//                                happens when the agent ends: the VRFs keep their published neighbours, and the next
//                                agent finds their state
//   handleVrfDel                 when the VRF's id or namespace is released, after its neighbours have been removed
//                                from the neighbour table: removes everything that is kept under the id
//   handleVrfGone                when the VRF is no longer active: removes what is kept under its name, except next
//                                hops that clients still request
//
// When an object that the agent reads is replaced, the roots stay, and pass the new one to the state machines that use
// it.
#pragma once

#include "Arp/liveness/ArpRefreshReqSm.h"
#include "Arp/proxy/Ipv4DuplicateAddressDetectionSm.h"
#include "Arp/vrf/Root.h"
#include "Arp/vrf/VrfFollower.h"

namespace Arp {

class VrfRootSm : public VrfFollower, public ArpRefreshReqSm::Vrfs {
 public:
  explicit VrfRootSm(Inputs inputs) : VrfFollower(std::move(inputs)) {
    watch(in.shared.vrfFibs, &AllVrfFibs::vrfFibChanged, &VrfRootSm::followUnifiedFecs);
    for (auto const& [vrfId, fib] : in.shared.vrfFibs->vrfFib()) followUnifiedFecs(vrfId);
    follow();
    arpRefreshReqSmIs({this});
  }

  void handleVrfCreate(VrfName const& vrfName) override;
  bool clearAway(VrfName const& vrfName, VrfNow const& now) override;
  void handleVrfDel(VrfName const& vrfName) override;
  void handleVrfGone(VrfName const& vrfName) override;
  void handleArpEntry(Table::ArpKey const& key);          // passes a change of the neighbour table to its VRF
  void handleUnifiedFec(Quarm::Fib::FecId const& fecId);  // passes a change of the shared table to the VRFs concerned
  void handleNsIdMap(KernelNetInfo::NsEntryKey const& key) override;
  void startIpv4DadSm();  // keeps a running one if its inputs are unchanged; does nothing if "ArpFibRefactor" is on

  Ptr<ArpMonitor::ArpMonitorSm> getArpMonitorSm(VrfName const& vrfName) override;
  std::vector<Ptr<ArpMonitor::ArpMonitorSm>> allArpMonitorSms() override;

  KUV_CHILDREN(VrfName, VrfRoot, vrfRoot)
  KUV_ATTRIBUTE(Ptr<VrfRoot>, defaultVrfRoot)  // owned by the agent
  KUV_CHILD(ArpRefreshReqSm, arpRefreshReqSm)
  KUV_MAP(NamespaceName, U32, nsIdMapShadow)  // the namespaces' ids as last seen
  KUV_CHILD(Routing::General::RouteTrackStatusSm, routeTrackStatusSm)
  KUV_CHILD(Ipv4Dad::Ipv4DuplicateAddressDetectionSm, ipv4DadSm)  // while logging of duplicate addresses is enabled

 private:
  void follow() override;
  void trackRoutes();
  void handleVrfs() override;
  void handleDuplicateAddressDetection();
  void followUnifiedFecs(VrfId vrfId);
  Ptr<VrfRoot> rootOf(VrfName const& vrfName);  // also of the default VRF
  Ptr<VrfManagers> served(VrfName const& vrfName) override { return vrfRoot(vrfName); }
  Ptr<Table::Status const> arpQuarm_;
  Ptr<Ip::IpGlobalConfigParams const> ipGlobalConfig_;
  Ptr<ForwardingStatusMounts> unifiedFecs_;
};
using VrfRootSmBase = VrfRootSm;

}  // namespace Arp
