// Serves each VRF for as long as it exists. This is the common base class for both supervisors.
//
// The data of a VRF comes from three sources: its status (whether it is active, and the name of its network namespace),
// the map from names to VRF ids, and the kernel's map from namespaces to their ids. They change in any order. Each
// change puts the affected VRF on a backlog. A task takes one VRF after the other, reads its current data (vrfNow) and
// acts on it (handleVrf), so hundreds of VRFs can be added or removed at the same time. The default VRF is handled
// elsewhere. If a VRF can't be served, the error is traced, and the VRF is removed and tried again a few seconds later.
//
// When a VRF is removed, or gets another id or namespace, its state machines are switched off first. Then its
// neighbours are removed from the neighbour table (VrfCleanup.h). If the VRF no longer exists, or has another namespace
// now, the neighbours that the agent has installed in the kernel are deleted, too (clearAway). Only then is the VRF
// itself removed. So a new VRF with the same name or id starts when nothing is left of the old one. If the same VRF
// comes back in the meantime, in the same namespace, it takes over the neighbours that are still installed.
//
// A VRF can also be removed while no agent is running. So when this state machine starts or gets new inputs, it removes
// all neighbours whose VRF id is no longer in use or whose VRF isn't active. It does the same when an unserved VRF's id
// is removed later.
#pragma once

#include <map>
#include <set>

#include "Arp/vrf/VrfCleanup.h"

namespace Arp {

class VrfFollower : public Kuv::StateMachine {
 public:
  struct Inputs {
    VrfShared shared;
    bool operator==(Inputs const&) const = default;
  } in;
  void inputsIs(Inputs inputs);  // each VRF passes them to the state machines that use what has changed
  void lookAt(VrfName const& vrfName);
  void handleVrf(VrfName const& vrfName);

  // For VrfCleanup. Removes this row if its VRF is gone or is being removed, and notifies the attached-route managers.
  void withdrawIfDead(Table::ArpKey const& key);
  void handleCleanup(VrfId vrfId, AddressFamily af);

 protected:
  struct VrfNow {
    bool active = false;  // and its namespace has a valid name
    NamespaceName ns = {};
    VrfId vrfId = {};                            // the default value: none yet
    U32 nsId = 0;                                // 0: none yet
    bool is(VrfManagers const& managers) const;  // whether they serve this VRF; missing ids aren't compared
  };
  explicit VrfFollower(Inputs inputs);
  virtual void follow();  // called at the end of the derived constructor, and after new inputs
  virtual VrfNow vrfNow(VrfName const& vrfName) const;
  // Deletes a slice of what the VRF has left outside the neighbour table, before its id is released. Returns false
  // while something is left.
  virtual bool clearAway(VrfName const&, VrfNow const&) { return true; }

  virtual Ptr<VrfManagers> served(VrfName const& vrfName) = 0;  // null: it isn't served
  virtual void handleVrfCreate(VrfName const& vrfName) = 0;     // starts to serve the VRF, or updates it
  virtual void handleVrfDel(VrfName const& vrfName) = 0;        // stops serving it: its id and namespace are released
  virtual void handleVrfGone(VrfName const&) {}                 // the VRF isn't active, and is no longer served
  virtual void handleVrfs();                                    // the backlog is done; also called without any VRFs
  virtual void handleNsIdMap(KernelNetInfo::NsEntryKey const& key);
  void handleVrfNameMap(String const& name);  // something that is kept under a VRF's name has changed
  std::map<VrfId, VrfName> vrfOfId_;          // of the VRFs that are served
  void handleDestruction() override;
  KUV_CHILD(Kovkit::Task, vrfTask)

 private:
  void handleVrfStatus(VrfName const& vrfName, Ptr<Ip::VrfStatusLocal> const& old);
  void handleNetworkNamespace(VrfName const& vrfName, NamespaceName const& old);
  void handleNameToIdMap(Ptr<Vrf::VrfIdMap::NameToIdMap> const& old);
  void handleVrfId(VrfId vrfId);
  void unfollow();
  void process(VrfName const& vrfName);
  bool isIdFree(VrfId vrfId, VrfName const& vrfName);
  void leave(VrfManagers& vrf);
  bool isDead(VrfId vrfId);
  void beginCleanup(VrfId vrfId);

  // The watched tables. When new inputs arrive, the mounts may already contain other ones.
  Ptr<Ip::AllVrfStatusLocal const> statuses_;
  Ptr<Vrf::VrfIdMap::NameToIdMapWrapper const> names_;
  Ptr<KernelNetInfo::NsIdMap const> namespaces_;
  Ptr<Vrf::VrfIdMap::Status const> ids_;
  std::set<std::pair<NamespaceName, VrfName>> vrfsOfNs_;
  std::set<VrfName> waiting_;  // for an id that another VRF still has
  std::set<VrfName> failed_;
  Kuv::Alarm tryAgain_;
  KOVKIT_BACKLOG(VrfName, vrfsToLookAt)
  bool mayHaveStrays_ = false;               // there may be neighbours under unused ids
  KUV_CHILDREN(VrfId, VrfCleanup, cleanup4)  // the empty id: all unused ids
  KUV_CHILDREN(VrfId, VrfCleanup, cleanup6)
};

}  // namespace Arp
