// Serves the VRFs on a standby supervisor.
//
// A standby agent makes no decisions about neighbours. For each VRF it copies the kernel's neighbours to the neighbour
// table, so that the table is complete when this supervisor takes over. A VRF gets its managers as soon as its VRF id
// and the id of its namespace are known. It keeps them while its status is active and the agent on the active
// supervisor serves it, that is, while the neighbour input status contains it. When the VRF is removed, its neighbours
// are removed from the neighbour table. When only this state machine ends, they stay for its successor.
//
// The namespaces of these VRFs are in a directory of their own (allVrfDir), so that the agent's directory is still
// empty when the agent becomes active.
#pragma once

#include "Arp/vrf/VrfFollower.h"

namespace ArpCommonData {
using namespace Model;

class ManagerContext : public Arp::VrfManagers {
 public:
  using VrfManagers::VrfManagers;
  bool shouldCleanupVrf() const;  // the VRF isn't served any more

 private:
  void handleDestruction() override;
};

class ArpCommonDataSm : public Arp::VrfFollower {
 public:
  explicit ArpCommonDataSm(Inputs inputs);

  void handleVrfCreate(VrfName const& vrfName) override;
  void handleVrfDel(VrfName const& vrfName) override;
  void initArpManager();  // for the default VRF
  void managerForVrfIs(VrfName const& vrfName);

  KUV_PART(Arp::NeighborDir, arpStatus)
  KUV_PART(Arp::ArpVrfStatusDir, arpVrfStatusDir)
  KUV_CHILD(Arp::AllVrfDir, allVrfDir)
  KUV_CHILDREN(VrfName, ManagerContext, managerPerVrf)

 private:
  void follow() override;
  VrfNow vrfNow(VrfName const& vrfName) const override;
  Ptr<Arp::VrfManagers> served(VrfName const& vrfName) override { return managerPerVrf(vrfName); }
  Ptr<Arp::InputStatus const> arpInputStatus_;
  Arp::VrfShared shared_;  // with this machine's own directory
};

}  // namespace ArpCommonData
