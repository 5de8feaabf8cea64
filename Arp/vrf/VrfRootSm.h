// Creates and removes the roots of all VRFs except the default VRF.
//
// A VRF has a root while its status is active and names a namespace, and it has a VRF id. If the VRF id, the namespace
// or the namespace's id changes, the VRF counts as another one: its root is removed, and a new one is created.
//
// Three functions clean up, at different times:
//
//   VrfRoot::handleDestruction   when the root ends, for whatever reason: ends the VRF's state machines. Nothing else
//                                happens when the agent ends: the VRFs keep their published neighbours, and the next
//                                agent finds their state
//   handleVrfDel                 when the VRF's id or namespace is released, after its neighbours have been removed
//                                from the neighbour table: removes everything that is kept under the id
//   handleVrfGone                when the VRF is no longer active: removes everything that is kept under its name
//
// When a table that the agent reads is replaced, the roots stay, and pass the new one to the state machines that use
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
  void startIpv4DadSm();  // does nothing if it is running, or if "ArpFibRefactor" is on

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
