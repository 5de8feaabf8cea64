// A VRF that the agent serves, on either supervisor: its name, namespace and id, its tables, and its neighbour
// managers.
//
// Each address family has at most one manager. A standby manager only copies the kernel's neighbours to the neighbour
// table. An active manager also decides about them. It uses the VRF's connected routes or, when the toggle
// "ArpFibRefactor" is off, all routes of the FIB. A standby supervisor has only standby managers (ManagerContext). On
// the active supervisor, the VRF's root (Root.h) uses them only until the VRF has its routes.
//
// For as long as it exists, the VRF is listed in the directories in which the rest of the agent looks VRFs up
// (AllVrfDir, CommonData).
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
  void inputsIs(Inputs inputs);  // for the same VRF, when the agent repeats its build
  void initArpStandbyManager(U32 nsId);
  Ptr<ArpManagerCommon> manager(AddressFamily af);  // the active one, or the standby one, or null
  // The VRF is being removed. Switches its state machines off, so that they don't react while its neighbours are
  // removed.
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
