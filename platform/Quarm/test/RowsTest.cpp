/*
 * Checks how rows behave within one process: what writes and deletions return, when watchers are
 * called, what a walk visits, and how rows pass through JSON. Two of the random tests apply each
 * change both to the table and to a std::map, and compare the two at the end. The last test gives
 * one file a writer and a reader, and calls deliver() itself instead of running an event loop.
 * Fixed seeds make every run repeat the same steps.
 */
#include <map>
#include <set>

#include "Quarm/BlockFile.h"
#include "Tables.h"

namespace QuarmTest {
namespace {

TEST(Rows, AreReadableWhenTheirWatchersAreCalled) {
  auto const tables = Pelmo::make<Tables>("local");
  std::vector<std::pair<HostKey, std::uint64_t>> told;  // the watcher's calls, and the values that it has read
  auto const watch =
      tables->hostChanged().watch([&](HostKey const& key) { told.emplace_back(key, tables->host(key).value); });
  HostKey const one{1, 1}, two{1, 2};

  EXPECT_TRUE(tables->hostIs({one, 7}));
  EXPECT_TRUE(tables->hostIs({two, 8}));
  // Writing the value that is already there succeeds but calls no watcher, so this line adds
  // nothing to `told`.
  EXPECT_TRUE(tables->hostIs({one, 7}));
  EXPECT_TRUE(tables->hostIs({one, 9, true}));
  // Deleting an absent row returns a default Host and calls no watcher either.
  EXPECT_EQ(tables->hostDel({3, 3}), Host());
  EXPECT_EQ(tables->hostDel(one), (Host{one, 9, true}));
  // The last entry is {one, 0} because the row is already gone when the watcher for its deletion
  // reads it, and gets the default value.
  EXPECT_EQ(told, (std::vector<std::pair<HostKey, std::uint64_t>>{{one, 7}, {two, 8}, {one, 9}, {one, 0}}));
  EXPECT_EQ(tables->host().size(), 1u);
  EXPECT_FALSE(tables->hostHas(one));
}

TEST(Rows, AreInTheJsonOfTheirTable) {
  auto const tables = Pelmo::make<Tables>(), copy = Pelmo::make<Tables>();
  tables->hostIs({{1, 2}, 3, true});
  tables->fecIs(fecOf(5, 6, 2));
  copy->jsonIs(tables->json());
  EXPECT_EQ(copy->host({1, 2}), (Host{{1, 2}, 3, true}));
  EXPECT_EQ(copy->fec(5), fecOf(5, 6, 2));
  // A null deletes the row. Row 7 is given without an id, which is taken from its key.
  copy->jsonIs(R"({"fec": {"5": null, "7": {"name": "seven"}}})");
  EXPECT_FALSE(copy->fecHas(5));
  EXPECT_EQ(copy->fec(7).id, 7u);
  EXPECT_THROW(copy->jsonIs(R"({"fec": {"8": {"nam": "x"}}})"), std::invalid_argument);
}

TEST(Rows, AreVisitedOnceWhileTheTableChanges) {
  auto const tables = Pelmo::make<Tables>();
  for (std::uint32_t i = 0; i < 5000; ++i) tables->hostIs({{0, i}, i});
  std::mt19937 random(1);
  std::set<HostKey> met, deleted;
  for (auto const& [key, host] : tables->host()) {
    // Rows are rewritten and added during the walk. Neither may bring a key up twice.
    ASSERT_TRUE(met.insert(key).second);
    ASSERT_FALSE(deleted.contains(key));
    HostKey const other{0, static_cast<std::uint32_t>(random() % 5000)},
        rewritten{0, static_cast<std::uint32_t>(random() % 5000)};
    auto const current = key;
    for (auto const& gone : {other, current}) {
      if (random() % 3 == 0 && tables->hostHas(gone)) {
        tables->hostDel(gone);
        deleted.insert(gone);
      }
    }
    // Only rows that exist are rewritten, so a deleted key never comes back, and the walk must not
    // meet it later.
    if (tables->hostHas(rewritten)) tables->hostIs({rewritten, random()});
    tables->hostIs({{1, static_cast<std::uint32_t>(random() % 1000)}, 1});
  }
  // Rows with the first key part 1 were added during the walk and may have been met or not. Only
  // the 5000 original rows must each have been met or deleted.
  for (std::uint32_t i = 0; i < 5000; ++i) EXPECT_TRUE(met.contains({0, i}) || deleted.contains({0, i})) << i;
}

TEST(Rows, AreWalkedFromAnyKey) {
  auto const tables = Pelmo::make<Tables>();
  for (std::uint32_t i = 0; i < 300; ++i)
    tables->hostIs({{0, i}, i});  // {0, 0}, the default key, is visited like any other
  std::vector<HostKey> order;
  for (auto const& [key, host] : tables->host()) order.push_back(key);
  ASSERT_EQ(order.size(), 300u);
  for (std::size_t i = 0; i < order.size(); ++i) {
    EXPECT_EQ((*tables->host().from(order[i]).begin()).first, order[i]);
    tables->hostDel(order[i]);
    // from() begins at the given key if that row exists. Once it is deleted, the same call begins
    // at the row that followed it in the first walk, or at the end after the last of the 300.
    auto const rest = tables->host().from(order[i]).begin();
    ASSERT_EQ(rest == nullptr, i + 1 == order.size());
    if (i + 1 == order.size()) break;
    EXPECT_EQ((*rest).first, order[i + 1]);
  }
}

TEST(Rows, OfAnyLengthAreStoredLikeInAMap) {
  auto const tables = Pelmo::make<Tables>();
  std::map<std::uint64_t, Fec> wanted;
  std::mt19937 random(2);
  for (int i = 0; i < 60'000; ++i) {
    std::uint64_t const id = random() % 300;
    if (random() % 3 == 0) {
      // For an absent row, wanted[id] creates a default Fec, which is what fecDel must return. The
      // erase below removes it again.
      EXPECT_EQ(tables->fecDel(id), wanted[id]);
      wanted.erase(id);
    } else {
      // About one row in 50 is made with 600, the others with 0 to 7, so rows keep changing
      // between short and long.
      auto const fec = fecOf(id, random(), random() % 50 ? random() % 8 : 600);
      ASSERT_TRUE(tables->fecIs(fec));
      wanted[id] = fec;
    }
  }
  std::map<std::uint64_t, Fec> found;
  for (auto const& [id, fec] : tables->fec()) found.emplace(id, fec);
  EXPECT_EQ(found, wanted);
  EXPECT_EQ(tables->fec().size(), wanted.size());

  auto huge = fecOf(1000, 1, 0);
  // A row with a name of 48 KiB is refused as a whole, and nothing of it can be found afterwards.
  huge.name.assign(48 * 1024, 'x');
  EXPECT_FALSE(tables->fecIs(huge));
  EXPECT_FALSE(tables->fecHas(1000));
}

// A table for one writer and one reader. The reader's watcher is called in the smallest slices, and reads in between.
// Meanwhile, the file is replaced and removed.
struct Followed {
  Directory const directory;
  String const file = directory.path + "/table.fec";
  Ptr<Tables> const writer = Pelmo::make<Tables>();
  std::map<std::uint64_t, Fec> wanted;
  std::map<std::uint64_t, int> changes;  // the number of changes for which the reader's watcher may still be called

