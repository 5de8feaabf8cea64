// A VRF as the agent serves it on either supervisor: its name, namespace and id, its tables, and its neighbour
// managers.
//
// Each address family has at most one manager. The standby one mirrors the kernel's neighbours into the neighbour table
// and touches nothing; the active one decides about them, by the VRF's connected routes or, when the toggle
// "ArpFibRefactor" is off, by the FIB's own. On a standby supervisor there are only the former
// (ManagerContext); on the active one the VRF's root (Root.h) begins with them and goes over to the latter.
//
// A VRF stands in the directories that others look VRFs up in (AllVrfDir, CommonData) from its beginning to its end.
#pragma once

#include "Arp/manager/ArpManager.h"
#include "Arp/manager/ArpStatusManager.h"
#include "Arp/manager/ArpStatusStandbyManager.h"
#include "Arp/view/TryAgain.h"
#include "Arp/view/VrfMounts.h"
#include "Arp/vrf/VrfShared.h"

namespace Arp {

class VrfManagers : public Kuv::StateMachine {
 public:
  struct Vrf {
    VrfName vrfName;
    NamespaceName ns;
    VrfId vrfId;
    bool operator==(Vrf const&) const = default;
  };
  struct Inputs {
    Vrf vrf;
    VrfShared shared;
    bool operator==(Inputs const&) const = default;
  } in;
  explicit VrfManagers(Inputs inputs);
  void inputsIs(Inputs inputs);  // of the same VRF, from another build of the agent
  void initArpStandbyManager(U32 nsId);
  Ptr<ArpManagerCommon> manager(AddressFamily af);  // the active one, or the standby one, or null
  // The VRF goes. It holds still from now on, while its neighbours are taken out of the table.
  void leave();
  KUV_ATTRIBUTE(bool, leaving)

  Ptr<PerVrfMounts> const perVrfMounts;
  KUV_ATTRIBUTE(std::optional<U32>, nsId)  // of the namespace that the managers serve
  KUV_CHILD(ArpStatusManager, arpStatusManager)
  KUV_CHILD(ArpStatusStandbyManager, arpStatusStandbyManager)
  KUV_CHILD(ArpIp6StatusManager, arpIp6StatusManager)
  KUV_CHILD(ArpIp6StatusStandbyManager, arpIp6StatusStandbyManager)
  KUV_CHILD(ArpManager, arpManager)
  KUV_CHILD(ArpIp6Manager, arpIp6Manager)

 protected:
  ManagerInputs managerInputs(AddressFamily af, U32 nsId) const;
  virtual void handleLeaving() {}
  Ptr<Interface::DeviceIntfStatusDir> devices() const;  // of the VRF's interfaces
  void endManagers();
  void handleDestruction() override;  // ends the managers, then leaves the directories

 private:
  void enterDirectories();
};

}  // namespace Arp
