/*
 * Enters a VRF in the shared directories, gathers the inputs for its neighbour managers, and
 * undoes both at the end. The constructor and inputsIs() make the entries, initArpStandbyManager()
 * fills address families that have no active manager, and handleDestruction() ends the managers
 * before it removes the entries. These steps read `in`, so managerInputs() uses whatever inputs
 * were set last.
 */
#include "Arp/vrf/VrfManagers.h"

#include <algorithm>

namespace Arp {

VrfManagers::VrfManagers(Inputs inputs)
    : in(std::move(inputs)), perVrfMounts(PerVrfMounts::makeMounts(in.shared.shmemEm, in.vrf.vrfName, in.vrf.ns)) {
  enterDirectories();
}

void VrfManagers::inputsIs(Inputs inputs) {
  // perVrfMounts is const and was made from this name and namespace, so only the shared part may
  // differ.
  REQUIRE(inputs.vrf == in.vrf, "vrf {} is given another one's inputs", in.vrf.vrfName);
  in = std::move(inputs);
  // The directories are part of the inputs and may be new objects that don't list the VRF yet.
  enterDirectories();
}

void VrfManagers::enterDirectories() {
  in.shared.allVrfDir->doVrfAdd(in.vrf.vrfName, perVrfMounts->kniStatus(), devices());
}

Ptr<Interface::DeviceIntfStatusDir> VrfManagers::devices() const {
  return in.shared.arpCommonData->kernelVrfIntfStatusDirIs(in.vrf.vrfName)->deviceIntfStatusDirIs();
}

void VrfManagers::endManagers() {
  arpStatusManagerDel();
  arpIp6StatusManagerDel();
  arpManagerDel();
  arpIp6ManagerDel();
  arpStatusStandbyManagerDel();
  arpIp6StatusStandbyManagerDel();
}

void VrfManagers::handleDestruction() {
  endManagers();
  auto& vrfs = *in.shared.allVrfDir;
  // Neighbour directories are kept by namespace id. If the namespace is listed for another VRF by
  // now, the directory stays for that one.
  if (nsId() && vrfs.nsToVrf(in.vrf.ns) == in.vrf.vrfName) vrfs.arpIntfStatusManagerRoot()->neighborDirDel(*nsId());
  vrfs.doVrfDel(in.vrf.vrfName);
  in.shared.arpCommonData->kernelVrfIntfStatusDirDel(in.vrf.vrfName);
}

ManagerInputs VrfManagers::managerInputs(AddressFamily af, U32 id) const {
  // Looked up by namespace, so the VRF must have entered the directories before.
  auto const devices = in.shared.allVrfDir->intfStatusManagerRoot()->intfStatusManager(in.vrf.ns);
  REQUIRE(devices, "vrf {} is in no namespace of the directory", in.vrf.vrfName);
  // The family decides only which dispatchers are used.
  bool const v4 = af == Kovnet::ipv4();
  return {.vrfName = in.vrf.vrfName,
          .vrfId = in.vrf.vrfId,
          .nsId = id,
          .kniRoot = devices->kniRoot(),
          .kniArpStatus = in.shared.mounts->kniArpIntfStatus(),
          .neighborDir = in.shared.allVrfDir->arpIntfStatusManagerRoot()->neighborDirIs(id),
          .deviceIntfStatusDir = devices->deviceIntfStatusDir(),
          .arpQuarm = in.shared.mounts->arpQuarm(),
          .attHostAddDispatcher = v4 ? in.shared.attHostV4AddDispatcher : in.shared.attHostV6AddDispatcher,
          .attHostDelDispatcher = v4 ? in.shared.attHostV4DelDispatcher : in.shared.attHostV6DelDispatcher,
          .clock = in.shared.clock,
          .sharedMemory = in.shared.shmemEm};
}

void VrfManagers::initArpStandbyManager(U32 id) {
  TRACE(8, "vrf {} nsId {}", in.vrf.vrfName, id);
  nsIdIs(id);
  // Each family is checked separately: with an arpManager but no IPv6 manager, only the IPv6
  // standby manager is created.
  if (!arpStatusManager() && !arpManager()) arpStatusStandbyManagerIs(managerInputs(Kovnet::ipv4(), id));
  if (!arpIp6StatusManager() && !arpIp6Manager()) arpIp6StatusStandbyManagerIs(managerInputs(Kovnet::ipv6(), id));
}

Ptr<ArpManagerCommon> VrfManagers::manager(AddressFamily af) {
  auto const any = [](std::initializer_list<Ptr<ArpManagerCommon>> managers) {
    // Takes the first that isn't null, so the order of the lists below puts active managers before
    // the standby one.
    auto const found = std::find_if(managers.begin(), managers.end(), [](auto const& manager) { return !!manager; });
    return found == managers.end() ? nullptr : *found;
  };
  return af == Kovnet::ipv4() ? any({arpStatusManager(), arpManager(), arpStatusStandbyManager()})
                              : any({arpIp6StatusManager(), arpIp6Manager(), arpIp6StatusStandbyManager()});
}

void VrfManagers::leave() {
  // Set first, so that an override of handleLeaving() already sees it.
  leavingIs(true);
  handleLeaving();
  hasNotificationActiveIs(false);
}

}  // namespace Arp
