// Follows what makes up a VRF, and serves each one for as long as it is there.
//
// Three sources know of a VRF: its status (whether it is active, and the name of its network namespace), the map from
// names to VRF ids, and the kernel's map from namespaces to their ids. They change in any order. Every change that
// concerns a VRF puts it on a backlog, and a task asks what is true by then (vrfNow) and makes it right (handleVrf),
// VRF by VRF, so that hundreds of them may come and go at once. The default VRF is not among them. A VRF that cannot be
// served is traced, taken back and looked at again a little later.
//
// A VRF that goes, or that gets another id or namespace, holds still while its neighbours leave the table
// (VrfCleanup.h). When there is no such VRF any more, what is installed in its kernel goes next (clearAway), and only
// then is it taken away. So whoever comes after it, under its name or with its id, begins when nothing is left. A VRF
// that is there again meanwhile, in the same namespace, takes over what is still installed.
//
// What stands in the table under an id that nobody has any more, or whose VRF is not active, leaves it whenever this
// machine starts or is given other inputs: its VRF may have gone while nobody looked. So it does when such an id goes
// later.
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
  void inputsIs(Inputs inputs);  // each VRF gives them to those of its machines that read what is new
  void lookAt(VrfName const& vrfName);
  void handleVrf(VrfName const& vrfName);

  // For VrfCleanup. What stands under this key belongs to nobody: it leaves, and who cares is told.
  void withdrawIfDead(Table::ArpKey const& key);
  void handleCleanup(VrfId vrfId, AddressFamily af);

 protected:
  struct VrfNow {
    bool active = false;  // and its namespace can be entered by its name
    NamespaceName ns = {};
    VrfId vrfId = {};                            // the default value: none yet
    U32 nsId = 0;                                // 0: none yet
    bool is(VrfManagers const& managers) const;  // what they serve; an id that is missing now says nothing
  };
  explicit VrfFollower(Inputs inputs);
  virtual void follow();  // the last thing in the derived constructor, and after an exchange
  virtual VrfNow vrfNow(VrfName const& vrfName) const;
  // A slice of what it has left outside the table goes, before its id is given up. False: some is left.
  virtual bool clearAway(VrfName const&, VrfNow const&) { return true; }

  virtual Ptr<VrfManagers> served(VrfName const& vrfName) = 0;  // null: it is not
  virtual void handleVrfCreate(VrfName const& vrfName) = 0;     // it is there: to be served, or brought up to date
  virtual void handleVrfDel(VrfName const& vrfName) = 0;        // its id or its namespace is given up
  virtual void handleVrfGone(VrfName const&) {}                 // nobody serves it, and nobody should
  virtual void handleVrfs();                                    // each one has been looked at; also when there are none
  virtual void handleNsIdMap(KernelNetInfo::NsEntryKey const& key);
  void handleVrfNameMap(String const& name);  // something under a VRF's name has changed
  std::map<VrfId, VrfName> vrfOfId_;          // of those that are served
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

  // As they are followed: an exchange has replaced them in the mounts by the time it is told.
  Ptr<Ip::AllVrfStatusLocal const> statuses_;
  Ptr<Vrf::VrfIdMap::NameToIdMapWrapper const> names_;
  Ptr<KernelNetInfo::NsIdMap const> namespaces_;
  Ptr<Vrf::VrfIdMap::Status const> ids_;
  std::set<std::pair<NamespaceName, VrfName>> vrfsOfNs_;
  std::set<VrfName> waiting_;  // for the id of another one
  std::set<VrfName> failed_;
  Kuv::Alarm tryAgain_;
  KOVKIT_BACKLOG(VrfName, vrfsToLookAt)
  bool mayHaveStrays_ = false;               // the table: under ids that nobody has
  KUV_CHILDREN(VrfId, VrfCleanup, cleanup4)  // the empty id: the strays
  KUV_CHILDREN(VrfId, VrfCleanup, cleanup6)
};

}  // namespace Arp
