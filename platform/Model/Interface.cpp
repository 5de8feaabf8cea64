#include "Model/Interface.h"

namespace Interface {

KniIntfStatusManager::KniIntfStatusManager(Inputs inputs) : in(std::move(inputs)) {
  kniRootIs({.kniStatus = in.kniStatus});  // first, so that it is notified of each change before this machine
  watch(in.kniStatus, &KernelNetInfo::Status::interfaceChanged, &KniIntfStatusManager::handleInterface);
  watch(in.allIntfStatusDir, &AllIntfStatusDir::intfStatusChanged, &KniIntfStatusManager::handleIntfStatus);
  // Checks the entries that an earlier manager has left.
  for (auto const& [id, joined] : in.deviceIntfStatusDir->intfStatusAndDeviceName()) join(id);
  if (!in.allIntfStatusDir) return;
  for (auto const& [id, status] : in.allIntfStatusDir->intfStatus()) handleIntfStatus(id, nullptr);
}

void KniIntfStatusManager::handleInterface(KernelNetInfo::InterfaceKey const& key) {
  KernelNetInfo::Interface row;
  if (in.kniStatus->interfaceFind(key, row) == Quarm::Found::unreadable) return;
  if (auto const filed = in.deviceIntfStatusDir->intfStatusByIfIndex(key.value).intfStatus) join(filed->intfId());
  if (deviceToNameHas(row.deviceName)) join(deviceToName(row.deviceName));
}

void KniIntfStatusManager::handleIntfStatus(IntfId id, Ptr<IntfStatus> const& old) {
  if (old) {
    unwatch(old);
    forget(old->deviceName(), id);
  }
  watch(in.allIntfStatusDir->intfStatus(id), &IntfStatus::deviceNameChanged, [this, id](String const& device) {
    forget(device, id);
    join(id);
  });
  join(id);
}

void KniIntfStatusManager::forget(String const& device, IntfId id) {
  if (deviceToNameHas(device) && deviceToName(device) == id) deviceToNameDel(device);
}

// Updates the interface's entries in both collections. The collection by index is updated first, so that watchers of
// the other one find both up to date.
void KniIntfStatusManager::join(IntfId id) {
  auto const& dir = *in.deviceIntfStatusDir;
  DeviceIntfStatusDir::IntfStatusAndDeviceName now;
  now.intfStatus = in.allIntfStatusDir ? in.allIntfStatusDir->intfStatus(id) : nullptr;
  if (now.intfStatus) now.deviceName = now.intfStatus->deviceName();
  if (!now.deviceName.empty()) deviceToNameIs(now.deviceName, id);
  now.ifIndex = kniRoot()->interfaceByDeviceName(now.deviceName).key.value;

  auto const before = dir.intfStatusAndDeviceName(id).ifIndex;
  auto const filed = dir.intfStatusByIfIndex(before).intfStatus;
  if (before != now.ifIndex && filed && filed->intfId() == id) in.deviceIntfStatusDir->intfStatusByIfIndexDel(before);
  if (now.ifIndex == 0) return void(in.deviceIntfStatusDir->intfStatusAndDeviceNameDel(id));
  in.deviceIntfStatusDir->intfStatusByIfIndexIs(now.ifIndex, now);
  in.deviceIntfStatusDir->intfStatusAndDeviceNameIs(id, now);
}

NetNsIntfStatusManagerRoot::NetNsIntfStatusManagerRoot(Inputs inputs) : in(std::move(inputs)) {}

Ptr<KniIntfStatusManager> NetNsIntfStatusManagerRoot::intfStatusManagerIs(Ptr<DeviceIntfStatusDir> deviceIntfStatusDir,
                                                                          Ptr<KernelNetInfo::Status const> kniStatus,
                                                                          NamespaceName const& name) {
  return intfStatusManagerIs(name, {.allIntfStatusDir = in.allIntfStatusDir,
                                    .deviceIntfStatusDir = std::move(deviceIntfStatusDir),
                                    .kniStatus = std::move(kniStatus)});
}

}  // namespace Interface
