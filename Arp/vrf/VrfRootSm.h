// Makes and removes the roots of all VRFs but the default one.
//
// A VRF has a root while its status is active and names a namespace, from the moment in which it has a VRF id. Another
// id, name or id of its namespace means another VRF: the root goes, and a new one is made. With the VRF go its
// neighbours, its views and its place in every directory. When only this machine ends, as when the agent does, the VRFs
// live on: their published neighbours and the state that the next agent finds stay.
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
  void handleNsIdMap(KernelNetInfo::NsEntryKey const& key) override;

  KUV_CHILDREN(VrfName, VrfRoot, vrfRoot)
  KUV_MAP(NamespaceName, U32, nsIdMapShadow)  // the namespaces' ids as last seen

 private:
  void create(VrfName const& vrfName, VrfNow const& now);
  void handleViewsDel(VrfName const& vrfName);
};
using VrfRootSmBase = VrfRootSm;

}  // namespace Arp
