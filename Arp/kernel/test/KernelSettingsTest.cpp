// Checks the kernel settings that the agent writes, by reading them back.
#include <gtest/gtest.h>
#include <sys/mount.h>

#include <filesystem>

#include "Arp/kernel/ArpKernelIntfSm.h"
#include "Arp/kernel/ArpTableSizeSm.h"
#include "Arp/kernel/ProcSys.h"
#include "Kovnet/test/Net.h"

namespace ArpKernel {
namespace {

String readIn(String const& netNs, String const& path) {
  Kovnet::InNetNs const inside(netNs.c_str());
  return readProc(path);
}

// Replaces /proc/sys by a directory with the neighbour settings that only the machine's first namespace has.
struct PreparedProcSys {
  String const directory = testing::TempDir() + "/sys";
  PreparedProcSys() {
    for (auto const* family : {"ipv4", "ipv6"}) {
      for (auto const* name : {"gc_thresh2", "gc_thresh3", "incomplete_thresh1", "incomplete_thresh2"}) {
        file(Kuv::format("net/{}/neigh/default/{}", family, name));
      }
    }
    file("net/ipv6/route/gc_thresh");
    file("net/ipv6/route/max_size");
    EXPECT_EQ(mount(directory.c_str(), "/proc/sys", nullptr, MS_BIND, nullptr), 0);
  }
  ~PreparedProcSys() { umount("/proc/sys"); }
  void file(String const& name) const {
    auto const path = std::filesystem::path(directory) / name.c_str();
    std::filesystem::create_directories(path.parent_path());
    std::ofstream(path) << "";
  }
  String text(String const& name) const {
    std::ifstream in("/proc/sys/net/" + name);
    String text;
    in >> text;
    return text;
  }
};

TEST(ArpTableSizeSm, DerivesTheKernelsLimitsFromTheHardware) {
  PreparedProcSys const sys;
  auto const hardware = Pelmo::make<Arp::Hardware::Status>();
  auto const machine = Pelmo::make<ArpTableSizeSm>(
      ArpTableSizeSm::Inputs{hardware, ArpTableSizeConst{}, Pelmo::make<Ip::AllVrfStatusLocal>(), {}});
  struct {
    U32 size, rate;
    char const *gc2, *gc3, *incomplete1, *incomplete2, *routeThresh, *routeMax;
  } const cases[] = {{16384, 0, "57384", "58384", "40000", "41000", "221859", "233536"},
                     {0, 0, "41000", "42000", "40000", "41000", "159600", "168000"},
                     {16384, 80000, "217384", "218384", "200000", "201000", "829859", "873536"}};
  for (auto const& [size, rate, gc2, gc3, incomplete1, incomplete2, routeThresh, routeMax] : cases) {
    hardware->arpTableSizeIs(size);
    hardware->arpDosRateIs(rate);
    hardware->ip6NeighborTableSizeIs(size);
    hardware->neighborDosRateIs(rate);
    for (String const family : {"ipv4", "ipv6"}) {
      EXPECT_EQ(sys.text(family + "/neigh/default/gc_thresh2"), gc2);
      EXPECT_EQ(sys.text(family + "/neigh/default/gc_thresh3"), gc3);
      EXPECT_EQ(sys.text(family + "/neigh/default/incomplete_thresh1"), incomplete1);
      EXPECT_EQ(sys.text(family + "/neigh/default/incomplete_thresh2"), incomplete2);
    }
    EXPECT_EQ(sys.text("ipv6/route/gc_thresh"), routeThresh);
    EXPECT_EQ(sys.text("ipv6/route/max_size"), routeMax);
  }
  hardware->ip6NeighborTableSizeIs(3000001 - 42000);
  hardware->neighborDosRateIs(0);
  EXPECT_EQ(machine->routeThresh(), 11400004U);  // in single precision
  hardware->ip6NeighborTableSizeIs(~0U - 42000);
  EXPECT_EQ(machine->routeThresh(), ~0U);
}

TEST(ArpTableSizeSm, LimitsTheRouteCacheOfEveryVrf) {
  Net::Namespace const red("red"), blue("blue");
  constexpr auto path = "/proc/sys/net/ipv6/route/max_size";
  auto const hardware = Pelmo::make<Arp::Hardware::Status>();
  auto const vrfs = Pelmo::make<Ip::AllVrfStatusLocal>();
  hardware->ip6NeighborTableSizeIs(16384);
  vrfs->vrfIs("red")->networkNamespaceIs("red");
  vrfs->vrfIs("late")->networkNamespaceIs("late");
  auto const namespaces = Pelmo::make<KernelNetInfo::NsIdMap>();
  auto const machine =
      Pelmo::make<ArpTableSizeSm>(ArpTableSizeSm::Inputs{hardware, ArpTableSizeConst{}, vrfs, namespaces});
  EXPECT_EQ(readIn("red", path), "233536");
  Net::Namespace const late("late");
  namespaces->nsMapIs({{"late"}, 3});
  EXPECT_EQ(readIn("late", path), "233536");

  auto const status = Pelmo::make<Ip::VrfStatusLocal>();
  status->networkNamespaceIs("blue");
  vrfs->vrfIs("blue", status);  // its namespace is already set when it is added
  EXPECT_EQ(readIn("blue", path), "233536");
  hardware->ip6NeighborTableSizeIs(0);
  EXPECT_EQ(readIn("blue", path), "168000");
}

struct KernelIntf : testing::Test {
  KernelIntf() { Net::ip("link add et1 type bridge"); }
  ~KernelIntf() override { Net::ip("link delete et1"); }

