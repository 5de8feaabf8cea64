// Tests which neighbours a refresh request refreshes, and the handling of invalid and of very many requests.
#include <gtest/gtest.h>
#include <sys/socket.h>
#include <sys/un.h>

#include <algorithm>
#include <cstddef>

#include "Arp/liveness/ArpRefreshReqSm.h"
#include "Arp/liveness/test/Bed.h"

namespace Arp {
namespace {
// Sends datagrams to the reader's socket and compares the neighbours that are then being refreshed
// with the expected ones. The fixture is also the directory in which the reader finds the
// monitors: it maps VRF names to two beds with the same neighbours, so a refresh in the wrong VRF
// shows up. Each test creates the reader itself, because one of them must occupy the socket's name
// first. A request takes effect when the activity manager turns, and refreshed() then reads the
// result and lets it finish.
constexpr U64 anyIntf = 0xFFFFFFFF;

struct Requests : testing::Test, ArpRefreshReqSm::Vrfs {
  ArpMonitor::Bed blue, red;
  IntfId const ethernet1 = blue.intf(1), ethernet2 = blue.intf(2);
  // Sending must not block: when the reader's queue is full, send() returns false, and the loop in
  // NeverBlockTheEventLoop relies on this to get its turn.
  Kovnet::Descriptor const sender{socket(AF_UNIX, SOCK_DGRAM | SOCK_CLOEXEC | SOCK_NONBLOCK, 0)};
  sockaddr_un name{};
  // In an abstract name, each byte within the length counts. So this is the exact length, with the
  // leading zero byte but without the unused rest of sun_path.
  socklen_t length = offsetof(sockaddr_un, sun_path) + 1 + ArpRefreshReqSm::refreshReqSocketName.size();
  // Declared last, so that it is released before the beds, which it reaches through this fixture.
  Ptr<ArpRefreshReqSm> reader;

  Requests() {
    name.sun_family = AF_UNIX;
    // Leaves the first byte of sun_path zero, which makes the name abstract: there is no file to
    // remove afterwards.
    ArpRefreshReqSm::refreshReqSocketName.copy(name.sun_path + 1, sizeof name.sun_path - 1);
    for (auto* const vrf : {&blue, &red}) {
      for (auto const* addr : {"10.0.0.1", "10.0.0.2", "2001:db8::1"}) vrf->add(ethernet1, IpGenAddr(addr), true);
      for (auto const* addr : {"10.0.0.2", "2001:db8::2"}) vrf->add(ethernet2, IpGenAddr(addr), true);
    }
  }
  Ptr<ArpMonitor::ArpMonitorSm> getArpMonitorSm(VrfName const& vrf) override {
    return vrf == "default" || vrf == "blue" ? blue.monitor : vrf == "red" ? red.monitor : nullptr;
  }
  std::vector<Ptr<ArpMonitor::ArpMonitorSm>> allArpMonitorSms() override { return {blue.monitor, red.monitor}; }

