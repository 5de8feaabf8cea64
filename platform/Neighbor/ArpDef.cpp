#include "Neighbor/ArpDef.h"

#include <algorithm>

#include "Kovkit/Passes.h"

namespace Arp {

// Walks over the entries of one address family in a table. All reviews of these entries share one object, which ends
// with the last of them.
class ArpDefWalk : public Pelmo::Node {
  using Place = std::pair<Table::Status const*, bool>;
  static std::map<Place, ArpDefWalk*>& all() {
    static std::map<Place, ArpDefWalk*> walks;
    return walks;
  }

 public:
  static Ptr<ArpDefWalk> over(Ptr<Table::Status const> const& table, bool v6, Ptr<Kuv::Clock const> const& clock) {
    auto const there = all().find({table.get(), v6});
    return there == all().end() ? Pelmo::make<ArpDefWalk>(table, v6, clock) : there->second;
  }
  ArpDefWalk(Ptr<Table::Status const> const& table, bool v6, Ptr<Kuv::Clock const> const& clock)
      : table_(table), rows_(table->of(v6 ? Kovnet::ipv6() : Kovnet::ipv4())), place_(table.get(), v6), run_(clock) {
    all()[place_] = this;
  }
  ~ArpDefWalk() override { all().erase(place_); }

  void add(ArpDef& review) {
    waiting_.push_back(&review);
    run_.timeMinIs(0);
  }
  // Replaces the review by null in all lists, because each() may be iterating over one of them.
  void remove(ArpDef& review) {
    forget(waiting_, review);
    forget(served_, review);
    for (auto const& req : review.reqList_->reqs()) {
      auto const named = byVrf_.find(req.vrfId);
      if (named != byVrf_.end()) forget(named->second, review);
    }
  }

 private:
  using Reviews = std::vector<ArpDef*>;  // null: the review has ended

  static void forget(Reviews& reviews, ArpDef& review) {
    for (auto& each : reviews) {
      if (each == &review) each = nullptr;
    }
  }
  void slice() {
    Ptr<ArpDefWalk> const hold(this);
    if (pass_.empty()) {
      begin();
      pass_.add(rows_.walk(), [this](auto const& row) { show(row.second); });
    }
    if (!pass_.slice(run_)) return run_.timeMinIs(0);
    byVrf_.clear();
    each(served_, [](ArpDef& review) { review.walkEnded_(); });
    served_.clear();
    if (!waiting_.empty()) run_.timeMinIs(0);
  }
  void show(Table::ArpEntry const& entry) {
    for (auto const vrfId : {entry.key.vrfId, Table::VrfId()}) {
      auto const named = byVrf_.find(vrfId);
      if (named != byVrf_.end()) each(named->second, [&entry](ArpDef& review) { review.entryWalked_(entry); });
    }
  }
  void begin() {
    served_ = std::exchange(waiting_, {});
    each(served_, [this](ArpDef& review) {
      auto const& reqs = review.reqList_->reqs();
      if (reqs.contains({})) return byVrf_[{}].push_back(&review);
      for (auto const& req : reqs) {
        auto& reviews = byVrf_[req.vrfId];
        if (reviews.empty() || reviews.back() != &review) reviews.push_back(&review);
      }
    });
  }
  template <class F> static void each(Reviews const& reviews, F use) {
    for (std::size_t i = 0; i < reviews.size(); ++i) {
      Ptr<ArpDef> const review(reviews[i]);
      if (review) use(*review);
    }
  }

  Ptr<Table::Status const> const table_;
  Quarm::QuarmMap<Table::ArpEntry> const& rows_;
  Place const place_;
  Reviews waiting_, served_;               // those that wait for the next walk, and those in this one
  std::map<Table::VrfId, Reviews> byVrf_;  // served_, by VRF; empty id: reviews of the whole table
  Kovkit::Passes pass_;
  Kovkit::Run run_;
  Kuv::Watch const watch_ = run_.due().watch([this] { slice(); });
};

ArpDef::ArpDef(Ptr<Table::Status const> const& arpQuarm, bool v6, Ptr<ArpDefReqList> reqList,
               Ptr<Kuv::Clock const> const& clock)
    : reqList_(std::move(reqList)), walk_(ArpDefWalk::over(arpQuarm, v6, clock)) {
  watch(this, &ArpDef::entryWalked, &ArpDef::review);
  watch(this, &ArpDef::walkEnded, &ArpDef::complete);
  walk_->add(*this);
}

ArpDef::~ArpDef() { walk_->remove(*this); }

void ArpDef::complete() {
  reviewedIs(true);
  reviewComplete();
}

void ArpDef::review(Table::ArpEntry const& entry) {
  if (reqList_->covers(entry.key)) deferredUpdate(entry);
}

}  // namespace Arp