  void addVrf(String const& name, String const& netNs) const {
    auto const status = vrfs->vrfIs(name);
    status->networkNamespaceIs(netNs);
    status->stateIs(Ip::active);
    auto const dir = common->kernelVrfIntfStatusDirIs(name)->deviceIntfStatusDirIs();
    dir->intfStatusAndDeviceNameIs(IntfId(1), {Pelmo::make<Interface::IntfStatus>(), "et1", 1});
  }
  static String timers(String const& netNs) {
    String all;
    for (auto const* key : {"base_reachable_time_ms", "delay_first_probe_time", "gc_stale_time", "proxy_delay"}) {
      auto const path = [&](Kovnet::AddressFamily af) { return getProcSysNetNeighPath(af, "et1", key); };
      EXPECT_EQ(readIn(netNs, path(Kovnet::ipv4())), readIn(netNs, path(Kovnet::ipv6())));
      all += readIn(netNs, path(Kovnet::ipv4())) + " ";
    }
    return all;
  }
  Ptr<ArpKernelIntfSm> machine(Arp::ProcSetting const& setting, Ptr<Arp::Config const> const& config) const {
    auto made = Pelmo::make<ArpKernelIntfSm>(
        ArpKernelIntfSm::Inputs{setting, common, vrfs, config, Kuv::activityManager().clock(), ip6Status});
    Kuv::activityManager().turn(0);
    return made;
  }
  Ptr<Arp::CommonData> const common = Pelmo::make<Arp::CommonData>();
  Ptr<Ip::AllVrfStatusLocal> const vrfs = Pelmo::make<Ip::AllVrfStatusLocal>();
  Ptr<Ip6::Status> const ip6Status = Pelmo::make<Ip6::Status>();
};

TEST_F(KernelIntf, EveryVrfsDeviceGetsTheTimersOfTheRunMode) {
  Net::Namespace const red("red"), blue("blue");
  for (auto const* in : {&red, &blue}) in->ip("link add et1 type bridge");
  auto const untouched = timers("default");
  auto const config = Pelmo::make<Arp::Config>();
  addVrf("red", "red");
  addVrf("blue", "blue");
  auto const active = machine(Arp::ActiveProcSetting(), config);
  EXPECT_EQ(timers("red"), "2147483000 2147483 2147483 80 ");
  EXPECT_EQ(timers("blue"), timers("red"));
  EXPECT_EQ(timers("default"), untouched);

  config->proxyMaxDelayIs(505);
  Kuv::activityManager().turn(0);
  EXPECT_EQ(timers("blue"), "2147483000 2147483 2147483 50 ");
  auto const standby = machine(Arp::StandbyProcSetting(), nullptr);
  EXPECT_EQ(timers("red"), "720000 60 60 50 ");
}

TEST_F(KernelIntf, WritesTheTimersAgainWhenIpv6IsEnabledAgain) {
  addVrf("default", "");
  auto const active = machine(Arp::ActiveProcSetting(), nullptr);
  for (auto const* mtu : {"1200", "1500"}) Net::ip(String("link set et1 mtu ") + mtu);
  auto const l3Status = Pelmo::make<L3::Intf::Status>();
  l3Status->vrfIs("default");
  ip6Status->l3IntfIs(IntfId(1), l3Status);
  Kuv::activityManager().turn(0);
  EXPECT_EQ(timers("default").substr(0, 10), "2147483000");  // of both families
}

TEST_F(KernelIntf, AVrfThatCannotBeEnteredLeavesTheAgentsOwnDeviceAlone) {
  auto const untouched = timers("default");
  addVrf("gone", "gone");
  addVrf("outside", "../default");
  auto const bad = common->kernelVrfIntfStatusDirIs("default")->deviceIntfStatusDirIs();
  bad->intfStatusAndDeviceNameIs(IntfId(2), {Pelmo::make<Interface::IntfStatus>(), "../et1", 1});
  auto const own = Kovnet::namespaceId("default");
  auto const active = machine(Arp::ActiveProcSetting(), nullptr);
  EXPECT_EQ(active->updatesProcessed(), 3U);
  EXPECT_EQ(timers("default"), untouched);
  EXPECT_EQ(Kovnet::namespaceId("default"), own);
}

TEST_F(KernelIntf, WritesADeviceOncePerTurnAndNotAfterItIsGone) {
  auto const active = machine(Arp::ActiveProcSetting(), nullptr);
  addVrf("default", "");
  auto const devices = common->kernelVrfIntfStatusDirIs("default")->deviceIntfStatusDir();
  devices->intfStatusAndDeviceNameIs(IntfId(1), {Pelmo::make<Interface::IntfStatus>(), "et1", 2});
  Kuv::activityManager().turn(0);
  EXPECT_EQ(active->updatesProcessed(), 1U);
  EXPECT_EQ(timers("default").substr(0, 10), "2147483000");

  devices->intfStatusAndDeviceNameIs(IntfId(1), {Pelmo::make<Interface::IntfStatus>(), "absent", 2});
  Pelmo::TraceCapture const traces;
  Kuv::activityManager().turn(0);
  for (auto const& trace : traces.records) EXPECT_NE(trace.level, 0) << trace.text;
  EXPECT_EQ(active->gcStaleTimeErrors(), 1U);
  devices->intfStatusAndDeviceNameIs(IntfId(1), {Pelmo::make<Interface::IntfStatus>(), "et1", 2});
  common->kernelVrfIntfStatusDirDel("default");
  EXPECT_TRUE(active->backlog().empty());
}

}  // namespace
}  // namespace ArpKernel
