/*
 * Follows a table of kernel neighbours through directories by namespace and by interface, which
 * tell their watchers which address has changed. The watcher then reads the row from the table, so
 * the table must be up to date when the notice comes. Small tables are read at once, and larger
 * ones over several turns, during which rows may disappear. The tests also check how long a
 * directory lives.
 */
#include <gtest/gtest.h>

#include "Kovkit/test/Slices.h"
#include "Model/KernelNetInfo.h"

namespace {
using namespace Model;
using namespace KernelNetInfo;

TEST(ArpIntfStatusManagerRoot, ReportsEachChangeAfterTheTableHasChanged) {
  auto const table = Pelmo::make<ArpIntfStatus>();
  auto const root = Pelmo::make<ArpIntfStatusManagerRoot>({.kniArpStatus = table});
  ArpEntryStatus row;
  row.key = {.ifIndex = 5, .addr = IpAddr("10.0.1.2"), .nsId = 1};
  // Written before the directory exists, so that the directory for interface 5 is there without a
  // turn.
  table->arpEntryIs(row);

  auto const dir = root->neighborDirIs(1)->neighborDirByInterface(5);
  int notices = 0;
  auto const watch = dir->arpChgCountChanged().watch([&](IpAddr address) {
    ++notices;
    // `row` already has the new address when it is written, so an early notice would find the
    // table different from it.
    EXPECT_EQ(table->arpEntry(dir->arpEntryKey(address, 1)), row);
  });
  // 300 notices are more than the 256 values of eight bits. `i` wraps as well, but each write
  // still differs from the one before, so each must give exactly one notice.
  for (U8 i = 0; notices < 300 && !HasFailure(); ++i) {  // the count wraps
    row.ethAddr.b = {2, 0, 0, 0, 0, i};
    int const before = notices;
    table->arpEntryIs(row);
    ASSERT_EQ(notices, before + 1);
  }
}

// A large table is read in slices, and may change in the meantime.
TEST(ArpIntfStatusManagerRoot, ReportsNeighboursThatAreRemovedBeforeTheyWereRead) {
  auto const table = Pelmo::make<ArpIntfStatus>();
  ArpEntryStatus row;
  for (U8 i = 1; i <= 9; ++i) {
    row.key = {.ifIndex = 5, .addr = IpAddr(Kovnet::Bytes<4>{{10, 0, 1, i}}), .nsId = 1};
    table->arpEntryIs(row);
  }
  // Must exist before the root is made, because it keeps the reading unfinished through the turns
  // below.
  Kovkit::SlicesOfOne const slices;
  auto const root = Pelmo::make<ArpIntfStatusManagerRoot>({.kniArpStatus = table});
  auto const dir = root->neighborDirIs(1);
  std::set<IpAddr> gone;
  std::vector<Kuv::Watch> watches;
  watches.push_back(dir->neighborDirByInterfaceChanged().watch([&](InterfaceKey key, auto const&) {
    auto const onInterface = dir->neighborDirByInterface(key);
    if (!onInterface) return;
    // The directory of an interface appears only during the reading, so its watch can be set only
    // from this notice.
    watches.push_back(onInterface->arpChgCountChanged().watch([&](IpAddr address) {
      // A removed neighbour is recognised by its row being gone when its address is reported.
      if (!table->arpEntryHas({5, address, 1})) gone.insert(address);
    }));
  }));
  for (U8 i = 1; i <= 3; ++i) {
    Kuv::activityManager().turn(0);
    EXPECT_TRUE(dir->filling());
    table->arpEntryDel({5, IpAddr(Kovnet::Bytes<4>{{10, 0, 1, i}}), 1});
  }
  while (dir->filling()) Kuv::activityManager().turn(0);
  // Each of the three removed rows was reported, and 9 - 3 = 6 remain.
  EXPECT_EQ(gone.size(), 3u);
  EXPECT_EQ(dir->neighborDirByInterface(5)->arpChgCount().size(), 6u);
  EXPECT_EQ(dir->neighbors, 6u);
}

TEST(ArpIntfStatusManagerRoot, KeepsADirectoryWhileItIsWantedOrHoldsNeighbours) {
  auto const table = Pelmo::make<ArpIntfStatus>();
  NeighborEntryStatus row;
  row.key = {.ifIndex = 5, .addr = Ip6Addr("2001:db8::2"), .nsId = 1};
  table->neighborEntryIs(row);
  auto const root = Pelmo::make<ArpIntfStatusManagerRoot>({.kniArpStatus = table});

  auto const dir = root->neighborDirIs(1);
  while (dir->filling()) Kuv::activityManager().turn(0);
  ASSERT_TRUE(dir->neighborDirByInterface(5));
  EXPECT_TRUE(dir->neighborDirByInterface(5)->neighborChgCountHas(row.key.addr));

  // Ends only the wish for the directory. Its neighbour still holds it, so the next neighborDirIs
  // returns the same object.
  root->neighborDirDel(1);
  EXPECT_EQ(root->neighborDirIs(1), dir) << "a directory stays while it contains a neighbour";
  table->neighborEntryDel(row.key);
  EXPECT_EQ(root->neighborDir(1), dir) << "a directory stays while it is wanted, even if it is empty";
  // The directory of an interface, in contrast, goes with its last neighbour.
  EXPECT_FALSE(dir->neighborDirByInterface(5));

  table->neighborEntryIs(row);
  // The other order: the directory is first unwanted, and then goes when its last neighbour is
  // removed.
  root->neighborDirDel(1);
  EXPECT_TRUE(root->neighborDir(1));
  table->neighborEntryDel(row.key);
  EXPECT_FALSE(root->neighborDir(1));
}
}  // namespace
