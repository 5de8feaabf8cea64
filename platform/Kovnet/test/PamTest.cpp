/*
 * Sends frames with RawTxPam from namespaces that come and go, and checks its sockets, its
 * counters and its state after a failure. Frames leave through one end of a cable and are counted
 * by a listener at the other end, in the namespace host. Which sockets exist is read from the
 * kernel's own list.
 */
#include <gtest/gtest.h>

#include <fstream>
#include <sstream>

#include "Kovnet/Pam.h"
#include "Kovnet/test/Net.h"

namespace Kovnet {
namespace {

Pkt::Ptr arpRequest() {
  U8 const frame[42] = {0xff, 0xff, 0xff, 0xff, 0xff, 0xff, 2, 0, 0, 0, 0, 1, 8, 6, 0, 1, 8, 0, 6, 4, 0, 1};
  return Pelmo::make<Pkt>(frame);
}

// The kernel's list of packet sockets in the namespace. `inside` must live until the file has been
// read, since thread-self shows the namespace the thread is in.
String packetSockets(char const* ns) {
  InNetNs const inside(ns);
  std::stringstream text;
  text << std::ifstream("/proc/thread-self/net/packet").rdbuf();
  return text.str();
}

struct PamTest : testing::Test {
  // The namespace is changed only while the sender is disabled, so each call is a full cycle of
  // disabling and enabling.
  void open(char const* ns) {
    sender->enabledIs(false);
    sender->netNsIs(ns);
    sender->enabledIs(true);
  }
  Net::Namespace const host{"host"};
  Ptr<RawTxPam> const sender = Pelmo::make<RawTxPam>("Gratuitous");
};

TEST_F(PamTest, EnablingAgainReusesTheSocket) {
  Net::Namespace const blue("blue"), red("red");
  auto const [toBlue, blueEnd] = Net::cable({blue, "et1"}, {host, "blue"});
  auto const [toRed, redEnd] = Net::cable({red, "et1"}, {host, "red"});
  auto const listener = Pelmo::make<PacketSocket>("host", PacketSocket::arpRequests);
  // Both namespaces are used once before the list is taken, so it already contains the sockets
  // that must be reused.
  open("blue");
  open("red");
  auto const before = packetSockets("blue") + packetSockets("red");

  std::map<U32, int> arrived;
  // Empties the listener's queue and counts frames by receiving interface. It also runs after each
  // round, so that 1000 frames don't pile up in the queue.
  auto const allArrived = [&] {
    for (U32 ifIndex; listener->receive(ifIndex);) ++arrived[ifIndex];
    return arrived[blueEnd.ifIndex] == 500 && arrived[redEnd.ifIndex] == 500;
  };
  for (int i = 0; i < 500; ++i) {
    open("blue");
    EXPECT_TRUE(sender->txPkt(arpRequest(), toBlue.ifIndex));
    open("red");
    EXPECT_TRUE(sender->txPkt(arpRequest(), toRed.ifIndex));
    allArrived();
  }
  EXPECT_TRUE(Net::eventually(allArrived));
  EXPECT_EQ(packetSockets("blue") + packetSockets("red"), before);
}

TEST_F(PamTest, ANewNamespaceOfTheSameNameGetsANewSocket) {
  for (int i = 0; i < 2; ++i) {
    Net::Namespace const blue("blue");
    // The peers are called blue0 and blue1, because the first may still exist while a socket keeps
    // the deleted namespace alive.
    auto const [port, end] = Net::cable({blue, "et1"}, {host, "blue" + std::to_string(i)});
    auto const listener = Pelmo::make<PacketSocket>("host", PacketSocket::arpRequests);
    open("blue");
    EXPECT_TRUE(sender->txPkt(arpRequest(), port.ifIndex));
    U32 ifIndex = 0;
    EXPECT_TRUE(Net::eventually([&] { return listener->receive(ifIndex); }));
    EXPECT_EQ(ifIndex, end.ifIndex);
  }
}

TEST_F(PamTest, ReleasesTheNamespaceTwoSecondsAfterItsLastUse) {
  {
    Net::Namespace const blue("blue"), red("red");
    Net::cable({blue, "et1"}, {host, "blue"});
    Net::cable({red, "et1"}, {host, "red"});
    open("blue");
    open("red");
    sender->enabledIs(false);
  }
  Kuv::activityManager().pass(1);
  EXPECT_NE(host.ifIndex("blue"), 0u);
  Kuv::activityManager().pass(2);
  // The kernel keeps a deleted namespace until its last socket is closed. Only then does it delete the interfaces
  // there, and their peers.
  EXPECT_TRUE(Net::eventually([&] { return host.ifIndex("blue") == 0 && host.ifIndex("red") == 0; }));
}

TEST_F(PamTest, DropsAndErrorsAddUp) {
  Net::Namespace const blue("blue");
  auto const port = Net::cable({blue, "et1"}, {host, "blue"}).first;
  EXPECT_FALSE(sender->txPkt(arpRequest(), port.ifIndex));  // disabled: this counts as neither

  // A queue of length 0 drops each frame, while interface 9999 does not exist. Three rounds thus
  // give 3 drops and 6 errors, and reopening must not reset them.
  Net::ip("netns exec blue tc qdisc add dev et1 root pfifo limit 0");
  for (int i = 0; i < 3; ++i) {
    open("blue");
    EXPECT_FALSE(sender->txPkt(arpRequest(), port.ifIndex));
    EXPECT_FALSE(sender->txPkt(arpRequest(), 9999));
    EXPECT_FALSE(sender->txPkt(arpRequest(), 9999));
  }
  EXPECT_EQ(sender->takeDrops(), 3u);
  EXPECT_EQ(sender->takeErrors(), 6u);
  // Taking a count sets it back to zero.
  EXPECT_EQ(sender->takeDrops() + sender->takeErrors(), 0u);
}

TEST_F(PamTest, WithoutItsNamespaceItStaysDisabled) {
  // Cleared so that ENOENT below can only come from this attempt.
  errno = 0;
  try {
    open("absent");
    ADD_FAILURE();
  } catch (Kuv::Errno const& failure) {
    EXPECT_EQ(errno, ENOENT);
    EXPECT_EQ(failure.error, ENOENT);
  }
  EXPECT_FALSE(sender->enabled());
}

}  // namespace
}  // namespace Kovnet
