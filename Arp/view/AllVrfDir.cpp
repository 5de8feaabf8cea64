/*
 * Keeps the maps between VRFs and namespaces in step with the kernel data of each namespace.
 * Adding a VRF resolves its namespace once and stores it; removal and lookups go by the stored
 * name, even if the status has changed or gone since.
 */
#include "Arp/view/AllVrfDir.h"

#include "Brisktrace/Trace.h"

namespace Arp {

AllVrfDir::AllVrfDir(Inputs inputs) {
  inputsIs(std::move(inputs));
  // Set last, so whoever waits for it finds both manager roots in place.
  initializedIs(true);
}

void AllVrfDir::inputsIs(Inputs inputs) {
  in = std::move(inputs);
  intfStatusManagerRootIs({.allIntfStatusDir = in.allIntfStatusDir, .allIntfStatusLocalDir = in.allIntfStatusLocalDir});
  arpIntfStatusManagerRootIs({.kniArpStatus = in.kniArpStatus});
}

Kovnet::NamespaceName AllVrfDir::namespaceOf(L3::VrfName const& vrfName) const {
  if (vrfName == "default") return Kovnet::NamespaceName::defaultNamespace();
  auto const status = in.allVrfStatusLocal->vrf(vrfName);
  return status ? status->networkNamespace() : Kovnet::NamespaceName();
}

void AllVrfDir::doVrfAdd(L3::VrfName const& vrfName, Kuv::Ptr<KernelNetInfo::Status const> const& kniStatus,
                         Kuv::Ptr<Interface::DeviceIntfStatusDir> const& kernelIntfStatusDir) {
  TRACE(8, "for vrf {}", vrfName);
  auto const ns = namespaceOf(vrfName);
  // Nothing has been written yet, so an earlier registration of the VRF stays as it is.
  if (ns.empty()) return TRACE(1, "vrf {} has no namespace, not registered", vrfName);
  intfStatusManagerRoot()->intfStatusManagerIs(kernelIntfStatusDir, kniStatus, ns);
  nsToVrfIs(ns, vrfName);
  vrfToNsIs(vrfName, ns);
  kniStatusIs(ns, kniStatus);
  deviceIntfStatusDirIs(ns, kernelIntfStatusDir);
}

void AllVrfDir::doVrfDel(L3::VrfName const& vrfName) {
  TRACE(8, "for vrf {}", vrfName);
  auto const ns = vrfToNs(vrfName);
  vrfToNsDel(vrfName);
  // If green was registered with blue's namespace before blue is removed, only blue's own entry
  // goes, and green keeps the kernel data.
  if (nsToVrf(ns) != vrfName) return;  // by now, another VRF has the namespace
  nsToVrfDel(ns);
  kniStatusDel(ns);
  intfStatusManagerRoot()->intfStatusManagerDel(ns);
  deviceIntfStatusDirDel(ns);
}

KernelNetInfo::Interface AllVrfDir::kernelInterface(L3::VrfName const& vrfName, Kovnet::IntfId intfId) const {
  auto const ns = vrfToNs(vrfName);
  auto const devices = deviceIntfStatusDir(ns);
  auto const kernel = kniStatus(ns);
  // The directory gives the device's index for the interface, and the kernel's status gives the
  // device for that index, so both are needed.
  if (!devices || !kernel) return {};
  return kernel->interface(devices->intfStatusAndDeviceName(intfId).ifIndex);
}

}  // namespace Arp
