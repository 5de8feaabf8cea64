/*
 * Drives a logger through real files in the test directory. A test fills the logger's collections,
 * requests a log and then runs the activity manager turn by turn, because the file is written in
 * the background and completion is reported in a later turn. The content, permissions and kind of
 * the file are checked afterwards. All tests use the same path, so the fixture clears it first.
 */
#include <gtest/gtest.h>

#include <algorithm>
#include <filesystem>
#include <fstream>

#include "Model/ArpFile.h"

namespace {
using namespace Model;

// Counts the calls of the completion handler, so that a test can wait for the next one and notice
// one too many.
struct Logger : Arp::ArpFileLogger {
  using ArpFileLogger::ArpFileLogger;
  int completed = 0;

 private:
  void handleLoggingComplete() override { ++completed; }
};

struct ArpFileLoggerTest : testing::Test {
  // Must stay declared before `logger`, whose initializer reads it.
  String const file = testing::TempDir() + "arp-cache";
  Ptr<Logger> const logger = Pelmo::make<Logger>(file, Kuv::activityManager().clock());
  // remove_all also takes away a symbolic link left at this path, without touching its target.
  ArpFileLoggerTest() { std::filesystem::remove_all(file); }

  void neighborIs(char const* intf, IpAddr address) {
    logger->arpCollectionIs(IntfId(intf))->arpGenEntryIs({address, EthAddr("02:00:00:00:00:09")});
  }
  void complete() {
    // Waits for one completion more than there were on entry, so it works after each request.
    // Without a pending request it would not return.
    for (int const before = logger->completed; logger->completed == before;) Kuv::activityManager().turn();
  }
  String text() const {
    // A file that can't be opened reads as an empty string.
    std::ifstream in(file);
    return String(std::istreambuf_iterator(in), {});
  }
};

TEST_F(ArpFileLoggerTest, WritesTheLatestCollectionsOnce) {
  neighborIs("Ethernet1", IpAddr("10.0.1.2"));
  logger->logArpCollection(false);
  logger->arpCollectionDelAll();
  neighborIs("Ethernet1", IpAddr("10.0.1.3"));
  neighborIs("Ethernet2", IpAddr("10.0.2.2"));
  logger->logArpCollection(false);
  logger->arpCollectionDelAll();  // the logger has its own references
  EXPECT_EQ(logger->completed, 0) << "the logger reports completion only in a later turn";

  complete();
  // Gives a surplus completion one more turn in which it would be counted.
  Kuv::activityManager().turn(0);
  EXPECT_EQ(logger->completed, 1);
  EXPECT_EQ(text(), "Version 3.0\nEthernet1 10.0.1.3 02:00:00:00:00:09\nEthernet2 10.0.2.2 02:00:00:00:00:09\n");
  EXPECT_EQ(std::filesystem::status(file).permissions(), std::filesystem::perms(0600));
}

TEST_F(ArpFileLoggerTest, ReadersFindTheOldFileOrTheWholeNewOne) {
  neighborIs("Ethernet1", IpAddr("10.0.1.2"));
  logger->logArpCollection(false);
  complete();
  auto const old = text();

  for (int i = 0; i < 10'000; ++i) neighborIs("Ethernet1", IpAddr(Kovnet::Bytes<4>{{10, 1, U8(i >> 8), U8(i)}}));
  logger->logArpCollection(false);
  int turns = 0;
  for (; logger->completed < 2; ++turns) {
    // Checked before each turn, so a partly written file would show up at the real name.
    EXPECT_EQ(text(), old);
    Kuv::activityManager().turn();
  }
  EXPECT_GT(turns, 2) << "the file must be written in slices";
  auto const now = text();
  // One version line, the first neighbour and the 10,000 new ones.
  EXPECT_EQ(std::count(now.begin(), now.end(), '\n'), 10'002);
}

TEST_F(ArpFileLoggerTest, CompletesAndKeepsTheOldFileWhenItCannotWrite) {
  neighborIs("Ethernet1", IpAddr("10.0.1.2"));
  logger->logArpCollection(false);
  complete();
  auto const old = text();

  // A directory in the place of the temporary file makes the write fail.
  std::filesystem::create_directory(file + ".new");
  neighborIs("Ethernet1", IpAddr("10.0.1.3"));
  Pelmo::TraceCapture const traces;
  logger->logArpCollection(false);
  complete();
  // The fixture clears only `file`, so a directory left here would make the writes of later tests
  // fail.
  std::filesystem::remove(file + ".new");
  EXPECT_EQ(text(), old);
  ASSERT_EQ(traces.records.size(), 1u);
  EXPECT_EQ(traces.records[0].level, 0);
}

TEST_F(ArpFileLoggerTest, ReplacesRegularFilesOnly) {
  // Completion must still be reported when the target is a link, and the link must survive.
  std::filesystem::create_symlink("/dev/null", file);
  logger->logArpCollection(false);
  complete();
  EXPECT_TRUE(std::filesystem::is_symlink(file));
}
}  // namespace
