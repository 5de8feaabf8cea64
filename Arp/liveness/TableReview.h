// Passes existing entries of the neighbour table to a state machine that starts later.
//
// The table reports only changes. To also get the entries that are already there, a state machine calls show() when it
// starts or when its settings change. A review of both address families (ArpDef.h) then passes it each entry, as if the
// entry had just been added. Calls during a review are served by the next one.
#pragma once

#include "Neighbor/ArpDef.h"

namespace Arp {

struct TableReader {
  virtual void handleArpGenEntryAdd(Table::ArpEntry const& entry) = 0;
  virtual void handleTableReviewed() {}  // called when all requested entries have been passed

 protected:
  ~TableReader() = default;
};

class TableReview : public Kuv::StateMachine {
 public:
  struct Inputs {
    TableReader* reader;  // the owner
    Ptr<Table::Status const> arpQuarm;
    Ptr<Kuv::Clock const> clock;
    bool operator==(Inputs const&) const = default;
  } const in;
  explicit TableReview(Inputs inputs);
  void show(ArpDefReq const& part);  // with the empty interface: all entries of the VRF

 private:
  class OfFamily;
  void handleDestruction() override;
  void begin();
  void handleReviewComplete();
  Ptr<ArpDefReqList> wanted_;  // the requests for the next review; null: none
  Ptr<ArpDef> reviews_[2];     // the current one of each family; null: there is none
  Kuv::Alarm begins_;          // one review serves all calls of a turn
};

}  // namespace Arp
