// Tests damaged files, and writes when memory is used up.
#include <sys/mount.h>

#include <algorithm>
#include <fstream>
#include <map>
#include <set>
#include <sstream>

#include "Tables.h"

namespace QuarmTest {
namespace {

constexpr std::uint64_t rows = 300;
Fec rowOf(std::uint64_t id) { return fecOf(id, id, id % 40 ? id % 4 : 100); }

struct Damage : testing::Test {
  Ptr<Tables> writer(std::uint32_t capacity = 256) const {
    auto const tables = Pelmo::make<Tables>();
    tables->fec_.create(file, capacity);
    return tables;
  }
  Ptr<Tables> reader() const {
    auto const tables = Pelmo::make<Tables>();
    tables->fec_.attach(file);
    return tables;
  }
  void overwrite(std::uintmax_t size, char byte) const {
    std::fstream(file).write(String(size, byte).data(), static_cast<std::streamsize>(size));
  }
  Directory const directory;
  String const file = directory.path + "/table.fec";
};

// Flips a bit, zeroes or scrambles a page, or cuts the end off.
void damage(String& bytes, std::mt19937& random) {
  auto const at = random() % bytes.size();
  auto const page = at / 4096 * 4096, end = std::min(page + 4096, bytes.size());
  switch (random() % 4) {
    case 0: bytes[at] = static_cast<char>(bytes[at] ^ 1 << random() % 8); break;
    case 1: std::fill(bytes.begin() + page, bytes.begin() + end, '\0'); break;
    case 2: std::generate(bytes.begin() + page, bytes.begin() + end, std::ref(random)); break;
    case 3: bytes.resize(at + 1); break;
  }
}

TEST_F(Damage, IsNeverReturnedAndUndamagedRowsAreKept) {
  {
    auto const tables = writer();
    for (std::uint64_t id = 0; id < rows; ++id) tables->fecIs(rowOf(id));
  }
  std::ostringstream sound;
  sound << std::ifstream(file).rdbuf();

  std::mt19937 random(5);
  std::size_t lost = 0;
  for (int round = 0; round < 500; ++round) {
    SCOPED_TRACE(round);
    Pelmo::TraceCapture traces;
    String bytes = sound.str();
    for (auto places = random() % 3 + 1; places > 0; --places) damage(bytes, random);
    std::ofstream(file).write(bytes.data(), static_cast<std::streamsize>(bytes.size()));

    std::set<std::uint64_t> readable, walked;
    {
      auto const tables = reader();
      for (std::uint64_t id = 0; id < rows; ++id) {
        Fec fec;
        auto const found = tables->fecFind(id, fec);
        ASSERT_NE(found, Found::no);
        if (found == Found::unreadable) continue;
        ASSERT_EQ(fec, rowOf(id));
        readable.insert(id);
      }
      for (auto const& [id, fec] : tables->fec()) {
        ASSERT_EQ(fec, rowOf(id));
        walked.insert(id);
      }
      ASSERT_EQ(walked, readable);
      ASSERT_LE(readable.size() < rows, !traces.records.empty());  // damage to an empty bucket is traced, too
      ASSERT_LE(traces.records.size(), 1u);
    }
    auto const tables = writer();
    for (auto const id : readable) ASSERT_EQ(tables->fec(id), rowOf(id));
    lost += rows - tables->fec().size();
    for (std::uint64_t id = 0; id < rows; ++id) ASSERT_TRUE(tables->fecIs(rowOf(id)));
    for (std::uint64_t id = 0; id < rows; ++id) ASSERT_EQ(tables->fec(id), rowOf(id));
    ASSERT_EQ(tables->fec().size(), rows);
  }
  EXPECT_GT(lost, 0u);
  EXPECT_LT(lost, 500 * rows / 2);
}

TEST_F(Damage, IsRepairedByTheWritingProcess) {
  auto const tables = writer();
  for (std::uint64_t id = 0; id < rows; ++id) tables->fecIs(rowOf(id));
  auto const size = std::filesystem::file_size(file);
  std::fstream(file).seekp(static_cast<std::streamoff>(size / 2)).write(String(8192, 'x').data(), 8192);

  int lacks = 0;
  std::set<std::uint64_t> notified;
  Kuv::Watch const watches[] = {tables->fec_.incomplete().watch([&] { ++lacks; }),
                                tables->fecChanged().watch([&](std::uint64_t id) { notified.insert(id); })};
  Pelmo::TraceCapture traces;
  std::size_t unreadable = 0, left = 0;
  for (std::uint64_t id = 0; id < rows; ++id) {
    Fec fec;
    auto const found = tables->fecFind(id, fec);
    unreadable += found == Found::unreadable;
    left += found == Found::yes;
  }
  EXPECT_GT(unreadable, 0u);
  EXPECT_EQ(lacks, 1);
  EXPECT_EQ(traces.records.size(), 1u);
  EXPECT_EQ(tables->fec().size(), left);
  // The writer writes all rows again or deletes them, and the watchers are called for each row that was lost.
  for (std::uint64_t id = 0; id < rows; ++id) id % 2 ? void(tables->fecDel(id)) : void(tables->fecIs(rowOf(id)));
  EXPECT_GE(notified.size(), rows - left);
  for (std::uint64_t id = 0; id < rows; id += 2) EXPECT_EQ(reader()->fec(id), rowOf(id));
  EXPECT_EQ(reader()->fec().size(), rows / 2);
}

// The writing process also repairs damage that affects only readers that open the file later, even if nothing else is
// damaged.
TEST_F(Damage, ToTheHeaderIsRepairedByTheWritingProcess) {
  auto const tables = writer(), known = reader();  // `known` opens the file before it is damaged
  for (std::uint64_t id = 0; id < rows; ++id) tables->fecIs(rowOf(id));
  ASSERT_EQ(known->fec(7), rowOf(7));
  auto const whole = std::filesystem::file_size(file);
  for (auto const& [size, byte] : {std::pair(std::uintmax_t(100), 'x'), {whole, 'x'}, {100, '\0'}, {whole, '\0'}}) {
    SCOPED_TRACE(Kuv::format("{} times {}", size, int(byte)));
    overwrite(size, byte);
    int lacks = 0;
    auto const watch = tables->fec_.incomplete().watch([&] { ++lacks; });
    Fec fec;
    EXPECT_NE(known->fecFind(7, fec), Found::no);
    EXPECT_EQ(reader()->fecFind(7, fec), Found::unreadable);
    tables->fecFind(7, fec);
    EXPECT_EQ(lacks, 1);
    EXPECT_TRUE(tables->fec_.hasRoom());
    for (std::uint64_t id = 0; id < rows; ++id) EXPECT_TRUE(tables->fecIs(rowOf(id)));
    EXPECT_EQ(known->fec(7), rowOf(7));
    EXPECT_EQ(reader()->fec().size(), rows);
  }
}

// A version must not be used again after a repair: a reader would take the new block for the one that it has read
// already.
TEST_F(Damage, RepairNeverReusesAVersion) {
  auto const tables = writer(), known = reader();
  for (auto const* name : {"a", "b", "c"}) {
    tables->fecIs({7, {}, name, {}});
    EXPECT_EQ(known->fec(7).name, name);
    overwrite(std::filesystem::file_size(file), '\0');
  }
}

// A watcher that cannot read a row changes nothing. So it is called again when the row can be read.
TEST_F(Damage, HidesNoDeletionFromAWatcher) {
  auto const tables = writer(), known = reader();
  for (std::uint64_t const id : {7, 8, 9}) tables->fecIs(rowOf(id));
  std::set<std::uint64_t> gone;
  bool isSound = true;
  auto const watch = known->fecChanged().watch([&](std::uint64_t id) {
    if (std::exchange(isSound, false)) overwrite(100, 'x');
    Fec fec;
    if (known->fecFind(id, fec) == Found::no) gone.insert(id);
  });
  for (std::uint64_t const id : {7, 8}) {
    tables->fecDel(id);
    EXPECT_FALSE(known->fecHas(id));  // the reader already sees this, but its watcher has not been called yet
  }
  std::size_t most = 1000;
  known->fec_.deliver(most);
  EXPECT_FALSE(isSound);
  tables->fecDel(9);  // finds and repairs the damage
  known->fec_.deliver(most);
  EXPECT_EQ(gone, (std::set<std::uint64_t>{7, 8, 9}));
}

// A table that grows reads all its rows. It must not silently skip those that it cannot read.
TEST_F(Damage, IsFoundAlsoWhenTheTableGrows) {
  auto const tables = writer(128);
  int lacks = 0;
  auto const watch = tables->fec_.incomplete().watch([&] { ++lacks; });
  for (std::uint64_t id = 0; id < 127; ++id) tables->fecIs(fecOf(id, id, 0));
  std::ostringstream bytes;
  bytes << std::ifstream(file).rdbuf();
  std::fstream(file).seekp(static_cast<std::streamoff>(bytes.str().find("fec 7!"))).write("x", 1);
  tables->fecIs(fecOf(127, 127, 0));
  EXPECT_EQ(lacks, 1);
}

TEST_F(Damage, AFileWithOtherFieldsCountsAsAbsent) {
  writer()->fecIs(rowOf(1));
  auto const other = Pelmo::make<Tables>();
  other->host_.attach(file);
  EXPECT_EQ(other->host().size(), 0u);
  Host host;
  EXPECT_EQ(other->host_.find({0, 1}, host), Found::no);
  Pelmo::TraceCapture traces;
  other->host_.create(file, 256);
  EXPECT_EQ(traces.records.size(), 1u);
  EXPECT_TRUE(other->hostIs({{0, 1}, 1}));
  EXPECT_FALSE(reader()->fecHas(1));
}

TEST_F(Damage, AFullMemoryRefusesWritesAndLosesNothing) {
  ASSERT_EQ(mount("tables", directory.path.c_str(), "tmpfs", 0, "size=2m"), 0) << "run it in the sandbox";
  {
    auto const tables = writer();
    std::map<std::uint64_t, Fec> wanted;
    std::mt19937 random(6);
    std::size_t refused = 0;
    for (std::uint64_t id = 0; refused < 1000; ++id) {
      auto const fec = fecOf(id, id, random() % 100);
      if (tables->fecIs(fec)) {
        wanted.emplace(id, fec);
      } else {
        ++refused;
      }
    }
    for (auto& [id, fec] : wanted) {  // rows that do not get longer can still be written
      fec.via.resize(fec.via.size() / 2);
      ASSERT_TRUE(tables->fecIs(fec));
    }
    for (std::uint64_t id = 0; !wanted.empty(); ++id) {
      if (!wanted.contains(id)) continue;
      ASSERT_EQ(tables->fecDel(id), wanted[id]);
      wanted.erase(id);
      if (id % 100) continue;
      for (auto const& [other, fec] : wanted) ASSERT_EQ(tables->fec(other), fec);
    }
    EXPECT_TRUE(tables->fec().empty());
    for (std::uint64_t id = 0; id < 100; ++id) EXPECT_TRUE(tables->fecIs(rowOf(id)));
  }
  EXPECT_EQ(umount(directory.path.c_str()), 0);
}

}  // namespace
}  // namespace QuarmTest
