// Tests how the entries of the neighbour table are passed to a state machine that starts later.
#include <gtest/gtest.h>

#include "Arp/liveness/TableReview.h"

namespace Arp {
namespace {
String const mac2 = "02:00:00:00:00:02", mac9 = "02:00:00:00:00:09";

Ptr<ArpDefReqList> vrf1() {
  auto const reqs = Pelmo::make<ArpDefReqList>();
  reqs->reqIs({1, {}}, false);
  return reqs;
}

// A review that deletes one neighbour and changes the MAC of another one.
struct Manager : ArpDef {
  explicit Manager(Ptr<Table::Status> const& table)
      : ArpDef(table, false, vrf1(), Kuv::activityManager().clock()), table(table) {}
  void deferredUpdate(Table::ArpEntry const& entry) override {
    if (entry.key.addr == IpGenAddr("10.0.0.1")) table->arpEntryDel(entry.key);
    if (entry.key.addr == IpGenAddr("10.0.0.2")) table->arpEntryIs({entry.key, EthAddr(mac2), false, 1});
  }
  void reviewComplete() override {}
  Ptr<Table::Status> const table;
};

struct Reader : TableReader {
  void handleArpGenEntryAdd(Table::ArpEntry const& entry) override {
    seen[entry.key.addr.stringValue()] = entry.ethAddr.stringValue();
  }
  std::map<String, String> seen;
};

TEST(TableReview, PassesEntriesAsEarlierReviewsOfTheWalkLeftThem) {
  auto const table = Pelmo::make<Table::Status>();
  for (auto const* addr : {"10.0.0.1", "10.0.0.2", "10.0.0.3"})
    table->arpEntryIs({{1, IpGenAddr(addr), IntfId("Ethernet1")}, EthAddr(mac9), false, 1});
  Reader reader;
  auto const review = Pelmo::make<TableReview>({&reader, table, Kuv::activityManager().clock()});
  review->show({1, {}});
  auto const manager = Pelmo::make<Manager>(table);
  Kuv::activityManager().pass(1);
  EXPECT_EQ(reader.seen, (std::map<String, String>{{"10.0.0.2", mac2}, {"10.0.0.3", mac9}}));
}

}  // namespace
}  // namespace Arp
