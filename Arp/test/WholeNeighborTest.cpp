// A neighbour from the kernel is copied into the mirror's table, the agent's table, and a record. Each copy must have
// all of its fields.
#include <algorithm>

#include "Arp/test/Switch.h"

namespace Arp {
namespace {

// Takes each address through two lives, first configured and then learned, and compares whole
// entries, so that a field lost on the way is noticed.
TEST(Neighbour, ArrivesWithEveryField) {
  Switch sw;
  sw.vrfIs("blue");
  auto const port = sw.port("blue", "Ethernet2", "10.0.2.1/24 2001:db8::1/64");
  sw.start();
  EthAddr const mac("02:00:00:00:00:07");
  VrfId const vrfId =
      sw.at<Vrf::VrfIdMap::NameToIdMapWrapper>(Cell::path("vrf/vrfNameStatus", 0))->nameToIdMap()->vrfNameToId("blue");
  for (String const addr : {"10.0.2.7", "2001:db8::7"}) {
    sw.configure("Ethernet2", addr, mac.stringValue());
    Table::ArpKey const key{vrfId, IpGenAddr(addr), IntfId(port.device)};
    auto const entry = [&] { return key.addr.isV4() ? sw.table->arpEntry(key) : sw.table->neighborEntry(key); };
    ASSERT_TRUE(sw.eventually([&] { return entry().isStatic; })) << addr;
    // The source is compared with itself here, because its exact value isn't fixed; the next check
    // covers it.
    EXPECT_EQ(entry(), (Table::ArpEntry{key, mac, true, entry().source}));
    EXPECT_GT(entry().source, ArpSource(1)) << "this must be the source of a configured neighbour";
    EXPECT_TRUE(sw.eventually(
        [&] { return std::ranges::count(sw.records, "added " + addr + " Ethernet2 blue 02:00:00:00:00:07 static"); }));

    sw.unconfigure("Ethernet2", addr);
    // The table must return an empty entry first. Otherwise the learned neighbour could keep a
    // field of the configured one unnoticed.
    ASSERT_TRUE(sw.eventually([&] { return entry() == Table::ArpEntry(); })) << addr;
    sw.learn("blue", addr, "Ethernet2", mac.stringValue());
    // A learned neighbour has the source 1, below that of any configured one.
    ASSERT_TRUE(sw.eventually([&] { return entry() == (Table::ArpEntry{key, mac, false, 1}); })) << Kuv::text(entry());
  }
}

}  // namespace
}  // namespace Arp
