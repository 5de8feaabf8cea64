// Tests reading cache files with any content, and paths that aren't regular files.
#include <gtest/gtest.h>
#include <sys/stat.h>

#include <algorithm>
#include <filesystem>
#include <fstream>
#include <random>

#include "Arp/cache/CacheFile.h"

namespace ArpRestore {
namespace {
using Pelmo::String;

String const path = "/tmp/cache-file";

// The neighbours that are read from a file with this text, and the line at which reading stopped with an error, if any:
// "Ethernet1 10.0.1.2 02:00:00:00:00:09;line 2".
String contentOf(String const& text) {
  Pelmo::TraceCapture const traces;
  std::ofstream(path, std::ios::binary) << text;
  CacheFile file(path);
  CacheFile::Neighbor neighbor;
  String found;
  for (auto line = file.read(neighbor); line != CacheFile::Line::end; line = file.read(neighbor)) {
    if (line == CacheFile::Line::neighbor)
      found += Kuv::text(neighbor.intfId) + " " + Kuv::text(neighbor.addr) + " " + Kuv::text(neighbor.mac) + ";";
  }
  for (auto const& record : traces.records) {
    if (record.level == 0) found += record.text.substr(path.size() + 2, record.text.find(':') - path.size() - 2);
  }
  return found;
}

TEST(CacheFile, SkipsWhatIsNoNeighbourAndStopsAtMalformedLines) {
  String const none = "00:00:00:00:00:00", mac = "02:00:00:00:00:09", last = "\nEthernet9 10.0.9.9";
  String const nine = "Ethernet9 10.0.9.9 " + none + ";", two = "Ethernet1 10.0.1.2 ";
  String comments;
  for (unsigned i = 0; i < CacheFile::mostLines; ++i) comments += "#\n";
  struct Case {
    String text, found;
  };
  for (auto const& [text, found] : std::vector<Case>{
           {"", ""},
           {"Version 3.0\n# nobody\n" + two + mac, two + mac + ";"},
           {"Version 2.0" + last, nine},
           {"  Ethernet1   10.0.1.2   " + mac + " and more" + last, two + mac + ";" + nine},
           {"Ethernet1 2001:db8::2" + last, "Ethernet1 2001:db8::2 " + none + ";" + nine},
           {two + "nonsense" + last, two + none + ";" + nine},
           {"Nothing1 10.0.1.2" + last, nine},
           {"Ethernet1 10.0.1.300" + last, nine},
           {"Ethernet1 224.0.0.5 " + mac + last, nine},
           {two + "01:00:5e:00:00:09" + last, nine},
           {comments + two, "line 500001"},
           {two + mac + "\nVersion 1.0" + last, two + mac + ";line 2"},
           {"Version 3.0 " + last, "line 1"},
           {"Version" + last, "line 1"},
           {"\n" + last, "line 1"},
           {" # no comment" + last, nine},
           {"Ethernet1\t10.0.1.2" + last, "line 1"},
           {two + mac + String(126 - two.size() - mac.size(), ' ') + last, two + mac + ";" + nine},
           {two + mac + String(127 - two.size() - mac.size(), ' ') + last, two + mac + ";line 2"},
           {String("\0", 1) + two + last, "line 1"},
       }) {
    EXPECT_EQ(contentOf(text), found) << text;
  }
}

TEST(CacheFile, KeepsTheNeighboursBeforeTheFirstDamage) {
  String const version = "Version 3.0\n";
  String whole = version;
  for (int i = 0; i < 20; ++i) whole += "Ethernet1 10.0.1." + std::to_string(i) + " 02:00:00:00:00:09\n";
  auto const before = [&](std::size_t damage) {  // the neighbours of all complete lines before it
    auto lines = whole.substr(0, whole.substr(0, damage).rfind('\n') + 1);
    lines.erase(0, version.size());
    std::replace(lines.begin(), lines.end(), '\n', ';');
    return lines;
  };
  for (std::size_t size = 0; size <= whole.size(); ++size)
    EXPECT_TRUE(contentOf(whole.substr(0, size)).starts_with(before(size))) << size;
  std::mt19937 random(7);
  for (int round = 0; round < 500; ++round) {
    auto text = whole;
    auto first = whole.size();
    for (int i = 0; i < 5; ++i) {
      auto const at = random() % text.size();
      text[at] = static_cast<char>(random());
      first = std::min(first, at);
    }
    EXPECT_TRUE(contentOf(text).starts_with(before(first))) << text;
  }
}

TEST(CacheFile, OpensRegularFilesOnlyAndNeverWaits) {
  std::ofstream("/tmp/regular") << "Version 3.0\n";
  ::mkfifo("/tmp/fifo", 0600);
  std::filesystem::create_symlink("/tmp/regular", "/tmp/link");
  for (auto const* other : {"/tmp/fifo", "/tmp/link", "/tmp", "/dev/zero", "/tmp/absent"})
    EXPECT_THROW(CacheFile{other}, Kuv::Errno) << other;
  CacheFile{"/tmp/regular"};

  Pelmo::TraceCapture const traces;
  CacheFile::Neighbor neighbor;
  EXPECT_EQ(CacheFile("/proc/self/mem").read(neighbor), CacheFile::Line::end);  // a regular file that cannot be read
  EXPECT_EQ(traces.records.size(), 1u);
}

}  // namespace
}  // namespace ArpRestore
