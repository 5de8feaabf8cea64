#include <dlfcn.h>
#include <gtest/gtest.h>
#include <sys/stat.h>
#include <sys/wait.h>
#include <unistd.h>

#include <csignal>
#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <random>

#include "Brisktrace/RingFile.h"
#include "Kuv/Value.h"

namespace Neighbours {
constinit Pelmo::TraceScope const traceScope{"Neighbours"};

struct Plain {
  void trace() const { TRACE(1, "plain {}", 1); }
};
struct Named {
  static inline constinit Pelmo::TraceScope const traceScope{"Manager", "Manager::Nested"};
  void trace() const {
    [&] { TRACE(2, "from {}", "a lambda"); }();
  }
};
template <class T> struct Template {
  T trace(T value) const {
    TRACE_DEBUG(9, "");
    return value;
  }
};
int evaluated = 0;
int count() { return ++evaluated; }
void traceInFunction() { TRACE(5, "{}", count()); }
}  // namespace Neighbours

namespace {

TEST(Trace, NamesTheOriginOfEachMessage) {
  Neighbours::evaluated = 0;
  Pelmo::TraceCapture capture;
  Neighbours::Plain().trace();
  Neighbours::Named().trace();
  Neighbours::Template<std::vector<int>>().trace({});
  errno = ENOENT;
  Neighbours::traceInFunction();
  EXPECT_EQ(errno, ENOENT);
  struct {
    char const *handler, *className, *function, *text;
    int level;
    bool toRing;
  } const expected[] = {{"Neighbours", "Neighbours::Plain", "trace", "plain 1", 1, true},
                        {"Manager", "Manager::Nested", "trace", "from a lambda", 2, true},
                        {"Neighbours", "Neighbours::Template<T>", "trace", "", 9, false},
                        {"Neighbours", "Neighbours", "traceInFunction", "1", 5, true}};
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

TEST(Trace, EvaluatesArgumentsOnlyIfTheLevelIsEnabled) {
  auto const before = Neighbours::evaluated;
  Neighbours::traceInFunction();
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

TEST(Trace, WorksInDestructorsOfStaticObjects) {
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
struct Composed {  // not trivially copyable, so its text is created at once
  std::string name;
  int number;
  KUV_VALUE(Composed, name, number)
};
struct Wide {
  std::uint64_t a, b, c, d;
  KUV_VALUE(Wide, a, b, c, d)
};
void trace(int level, int number) {
  TRACE(level, "number {} with {} and {}{}\n", number, std::string(number % 700, 'x'), Composed{"\n", number}, 1.5);
}
void fill(std::string const& longest, std::string const& text) {
  TRACE(1, "{} {} {} wide {} number {}", longest, longest, text, Wide(), 7);
}
std::string textOf(int number) {
  std::string const text(std::min(number % 700, 400), 'x');
  return Kuv::format("number {} with {}{} and {}1.5 ", number, text, number % 700 > 400 ? "..." : "",
                     Composed{"\n", number});
}
}  // namespace Ring

struct RingFile : testing::Test {
  RingFile() {
    setenv("BRISKTRACEDIR", testing::TempDir().c_str(), 1);
    ring = Brisktrace::initialize_handle("ring", {0, 4, 4});
  }
  ~RingFile() override {
    unsetenv("BRISKTRACEDIR");
    ring = nullptr;
  }
  std::vector<std::string> lines() const { return Brisktrace::linesOf({path}); }
  std::string const path = testing::TempDir() + "/ring";
};

TEST_F(RingFile, HoldsTheNewestMessagesWholeAndInOrder) {
  for (int i = 0; i < 1000; ++i) {
    Ring::trace(1, i);
    if (i % 100 == 0) Ring::trace(2, i);
    if (i % 7 != 0) continue;
    int next = -1;  // the number of the next line; -1: any
    for (auto const& line : lines()) {
      int number = 0;
      auto const at = line.find("number ");
      ASSERT_NE(at, std::string::npos) << line;
      number = std::stoi(line.substr(at + 7));
      ASSERT_EQ(line.substr(at), Ring::textOf(number));
      if (line.find(" 1 TraceTest.cpp:") == std::string::npos) continue;
      ASSERT_TRUE(next < 0 || next == number) << line;
      next = number + 1;
    }
    ASSERT_EQ(next, i + 1);
  }
  struct stat status {};
  ASSERT_EQ(stat(path.c_str(), &status), 0);
  EXPECT_EQ(status.st_mode & 0777, 0600U);
}

TEST_F(RingFile, CutsALongMessageAtTheFirstValueThatDoesNotFit) {
  std::string const longest(400, 'x');
  std::string last;
  for (int size = 0; size < 150; ++size) {
    Ring::fill(longest, std::string(size, 'x'));
    last = lines().back();
    EXPECT_EQ(last.find("wide 7"), std::string::npos) << size;
  }
  EXPECT_TRUE(last.ends_with("wide {} number {}")) << last;
}

TEST_F(RingFile, IsReadWhileItIsWrittenAndAfterACrash) {
  int ready[2];
  ASSERT_EQ(pipe(ready), 0);
  auto const writer = fork();
  if (writer == 0) {
    ring = Brisktrace::initialize_handle("ring", {0, 4, 4});
    Ring::trace(1, 0);
    close(ready[0]);
    close(ready[1]);
    for (int i = 1;; ++i) Ring::trace(1, i);
  }
  close(ready[1]);
  char nothing = 0;
  ASSERT_EQ(read(ready[0], &nothing, 1), 0);
  close(ready[0]);
  std::string last;
  for (int i = 0; i < 200; ++i) {
    if (i == 100) {
      kill(writer, SIGKILL);
      waitpid(writer, nullptr, 0);
    }
    for (auto const& line : lines()) {
      auto const at = line.find("number ");
      ASSERT_EQ(line.substr(at), Ring::textOf(std::stoi(line.substr(at + 7))));
      last = line;
    }
  }
  EXPECT_FALSE(last.empty());
  ring = Brisktrace::initialize_handle("ring", {0, 4, 4});  // the next run
  EXPECT_EQ(Brisktrace::linesOf({path + ".old"}).back(), last);
}

TEST_F(RingFile, IsRefusedWhenAnotherBuildHasWrittenItOrItIsDamaged) {
  Ring::trace(1, 1);
  std::ifstream in(path);
  std::string const whole(std::istreambuf_iterator<char>(in), {});
  auto const refused = [&](std::string const& text) {
    std::ofstream(path) << text;
    try {
      lines();
      return std::string();
    } catch (std::invalid_argument const& failure) {
      return std::string(failure.what());
    }
  };
  EXPECT_EQ(refused(""), path + ": this is not a ring file");
  EXPECT_EQ(refused("{}"), path + ": this is not a ring file");
  EXPECT_EQ(refused(whole), "");
  // The file describes each library by its begin, its end and its build id.
  auto const withOtherBuildOf = [&](void* function) {
    Dl_info library;
    dladdr(function, &library);
    auto text = whole;
    text.at(text.find({reinterpret_cast<char const*>(&library.dli_fbase), 8}) + 16) ^= 1;
    return text;
  };
  EXPECT_EQ(refused(withOtherBuildOf(reinterpret_cast<void*>(&Ring::trace))),
            path + ": only the build of the program that wrote this file can read it");
  EXPECT_EQ(refused(withOtherBuildOf(dlsym(RTLD_NEXT, "getpid"))), "");  // the C library has been updated
  std::mt19937 random(1);
  for (int round = 0; round < 1'000; ++round) {  // changes one bit of the file's tables or first messages
    auto text = whole;
    text[random() % 6000] ^= 1 << random() % 8;
    refused(text);
  }
}

TEST_F(RingFile, IsNeverWrittenThroughALinkAndMayBeMissing) {
  auto const victim = testing::TempDir() + "/victim";
  unlink(path.c_str());
  std::ofstream(victim) << "untouched";
  ASSERT_EQ(symlink(victim.c_str(), path.c_str()), 0);
  ring = Brisktrace::initialize_handle("ring", {4, 4});
  Ring::trace(1, 1);
  std::string text;
  std::ifstream(victim) >> text;
  EXPECT_EQ(text, "untouched");

  setenv("BRISKTRACEDIR", "/nowhere", 1);
  ring = Brisktrace::initialize_handle("ring-%d", {4, 4});
  ASSERT_TRUE(ring);
  Ring::trace(1, 1);
}

TEST_F(RingFile, OldFilesAreRemovedExceptTheNewest) {
  namespace fs = std::filesystem;
  auto const directory = fs::path(testing::TempDir()) / "rings";
  fs::create_directory(directory);
  setenv("BRISKTRACEDIR", directory.c_str(), 1);
  std::set<std::string> stay, left;  // the files that must stay, and those that are really left
  auto const addFile = [&](char const* name, int days, bool stays) {
    if (!fs::exists(directory / name)) fs::copy_file(path, directory / name);
    fs::last_write_time(directory / name, fs::file_time_type::clock::now() - std::chrono::days(days));
    if (stays) stay.insert(name);
  };
  for (auto const* name : {"ring-90000001", "ring-90000002", "ring-90000003"}) addFile(name, 1, true);
  for (auto const* name : {"ring-80000001", "ring-80000002.old", "ring-9"}) addFile(name, 2, false);
  for (auto const* name : {"ring-", "ring-x", "ring-9.gz", "rings-9", "spring-9"}) addFile(name, 3, true);
  Brisktrace::initialize_handle("ring-90000004", {4});  // this process writes it, whatever the number says
  addFile("ring-90000004", 3, true);
  std::ofstream(directory / "ring-90000005") << "somebody's notes";
  addFile("ring-90000005", 3, true);
  fs::create_symlink(path, directory / "ring-90000006");
  stay.insert("ring-90000006");
  addFile("ring-90000007", 3, false);
  if (chown((directory / "ring-90000007").c_str(), 1, 1) == 0) stay.insert("ring-90000007");  // another user's

  Brisktrace::initialize_handle("ring-%d", {4});
  stay.insert("ring-" + std::to_string(getpid()));
  for (auto const& file : fs::directory_iterator(directory)) left.insert(file.path().filename());
  EXPECT_EQ(left, stay);
}

}  // namespace