  void write(std::uint64_t id, Fec const* fec) {
    // A write that changes nothing is left out, because counting it in `changes` would allow the
    // watcher one call too many.
    if (fec ? wanted.contains(id) && wanted[id] == *fec : !wanted.contains(id)) return;
    ++changes[id];
    fec ? void(writer->fecIs(*fec)) : void(writer->fecDel(id));
    fec ? void(wanted[id] = *fec) : void(wanted.erase(id));
  }
  void reopen(std::uint32_t capacity, bool empty) {
    writer->fec_.resign();
    if (empty) {
      Quarm::BlockFile::remove(file, false);
      // Removing the file deletes all rows at once, so each of them counts as one change. The
      // exchange leaves `wanted` empty for the new file.
      for (auto const& [id, fec] : std::exchange(wanted, {})) ++changes[id];
    }
    writer->fec_.create(file, capacity);
  }
};

TEST(Rows, AreReportedAtMostAsOftenAsTheyChange) {
  for (unsigned seed = 0; seed < 60; ++seed) {
    SCOPED_TRACE(seed);
    std::mt19937 random(seed);
    std::uint64_t const ids = seed % 2 ? 60 : 3000;
    auto const row = [&](std::uint64_t id) { return fecOf(id, random() % 3, random() % 3); };
    Followed table;
    table.reopen(128, false);
    for (std::uint64_t id = 0; id < ids; id += 2) {
      auto const fec = row(id);
      table.write(id, &fec);
    }

    auto const reader = Pelmo::make<Tables>();
    reader->fec_.attach(table.file);
    auto copy = table.wanted;
    auto const look = [&](std::uint64_t id) {
      Fec fec;
      reader->fecFind(id, fec) == Found::yes ? void(copy[id] = fec) : void(copy.erase(id));
    };
    // The reader's copy starts with all rows written so far, so only changes from here on may
    // cause calls.
    table.changes.clear();
    auto const watch = reader->fecChanged().watch([&](std::uint64_t id) {
      // Each call uses up one counted change. For example, two changes of a row allow one or two
      // calls, but a third would make the count -1.
      EXPECT_GE(--table.changes[id], 0) << id << " has not changed";
      look(id);
    });
    for (int step = 0; step < 4000; ++step) {
      auto const id = random() % ids;
      auto const fec = row(id);
      if (random() % 2) table.write(id, random() % 3 ? &fec : nullptr);
      // Reads rows for which the watcher may not have been called yet. That must not lead to a
      // missed or an extra call later.
      if (random() % 4 == 0) look(random() % ids);
      if (random() % 1000 == 0) table.reopen(random() % 2 ? 128 : 1024, random() % 2);
      if (std::size_t most = 1; random() % 2) reader->fec_.deliver(most);
    }
    // Goes on in slices of one until deliver() returns true. After that no change is outstanding,
    // and the copy must equal the table.
    for (std::size_t most = 1; !reader->fec_.deliver(most); most = 1) {
    }
    ASSERT_EQ(copy, table.wanted);
  }
}

}  // namespace
}  // namespace QuarmTest
