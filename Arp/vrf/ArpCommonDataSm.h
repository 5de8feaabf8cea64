// The VRFs of a standby supervisor.
//
// Here the agent decides about nobody's neighbours: for each VRF it mirrors what the kernel holds into the neighbour
// table, so that the table is right when this supervisor takes over. A VRF has its managers while its status is active
// and the active supervisor's agent serves it (it stands in the neighbour input status), from the moment in which both
// its ids are known. When it goes, its neighbours leave the table; when only this machine ends, they stay for who comes
// next.
//
// The namespaces of these VRFs stand in a directory of the machine's own, so that the active agent's begins empty.
#pragma once

#include "Arp/vrf/VrfFollower.h"

namespace ArpCommonData {
using namespace Model;

class ManagerContext : public Arp::VrfManagers {
 public:
  using VrfManagers::VrfManagers;
  bool shouldCleanupVrf() const;  // the VRF has gone

 private:
  void handleDestruction() override;
};

class ArpCommonDataSm : public Arp::VrfFollower {
 public:
  explicit ArpCommonDataSm(Inputs inputs);

  void handleVrfCreate(VrfName const& vrfName) override;
  void handleVrfDel(VrfName const& vrfName) override;
  void initArpManager();  // the default VRF's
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
