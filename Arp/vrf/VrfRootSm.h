// Makes and removes the roots of all VRFs but the default one.
//
// A VRF has a root while its status is active and names a namespace, from the moment in which it has a VRF id. Another
// id, name or id of its namespace means another VRF: the root goes, and a new one is made.
//
// Three things may end, and each has its function:
//
//   VrfRoot::handleDestruction   the VRF's machines, for whatever reason. When the agent ends there is nothing more:
//   the
//                                VRFs live on, with their published neighbours and the state that the next agent finds
//   handleVrfDel                 the VRF's id or its namespace is given up: its neighbours leave the table, and with
//   them
//                                goes all that is kept under the id
//   handleVrfGone                the VRF: what is kept under its name
#pragma once

#include "Arp/vrf/Root.h"
#include "Arp/vrf/VrfFollower.h"

namespace Arp {

class VrfRootSm : public VrfFollower {
 public:
  struct Inputs {
    VrfShared shared;
    bool operator==(Inputs const&) const = default;
  } const in;
  explicit VrfRootSm(Inputs inputs);

  void handleVrf(VrfName const& vrfName) override;
  void handleVrfCreate(VrfName const& vrfName);
  void handleVrfDel(VrfName const& vrfName) override;
  void handleVrfGone(VrfName const& vrfName);
  void handleNsIdMap(KernelNetInfo::NsEntryKey const& key) override;

  KUV_CHILDREN(VrfName, VrfRoot, vrfRoot)
  KUV_MAP(NamespaceName, U32, nsIdMapShadow)  // the namespaces' ids as last seen

 private:
  void create(VrfName const& vrfName, VrfNow const& now);
};
using VrfRootSmBase = VrfRootSm;

}  // namespace Arp
