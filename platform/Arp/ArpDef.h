// The sliced review of the published neighbours.
//
// After a restart the neighbour table may hold neighbours that the kernel has lost meanwhile, or of VRFs that are no
// more. Who makes a review says then what it is to cover. It begins on a later turn, hands over each such entry once,
// sets `reviewed` and reports that it is complete. Entries may be deleted while it walks, the one in hand included.
//
// Hundreds of VRFs may have their entries reviewed at the same time, and the table's order knows no VRFs. So one walk
// over a family's entries serves all reviews that were there when it began; those that have come since wait for the
// next one.
#pragma once

#include <set>

#include "Kuv/Loop.h"
#include "Kuv/StateMachine.h"
#include "Model/ArpTable.h"

namespace Arp {

class ArpDefReqList : public Pelmo::Node {
 public:
  // The empty interface id: the whole VRF; the empty VRF id besides: the whole table.
  void reqIs(ArpDefReq const& req, bool) { reqs_.insert(req); }
  bool names(Table::ArpKey const& key) const {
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
  // The walk tells each review through these, so that nothing happens while the machine is switched off.
  Kuv::Signal<Table::ArpEntry const&> const& entryWalked() const { return entryWalked_; }
  Kuv::Signal<> const& walkEnded() const { return walkEnded_; }
  Kuv::Signal<Table::ArpEntry const&> entryWalked_;
  Kuv::Signal<> walkEnded_;

  Ptr<ArpDefReqList> const reqList_;
  Ptr<ArpDefWalk> const walk_;
};

}  // namespace Arp
