/*
 * Joins interface statuses with kernel devices by device name, and checks the result by interface
 * and by kernel index. The fixture's helpers change one input at a time, and the manager updates
 * the directory within that call, so the tests look at it at once and run no turns. A watch on the
 * directory compares both collections with the kernel at each notice. The last test covers the
 * search for a device by name without the manager.
 */
#include <gtest/gtest.h>

#include "Model/Interface.h"

namespace {
using namespace Model;
using Interface::AllIntfStatusDir, Interface::DeviceIntfStatusDir, Interface::IntfStatus;

IntfId const ethernet1("Ethernet1"), ethernet2("Ethernet2");

// Has a namespace's kernel devices, the statuses of interfaces, and the directory that combines them. Whenever the
// directory's collection by interface changes, both of its collections must agree with the kernel.
struct KniIntfStatusManagerTest : testing::Test {
  Ptr<AllIntfStatusDir> const intfs = Pelmo::make<AllIntfStatusDir>();
  Ptr<KernelNetInfo::Status> const kernel = Pelmo::make<KernelNetInfo::Status>();
  Ptr<DeviceIntfStatusDir> const devices = Pelmo::make<DeviceIntfStatusDir>();
  Interface::KniIntfStatusManager::Inputs const inputs{intfs, devices, kernel};
  // Not const, so that a test can end the manager and start another on the same inputs.
  Ptr<Interface::KniIntfStatusManager> manager = Pelmo::make<Interface::KniIntfStatusManager>(inputs);
  int notices = 0;
  Kuv::Watch const watch = devices->intfStatusAndDeviceNameChanged().watch([this] {
    ++notices;
    for (auto const& [id, joined] : devices->intfStatusAndDeviceName()) {
      EXPECT_EQ(kernel->interface(joined.ifIndex).deviceName, joined.deviceName);
      EXPECT_EQ(devices->intfStatusByIfIndex(joined.ifIndex), joined);
    }
    EXPECT_EQ(devices->intfStatusByIfIndex().size(), devices->intfStatusAndDeviceName().size());
  });

  // Writes the whole row. A known index with another name is a rename, and a new index with a
  // known name is a second device of that name.
  void deviceIs(U32 ifIndex, String const& name, U32 flags = 0) {
    KernelNetInfo::Interface row;
    row.key = ifIndex;
    row.deviceName = name;
    row.flags = flags;
    kernel->interfaceIs(row);
  }
  Ptr<IntfStatus> statusIs(IntfId id, String const& device) {
    auto const status = Pelmo::make<IntfStatus>();
    // The key and the device name are set before the status is added, so the manager never sees it
    // without them.
    status->kuvKey = id;
    status->deviceNameIs(device);
    intfs->intfStatusIs(status);
    return status;
  }
  // Gives 0 for an interface that has no device at present.
  U32 ifIndex(IntfId id) const { return devices->intfStatusAndDeviceName(id).ifIndex; }
};

TEST_F(KniIntfStatusManagerTest, FollowsTheKernelsDevices) {
  statusIs(ethernet1, "eth1");
  statusIs(ethernet2, "eth2");
  // Statuses alone make no entry: an interface appears only once its device exists.
  EXPECT_EQ(notices, 0);

  deviceIs(5, "eth1");
  EXPECT_EQ(ifIndex(ethernet1), 5u);
  deviceIs(5, "eth1", 0x40);
  EXPECT_EQ(notices, 1) << "a change of other flags is not reported";

  kernel->interfaceDel(5);
  EXPECT_EQ(ifIndex(ethernet1), 0u);
  deviceIs(6, "eth1");
  EXPECT_EQ(ifIndex(ethernet1), 6u);

  deviceIs(7, "eth1");  // created again before the old row is removed
  EXPECT_EQ(ifIndex(ethernet1), 7u);
  // The removal of the old row must not end the join with index 7, although both rows had the same
  // name.
  kernel->interfaceDel(6);
  EXPECT_EQ(ifIndex(ethernet1), 7u);

  // One change of a row affects two interfaces: Ethernet1 loses its device and Ethernet2 gains it.
  deviceIs(7, "eth2");  // renamed
  EXPECT_EQ(ifIndex(ethernet1), 0u);
  EXPECT_EQ(ifIndex(ethernet2), 7u);
}

TEST_F(KniIntfStatusManagerTest, FollowsTheInterfaceStatuses) {
  deviceIs(5, "eth1");
  deviceIs(6, "eth2");
  auto const first = statusIs(ethernet1, "eth1");
  EXPECT_EQ(ifIndex(ethernet1), 5u);

  // The status stays the same object, so the manager has to watch its name. It must also forget
  // the old name, or a later device "eth1" would be joined with this interface.
  first->deviceNameIs("eth2");
  EXPECT_EQ(ifIndex(ethernet1), 6u);
  EXPECT_FALSE(manager->deviceToNameHas("eth1"));

  // Replaces `first` under the same id. `first` stays alive here, so that a change of it can be
  // tried below.
  auto const second = statusIs(ethernet1, "eth1");
  EXPECT_EQ(ifIndex(ethernet1), 5u);
  EXPECT_EQ(devices->intfStatusByIfIndex(5).intfStatus, second);
  first->deviceNameIs("eth1");  // has no effect, because `second` has replaced it
  EXPECT_EQ(devices->intfStatusByIfIndex(5).intfStatus, second);

  intfs->intfStatusDel(ethernet1);
  EXPECT_EQ(ifIndex(ethernet1), 0u);
  EXPECT_FALSE(manager->deviceToNameHas("eth1"));
}

TEST_F(KniIntfStatusManagerTest, ANewManagerCorrectsAnOldDirectory) {
  deviceIs(5, "eth1");
  deviceIs(6, "eth2");
  statusIs(ethernet1, "eth1");
  statusIs(ethernet2, "eth2");
  // The directory outlives its manager and keeps the last content.
  manager = nullptr;
  EXPECT_EQ(ifIndex(ethernet1), 5u);

  // With no manager running, eth1 moves from index 5 to 8, and Ethernet2 loses its status although
  // its device 6 remains.
  kernel->interfaceDel(5);
  intfs->intfStatusDel(ethernet2);
  deviceIs(8, "eth1");
  manager = Pelmo::make<Interface::KniIntfStatusManager>(inputs);
  EXPECT_EQ(ifIndex(ethernet1), 8u);
  EXPECT_FALSE(devices->intfStatusAndDeviceNameHas(ethernet2));
  // The entries for the indexes 5 and 6 must be gone, not only the one by interface.
  EXPECT_EQ(devices->intfStatusByIfIndex().size(), 1u);
}

TEST(Root, FindsAnInterfaceByItsPresentName) {
  auto const kernel = Pelmo::make<KernelNetInfo::Status>();
  auto const root = Pelmo::make<KernelNetInfo::Root>({.kniStatus = kernel});
  KernelNetInfo::Interface row;
  row.key = 5;
  row.deviceName = "eth1";
  kernel->interfaceIs(row);
  // The same key with another name: the search must drop the old name, and then gives an empty row
  // with key 0 for it.
  row.deviceName = "eth2";
  kernel->interfaceIs(row);
  EXPECT_EQ(root->interfaceByDeviceName("eth1").key, 0);
  EXPECT_EQ(root->interfaceByDeviceName("eth2"), row);
}
}  // namespace
