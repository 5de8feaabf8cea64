/*
 * Checks tables that entity managers mount by path and share through files in one directory.
 * Usually one manager writes a table and another reads it: the reader sees a write at once, but
 * its watchers are called later, when the event loop turns, so the tests wait with eventually() or
 * pass(). Notices collects the calls, and its until() takes them away, so that the next check sees
 * only newer ones. Mounts are counted, so a writer must be unmounted as often as it was mounted
 * before another manager can take over.
 */
#include <fcntl.h>
#include <grp.h>
#include <sys/file.h>
#include <sys/mount.h>
#include <sys/resource.h>
#include <sys/stat.h>

#include <algorithm>
#include <fstream>
#include <map>
#include <set>

#include "Tables.h"

namespace QuarmTest {
namespace {
using KuvSharedMem::EntityManager, KuvSharedMem::MountInfo;

String const type = "QuarmTest::Tables";
// Initialized before main, so typeIs has been called for the type before a test mounts it by its
// name.
[[maybe_unused]] bool const known = (Kuv::typeIs<Tables>(), true);

Ptr<Tables> mount(Ptr<EntityManager> const& manager, String const& path, MountInfo const& info) {
  if (!manager->doMount(path, type, info)) return nullptr;
  return boost::dynamic_pointer_cast<Tables>(manager->getEntity(path));
}

MountInfo reading() { return {}; }
// The capacity applies to the host collection only. The fec collection always gets 128.
MountInfo writing(std::uint32_t capacity = 1000) {
  return {.write = true, .capacity = {{"host", capacity}, {"fec", 128}}};
}

// Two managers in one process behave like those of two processes.
struct SharedMem : testing::Test {
  Directory const directory;
  Ptr<EntityManager> const mine = Pelmo::make<EntityManager>(directory.path);
  Ptr<EntityManager> const other = Pelmo::make<EntityManager>(directory.path);
};

struct Notices {
  explicit Notices(Ptr<Tables> const& tables)
      : watch(tables->hostChanged().watch([this](HostKey const& key) { keys.push_back(key.address); })) {}
  // Waits until the watcher has been called for the key `last`. Returns all keys for which it was called, sorted.
  std::vector<std::uint32_t> until(std::uint32_t last) {
    // Calls need not come in the order of the writes, so other keys may still be outstanding when
    // `last` has arrived.
    EXPECT_TRUE(eventually([&] { return std::count(keys.begin(), keys.end(), last) > 0; }));
    auto all = std::exchange(keys, {});
    std::sort(all.begin(), all.end());
    return all;
  }
  std::vector<std::uint32_t> keys;
  // Declared after `keys`, so it is constructed later and destroyed earlier than the vector to
  // which its callback appends. The callback holds `this`, so a Notices must stay where it was
  // made.
  Kuv::Watch watch;
};
using Keys = std::vector<std::uint32_t>;

TEST_F(SharedMem, AMountedTableGetsItsRowsWhenTheWriterStarts) {
  auto const reader = mount(mine, "a/table", reading());
  ASSERT_TRUE(reader);
  EXPECT_EQ(reader->name(), "table");
  EXPECT_TRUE(reader->host().empty());
  Notices notices(reader);

  auto const writer = mount(other, "a/table", writing());
  ASSERT_TRUE(writer->hostIs({{0, 1}, 10}));
  EXPECT_EQ(reader->host({0, 1}).value, 10u);  // readable at once
  EXPECT_TRUE(notices.keys.empty());           // but the watcher is called later
  for (std::uint32_t i = 2; i < 3000; ++i) writer->hostIs({{0, i}, i});
  // Rows 1 to 2999 make 2999 calls. Some may come after the one for 2999, so the next check adds
  // those to the ones already taken.
  auto const all = notices.until(2999).size();
  EXPECT_LE(all, 2999u);
  EXPECT_TRUE(eventually([&] { return all + notices.keys.size() == 2999; }));
  notices.keys.clear();

  writer->hostDel({0, 5});
  writer->hostIs({{0, 6}, 1});
  writer->hostIs({{0, 6}, 2});
  writer->hostIs({{0, 7}, 8});
  writer->hostIs({{0, 7}, 7});  // the old value again
  writer->hostIs({{0, 9000}, 1});
  // Row 6 was written twice but is reported once. Row 7 went from 7 to 8 and back before the
  // reader looked, so it is not reported at all.
  EXPECT_EQ(notices.until(9000), (Keys{5, 6, 9000}));
  EXPECT_FALSE(reader->hostIs({{0, 1}, 11}));
  EXPECT_EQ(writer->host({0, 1}).value, 10u);
}

TEST_F(SharedMem, WatchersAreCalledForAtMostAThousandKeysInATurn) {
  auto const reader = mount(mine, "table", reading());
  Notices notices(reader);
  auto const writer = mount(other, "table", writing());
  for (std::uint32_t i = 0; i < 5000; ++i) writer->hostIs({{0, i}, 1});
  std::size_t before = 0;
  EXPECT_TRUE(eventually([&] {
    // `before` holds the number of calls at the previous check, so the difference is what has been
    // added since then.
    EXPECT_LE(notices.keys.size() - before, 1000u);
    before = notices.keys.size();
    writer->hostIs({{0, 0}, before});  // another change in every turn
    // Row 0 is written again and again and may be reported several times. The set counts it once.
    return std::set(notices.keys.begin(), notices.keys.end()).size() == 5000;
  }));
}

// A row may be read before the watcher is called for it, and have its old value again afterwards. The watcher must
// still be called.
TEST_F(SharedMem, TheWatcherIsCalledForARowThatWasReadBefore) {
  auto const reader = mount(mine, "table", reading());
  auto const writer = mount(other, "table", writing());
  writer->hostIs({{0, 1}, 1});
  Notices notices(reader);
  // Row 1 now takes the values 2, 1, absent and 1, and the reader reads the 2 and the absence in
  // between. It ends as it began, but must be reported because the reader has seen it differ. Row
  // 2 is seen once and then deleted, so it must be reported, too.
  writer->hostIs({{0, 1}, 2});
  EXPECT_EQ(reader->host({0, 1}).value, 2u);
  writer->hostIs({{0, 1}, 1});
  writer->hostIs({{0, 2}, 1});
  EXPECT_TRUE(reader->hostHas({0, 2}));
  writer->hostDel({0, 2});
  writer->hostDel({0, 1});
  EXPECT_FALSE(reader->hostHas({0, 1}));
  writer->hostIs({{0, 1}, 1});
  writer->hostIs({{0, 3}, 1});
  EXPECT_EQ(notices.until(3), (Keys{1, 2, 3}));
}

TEST_F(SharedMem, ATableBeginsSmallAndGrowsUnderItsReaders) {
  auto const reader = mount(mine, "table", reading());
  Notices notices(reader);
  auto const writer = mount(other, "table", {.write = true});
  writer->hostIs({{0, 0}, 0});
  std::uintmax_t size = 0;
  for (auto const& file : std::filesystem::directory_iterator(directory.path)) size += file_size(file);
  // The lock file is counted as well, but nothing is written to it, so it adds no bytes.
  EXPECT_LE(size, 16384u);  // both collections

  std::uint32_t const rows = 20'000;
  std::set<std::uint32_t> walked;  // the walk continues when the file is replaced
  auto walk = reader->host().begin();
  for (std::uint32_t i = 1; i < rows; ++i) {
    ASSERT_TRUE(writer->hostIs({{0, i}, i}));
    // Every hundredth write, at 100, 200 and so on up to 19900, the walk moves on by one row.
    // These 199 steps are spread over the growth of the table, so the walk goes on while files are
    // replaced.
    if (i % 100) continue;
    ASSERT_EQ(reader->host({0, i}).value, i);
    // A walk that has reached its end starts again, because a null iterator must not be read.
    if (walk == nullptr) walk = reader->host().begin();
    walked.insert((*walk).first.address);
    ++walk;
  }
  EXPECT_GT(walked.size(), 100u);
  EXPECT_TRUE(eventually([&] { return notices.keys.size() >= rows; }));
  EXPECT_EQ(std::set(notices.keys.begin(), notices.keys.end()).size(), rows);
  EXPECT_EQ(reader->host().size(), rows);
}

// The watchers are called even if nothing is written any more.
TEST_F(SharedMem, AReaderWithoutAFreeDescriptorTriesAgain) {
  auto const reader = mount(mine, "table", reading());
  auto const writer = mount(other, "table", {.write = true});
  writer->hostIs({{0, 1}, 1});
  mount(other, "late", {.write = true})->hostIs({{0, 2}, 1});
  // This read makes sure that the reader has the small file open before the writer outgrows it.
  ASSERT_TRUE(reader->hostHas({0, 1}));
  Notices notices(reader);
  for (std::uint32_t i = 2; i < 1000; ++i) writer->hostIs({{0, i}, i});
  writer->hostDel({0, 1});

  rlimit all{};
  getrlimit(RLIMIT_NOFILE, &all);
  // With a soft limit of 0 no new descriptor can be opened, while open ones keep working. The hard
  // limit stays as it was, so the soft one can be raised again.
  rlimit const none{0, all.rlim_max};
  setrlimit(RLIMIT_NOFILE, &none);
  Notices lateNotices(mount(mine, "late", reading()));
  Kuv::activityManager().pass(10);
  setrlimit(RLIMIT_NOFILE, &all);
  EXPECT_EQ(notices.keys, Keys());
  // Nothing is written after the limit is lifted, so these calls can only come from the reader
  // trying again by itself. Row 1, which was deleted meanwhile, must be among them.
  Kuv::activityManager().pass(10);
  EXPECT_GT(std::count(notices.keys.begin(), notices.keys.end(), 1), 0);
  EXPECT_EQ(lateNotices.keys, Keys{2});
}

// writeAgain() is called as soon as there is room for the write that failed. Then all writers write their rows again.
TEST_F(SharedMem, WritersCanWriteAgainOnceMemoryIsFree) {
  ASSERT_EQ(::mount("tables", directory.path.c_str(), "tmpfs", 0, "size=1m"), 0) << "run it in the sandbox";
  {
    auto const manager = Pelmo::make<EntityManager>(directory.path);
    auto const table = mount(manager, "table", {.write = true});
    int notices = 0;
    auto const watch = manager->writeAgain().watch([&] { ++notices; });
    // Takes 900,000 of the 1,048,576 bytes, so that the table soon fails to grow.
    std::ofstream(directory.path + "/other") << String(900'000, 'x') << std::flush;
    // The loop ends at the first row that is refused. `i` keeps its number, and the same row is
    // written again once there is room.
    std::uint32_t i = 0;
    while (table->hostIs({{0, i}, i})) ++i;
    Kuv::activityManager().pass(100);
    EXPECT_EQ(notices, 0);
    std::filesystem::remove(directory.path + "/other");
    Kuv::activityManager().pass(100);
    EXPECT_EQ(notices, 1);
    EXPECT_TRUE(table->hostIs({{0, i}, i}));
  }
  // The block above ends first, because a file system cannot be unmounted while its files are open
  // or mapped.
  EXPECT_EQ(umount(directory.path.c_str()), 0);
}

// The kernel's queue of notices is limited. Notices beyond that are lost.
TEST_F(SharedMem, CallsWatchersEvenIfANoticeIsLost) {
  auto const reader = mount(mine, "table", reading());
  auto const writer = mount(other, "table", writing());
  writer->hostIs({{0, 1}, 1});
  Notices notices(reader);
  Kuv::activityManager().pass(10);
  int most = 0;
  std::ifstream("/proc/sys/fs/inotify/max_queued_events") >> most;
  Kuv::Alarm flood(Kuv::activityManager().clock());  // fires before the writer's notice
  // Creates one file more than the queue has places. The two names alternate because the kernel
  // merges equal notices that follow each other.
  auto const watch = flood.due().watch([&] {
    for (int i = 0; i <= most; ++i) std::ofstream(directory.path + (i % 2 ? "/a" : "/b"));
  });
  flood.timeMinIs(0);
  writer->hostIs({{0, 2}, 1});
  EXPECT_EQ(notices.until(2), Keys{2});
}

TEST_F(SharedMem, ARestartOfTheWriterCallsNoWatcher) {
  auto const reader = mount(mine, "table", reading());
  mount(other, "table", writing());
  // The table is now mounted twice, so each round below needs two unmounts before the writer
  // really stops, and mounts it twice again.
  auto writer = mount(other, "table", writing());
  for (std::uint32_t i = 0; i < 500; ++i) writer->hostIs({{0, i}, i});
  Notices notices(reader);
  for (std::uint32_t const capacity : {1000, 100'000, 200}) {  // the file stays, or is replaced by a larger one
    other->doUnmount("table");
    other->doUnmount("table");
    mount(other, "table", writing(capacity));
    writer = mount(other, "table", writing(capacity));
    EXPECT_EQ(writer->host().size(), 500u);
    EXPECT_EQ(reader->host().size(), 500u);
    // The value is the capacity, which differs in each round, so row 3 really changes every time.
    // The other 499 rows must not be reported, even if their file was replaced.
    writer->hostIs({{0, 3}, capacity});
    writer->hostIs({{0, 1000}, capacity});
    EXPECT_EQ(notices.until(1000), (Keys{3, 1000})) << capacity;
    EXPECT_EQ(reader->host({0, 3}).value, capacity);
    // Removes the extra row and waits for its notice, so that the next round starts with 500 rows
    // and no outstanding call.
    writer->hostDel({0, 1000});
    EXPECT_EQ(notices.until(1000), Keys{1000});
  }
}

TEST_F(SharedMem, KnowsWhetherWatchersHaveYetToBeCalled) {
  auto const table = mount(mine, "table", reading());
  Notices notices(table);
  std::uint32_t last = 0;
  auto const expectOutstanding = [&](char const* change) {
    // Checked before the event loop turns: the change is made, but the watcher has not been called
    // for it.
    EXPECT_FALSE(table->host_.allDelivered()) << change;
    notices.until(last);
    // The call for the last key may come before the table counts as delivered, so this waits
    // separately.
    EXPECT_TRUE(eventually([&] { return table->host_.allDelivered(); })) << change;
  };
  EXPECT_TRUE(table->host_.allDelivered());
  mount(other, "table", writing())->hostIs({{0, ++last}, 1});
  expectOutstanding("a new file");
  mount(other, "table", writing())->hostIs({{0, ++last}, 1});
  expectOutstanding("a new row");
  for (int mounts = 0; mounts < 2; ++mounts) other->doUnmount("table");
  mount(other, "table", writing(100'000))->hostIs({{0, ++last}, 1});
  expectOutstanding("a larger file in place of the old one");
  mount(other, "table", writing())->hostIs({{0, ++last}, 1});
  for (int mounts = 0; mounts < 2; ++mounts) other->doUnmount("table");
  // Nothing has turned the loop since the other writer's last row, so that row is still
  // outstanding when this table becomes the writer.
  mount(mine, "table", writing());
  expectOutstanding("the reader has become the writer");
}

TEST_F(SharedMem, OnlyOneProcessCanWrite) {
  auto const writer = mount(mine, "table", writing());
  writer->hostIs({{0, 1}, 1});
  {
    Pelmo::TraceCapture traces;
    EXPECT_FALSE(other->doMount("table", type, writing()));
    ASSERT_EQ(traces.records.size(), 1u);
    EXPECT_EQ(traces.records[0].level, 0);
  }
  EXPECT_FALSE(other->getEntity("table"));
  // clear() fails as well while the other manager has a table mounted for writing.
  EXPECT_THROW(other->clear(), Kuv::Errno);
  EXPECT_TRUE(writer->hostHas({0, 1}));

  mine->doUnmount("table");
  auto const next = mount(other, "table", writing());
  ASSERT_TRUE(next);
  EXPECT_TRUE(next->hostHas({0, 1}));
  // The unmount above has ended the right to write, although `writer` still points to the table.
  // Otherwise two processes could write it.
  EXPECT_FALSE(writer->hostIs({{0, 2}, 1}));
}

// Tries to lock the directory and all its files, in every possible way, and returns how many it has locked. Returns 0
// if it could write or delete a file.
int lockAll(String const& path) {
  std::vector<String> all{path};
  for (auto const& file : std::filesystem::directory_iterator(path)) all.push_back(file.path());
  int locked = 0;
  for (auto const& file : all) {
    // The descriptors stay open, since closing them would drop the locks that the caller needs to
    // be held.
    int const opened = open(file.c_str(), O_RDONLY);
    struct flock whole {};
    whole.l_type = F_RDLCK;
    fcntl(opened, F_OFD_SETLK, &whole);
    // Only this kind of lock is counted. The lock file cannot be opened by another user, so it
    // does not add to the number.
    locked += flock(opened, LOCK_EX | LOCK_NB) == 0;
    if (file != path && (open(file.c_str(), O_RDWR) >= 0 || unlink(file.c_str()) == 0)) return 0;
  }
  return locked;
}

TEST_F(SharedMem, ReadersCannotLockOutWriters) {
  chmod(directory.path.c_str(), 0755);
  auto const tables = directory.path + "/run/tables";
  // Without a mask, the directory gets exactly the permissions that the manager asks for, and the
  // test does not depend on the user's own mask.
  auto const mask = umask(0);
  auto manager = Pelmo::make<EntityManager>(tables);
  umask(mask);
  mount(manager, "table", writing())->hostIs({{0, 1}, 1});
  // The table is released here, so that the other user can take its locks before the next writer
  // comes.
  manager->doUnmount("table");

  int ready[2];
  ASSERT_EQ(pipe(ready), 0);
  Process const other([&] {
    // The groups go first and the user last, because after setuid the process may no longer change
    // its groups. A failure gives -1, which skips the test.
    signed char const locked = setgroups(0, nullptr) || setgid(65534) || setuid(65534) ? -1 : lockAll(tables);
    // The child reports its count and then sleeps, so its locks are still held while the parent
    // mounts and clears.
    if (write(ready[1], &locked, 1) == 1) pause();
    return 0;
  });
  signed char locked = 0;
  ASSERT_EQ(read(ready[0], &locked, 1), 1);
  if (locked < 0) GTEST_SKIP() << "an ordinary user's sandbox has no other users";
  EXPECT_EQ(locked, 3) << "the other user must have locked the directory and two collections";
  EXPECT_TRUE(mount(manager, "table", writing()));
  // Drops the old manager before the new one is made, so that clear() meets only the other user's
  // locks.
  manager = nullptr;
  manager = Pelmo::make<EntityManager>(tables);
  EXPECT_NO_THROW(manager->clear());
}

TEST_F(SharedMem, ABootRemovesEveryTable) {
  auto const reader = mount(mine, "table", reading());
  mount(other, "table", writing())->hostIs({{0, 1}, 1});
  Notices notices(reader);
  other->doUnmount("table");
  other->clear();
  // The reader finds the row gone at once, and its watcher is told later, as for an ordinary
  // deletion.
  EXPECT_FALSE(reader->hostHas({0, 1}));
  EXPECT_EQ(notices.until(1), Keys{1});
  EXPECT_THROW(mine->clear(), Kuv::Errno);  // the other manager has locked the directory
  // The manager that cleared the directory can do so again, even when no table is left.
  other->clear();
}

TEST_F(SharedMem, MountsAreCounted) {
  mount(other, "table", writing())->hostIs({{0, 1}, 1});
  auto const reader = mount(mine, "table", reading());
  EXPECT_EQ(mount(mine, "table", reading()), reader);
  Notices notices(reader);
  {
    Pelmo::TraceCapture traces;
    // A mounted path cannot be mounted as another type, and an unknown type cannot be mounted at
    // all. Each attempt leaves one trace.
    EXPECT_FALSE(mine->doMount("table", "Kuv::Dir", reading()));
    EXPECT_FALSE(mine->doMount("elsewhere", "No::Type", reading()));
    EXPECT_EQ(traces.records.size(), 2u);
  }
  // The first of the two mounts ends here and the table stays. It goes only with the second
  // unmount.
  mine->doUnmount("table");
  EXPECT_EQ(mine->getEntity("table"), reader);
  mine->doUnmount("table");
  EXPECT_FALSE(mine->getEntity("table"));

  boost::dynamic_pointer_cast<Tables>(other->getEntity("table"))->hostIs({{0, 1}, 2});
  // A table that somebody still holds can be read after its last unmount, but its watchers are no
  // longer called, as the end of this test shows.
  EXPECT_EQ(reader->host({0, 1}).value, 2u);
  auto const again = mount(mine, "table", reading());
  // A mount after the last unmount makes a new object, even though the old one still exists.
  EXPECT_NE(again, reader);
  Notices newNotices(again);
  boost::dynamic_pointer_cast<Tables>(other->getEntity("table"))->hostIs({{0, 1}, 3});
  EXPECT_EQ(newNotices.until(1), Keys{1});
  EXPECT_TRUE(notices.keys.empty());
}

TEST_F(SharedMem, AReaderBecomesTheWriterInPlace) {
  mount(other, "table", writing())->hostIs({{0, 1}, 1});
  auto const table = mount(mine, "table", reading());
  Notices notices(table);
  boost::dynamic_pointer_cast<Tables>(other->getEntity("table"))->hostIs({{0, 2}, 1});
  other->doUnmount("table");
  // The same object changes its role, so pointers and watchers that were set up for the reader
  // stay valid.
  EXPECT_EQ(mount(mine, "table", writing()), table);
  EXPECT_TRUE(table->hostIs({{0, 3}, 1}));
  EXPECT_EQ(notices.keys, Keys{3});           // called before hostIs returns
  EXPECT_EQ(notices.until(2), (Keys{2, 3}));  // the other writer's last change is not lost
}

TEST_F(SharedMem, EveryPathHasItsOwnFiles) {
  // These names would leave the directory, meet in one file or end early if they were used as they
  // are. The length 3 is given because the string would otherwise stop at its null character.
  std::vector<String> const names{"../x", "a/b", "a+b", "..", "a%b", "a%pb", "a%+b", "", String("a\0b", 3), "a"};
  for (std::uint32_t i = 0; i < names.size(); ++i) {
    auto const table = mount(mine, "vrf/" + names[i], writing(1));
    ASSERT_TRUE(table);
    table->hostIs({{0, i}, 1});
  }
  for (std::uint32_t i = 0; i < names.size(); ++i) {
    auto const table = mount(other, "vrf/" + names[i], reading());
    EXPECT_EQ(table->host().size(), 1u);
    // Each table holds just the row with its own number. If two names shared a file, one of them
    // would show a wrong row or more than one.
    EXPECT_TRUE(table->hostHas({0, i}));
  }
  std::filesystem::directory_iterator const files(directory.path);
  // Ten names with two collections each and the lock file make 21 entries. The iterator does not
  // enter subdirectories, so all files must lie directly in this one.
  EXPECT_EQ(static_cast<std::size_t>(std::distance(begin(files), end(files))), 2 * names.size() + 1);  // the lock file
}

}  // namespace
}  // namespace QuarmTest
