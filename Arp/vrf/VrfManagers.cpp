#include "Arp/vrf/VrfManagers.h"

namespace Arp {

VrfManagers::VrfManagers(Vrf itself)
    : vrf(std::move(itself)), perVrfMounts(PerVrfMounts::makeMounts(vrf.shmemEm, vrf.vrfName, vrf.ns)) {}

void VrfManagers::sharedIs(VrfShared shared) {
  shared_ = std::move(shared);
  auto const devices = shared_.arpCommonData->kernelVrfIntfStatusDirIs(vrf.vrfName)->deviceIntfStatusDirIs();
  shared_.allVrfDir->doVrfAdd(vrf.vrfName, perVrfMounts->kniStatus(), devices);
}

ManagerInputs VrfManagers::managerInputs(AddressFamily af, U32 id) const {
  auto const devices = shared_.allVrfDir->intfStatusManagerRoot()->intfStatusManager(vrf.ns);
  REQUIRE(devices, "vrf {} is in no namespace of the directory", vrf.vrfName);
  bool const v4 = af == Kovnet::ipv4();
  return {.vrfName = vrf.vrfName,
          .vrfId = vrf.vrfId,
          .nsId = id,
          .kniRoot = devices->kniRoot(),
          .kniArpStatus = shared_.mounts->kniArpIntfStatus(),
          .neighborDir = shared_.allVrfDir->arpIntfStatusManagerRoot()->neighborDirIs(id),
          .deviceIntfStatusDir = devices->deviceIntfStatusDir(),
          .arpQuarm = shared_.mounts->arpQuarm(),
          .attHostAddDispatcher = v4 ? shared_.attHostV4AddDispatcher : shared_.attHostV6AddDispatcher,
          .attHostDelDispatcher = v4 ? shared_.attHostV4DelDispatcher : shared_.attHostV6DelDispatcher};
}

void VrfManagers::initArpStandbyManager(U32 id) {
  TRACE(8, "vrf {} nsId {}", vrf.vrfName, id);
  nsIdIs(id);
  if (!arpStatusManager()) arpStatusStandbyManagerIs(managerInputs(Kovnet::ipv4(), id));
  if (!arpIp6StatusManager()) arpIp6StatusStandbyManagerIs(managerInputs(Kovnet::ipv6(), id));
}

namespace {
void cleanUp(std::initializer_list<Ptr<ArpManagerCommon>> managers, Quarm::QuarmMap<Table::ArpEntry>& entries,
             VrfId vrfId) {
  for (auto const& manager : managers) {
    if (manager) return manager->doArpQuarmCleanup();
  }
  for (auto const& [key, entry] : entries.walk()) {
    if (key.vrfId == vrfId) entries.del(key);
  }
}
}  // namespace

void VrfManagers::doArpQuarmCleanup() {
  auto const arpQuarm = shared_.mounts ? shared_.mounts->arpQuarm() : nullptr;
  if (!arpQuarm || vrf.vrfId == VrfId(0)) return;
  cleanUp({arpStatusManager(), arpStatusStandbyManager()}, arpQuarm->arpEntry_, vrf.vrfId);
  cleanUp({arpIp6StatusManager(), arpIp6StatusStandbyManager()}, arpQuarm->neighborEntry_, vrf.vrfId);
}

}  // namespace Arp
