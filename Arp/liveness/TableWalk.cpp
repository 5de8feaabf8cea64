/*
 * Merges the requests of the waiting readers into one review per address family. begin() moves the
 * readers to served_, where show() finds those of an entry by VRF and interface. While served_
 * holds any, newcomers stay in waiting_, and the end of the walk sets the alarm for them.
 */
#include "Arp/liveness/TableWalk.h"

namespace Arp {

class TableWalk::Review : public ArpDef {
 public:
  Review(TableWalk* walk, bool v6, Ptr<ArpDefReqList> parts)
      : ArpDef(walk->in.arpQuarm, v6, std::move(parts), walk->in.clock), walk_(walk) {}

 private:
  void deferredUpdate(Table::ArpEntry const& entry) override {
    // A reader that asked for both the VRF and this interface gets the entry twice.
    walk_->show(entry, {});
    walk_->show(entry, entry.key.intfId);
  }
  void reviewComplete() override { walk_->handleReviewComplete(); }
  TableWalk* const walk_;
};

TableWalk::TableWalk(Inputs inputs) : in(std::move(inputs)), begins_(in.clock) {
  watch(&begins_, &Kuv::Alarm::due, &TableWalk::begin);
}

void TableWalk::readerIs(TableReader* reader, ArpDefReq const& part) {
  waiting_.emplace(part, reader);
  if (served_.empty()) begins_.timeMinIs(0);
}

void TableWalk::readerDel(TableReader* reader) {
  for (auto* const readers : {&waiting_, &served_})
    std::erase_if(*readers, [&](auto const& each) { return each.second == reader; });
}

void TableWalk::begin() {
  served_ = std::exchange(waiting_, {});
  auto const parts = Pelmo::make<ArpDefReqList>();
  for (auto const& [part, reader] : served_) parts->reqIs(part, false);
  for (bool const v6 : {false, true}) reviews_[v6] = Pelmo::make<Review>(this, v6, parts);
}

void TableWalk::show(Table::ArpEntry const& entry, IntfId intfId) {
  ArpDefReq const part{entry.key.vrfId, intfId};
  for (auto at = served_.lower_bound({part, nullptr}); at != served_.end() && at->first == part;) {
    // Advancing first keeps the iterator valid when readerDel erases the reader's own element.
    auto* const reader = at++->second;  // it may end itself, but nobody else
    reader->handleArpGenEntryAdd(entry);
  }
}

void TableWalk::handleReviewComplete() {
  if (!reviews_[0]->reviewed() || !reviews_[1]->reviewed()) return;
  // served_ is emptied before the calls, so a reader that asks again from handleTableWalked sets
  // the alarm.
  for (auto const& [part, reader] : std::exchange(served_, {})) reader->handleTableWalked();
  if (!waiting_.empty()) begins_.timeMinIs(0);
}

}  // namespace Arp
