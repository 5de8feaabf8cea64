#include "Arp/vrf/ArpCommonDataSm.h"

namespace ArpCommonData {

bool ManagerContext::shouldCleanupVrf() const {
  auto const& mounts = *in.shared.mounts;
  auto const status = mounts.allVrfStatusLocal()->vrf(in.vrf.vrfName);
  return !status || status->state() != Ip::active || !mounts.arpInputStatus()->vrfHas(in.vrf.vrfName);
}

void ManagerContext::handleDestruction() {
  if (shouldCleanupVrf()) {
    doArpQuarmCleanup();
  } else {
    TRACE(8, "not cleaning up arp quarm for vrf {}", in.vrf.vrfName);
  }
  VrfManagers::handleDestruction();
}

ArpCommonDataSm::ArpCommonDataSm(Inputs inputs)
    : VrfFollower({inputs.shared.mounts->allVrfStatusLocal(), inputs.shared.mounts->vrfNameToIdMapWrapper(),
                   inputs.shared.mounts->kniNsIdMap()}),
      in(std::move(inputs)),
      shared_(in.shared) {
  TRACE(8, "");
  arpStatusIs();
  arpVrfStatusDirIs();
  shared_.allVrfDir = allVrfDirIs(in.shared.allVrfDir->in);
  initArpManager();
  watch(in.shared.mounts->arpInputStatus(), &Arp::InputStatus::vrfChanged, &ArpCommonDataSm::handleVrfNameMap);
  follow();
}

void ArpCommonDataSm::handleVrf(VrfName const& vrfName) {
  TRACE(8, "vrf {}", vrfName);
  bool const there = vrfNow(vrfName).active && in.shared.mounts->arpInputStatus()->vrfHas(vrfName);
  there ? handleVrfCreate(vrfName) : handleVrfDel(vrfName);
}

void ArpCommonDataSm::handleVrfCreate(VrfName const& vrfName) {
  auto const now = vrfNow(vrfName);
  if (auto const context = managerPerVrf(vrfName)) {
    if (now.is(*context)) return;
    TRACE(8, "cleanup vrf {} using vrfId {} as a new vrfId {} has been learned", vrfName, context->in.vrf.vrfId,
          now.vrfId);
    handleVrfDel(vrfName);
  }
  if (!now.nsId) return TRACE(8, "wait for nsid for ns {}", now.ns);
  if (now.vrfId == VrfId()) return TRACE(8, "wait for vrfId for vrf {}", vrfName);
  TRACE(8, "vrf {} is active with ns {} and vrfId {}", vrfName, now.ns, now.vrfId);
  managerForVrfIs(vrfName);
}

void ArpCommonDataSm::handleVrfDel(VrfName const& vrfName) {
  TRACE(8, "vrf {}", vrfName);
  auto const context = managerPerVrf(vrfName);
  if (!context) return;
  if (!context->shouldCleanupVrf()) context->doArpQuarmCleanup();  // it lives on, but not under this id
  managerPerVrfDel(vrfName);
  vrfOfId_.erase(context->in.vrf.vrfId);
  arpVrfStatusDir()->vrfStatusDel(vrfName);
}

void ArpCommonDataSm::initArpManager() {
  TRACE(8, "vrf {}", VrfName("default"));
  start({"default", NamespaceName::defaultNamespace(), VrfId(0)}, 0);
}

void ArpCommonDataSm::managerForVrfIs(VrfName const& vrfName) {
  auto const now = vrfNow(vrfName);
  TRACE(8, "Instantiating Arp*Manager for vrf {} vrfId {}", vrfName, now.vrfId);
  arpVrfStatusDir()->vrfStatusIs(vrfName);
  start({vrfName, now.ns, now.vrfId}, now.nsId);
}

void ArpCommonDataSm::start(Arp::VrfManagers::Vrf const& vrf, U32 nsId) {
  endVrfOfId(vrf.vrfId);
  auto const context = managerPerVrfIs(vrf.vrfName, {vrf, shared_});
  vrfOfId_[vrf.vrfId] = vrf.vrfName;
  context->initArpStandbyManager(nsId);
}

}  // namespace ArpCommonData
