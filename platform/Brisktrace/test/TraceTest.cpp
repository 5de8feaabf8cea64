#include <gtest/gtest.h>
#include <sys/stat.h>
#include <unistd.h>

#include <cstdlib>
#include <fstream>
#include <sstream>

#include "Brisktrace/Trace.h"
#include "Kuv/Value.h"

namespace Neighbours {
constinit Pelmo::TraceScope const traceScope{"Neighbours"};

struct Plain {
  void tell() const { TRACE(1, "plain {}", 1); }
};
struct Named {
  static inline constinit Pelmo::TraceScope const traceScope{"Manager", "Manager::Nested"};
  void tell() const {
    [&] { TRACE(2, "from {}", "a lambda"); }();
  }
};
template <class T> struct Template {
  T tell(T value) const {
    TRACE_DEBUG(9, "");
    return value;
  }
};
int evaluated = 0;
int count() { return ++evaluated; }
void tellFreely() { TRACE(5, "{}", count()); }
}  // namespace Neighbours

namespace {

TEST(Trace, SaysWhoseMessageItIs) {
  Pelmo::TraceCapture capture;
  Neighbours::Plain().tell();
  Neighbours::Named().tell();
  Neighbours::Template<std::vector<int>>().tell({});
  errno = ENOENT;
  Neighbours::tellFreely();
  EXPECT_EQ(errno, ENOENT);
  struct {
    char const *handler, *className, *function, *text;
    int level;
    bool toRing;
  } const expected[] = {{"Neighbours", "Neighbours::Plain", "tell", "plain 1", 1, true},
                        {"Manager", "Manager::Nested", "tell", "from a lambda", 2, true},
                        {"Neighbours", "Neighbours::Template<T>", "tell", "", 9, false},
                        {"Neighbours", "Neighbours", "tellFreely", "1", 5, true}};
  ASSERT_EQ(capture.records.size(), std::size(expected));
  for (std::size_t i = 0; i < std::size(expected); ++i) {
    auto const& [handler, className, function, text, level, toRing] = expected[i];
    auto const& record = capture.records[i];
    EXPECT_EQ(record.handler, handler);
    EXPECT_EQ(record.className, className);
    EXPECT_EQ(record.function, function);
    EXPECT_EQ(record.text, text);
    EXPECT_EQ(record.level, level);
    EXPECT_EQ(record.toRing, toRing);
  }
}

TEST(Trace, EvaluatesNothingThatNobodyKeeps) {
  auto const before = Neighbours::evaluated;
  Neighbours::tellFreely();
  EXPECT_EQ(Neighbours::evaluated, before);
  Pelmo::TraceCapture const capture;
  EXPECT_FALSE(CHECK(Neighbours::count() == 0, "refused {}", "row"));
  EXPECT_TRUE(CHECK(Neighbours::count() != 0));
  ASSERT_EQ(capture.records.size(), 1U);
  EXPECT_EQ(capture.records[0].text, "refused row");
}

struct LastWords {
  bool wanted = false;
  ~LastWords() {
    if (wanted) TRACE(0, "last words");
  }
} lastWords;

TEST(Trace, MayComeFromTheEndOfAStatic) {
  auto const end = [] {
    lastWords.wanted = true;
    std::exit(0);
  };
  EXPECT_EXIT(end(), testing::ExitedWithCode(0), "LastWords ~LastWords last words");
}

// --- ring files

Brisktrace::TraceHandle* ring = nullptr;
namespace Ring {
constinit Pelmo::TraceScope const traceScope{"Ring", "", &ring};
void tell(int level, int number) {
  TRACE(level, "number {} with some {}text behind it\n", number, std::string(number % 7, '\0'));
}
}  // namespace Ring

std::vector<std::string> linesOf(std::string const& path) {  // strings FILE | sort
  std::ifstream in(path);
  std::string text(std::istreambuf_iterator<char>(in), {});
  std::replace(text.begin(), text.end(), '\0', '\n');
  std::istringstream strings(text);
  std::vector<std::string> lines;
  for (std::string line; std::getline(strings, line);) {
    if (!line.empty()) lines.push_back(line);
  }
  std::sort(lines.begin(), lines.end());
  return lines;
}

struct RingFile : testing::Test {
  RingFile() { setenv("BRISKTRACEDIR", testing::TempDir().c_str(), 1); }
  ~RingFile() override {
    unsetenv("BRISKTRACEDIR");
    ring = nullptr;
  }
  std::string const path = testing::TempDir() + "/ring-" + std::to_string(getpid());
};

TEST_F(RingFile, HoldsTheNewestMessagesWholeAndInOrder) {
  ring = Brisktrace::initialize_handle("ring-%d", {0, 4, 4});
  for (int i = 0; i < 1000; ++i) {
    Ring::tell(1, i);
    if (i % 100 == 0) Ring::tell(2, i);
    int next = -1;  // at any moment
    for (auto const& line : linesOf(path)) {
      int number = 0;
      auto const at = line.find("number ");
      ASSERT_NE(at, std::string::npos) << line;
      ASSERT_EQ(sscanf(line.c_str() + at, "number %d with some text behind it", &number), 1) << line;
      ASSERT_TRUE(line.ends_with("behind it ")) << line;
      if (line.find(" 1 TraceTest") == std::string::npos) continue;
      ASSERT_TRUE(next < 0 || next == number) << line;
      next = number + 1;
    }
    ASSERT_EQ(next, i + 1);
  }
  struct stat status {};
  ASSERT_EQ(stat(path.c_str(), &status), 0);
  EXPECT_EQ(status.st_mode & 0777, 0600U);
}

TEST_F(RingFile, IsNeverWrittenThroughALinkAndCostsOnlyTheMessagesWhenItCannotBeMade) {
  auto const victim = testing::TempDir() + "/victim";
  unlink(path.c_str());
  std::ofstream(victim) << "untouched";
  ASSERT_EQ(symlink(victim.c_str(), path.c_str()), 0);
  ring = Brisktrace::initialize_handle("ring-%d", {4, 4});
  Ring::tell(1, 1);
  EXPECT_EQ(linesOf(victim), std::vector<std::string>{"untouched"});

  setenv("BRISKTRACEDIR", "/nowhere", 1);
  ring = Brisktrace::initialize_handle("ring-%d", {4, 4});
  ASSERT_TRUE(ring);
  Ring::tell(1, 1);
}

}  // namespace
