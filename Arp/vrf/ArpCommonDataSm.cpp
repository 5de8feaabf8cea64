/*
 * Keeps one manager context for each VRF and starts its standby managers. The constructor calls
 * follow(), which sets up the shared inputs, serves the default VRF and then watches the neighbour
 * input status. Other VRFs arrive through handleVrfCreate, which does nothing until the namespace
 * id is known, and leave through handleVrfDel, which undoes what managerForVrfIs has registered.
 */
#include "Arp/vrf/ArpCommonDataSm.h"

namespace ArpCommonData {

// One failed condition is enough: no status, a status that isn't active, or no entry in the input
// status.
bool ManagerContext::shouldCleanupVrf() const {
  auto const& mounts = *in.shared.mounts;
  auto const status = mounts.allVrfStatusLocal()->vrf(in.vrf.vrfName);
  return !status || status->state() != Ip::active || !mounts.arpInputStatus()->vrfHas(in.vrf.vrfName);
}

void ManagerContext::handleDestruction() {
  if (!leaving()) TRACE(8, "not cleaning up arp quarm for vrf {}", in.vrf.vrfName);
  VrfManagers::handleDestruction();
}

ArpCommonDataSm::ArpCommonDataSm(Inputs inputs) : VrfFollower(std::move(inputs)) {
  TRACE(8, "");
  follow();
}

void ArpCommonDataSm::follow() {
  // The order matters: initArpManager passes `shared_` on, and vrfNow reads `arpInputStatus_`, so
  // both are set before they are needed. The old input status is unwatched before it is replaced.
  shared_ = in.shared;
  shared_.allVrfDir = allVrfDirIs(in.shared.allVrfDir->in);
  initArpManager();
  unwatch(arpInputStatus_);
  arpInputStatus_ = in.shared.mounts->arpInputStatus();
  watch(arpInputStatus_, &Arp::InputStatus::vrfChanged, &ArpCommonDataSm::handleVrfNameMap);
  VrfFollower::follow();
}

Arp::VrfFollower::VrfNow ArpCommonDataSm::vrfNow(VrfName const& vrfName) const {
  auto now = VrfFollower::vrfNow(vrfName);
  now.active &= arpInputStatus_->vrfHas(vrfName);
  return now;
}

void ArpCommonDataSm::handleVrfCreate(VrfName const& vrfName) {
  if (auto const now = vrfNow(vrfName); !now.nsId) return TRACE(8, "wait for nsid for ns {}", now.ns);
  managerForVrfIs(vrfName);
}

void ArpCommonDataSm::handleVrfDel(VrfName const& vrfName) {
  TRACE(8, "vrf {}", vrfName);
  // The removed context is still needed for its VRF id, which is the key in `vrfOfId_`.
  auto const context = managerPerVrfDel(vrfName);
  if (!context) return;
  vrfOfId_.erase(context->in.vrf.vrfId);
  arpVrfStatusDir()->vrfStatusDel(vrfName);
}

void ArpCommonDataSm::initArpManager() {
  TRACE(8, "vrf {}", VrfName("default"));
  // The default VRF has fixed values, so it doesn't wait for an id as the others do.
  managerPerVrfIs("default", {{"default", NamespaceName::defaultNamespace(), VrfId(0)}, shared_})
      ->initArpStandbyManager(0);
}

void ArpCommonDataSm::managerForVrfIs(VrfName const& vrfName) {
  auto const now = vrfNow(vrfName);
  auto const before = managerPerVrf(vrfName);
  // A VRF that already has a context keeps its namespace and VRF id, even if the current values
  // differ.
  Arp::VrfManagers::Vrf const vrf = before ? before->in.vrf : Arp::VrfManagers::Vrf{vrfName, now.ns, now.vrfId};
  TRACE(8, "Instantiating Arp*Manager for vrf {} vrfId {}", vrfName, vrf.vrfId);
  arpVrfStatusDir()->vrfStatusIs(vrfName);
  auto const context = managerPerVrfIs(vrfName, {vrf, shared_});
  vrfOfId_[vrf.vrfId] = vrfName;
  context->initArpStandbyManager(now.nsId);
}

}  // namespace ArpCommonData
