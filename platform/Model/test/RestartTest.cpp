// Two tables are trees of entities in the agent, and rows for other processes. Tests that a restarted agent restores
// the trees from the rows.
#include <gtest/gtest.h>

#include <filesystem>

#include "Model/ArpConfig.h"
#include "Model/Routing.h"
#include "Quarm/SharedMem.h"

namespace {
using namespace Model;

// One process that has mounted the table. The directory with the rows outlives it.
template <class T> struct Process {
  // Each process has a manager of its own, so two of them share nothing but the rows in this
  // directory.
  Ptr<KuvSharedMem::EntityManager> manager = Pelmo::make<KuvSharedMem::EntityManager>(testing::TempDir() + "restart");
  Ptr<T> table;
  Process(char const* type, bool write) {
    manager->doMount("table", type, {.write = write});
    // The cast gives null if `type` doesn't name the class T or one derived from it.
    table = boost::dynamic_pointer_cast<T>(manager->getEntity("table"));
  }
};
struct Restart : testing::Test {
  // Both tests mount the same name with different types, so the rows must not stay for the next
  // test. The processes are locals of the test body and are gone by now.
  ~Restart() override { std::filesystem::remove_all(testing::TempDir() + "restart"); }
};

TEST_F(Restart, RestoresTheCacheCapacity) {
  using Arp::CacheCapacity::StatusDir;
  IntfId const ethernet1("Ethernet1"), ethernet2("Ethernet2");
  IpGenAddr const neighbour("10.0.1.2");
  String before;
  {
    Process<StatusDir> const agent("Arp::CacheCapacity::StatusDir", true);
    auto const intf = agent.table->arpIntfStatusIs(ethernet1);
    intf->capacityIs(10);
    intf->linkLocalExcludedIs(true);
    intf->cacheEntryIs(neighbour);
    intf->cacheEntryIs(IpGenAddr("10.0.1.3"));
    // Added and removed again, so that a row left behind would come back after the restart.
    intf->cacheEntryDel(IpGenAddr("10.0.1.3"));
    // Here the whole interface is removed while it still has an entry. The entry's row has to go
    // with it, which is why the client below counts one row.
    agent.table->arpIntfStatusIs(ethernet2)->cacheEntryIs(neighbour);
    agent.table->arpIntfStatusDel(ethernet2);
    agent.table->nbrIntfStatusIs(ethernet2);

    // Mounts the table for reading while the agent still runs, and sees the rows by interface and
    // address instead of the tree.
    Process<StatusDir> const client("Arp::CacheCapacity::StatusDir", false);
    EXPECT_EQ(client.table->arpCapacity(ethernet1).capacity, 10u);
    EXPECT_TRUE(client.table->arpCapacity(ethernet1).linkLocalExcluded);
    EXPECT_TRUE(client.table->arpCacheEntryHas({ethernet1, neighbour}));
    EXPECT_EQ(client.table->arpCacheEntry().size(), 1u);
    EXPECT_TRUE(client.table->nbrCapacityHas(ethernet2));
    // Taken while the agent lives. At the end of this block both processes are gone, and only the
    // rows can carry the state on.
    before = agent.table->json();
  }
  Process<StatusDir> const agent("Arp::CacheCapacity::StatusDir", true);
  EXPECT_EQ(agent.table->json(), before);
  // Goes through the restored tree, not the table, to show that the two are connected again.
  agent.table->arpIntfStatus(ethernet1)->cacheEntryDel(neighbour);
  EXPECT_TRUE(agent.table->arpCacheEntry().empty()) << "later changes must reach the table, too";
}

TEST_F(Restart, RestoresTheRouteSummary) {
  using Routing::RouteSummary::AllVrfRouteSummary;
  String before;
  {
    Process<AllVrfRouteSummary> const agent("Routing::RouteSummary::AllVrfRouteSummary", true);
    agent.table->vrfRouteSummaryIs(1)->v4RouteCountIs(5)->prioritiesCountIs({.low = 3});
    // Unlike the cache capacity, the summary is followed by a call for the VRF that has changed,
    // here once its whole subtree is complete.
    agent.table->written(1);
    agent.table->vrfRouteSummaryIs(2);
    agent.table->written(2);
    agent.table->vrfRouteSummaryDel(2);
    // The deletion is followed by the call as well, since VRF 2 must not return after the restart.
    agent.table->written(2);
    before = agent.table->json();
  }
  Process<AllVrfRouteSummary> const agent("Routing::RouteSummary::AllVrfRouteSummary", true);
  EXPECT_EQ(agent.table->json(), before);
  // Only `low` was set, so the total is 3.
  EXPECT_EQ(agent.table->vrfRouteSummary(1)->v4RouteCount(5)->prioritiesCount().total(), 3u);
}
}  // namespace
