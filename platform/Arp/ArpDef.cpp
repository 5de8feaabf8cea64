#include "Arp/ArpDef.h"

namespace Arp {

ArpDef::ArpDef(Ptr<Table::Status const> arpQuarm, bool v6, Ptr<ArpDefReqList> reqList, Ptr<Kuv::Clock const> clock)
    : CodefBase(std::move(clock)), arpQuarm_(std::move(arpQuarm)), v6_(v6), reqList_(std::move(reqList)) {}

std::uint32_t ArpDef::processBacklog(Kuv::Seconds start) {
  std::uint32_t done = 0;
  auto const all = v6_ ? arpQuarm_->neighborEntry() : arpQuarm_->arpEntry();
  for (auto const& [key, entry] : bookmark_ ? all.from(*bookmark_) : all) {
    if (done && sliceIsOver(start)) {
      bookmark_ = key;
      return done;
    }
    ++done;
    if (reqList_->names(key)) review(entry);
    if (!hasNotificationActive()) return done;  // what it found has ended the review
  }
  reviewedIs(true);
  reviewComplete();
  return done;
}

void ArpDef::review(Table::ArpEntry const& entry) try { deferredUpdate(entry); } catch (std::exception const& failure) {
  // Left to the slice, it would meet the same entry again and again.
  TRACE(0, "review of {}: {}", entry.key, failure.what());
}

}  // namespace Arp
