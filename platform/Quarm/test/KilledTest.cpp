// Tests what readers see while a process writes a table without a pause, and when that process is killed.
#include <sys/mman.h>
#include <unistd.h>

#include <atomic>
#include <map>

#include "Tables.h"

namespace QuarmTest {
namespace {

// An object in memory that is shared with all processes that are forked later.
template <class T> struct Shared {
  Shared() : at(new (mmap(nullptr, sizeof(T), PROT_READ | PROT_WRITE, MAP_SHARED | MAP_ANONYMOUS, -1, 0)) T()) {}
  Shared(Shared const&) = delete;
  ~Shared() { munmap(at, sizeof(T)); }
  T* operator->() const { return at; }
  T* const at;
};

// Opens a table without a manager, because the other processes in these tests run no event loop.
Ptr<Tables> tablesAt(Directory const& directory, std::uint32_t writeCapacity) {
  auto const tables = Pelmo::make<Tables>("table");
  auto const file = directory.path + "/table.fec";
  if (writeCapacity) {
    tables->fec_.create(file, writeCapacity);
  } else {
    tables->fec_.attach(file);
  }
  return tables;
}

Fec rowOf(std::uint64_t id, std::uint64_t seed) { return fecOf(id, seed, seed % 9); }
bool whole(Fec const& fec) { return fec == rowOf(fec.id, std::strtoull(fec.name.c_str() + 4, nullptr, 10)); }

TEST(Killed, ReadersNeverSeeARowHalfWritten) {
  Directory const directory;
  constexpr std::uint64_t rows = 40;
  constexpr int reads = 700'000, walks = 10'000;
  {
    auto const tables = tablesAt(directory, 128);
    for (std::uint64_t id = 0; id < rows; ++id) tables->fecIs(rowOf(id, id));
  }
  Process writer([&] {
    auto const tables = tablesAt(directory, 128);
    for (std::uint64_t seed = 0;; ++seed) tables->fecIs(rowOf(seed % rows, seed));
    return 0;
  });
  auto const read = [&] {
    auto const tables = tablesAt(directory, 0);
    for (int i = 0; i < reads; ++i) {
      Fec fec;
      if (tables->fecFind(i % rows, fec) != Found::yes || fec.id != i % rows || !whole(fec)) return 1;
    }
    for (int i = 0; i < walks; ++i) {
      std::uint64_t met = 0;
      for (auto const& [id, fec] : tables->fec()) {
        if (!whole(fec) || (met >> id & 1)) return 2;
        met |= std::uint64_t(1) << id;
      }
      if (met != (std::uint64_t(1) << rows) - 1) return 3;
    }
    return 0;
  };
  Process one(read), two(read), three(read);
  EXPECT_EQ(one.end(), 0);
  EXPECT_EQ(two.end(), 0);
  EXPECT_EQ(three.end(), 0);
}

struct Progress {
  std::atomic<std::uint64_t> begun{0}, returned{0};
};
// The writers below perform these steps, one after the other. A step depends only on its number. Often, a row gets an
// earlier value again.
constexpr std::uint64_t ids = 100;
Fec stepOf(std::uint64_t step) {
  std::mt19937_64 random(step);
  auto const id = random() % ids;
  return random() % 4 ? rowOf(id, random() % 3) : Fec{id, {}, {}, {}};  // without a name: a deletion
}
void perform(std::map<std::uint64_t, Fec>& rows, Fec const& step) {
  if (step.name.empty()) {
    rows.erase(step.id);
  } else {
    rows[step.id] = step;
  }
}
int continueWriting(Directory const& directory, Progress& progress) {
  auto const tables = tablesAt(directory, 256);
  for (std::uint64_t step = progress.returned;; ++step) {
    progress.begun = step + 1;
    auto const fec = stepOf(step);
    if (fec.name.empty()) {
      tables->fecDel(fec.id);
    } else if (!tables->fecIs(fec)) {
      return 1;
    }
    progress.returned = step + 1;
    if (step % 16 == 0) tables->fec_.ring();
  }
}
void waitABit(std::mt19937& random) { usleep(random() % 2000); }  // so that the writer is killed at a random moment

TEST(Killed, AWriterLosesNoWriteThatHadReturned) {
  Directory const directory;
  Shared<Progress> const progress;
  std::map<std::uint64_t, Fec> wanted;
  std::mt19937 random(3);
  int taken = 0;
  for (int round = 0; round < 200; ++round) {
    auto const before = progress->returned.load();
    Process writer([&] { return continueWriting(directory, *progress.at); });
    while (progress->returned == before && writer.runs()) usleep(50);
    waitABit(random);
    writer.kill();

    for (auto step = before; step < progress->returned; ++step) perform(wanted, stepOf(step));
    auto const tables = tablesAt(directory, 256);
    if (progress->begun > progress->returned) {  // the last write may have been completed, or not
      auto const last = stepOf(progress->returned);
      if (tables->fecHas(last.id) == !last.name.empty() && tables->fec(last.id).name == last.name) {
        perform(wanted, last);
        progress->returned = progress->begun.load();
        ++taken;
      }
    }
    std::map<std::uint64_t, Fec> found;
    for (auto const& [id, fec] : tables->fec()) found.emplace(id, fec);
    ASSERT_EQ(found, wanted) << "round " << round;
    ASSERT_EQ(tables->fec().size(), wanted.size());
  }
  RecordProperty("lastWriteTaken", taken);
}

// Keeps a copy of the table up to date whenever its watcher is called.
struct Copy {
  explicit Copy(Directory const& directory)
      : manager(Pelmo::make<KuvSharedMem::EntityManager>(directory.path)),
        tables([&] {
          manager->doMount("table", "QuarmTest::Tables", {});
          return boost::dynamic_pointer_cast<Tables>(manager->getEntity("table"));
        }()),
        watch(tables->fecChanged().watch([this](std::uint64_t id) { look(id); })) {
    for (auto const& [id, fec] : tables->fec()) rows.emplace(id, fec);
  }
  void look(std::uint64_t id) {
    Fec fec{id, {}, {}, {}};
    tables->fecFind(id, fec);
    perform(rows, fec);
  }
  Ptr<KuvSharedMem::EntityManager> const manager;
  Ptr<Tables> const tables;
  std::map<std::uint64_t, Fec> rows;
  Kuv::Watch watch;
};

TEST(Killed, AWatcherCanKeepACopyOfTheTable) {
  Directory const directory;
  Shared<Progress> const progress;
  Copy first(directory);
  std::mt19937 random(4);
  for (int round = 0; round < 150; ++round) {
    auto const before = progress->returned.load();
    Process writer([&] { return continueWriting(directory, *progress.at); });
    while (progress->returned < before + random() % 2000 && writer.runs()) {
      Kuv::activityManager().turn(0);
      for (int i = 0; i < 200; ++i) first.look(random() % ids);
    }
    Copy const later(directory);  // begins while the writer writes
    waitABit(random);
    writer.kill();

    std::map<std::uint64_t, Fec> wanted;
    for (auto const& [id, fec] : tablesAt(directory, 0)->fec()) wanted.emplace(id, fec);
    ASSERT_TRUE(eventually([&] { return first.rows == wanted && later.rows == wanted; })) << "round " << round;
  }
}

}  // namespace
}  // namespace QuarmTest
