/*
 * Checks writing a kernel setting, first to a plain file and then to /proc/sys in two network
 * namespaces. The results are read back through contents(), and ownNamespace() shows whether the
 * thread is where it was. The second test needs the right to create namespaces.
 */
#include <gtest/gtest.h>
#include <sys/stat.h>

#include <fstream>

#include "Brisktrace/Trace.h"
#include "Kovkit/ProcSys.h"
#include "Kovnet/NetNs.h"

namespace {
constexpr auto ttl = "/proc/sys/net/ipv4/ip_default_ttl";  // each namespace has its own

std::string contents(char const* path) {
  std::ifstream file(path);
  return {std::istreambuf_iterator<char>(file), {}};
}

ino_t ownNamespace() {
  struct stat status {};
  // A namespace belongs to a thread, and the inode number identifies it.
  stat("/proc/thread-self/ns/net", &status);
  return status.st_ino;
}

TEST(ProcSys, WritesExactlyTheTextAndReportsWhatFails) {
  auto const file = testing::TempDir() + "setting";
  std::ofstream(file) << "a longer text that was there";
  // Without truncation, "17longer text that was there" would remain.
  EXPECT_TRUE(Kovkit::writeProcSys(file.c_str(), "17"));
  EXPECT_EQ(contents(file.c_str()), "17");
  remove(file.c_str());

  Pelmo::TraceCapture traces;
  // The missing file is not created.
  EXPECT_FALSE(Kovkit::writeProcSys(file.c_str(), "17"));
  ASSERT_EQ(traces.records.size(), 1u);
  EXPECT_EQ(traces.records[0].level, 1);
  EXPECT_NE(traces.records[0].text.find(file), std::string::npos);
  EXPECT_NE(traces.records[0].text.find("2: No such file"), std::string::npos);
  EXPECT_FALSE(Kovkit::writeProcSys(ttl, "no number"));
}

TEST(ProcSys, WritesIntoTheNamespaceAndComesBack) {
  ASSERT_EQ(system("ip netns add blue"), 0);
  auto const own = ownNamespace();
  ASSERT_TRUE(Kovkit::writeProcSys(ttl, "11"));
  EXPECT_TRUE(Kovkit::writeProcSysInNetNs(ttl, "22", "blue"));
  EXPECT_FALSE(Kovkit::writeProcSysInNetNs(ttl, "33", "red"));
  EXPECT_FALSE(Kovkit::writeProcSysInNetNs(ttl, "33", ""));
  EXPECT_EQ(ownNamespace(), own);
  // The kernel adds the line break when the setting is read.
  EXPECT_EQ(contents(ttl), "11\n");
  {
    Kovnet::InNetNs const inside("blue");
    EXPECT_EQ(contents(ttl), "22\n");
  }
}
}  // namespace
