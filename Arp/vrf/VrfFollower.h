// Follows what makes up a VRF, and says when it is to be looked at again.
//
// Three sources know of a VRF: its status (whether it is active, and the name of its network namespace), the map from
// names to VRF ids, and the kernel's map from namespaces to their ids. They change in any order. Every change that
// concerns a VRF ends in one call, handleVrf, also for a VRF that has gone; who derives from this reads there what is
// true now (vrfNow) and makes it right. The default VRF is not among them.
//
// An id may pass to another VRF before its former one is known to be gone. The former one ends then, since its end
// takes along what is published under the id.
//
// A VRF that cannot be served is traced and taken back whole, and looked at again a little later.
#pragma once

#include <map>
#include <set>

#include "Arp/vrf/VrfManagers.h"

namespace Arp {

class VrfFollower : public Kuv::StateMachine {
 public:
  struct Sources {
    Ptr<Ip::AllVrfStatusLocal const> allVrfStatusLocal;
    Ptr<Vrf::VrfIdMap::NameToIdMapWrapper const> vrfNameToIdMapWrapper;
    Ptr<KernelNetInfo::NsIdMap const> nsIdMap;
  };
  void lookAt(VrfName const& vrfName);

 protected:
  struct VrfNow {
    bool active = false;  // and its namespace can be entered by its name
    NamespaceName ns = {};
    VrfId vrfId = {};                            // the default value: none yet
    U32 nsId = 0;                                // 0: none yet
    bool is(VrfManagers const& managers) const;  // what they serve; an id that is missing now says nothing
  };
  explicit VrfFollower(Sources sources);
  void follow();  // the last thing in the derived constructor
  VrfNow vrfNow(VrfName const& vrfName) const;
  virtual void handleVrf(VrfName const& vrfName) = 0;
  virtual void handleVrfDel(VrfName const& vrfName) = 0;
  virtual void handleNsIdMap(KernelNetInfo::NsEntryKey const& key);
  void handleVrfNameMap(String const& name);  // something under a VRF's name has changed
  void endVrfOfId(VrfId vrfId);               // before another VRF begins with this id
  std::map<VrfId, VrfName> vrfOfId_;          // of those that are served

 private:
  void handleVrfStatus(VrfName const& vrfName, Ptr<Ip::VrfStatusLocal> const& old);
  void handleNetworkNamespace(VrfName const& vrfName, NamespaceName const& old);
  void handleNameToIdMap(Ptr<Vrf::VrfIdMap::NameToIdMap> const& old);

  Sources const sources_;
  std::set<std::pair<NamespaceName, VrfName>> vrfsOfNs_;
  std::set<VrfName> failed_;
  Kuv::Alarm lookAgain_;
};

}  // namespace Arp
