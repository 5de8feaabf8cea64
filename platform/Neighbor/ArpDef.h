// Reviews the neighbour table in slices: a derived class gets each entry once, and corrects what is out of date.
//
// After a restart, the neighbour table may contain neighbours that the kernel has lost in the meantime, or whose VRF no
// longer exists. The request list says which part of the table a review covers. The review begins on a later turn of
// the event loop. It calls deferredUpdate for each entry in this part, then sets `reviewed` and calls reviewComplete.
// Entries may be deleted during a review, including the entry that was passed to deferredUpdate.
//
// Hundreds of VRFs may need a review at the same time, and the table isn't sorted by VRF. So a single walk over a
// family's entries serves all reviews that exist when the walk begins. Later reviews wait for the next walk.
#pragma once

#include <set>

#include "Kuv/Loop.h"
#include "Kuv/StateMachine.h"
#include "Model/ArpTable.h"

namespace Arp {

class ArpDefReqList : public Pelmo::Node {
 public:
  // Adds a part of the table. An empty interface id means the whole VRF. If the VRF id is empty, too, it means the
  // whole table.
  void reqIs(ArpDefReq const& req, bool) { reqs_.insert(req); }
  bool covers(Table::ArpKey const& key) const {
    return reqs_.contains({key.vrfId, key.intfId}) || reqs_.contains({key.vrfId, IntfId()}) || reqs_.contains({});
  }
  std::set<ArpDefReq> const& reqs() const { return reqs_; }

 private:
  std::set<ArpDefReq> reqs_;
};

class ArpDefWalk;

class ArpDef : public Kuv::StateMachine {
 public:
  ArpDef(Ptr<Table::Status const> const& arpQuarm, bool v6, Ptr<ArpDefReqList> reqList,
         Ptr<Kuv::Clock const> const& clock);
  ~ArpDef() override;
  KUV_ATTRIBUTE(bool, reviewed)

 protected:
  virtual void deferredUpdate(Table::ArpEntry const& entry) = 0;
  virtual void reviewComplete() = 0;

 private:
  friend class ArpDefWalk;
  void review(Table::ArpEntry const& entry);
  void complete();
  // The walk calls a review through these signals, so that nothing happens while this state machine is switched off.
  Kuv::Signal<Table::ArpEntry const&> const& entryWalked() const { return entryWalked_; }
  Kuv::Signal<> const& walkEnded() const { return walkEnded_; }
  Kuv::Signal<Table::ArpEntry const&> entryWalked_;
  Kuv::Signal<> walkEnded_;

  Ptr<ArpDefReqList> const reqList_;
  Ptr<ArpDefWalk> const walk_;
};

}  // namespace Arp
