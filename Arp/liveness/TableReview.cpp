/*
 * Collects requests until an alarm starts one review per address family, which passes the entries
 * to the reader. Requests made meanwhile go into a fresh list, and the end of the running review
 * starts the next. The reader hears of the end only when no request is left.
 */
#include "Arp/liveness/TableReview.h"

namespace Arp {

class TableReview::OfFamily : public ArpDef {
 public:
  OfFamily(TableReview* owner, bool v6, Ptr<ArpDefReqList> parts)
      : ArpDef(owner->in.arpQuarm, v6, std::move(parts), owner->in.clock), owner_(owner) {}

 private:
  // All reviews of the table share one walk. An earlier one may have changed or deleted the entry, so it is read again.
  void deferredUpdate(Table::ArpEntry const& entry) override {
    Table::ArpEntry now;
    auto const found = owner_->in.arpQuarm->of(entry.key.addr.af()).find(entry.key, now);
    if (found == Quarm::Found::yes) owner_->in.reader->handleArpGenEntryAdd(now);
  }
  void reviewComplete() override { owner_->handleReviewComplete(); }
  TableReview* const owner_;
};

TableReview::TableReview(Inputs inputs) : in(std::move(inputs)), begins_(in.clock) {
  watch(&begins_, &Kuv::Alarm::due, &TableReview::begin);
}

void TableReview::show(ArpDefReq const& part) {
  if (!wanted_) wanted_ = Pelmo::make<ArpDefReqList>();
  wanted_->reqIs(part, false);
  if (!reviews_[0]) begins_.timeMinIs(0);
}

void TableReview::begin() {
  auto const parts = std::exchange(wanted_, nullptr);
  for (bool const v6 : {false, true}) reviews_[v6] = Pelmo::make<OfFamily>(this, v6, parts);
}

void TableReview::handleReviewComplete() {
  // Each family reports its own end, so the first of the two returns here.
  if (!reviews_[0]->reviewed() || !reviews_[1]->reviewed()) return;
  for (auto& review : reviews_) review = nullptr;
  if (wanted_) return begins_.timeMinIs(0);
  in.reader->handleTableReviewed();
}

// The reviews hold a bare pointer to this object, so they end before it.
void TableReview::handleDestruction() {
  for (auto& review : reviews_) review = nullptr;
}

}  // namespace Arp
