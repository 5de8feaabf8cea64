#include <gtest/gtest.h>

#include "Neighbor/ArpDef.h"

namespace {
using Arp::Table::ArpEntry, Arp::Table::ArpKey;

struct Review : Arp::ArpDef {
  Review(Pelmo::Ptr<Arp::Table::Status> table, Pelmo::Ptr<Arp::ArpDefReqList> requests, bool v6 = false)
      : ArpDef(table, v6, std::move(requests), Kuv::activityManager().clock()), table(std::move(table)) {}
  void deferredUpdate(ArpEntry const& entry) override {
    EXPECT_FALSE(reviewed());
    EXPECT_TRUE(seen.insert(entry.key).second);
    if (!deletes) return;
    table->arpEntryDel(entry.key);
    if (seen.size() == 5) throw std::runtime_error("this one fails");
  }
  void reviewComplete() override {
    EXPECT_TRUE(reviewed());
    ++completed;
  }
  Pelmo::Ptr<Arp::Table::Status> const table;
  bool deletes = true;
  std::set<ArpKey> seen;
  int completed = 0;
};

TEST(ArpDef, ShowsEachRequestedEntryOnceWhileEntriesAreDeleted) {
  auto const table = Pelmo::make<Arp::Table::Status>();
  Kovnet::IntfId const one("Ethernet1"), two("Ethernet2");
  for (int host = 0; host < 100; ++host) {
    for (std::uint32_t vrf : {1U, 2U, 3U}) {
      for (auto intf : {one, two}) {
        table->arpEntryIs({.key = {vrf, Kovnet::IpAddr("10.0.0." + std::to_string(host)), intf},
                           .ethAddr = {},
                           .isStatic = true,
                           .source = {}});
      }
    }
  }
  auto const requests = Pelmo::make<Arp::ArpDefReqList>();
  auto const clock = Kuv::activityManager().clock();
  clock->nowIs(100);
  clock->stepIs(0.01);  // about ten entries per slice
  requests->reqIs({2, {}}, false);
  auto const review = Pelmo::make<Review>(table, requests);  // begins later, so the next request still counts
  requests->reqIs({3, two}, false);
  auto const everything = Pelmo::make<Arp::ArpDefReqList>();
  everything->reqIs({}, false);
  auto const witness = Pelmo::make<Review>(table, everything);
  witness->deletes = false;
  Pelmo::make<Review>(table, everything) = nullptr;  // the object ends before its review begins
  for (int turns = 0; !review->completed && turns < 1000; ++turns) Kuv::activityManager().turn(0);
  Kuv::activityManager().pass(10);
  clock->stepIs(0);
  clock->nowIs(0);

  EXPECT_EQ(review->completed, 1);
  EXPECT_EQ(review->seen.size(), 300u);
  EXPECT_EQ(witness->seen.size(), 600u);  // both share one walk, so this includes the deleted entries
  EXPECT_EQ(table->arpEntry().size(), 300u);
  for (auto const& [key, entry] : table->arpEntry())
    EXPECT_TRUE(key.vrfId == 1 || (key.vrfId == 3 && key.intfId == one));
}
}  // namespace
