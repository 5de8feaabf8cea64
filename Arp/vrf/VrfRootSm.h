// Makes and removes the roots of all VRFs but the default one.
//
// A VRF has a root while its status is active and names a namespace, from the moment in which it has a VRF id. Another
// id, name or id of its namespace means another VRF: the root goes, and a new one is made.
//
// Three things may end, and each has its function:
//
//   VrfRoot::handleDestruction   the VRF's machines, for whatever reason. When the agent ends that is all: the VRFs
//                                live on, with their published neighbours and the state that the next agent finds
//   handleVrfDel                 the VRF's id or its namespace is given up. Its neighbours have left the table, and now
//                                all goes that is kept under the id
//   handleVrfGone                the VRF: what is kept under its name
//
// When something that the agent reads was exchanged, the roots stay, and each hands it on to those who read it.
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
  void handleArpEntry(Table::ArpKey const& key);          // of the neighbour table, for its VRF
  void handleUnifiedFec(Quarm::Fib::FecId const& fecId);  // of the table that all VRFs share, for those that use it
  void handleNsIdMap(KernelNetInfo::NsEntryKey const& key) override;
  void startIpv4DadSm();  // it goes on when it is there; never while "ArpFibRefactor" is on

  Ptr<ArpMonitor::ArpMonitorSm> getArpMonitorSm(VrfName const& vrfName) override;
  std::vector<Ptr<ArpMonitor::ArpMonitorSm>> allArpMonitorSms() override;

  KUV_CHILDREN(VrfName, VrfRoot, vrfRoot)
  KUV_ATTRIBUTE(Ptr<VrfRoot>, defaultVrfRoot)  // the agent's
  KUV_CHILD(ArpRefreshReqSm, arpRefreshReqSm)
  KUV_MAP(NamespaceName, U32, nsIdMapShadow)  // the namespaces' ids as last seen
  KUV_CHILD(Routing::General::RouteTrackStatusSm, routeTrackStatusSm)
  KUV_CHILD(Ipv4Dad::Ipv4DuplicateAddressDetectionSm, ipv4DadSm)  // while the operator wants to be told

 private:
  void follow() override;
  void trackRoutes();
  void handleVrfs() override;
  void handleDuplicateAddressDetection();
  void followUnifiedFecs(VrfId vrfId);
  Ptr<VrfRoot> rootOf(VrfName const& vrfName);  // the default VRF's, too
  Ptr<VrfManagers> served(VrfName const& vrfName) override { return vrfRoot(vrfName); }
  Ptr<Table::Status const> arpQuarm_;
  Ptr<Ip::IpGlobalConfigParams const> ipGlobalConfig_;
  Ptr<ForwardingStatusMounts> unifiedFecs_;
};
using VrfRootSmBase = VrfRootSm;

}  // namespace Arp
