// From a VRF to its network namespace, back again, and to what the kernel shows there.
//
// Each VRF lives in a namespace of its own. What the kernel tells names the namespace, the agent's work is ordered by
// VRFs, and a device name means something only inside its namespace. The directory answers for every registered VRF:
// its namespace, the kernel's interfaces in it, and which interface of the switch is which device there. It also has
// the agent's inputs that its readers need beside these (`in`).
//
// Who watches vrfToNs finds the way back already there, and who watches kniStatus or deviceIntfStatusDir finds both
// names.
#pragma once

#include "Model/Interface.h"
#include "Model/Ip.h"

namespace Arp {

class AllVrfDir : public Kuv::Entity {
 public:
  struct Inputs {
    Kuv::Ptr<Ip::AllVrfStatusLocal const> allVrfStatusLocal;
    Kuv::Ptr<Interface::AllIntfStatusDir const> allIntfStatusDir;
    Kuv::Ptr<Interface::AllIntfStatusLocalDir const> allIntfStatusLocalDir;
    Kuv::Ptr<KernelNetInfo::ArpIntfStatus const> kniArpStatus;
    Kuv::Ptr<KernelNetInfo::NsIdMap const> nsIdMap;
    Kuv::Ptr<KernelNetInfo::NsIdReverseMap> nsIdReverseMap;
    bool operator==(Inputs const&) const = default;
  } in;
  explicit AllVrfDir(Inputs inputs);
  void inputsIs(Inputs inputs);  // every VRF registers again

  // "default" is the agent's own namespace. The status of any other VRF must name one, else the VRF is not registered.
  void doVrfAdd(L3::VrfName const& vrfName, Kuv::Ptr<KernelNetInfo::Status const> const& kniStatus,
                Kuv::Ptr<Interface::DeviceIntfStatusDir> const& kernelIntfStatusDir);
  void doVrfDel(L3::VrfName const& vrfName);
  // The device that an interface is in its VRF's namespace, as the kernel has it now; key 0: there is none.
  KernelNetInfo::Interface kernelInterface(L3::VrfName const& vrfName, Kovnet::IntfId intfId) const;

  KUV_MAP(Kovnet::NamespaceName, L3::VrfName, nsToVrf)
  KUV_MAP(L3::VrfName, Kovnet::NamespaceName, vrfToNs)
  KUV_MAP(Kovnet::NamespaceName, Kuv::Ptr<KernelNetInfo::Status const>, kniStatus)
  KUV_MAP(Kovnet::NamespaceName, Kuv::Ptr<Interface::DeviceIntfStatusDir const>, deviceIntfStatusDir)
  KUV_CHILD(Interface::NetNsIntfStatusManagerRoot, intfStatusManagerRoot)
  KUV_CHILD(KernelNetInfo::ArpIntfStatusManagerRoot, arpIntfStatusManagerRoot)
  KUV_ATTRIBUTE(bool, initialized)

 private:
  Kovnet::NamespaceName namespaceOf(L3::VrfName const& vrfName) const;
};
using AllVrfDirBase = AllVrfDir;

}  // namespace Arp
