// Shows the neighbour table to a machine that must see what stands in it already.
//
// A monitor hears of every change of the table. What was there before it, or before it was told to look, a review of
// both families shows it (ArpDef.h), each entry as if it had just been added. What is asked for meanwhile gets the next
// review.
#pragma once

#include "Arp/ArpDef.h"

namespace Arp {

struct TableReader {
  virtual void handleArpGenEntryAdd(Table::ArpEntry const& entry) = 0;
  virtual void handleTableReviewed() {}  // all are shown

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
  void show(ArpDefReq const& part);  // the empty interface: a VRF's whole table

 private:
  class OfFamily;
  void handleDestruction() override;
  void begin();
  void handleReviewComplete();
  Ptr<ArpDefReqList> wanted_;  // by the next review; null: nothing
  Ptr<ArpDef> reviews_[2];     // the present one, of each family; null: there is none
  Kuv::Alarm begins_;          // once for all that is asked for in a turn
};

}  // namespace Arp
