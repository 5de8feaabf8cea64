// The sliced review of the published neighbours.
//
// After a restart the neighbour table may hold neighbours that the kernel has lost meanwhile. A manager makes a review,
// then says what it is to cover; the review begins on a later turn, hands over each such entry once, sets `reviewed`
// and reports that it is complete. Entries may be deleted while it walks, the one in hand included.
#pragma once

#include <set>

#include "Kovkit/Task.h"
#include "Model/ArpTable.h"

namespace Arp {

class ArpDefReqList : public Pelmo::Node {
 public:
  void reqIs(ArpDefReq const& req, bool) { reqs_.insert(req); }  // the empty interface id: the whole VRF
  bool names(Table::ArpKey const& key) const {
    return reqs_.contains({key.vrfId, key.intfId}) || reqs_.contains({key.vrfId, IntfId()});
  }

 private:
  std::set<ArpDefReq> reqs_;
};

class ArpDef : public Kovkit::CodefBase {
 public:
  ArpDef(Ptr<Table::Status const> arpQuarm, bool v6, Ptr<ArpDefReqList> reqList, Ptr<Kuv::Clock const> clock);
  KUV_ATTRIBUTE(bool, reviewed)

 protected:
  virtual void deferredUpdate(Table::ArpEntry const& entry) = 0;
  virtual void reviewComplete() = 0;

 private:
  std::uint32_t backlogSize() const override { return reviewed() ? 0 : 1; }
  std::uint32_t processBacklog(Kuv::Seconds start) override;
  void review(Table::ArpEntry const& entry);

  Ptr<Table::Status const> const arpQuarm_;
  bool const v6_;
  Ptr<ArpDefReqList> const reqList_;
  Kuv::Optional<Table::ArpKey> bookmark_;
};

}  // namespace Arp
