// The records of neighbour changes that the operator sees.
#include <algorithm>

#include "Arp/test/Switch.h"

namespace Arp {
namespace {

// Adds a VRF with neighbours of both families, removes it again, and compares the records that
// sw.records has collected. Each helper waits until the table shows its result, so the agent must
// be started first. The configured neighbour is removed separately, because its configuration
// belongs to the device and not to the VRF.
struct Report : testing::Test {
  Switch sw;
  void addVrf(VrfName const& vrf) {
    sw.vrfIs(vrf);
    sw.port(vrf, "Ethernet2", "10.0.2.1/24 2001:db8::1/64");
    sw.learn(vrf, "10.0.2.2", "Ethernet2", "02:00:00:00:00:02");
    sw.learn(vrf, "2001:db8::2", "Ethernet2", "02:00:00:00:00:02");
    sw.configure("Ethernet2", "2001:db8::7", "02:00:00:00:00:07");
    auto const start = String(vrf) + " ";
    ASSERT_TRUE(sw.shows({start + "10.0.2.2 Ethernet2 02:00:00:00:00:02 learned",
                          start + "2001:db8::2 Ethernet2 02:00:00:00:00:02 learned",
                          start + "2001:db8::7 Ethernet2 02:00:00:00:00:07 static"}));
  }
  void removeVrf(VrfName const& vrf) {
    sw.unconfigure("Ethernet2", "2001:db8::7");
    sw.vrfDel(vrf);
    sw.namespaces.erase(vrf);
    ASSERT_TRUE(sw.shows({}));
    // The kernel removes a namespace in the background, and the far end of its cable disappears
    // with it.
    ASSERT_TRUE(sw.eventually([&] { return sw.in("hosts").ip("-br link show").find("toEthernet2") == String::npos; }));
    sw.pass(60);
  }
};

TEST_F(Report, HasARecordForEachChangeOfEitherFamily) {
  sw.start();
  addVrf("blue");
  removeVrf("blue");
  // The order within a VRF's change isn't fixed. Sorting also puts "added" before "removed", so
  // only the set of records and their number are checked.
  std::sort(sw.records.begin(), sw.records.end());
  EXPECT_EQ(sw.records,
            (Lines{"added 10.0.2.2 Ethernet2 blue 02:00:00:00:00:02 dynamic",
                   "added 2001:db8::2 Ethernet2 blue 02:00:00:00:00:02 dynamic",
                   "added 2001:db8::7 Ethernet2 blue 02:00:00:00:00:07 static", "removed 10.0.2.2 Ethernet2 blue",
                   "removed 2001:db8::2 Ethernet2 blue", "removed 2001:db8::7 Ethernet2 blue"}));
}

}  // namespace
}  // namespace Arp
