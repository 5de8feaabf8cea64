/*
 * Checks KernelFeed against the running kernel: `ip` commands change a namespace, and a sink that
 * keeps all reports as lines of text is compared with the sink of a newly created feed. The new
 * feed supplies the expected state, so the tests only spell out a few entries themselves. The
 * tests read the feed by hand, first the pass that has begun and then events, until its descriptor
 * has nothing more to read.
 */
#include <gtest/gtest.h>

#include <atomic>
#include <map>
#include <random>
#include <thread>

#include "Kovnet/KernelFeed.h"
#include "Kovnet/test/Net.h"

namespace Kovnet {
namespace {

// Keeps what the feed has reported: a line for each link, address and neighbour.
struct Mirror : KernelFeed::Sink {
  std::map<String, String> links, addresses, neighbors;
  int passes = 0;
  // Set when a pass begins and cleared by read(), which then has to call readPass() until it
  // returns false.
  bool passing = false;

  // A pass reports everything anew. Lines from before must go, or entries that vanished unnoticed
  // would stay.
  void passBegins() override {
    ++passes;
    passing = true;
    links.clear();
    addresses.clear();
    neighbors.clear();
  }
  void link(KernelLink const& l, bool present) override {
    auto const ifIndex = std::to_string(l.ifIndex);
    put(links, present, ifIndex, Kuv::format("{} {} {}", l.deviceName, l.flags, l.mac));
    // The blank after the index keeps the removal of link 1 from erasing the addresses of link 12.
    // Neighbours stay, so the feed must report their removal itself or the comparison fails.
    if (!present) std::erase_if(addresses, [&](auto const& line) { return line.first.starts_with(ifIndex + " "); });
  }
  void address(KernelAddress const& a, bool present) override {
    put(addresses, present, Kuv::format("{} {}", a.ifIndex, a.addr), std::to_string(a.flags));
  }
  void neighbor(KernelNeighbor const& n, bool present) override {
    put(neighbors, present, Kuv::format("{} {}", n.ifIndex, n.addr), Kuv::format("{} {}", n.mac, n.isStatic));
  }
  static void put(std::map<String, String>& lines, bool present, String const& key, String const& value) {
    lines.erase(key);
    if (present) lines[key] = value;
  }
  // The number of passes is left out, as a feed that has lost events needs more of them than a new
  // one.
  bool operator==(Mirror const& other) const {
    return links == other.links && addresses == other.addresses && neighbors == other.neighbors;
  }
};

struct KernelFeedTest : testing::Test {
  void read(KernelFeed& feed, Mirror& mirror) {  // the current pass, if any, and all events
    pollfd descriptor{feed.descriptor(), POLLIN, 0};
    do {
      // The flag is cleared before the pass is read. If another pass begins meanwhile, it is set
      // again and the loop goes round once more.
      if (std::exchange(mirror.passing, false)) {
        while (feed.readPass()) continue;
      } else {
        feed.readChanges();
      }
    } while (mirror.passing || poll(&descriptor, 1, 0) > 0);
  }
  // Waits until the events have led to the same result as the first pass of a new feed.
  bool isRight(KernelFeed& feed, Mirror& mirror) {
    // Each try creates a new feed, because the kernel may still be carrying out the last command.
    // The tested feed is read last, just before the comparison.
    return Net::eventually([&] {
      Mirror fresh;
      KernelFeed pass("blue", fresh);
      read(pass, fresh);
      read(feed, mirror);
      return mirror == fresh;
    });
  }
  Net::Namespace const blue{"blue"}, host{"host"};
  Net::Port const port = Net::cable({blue, "et1", "10.0.0.1/16 2001:db8::1/64"}, {host, "eth0", "10.0.0.9/16"}).first;
};

TEST_F(KernelFeedTest, FollowsEveryChange) {
  Mirror mirror;
  KernelFeed feed("blue", mirror);
  read(feed, mirror);
  EXPECT_EQ(mirror.passes, 1);
  auto const et1 = std::to_string(port.ifIndex);
  EXPECT_TRUE(mirror.links.contains(et1));
  EXPECT_TRUE(mirror.addresses.contains(et1 + " 10.0.0.1/16"));
  EXPECT_TRUE(mirror.addresses.contains(et1 + " 2001:db8::1/64"));

  String const add = "neigh replace 10.0.0.8 lladdr 02:00:00:00:00:08 nud permanent dev ";
  // What must be present after each command. The steps build on each other: taking the link down
  // or changing its MAC address loses the neighbour, so later steps add it again.
  struct {
    String command;
    bool link, neighbor;
  } const steps[] = {
      {add + "et1", true, true},
      {"neigh replace 10.0.0.8 lladdr 02:00:00:00:00:07 nud stale dev et1", true, true},
      {"neigh replace 10.0.0.8 dev et1 nud failed", true, false},
      {"neigh add proxy 10.0.0.8 dev et1", true, false},
      {add + "et1", true, true},
      {"link set et1 down", true, false},
      {add + "et1", true, true},
      {"link set et1 name et2", true, true},
      {"link set et2 up", true, true},
      {"link set et2 address 02:00:00:00:00:01", true, false},
      {add + "et2", true, true},
      {"link add br0 type bridge", true, true},
      {"link set et2 master br0", true, true},
      {"link set et2 nomaster", true, true},
      {"link set et2 netns host", false, false},
      {"link delete br0", false, false},
  };
  for (auto const& [command, link, neighbor] : steps) {
    blue.ip(command);
    EXPECT_TRUE(isRight(feed, mirror)) << command;
    // `et1` holds the interface index, so this still finds the link after it has become et2.
    EXPECT_EQ(mirror.links.contains(et1), link) << command;
    EXPECT_EQ(mirror.neighbors.contains(et1 + " 10.0.0.8"), neighbor) << command;
  }
  host.ip("link set et2 netns blue");
  EXPECT_TRUE(isRight(feed, mirror));
  // Deleting one end of a veth pair deletes the other too, here et2 in blue.
  host.ip("link delete eth0");
  EXPECT_TRUE(isRight(feed, mirror));
  EXPECT_FALSE(mirror.links.contains(et1));
  EXPECT_EQ(mirror.passes, 1);  // everything came from events, without a second pass
}

// If an address that the kernel has already reported is deleted during the pass, the kernel skips another one.
TEST_F(KernelFeedTest, MissesNoAddressWhenOneIsDeletedDuringThePass) {
  std::ofstream batch("/tmp/addresses");
  for (int i = 0; i < 2000; ++i) batch << Kuv::format("address add 10.1.{}.{}/32 dev et1\n", i / 200, i % 200);
  batch.close();
  blue.ip("-batch /tmp/addresses");
  Mirror mirror;
  KernelFeed feed("blue", mirror);
  while (mirror.addresses.size() < 100) feed.readPass();
  // The pass is only partly read at this point. `mirror.passing` is still set, so read() completes
  // the pass within isRight().
  blue.ip("address delete 10.1.0.0/32 dev et1");
  EXPECT_TRUE(isRight(feed, mirror));
}

TEST_F(KernelFeedTest, IsRightAgainAfterLosingEvents) {
  Mirror mirror;
  KernelFeed feed("blue", mirror, 8192);
  read(feed, mirror);
  for (int i = 0; i < 64; ++i) {  // nothing is read meanwhile, so some events are lost
    blue.ip(Kuv::format("neigh replace 10.0.9.{} dev et1 lladdr 2:0:0:0:0:1 nud permanent", i));
  }
  std::atomic<bool> done = false;
  std::thread changes([&] {
    auto* const ip = popen("exec ip -n blue -batch - 2>&1", "we");
    std::minstd_rand random(1);
    for (int i = 0; i < 200'000; ++i) {
      char const* const state = random() % 3 == 0 ? "noarp" : "permanent";  // noarp: must not be reported
      int const host = random() % 1000;
      std::fprintf(ip, "neigh replace 10.0.%d.%d dev et1 lladdr 2:0:0:0:0:%x nud %s\n", 1 + host / 250, host % 250,
                   i % 256, state);
    }
    // pclose() waits until `ip` has carried out the whole batch, so `done` cannot be set too
    // early.
    EXPECT_EQ(pclose(ip), 0);
    done = true;
  });
  while (!done) read(feed, mirror);
  changes.join();
  EXPECT_TRUE(isRight(feed, mirror));
  // Each host's last state is permanent in about two of three cases, which leaves some 667 of
  // 1000.
  EXPECT_GT(mirror.neighbors.size(), 500u);
  EXPECT_GT(mirror.passes, 1);
}

}  // namespace
}  // namespace Kovnet