  // Byte 0 is the family, bytes 1 to 8 are the interface in host byte order, bytes 9 to 24 the
  // address, and the VRF's name starts at byte 25. The caller must add the zero byte that ends the
  // name.
  static String request(U8 af, U64 intf, IpGenAddr const& addr, String const& vrf) {
    String text(1, char(af));
    text.append(reinterpret_cast<char const*>(&intf), 8);
    text.append(reinterpret_cast<char const*>(addr.bytes().b.data()), 16);
    return text + vrf;
  }
  bool send(String const& text) const {
    return sendto(sender.get(), text.data(), text.size(), 0, reinterpret_cast<sockaddr const*>(&name), length) > 0;
  }
  // The neighbours that are being refreshed, such as "blue 1 10.0.0.1": the VRF, the interface's number, the address.
  // Then waits until the refresh is complete.
  static std::vector<String> refreshed(String const& vrf, ArpMonitor::Bed& bed) {
    std::vector<String> all;
    for (auto const& [intfId, sm] : bed.monitor->arpMonitorIntfSm()) {
      sm->arpGenEntry_.each({}, [&, intfId = intfId](ArpMonitor::ArpGenEntryStatus const& entry) {
        if (entry.forceRefreshStartTime != 0)
          all.push_back(Kuv::format("{} {} {}", vrf, intfId.number(), entry.ipGenAddr));
      });
    }
    // Without this, the next case would still find these neighbours being refreshed. Only this
    // bed's queries are answered meanwhile, so a refresh in the other bed is still there to be
    // read afterwards.
    bed.pass(5);
    // The expected lists must be in this order, too.
    std::sort(all.begin(), all.end());
    return all;
  }
};

TEST_F(Requests, RefreshWhatTheyName) {
  reader = Pelmo::make<ArpRefreshReqSm>({this});
  String const z(1, '\0');
  IpGenAddr const one("10.0.0.1"), two("10.0.0.2"), none;
  U64 const first = ethernet1.value(), second = ethernet2.value();
  std::vector<String> const v4{"blue 1 10.0.0.1", "blue 1 10.0.0.2", "blue 2 10.0.0.2"},
      v6{"blue 1 2001:db8::1", "blue 2 2001:db8::2"};
  auto const all = [&](String const& vrf) {
    return std::vector<String>{vrf + " 1 10.0.0.1", vrf + " 1 10.0.0.2", vrf + " 1 2001:db8::1", vrf + " 2 10.0.0.2",
                               vrf + " 2 2001:db8::2"};
  };
  auto both = all("blue");
  for (auto const& line : all("red")) both.push_back(line);
  auto nonsense = request(1, anyIntf, one, "blue" + z);
  nonsense.replace(13, 12, 12, 'x');  // after the four bytes of an IPv4 address

  struct Case {
    String name, datagram;
    std::vector<String> refreshed;
  };
  for (auto const& [name, datagram, wanted] :
       std::vector<Case>{{"both families", request(0, anyIntf, none, "blue" + z), all("blue")},
                         {"IPv4", request(1, anyIntf, none, "default" + z), v4},
                         {"IPv6", request(2, anyIntf, none, "blue" + z + "more"), v6},
                         {"an interface",
                          request(0, first, none, "blue" + z),
                          {"blue 1 10.0.0.1", "blue 1 10.0.0.2", "blue 1 2001:db8::1"}},
                         {"an address on an interface", request(1, second, two, "blue" + z), {"blue 2 10.0.0.2"}},
                         {"an address", request(1, anyIntf, two, "blue" + z), {"blue 1 10.0.0.2"}},
                         {"an IPv4 address with more behind it", nonsense, {"blue 1 10.0.0.1"}},
                         {"all VRFs", request(0, second, none, "all" + z), both},
                         {"longer than can be", request(0, anyIntf, none, "blue" + z + String(200, 'x')), all("blue")},
                         {"too short", request(0, anyIntf, none, z), {}},
                         {"no such family", request(3, anyIntf, none, "blue" + z), {}},
                         {"an address of no family", request(0, anyIntf, one, "blue" + z), {}},
                         {"a name without end", request(0, anyIntf, none, String(200, 'x')), {}},
                         {"no such VRF", request(0, anyIntf, none, "gr\x1b\xff" + z), {}},
                         {"no such interface", request(0, 77, none, "blue" + z), {}},
                         {"no such neighbour", request(1, anyIntf, IpGenAddr("10.9.9.9"), "blue" + z), {}}}) {
    SCOPED_TRACE(name);
    ASSERT_TRUE(send(datagram));
    // The datagram is already in the reader's queue when sendto() returns, so one turn is enough.
    Kuv::activityManager().turn(0);
    auto lines = refreshed("blue", blue);
    for (auto const& line : refreshed("red", red)) lines.push_back(line);
    EXPECT_EQ(lines, wanted);
  }
}

TEST_F(Requests, NeverBlockTheEventLoop) {
  reader = Pelmo::make<ArpRefreshReqSm>({this});
  blue.clock->stepIs(0.004);  // so that reading three requests takes 0.01 s
  // The length is given because a string made from the literal alone would end before the zero
  // byte.
  auto const text = request(0, anyIntf, {}, String("all\0", 4));
  // Refills the queue before each turn, so that the reader could go on for long. "read" is updated
  // only after the check, which therefore sees what this one turn has read.
  for (U32 sent = 0, read = 0; read < 10'000; read = reader->refreshReqMsgRead()) {
    while (sent < 10'000 && send(text)) ++sent;
    Kuv::activityManager().turn(0);
    // Two steps of the clock are 0.008 s and three are 0.012 s, so the third request is the first
    // to reach 0.01 s.
    ASSERT_LE(reader->refreshReqMsgRead() - read, 3u);
  }
}

TEST_F(Requests, BadOnesDoNotFillTheLog) {
  reader = Pelmo::make<ArpRefreshReqSm>({this});
  // Created after the reader, so that traces from its start are not counted.
  Pelmo::TraceCapture const traces;
  for (int i = 0; i < 5; ++i) ASSERT_TRUE(send("x"));
  while (reader->refreshReqMsgRead() < 5) Kuv::activityManager().turn(0);
  // All five requests are read, but only the first may leave a trace of level 0.
  EXPECT_EQ(std::ranges::count_if(traces.records, [](auto const& trace) { return trace.level == 0; }), 1);
}

TEST_F(Requests, AreServedOnceTheNameIsFree) {
  {
    Kovnet::Descriptor const other(socket(AF_UNIX, SOCK_DGRAM | SOCK_CLOEXEC, 0));
    // This must come before the reader is created, or the name would be taken and bind() would
    // fail here instead.
    ASSERT_EQ(bind(other.get(), reinterpret_cast<sockaddr const*>(&name), length), 0);
    reader = Pelmo::make<ArpRefreshReqSm>({this});
    blue.pass(3);
  }
  // The descriptor was closed at the end of the block, which frees an abstract name at once. The
  // reader must notice this within a second, without being created again.
  blue.pass(1);
  ASSERT_TRUE(send(request(1, anyIntf, IpGenAddr("10.0.0.1"), String("blue\0", 5))));
  Kuv::activityManager().turn(0);
  EXPECT_EQ(refreshed("blue", blue), std::vector<String>{"blue 1 10.0.0.1"});
  reader = nullptr;
  EXPECT_FALSE(send("x"));  // the name is free again
}

}  // namespace
}  // namespace Arp
