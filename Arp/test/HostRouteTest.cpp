// Every resolved neighbour has its host route, in its own VRF and in each VRF that shows its prefix too.
#include "Arp/test/HostRoutes.h"

namespace Arp {
namespace {
String const mac2 = "02:00:00:00:00:02";

struct HostRoute : testing::Test {
  Switch sw;
  HostRoutes routes{sw};
};

TEST_F(HostRoute, ComesAndGoesWithTheNeighbor) {
  sw.vrfIs("blue");
  sw.port("blue", "Ethernet2", "10.0.2.1/24 2001:db8::1/64");
  sw.port("blue", "Management1", "10.0.9.1/24");
  sw.start();
  struct {
    String addr, device;
  } const neighbors[] = {
      {"10.0.2.9", "Ethernet2"}, {"2001:db8::9", "Ethernet2"}, {"fe80::9", "Ethernet2"}, {"10.0.9.9", "Management1"}};
  Lines all;
  for (auto const& [addr, device] : neighbors) {
    sw.learn("blue", addr, device, mac2);
    all.push_back("blue " + addr + " " + device + " from blue host");
  }
  ASSERT_TRUE(routes.show(all));
  sw.pass(10);
  routes.written.clear();
  for (auto const& [addr, device] : neighbors) sw.learn("blue", addr, device, "02:00:00:00:00:03");
  ASSERT_TRUE(sw.comes([&] { return sw.shown().front().ends_with("03 learned"); }));
  sw.pass(10);
  EXPECT_EQ(routes.written, Lines());
  for (auto const& [addr, device] : neighbors) sw.in("blue").ip("neigh del " + addr + " dev " + device);
  EXPECT_TRUE(routes.show({}));
}

}  // namespace
}  // namespace Arp
