// Shows the neighbour table to those who must see what stands in it already.
//
// A monitor hears of every change of the table. What was there before it, or before it was told to look, it must be
// shown. The table holds the neighbours of all VRFs, so one walk, in slices, serves all readers that wait when it
// begins; who comes later gets the next one. A reader sees each entry that it asked for as if it had just been added.
#pragma once

#include <set>

#include "Arp/ArpDef.h"

namespace Arp {

struct TableReader {
  virtual void handleArpGenEntryAdd(Table::ArpEntry const& entry) = 0;
  virtual void handleTableWalked() {}  // all are shown

 protected:
  ~TableReader() = default;
};

class TableWalk : public Kuv::StateMachine {
 public:
  struct Inputs {
    Ptr<Table::Status const> arpQuarm;
    Ptr<Kuv::Clock const> clock;
    bool operator==(Inputs const&) const = default;
  } const in;
  explicit TableWalk(Inputs inputs);
  void readerIs(TableReader* reader, ArpDefReq const& part);  // the empty interface: a VRF's whole table
  void readerDel(TableReader* reader);

 private:
  class Review;
  using Readers = std::set<std::pair<ArpDefReq, TableReader*>>;
  void begin();
  void show(Table::ArpEntry const& entry, IntfId intfId);
  void handleReviewComplete();

  Readers waiting_, served_;
  Ptr<ArpDef> reviews_[2];  // of each family
  Kuv::Alarm begins_;
};

}  // namespace Arp
