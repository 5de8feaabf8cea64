/*
 * Takes one manager through changes to the desired interfaces, the device statuses and its own
 * settings, and compares the kernel indexes found in the collection in between. The pair (11, 0)
 * means an object for the first interface and none for the second. The steps build on each other,
 * so their order matters.
 */
#include <gtest/gtest.h>

#include "Interface/PamManager.h"
#include "Kovnet/test/Net.h"

namespace Interface {
namespace {

TEST(EthDevPamManager, HasAnObjectForEachDesiredInterfaceWithADevice) {
  Net::Namespace const blue("blue");
  auto const desired = Pelmo::make<PamDesiredIntfDir>({"pdid"});
  auto const collection = Pelmo::make<EthDevPamCollection>({"edpc"});
  auto const devices = Pelmo::make<DeviceIntfStatusDir>();
  auto const manager = Pelmo::make<EthDevPamManager>({desired, collection, devices});
  IntfId const intf1("Ethernet1"), intf2("Ethernet2");
  // The kernel's index of each object's device, 0 for none.
  auto const objects = [&] {
    auto const index = [&](IntfId id) { return collection->intfPamHas(id) ? collection->intfPam(id)->ifIndex() : 0; };
    return std::pair(index(intf1), index(intf2));
  };
  using Objects = std::pair<U32, U32>;

  desired->intfDesiredIs(intf1, true);
  devices->intfStatusAndDeviceNameIs(intf1, {nullptr, "et1", 11});
  EXPECT_EQ(objects(), Objects(0, 0));
  manager->netNsIs("absent");
  manager->enabledIs(true);
  EXPECT_EQ(objects(), Objects(0, 0));
  manager->enabledIs(false);

  // intf1 was already desired and had a device, so the namespace alone makes the difference
  // between 0 and 11.
  manager->netNsIs("blue");
  manager->enabledIs(true);
  EXPECT_EQ(objects(), Objects(11, 0));
  desired->intfDesiredIs(intf2, true);
  EXPECT_EQ(objects(), Objects(11, 0));
  devices->intfStatusAndDeviceNameIs(intf2, {nullptr, "et2", 12});
  EXPECT_EQ(objects(), Objects(11, 12));
  devices->intfStatusAndDeviceNameIs(intf2, {nullptr, "et2", 13});  // created again
  EXPECT_EQ(objects(), Objects(11, 13));
  desired->intfDesiredDel(intf1);
  EXPECT_EQ(objects(), Objects(0, 13));
  // intf2 stays desired; the loss of its device is enough to remove the object.
  devices->intfStatusAndDeviceNameDel(intf2);
  EXPECT_EQ(objects(), Objects(0, 0));
  // The status of intf1 was not deleted, so both conditions hold again before the manager is
  // disabled.
  desired->intfDesiredIs(intf1, true);
  manager->enabledIs(false);
  EXPECT_EQ(objects(), Objects(0, 0));
}

}  // namespace
}  // namespace Interface
