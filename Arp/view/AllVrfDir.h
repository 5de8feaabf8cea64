// Finds the network namespace of a VRF, the VRF of a namespace, and the kernel's interfaces in it.
//
// Each VRF has a namespace of its own. The kernel's data is ordered by namespaces, but the agent works by VRFs, and a
// device name is only valid within its namespace. For each registered VRF, this directory provides the namespace, the
// kernel's interfaces there, and the device of each of the switch's interfaces. Its users also need some of the agent's
// inputs, which they find in `in`.
//
// When a VRF is added, watchers of vrfToNs already find it in nsToVrf, and watchers of kniStatus and
// deviceIntfStatusDir find it in both maps.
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
  void inputsIs(Inputs inputs);  // after that, each VRF must be added again

  // The default VRF is in the agent's own namespace. The status of any other VRF must name its namespace; otherwise the
  // VRF isn't added.
  void doVrfAdd(L3::VrfName const& vrfName, Kuv::Ptr<KernelNetInfo::Status const> const& kniStatus,
                Kuv::Ptr<Interface::DeviceIntfStatusDir> const& kernelIntfStatusDir);
  void doVrfDel(L3::VrfName const& vrfName);
  // The device of an interface in the namespace of its VRF, as the kernel currently reports it. Its key is 0 if there
  // is none.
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
