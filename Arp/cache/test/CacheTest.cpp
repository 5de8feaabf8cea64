// Tests with the whole agent how neighbours are saved to files and restored: for clients, after a reboot, on a standby.
#include <algorithm>
#include <filesystem>

#include "Arp/test/Switch.h"

namespace Arp {
namespace {
using File::ErrorCode, File::Mode;

String const mac2 = "02:00:00:00:00:02", mac7 = "02:00:00:00:00:07";
String const directory = "/tmp/cache/", cacheFile = directory + "neighbors", recoverFile = cacheFile + "_recover";

struct Cache : testing::Test {
  Switch sw;
  Cache() {
    std::filesystem::remove_all(directory);
    std::filesystem::create_directory(directory);
    sw.vrfIs("blue");
    for (auto* const host :
         {&sw.host("default", "Ethernet1", "10.0.1.1/24 2001:db8:1::1/64", "10.0.1.2/24 2001:db8:1::2/64"),
          &sw.host("blue", "Ethernet2", "10.0.2.1/24 2001:db8:2::1/64", "10.0.2.2/24 2001:db8:2::2/64")}) {
      host->macIs(mac2);
      host->in.settingIs("ipv6/neigh/eth0/delay_first_probe_time", "3600");  // it answers probes, but sends none
    }
    configure();
  }
  ~Cache() override { Kovkit::RunQueue::on(Kuv::activityManager().clock())->yieldInTest = nullptr; }
  void configure() {  // the settings in the switch's configuration file
    sw.configure("Ethernet2", "10.0.2.7", mac7);
    auto const config = sw.at<Config>("arp/config");
    config->ip4PersistEnabledIs(true);
    config->ip6PersistEnabledIs(true);
    auto const hardware = sw.at<Hardware::Status>("arp/hardware/status");
    hardware->arpTableSizeIs(1000);
    hardware->ip6NeighborTableSizeIs(1000);
  }
  void learn() {
    sw.learn("default", "10.0.1.2", "Ethernet1", mac2);
    sw.learn("default", "2001:db8:1::2", "Ethernet1", mac2);
    sw.learn("blue", "10.0.2.2", "Ethernet2", mac2);
    sw.learn("blue", "2001:db8:2::2", "Ethernet2", mac2);
  }
  Lines const all{"default 10.0.1.2 Ethernet1 " + mac2 + " learned",
                  "default 2001:db8:1::2 Ethernet1 " + mac2 + " learned",
                  "blue 10.0.2.2 Ethernet2 " + mac2 + " learned", "blue 2001:db8:2::2 Ethernet2 " + mac2 + " learned",
                  "blue 10.0.2.7 Ethernet2 " + mac7 + " static"};

  void start() {
    auto const agent = Pelmo::make<Agent>();
    agent->agentConfig()->redundancyIs(
        {.cacheFileName = cacheFile, .legacyCacheFileName = directory + "legacy", .loggerInterval = 300});
    sw.start(agent);
  }
  void reboot() {
    sw.reboot();
    configure();
  }
  String text(String const& file = cacheFile) {
    std::ifstream in(file);
    return String(std::istreambuf_iterator(in), {});
  }
  Ptr<File::Status> status() { return sw.at<File::Status>("arp/file/status"); }
  Ptr<File::Input::Config> client(String const& name) {
    return sw.at<File::Input::Config>("arp/file/input/config/" + name);
  }
  bool isDone(Ptr<File::Entry> const& request) {
    return sw.eventually([&] { return status()->opCount(request->name()) == request->opCount(); });
  }
  void makeKernelRefuse(char const* device) {  // neighbours there, because it has no such device
    auto const l3 = Pelmo::make<L3::Intf::Status>();
    l3->vrfIs("default");
    sw.at<Ip::Status>("ip/status")->l3IntfIs(IntfId(device), l3)->activeAddrWithMaskIs(IpAddrWithMask("10.0.9.1/24"));
    auto const devices = sw.agent->arpCommonData()->kernelVrfIntfStatusDir("default")->deviceIntfStatusDir();
    auto known = devices->intfStatusAndDeviceName(IntfId("Ethernet1"));
    known.ifIndex = 9999;
    devices->intfStatusAndDeviceNameIs(IntfId(device), known);
  }
  static String probedAddrs(Recorder& wire) {  // the addresses that the port has probed
    String all;
    for (auto const kind : {Frame::request, Frame::solicitation}) {
      for (auto const& frame : wire.sent(kind)) all += frame.target.stringValue() + " ";
    }
    return all;
  }
  void saveAll() {  // learns all neighbours, and waits until they are in the file
    learn();
    ASSERT_TRUE(sw.shows(all));
    sw.pass(300);
    ASSERT_TRUE(sw.eventually([&] { return std::ranges::count(text(), '\n') == 6; })) << text();
  }
};

TEST_F(Cache, AfterARebootTheNeighboursOfTheLastSaveAreBack) {
  start();
  saveAll();
  reboot();
  start();
  ASSERT_TRUE(sw.shows(all));
  EXPECT_TRUE(sw.inKernel("blue", "10.0.2.7", "PERMANENT"));
  EXPECT_FALSE(sw.inKernel("blue", "10.0.2.2", "PERMANENT"));
  ASSERT_TRUE(sw.eventually([&] { return status()->errCode(recoverFile) == ErrorCode::restored; }));
  EXPECT_EQ(status()->opCount(recoverFile), 1u);

  // When the restore's time is over, each of them is probed once.
  Recorder one(sw.hosts.front().port), two(sw.hosts.back().port);
  sw.pass(250);
  EXPECT_EQ(probedAddrs(one) + probedAddrs(two), "");
  sw.pass(60);
  EXPECT_TRUE(sw.eventually([&] {
    return probedAddrs(one) + probedAddrs(two) == "10.0.1.2 2001:db8:1::2 10.0.2.2 2001:db8:2::2 ";
  })) << probedAddrs(one) + probedAddrs(two);

  // The agent restarts, and then its inputs are replaced. Nothing is restored or renamed again.
  sw.in("blue").ip("neigh del 10.0.2.2 dev Ethernet2");
  auto rest = all;
  std::erase_if(rest, [](String const& line) { return line.starts_with("blue 10.0.2.2 "); });
  ASSERT_TRUE(sw.shows(rest));
  sw.stop();
  start();
  ASSERT_TRUE(sw.shows(rest));
  EXPECT_EQ(status()->opCount(recoverFile), 1u);
  sw.pass(600);
  for (auto const* path : {"arp/config", "arp/file/status", "arp/file/config", "arp/file/input/config"}) {
    sw.services.stateDatabase->entityDel(path);
    sw.services.stateDatabase->entityIs(path);
    client("zdu");
    configure();
    sw.runner->mountsComplete(Statehub::mountSuccess_);
    sw.pass(10);
    EXPECT_FALSE(sw.inKernel("blue", "10.0.2.2", "lladdr")) << path;
    EXPECT_TRUE(std::filesystem::exists(cacheFile)) << path;
  }
}

TEST_F(Cache, OnlyTheEnabledFamilyIsRestored) {
  start();
  saveAll();
  reboot();
  sw.at<Config>("arp/config")->ip4PersistEnabledIs(false);
  start();
  ASSERT_TRUE(sw.eventually([&] { return status()->errCode(recoverFile) == ErrorCode::restored; }));
  EXPECT_TRUE(sw.shows({all[1], all[3], all[4]}));
}

TEST_F(Cache, ARebootDuringTheRestoreLosesNoNeighbour) {
  start();
  saveAll();
  sw.in("blue").ip("address flush dev Ethernet2");
  reboot();
  start();
  ASSERT_TRUE(sw.shows({all[0], all[1]}));
  sw.pass(20);
  reboot();
  sw.learn("default", "10.0.1.2", "Ethernet1", mac7);  // the kernel has learned it again; the file is older
  auto now = all;
  now[0] = "default 10.0.1.2 Ethernet1 " + mac7 + " learned";
  start();
  ASSERT_TRUE(sw.shows({now[0], now[1]}));
  sw.in("blue").ip("address add 10.0.2.1/24 dev Ethernet2");
  sw.in("blue").ip("address add 2001:db8:2::1/64 dev Ethernet2 nodad");
  EXPECT_TRUE(sw.shows(now));
}

TEST_F(Cache, RestoredNeighboursAreRefreshedHoweverTheRunEnds) {
  std::ofstream(directory + "client") << "Ethernet1 10.0.1.2 " << mac2 << "\n";
  auto const request = client("client")->fileEntryIs(directory + "client", Mode::fileRestore, 60);
  request->opCountInc();
  start();
  ASSERT_TRUE(isDone(request));
  auto const refreshes = [&] { return sw.agent->arpCommonData()->triggerArpRefresh(); };
  EXPECT_EQ(refreshes(), 0u);
  sw.stop();
  start();
  sw.pass(60);
  EXPECT_EQ(refreshes(), 0u);
  sw.pass(10);
  EXPECT_EQ(refreshes(), 1u);
  request->opCountInc();
  ASSERT_TRUE(isDone(request));
  client("client")->fileEntryDel(request->name());
  sw.pass(1);
  EXPECT_EQ(refreshes(), 2u);
}

TEST_F(Cache, AddressesThatNowBelongToTheSwitchAreNotRestored) {
  std::ofstream(cacheFile) << "Ethernet1 10.0.1.1 " << mac7 << "\nEthernet1 10.0.1.2 " << mac2
                           << "\nEthernet1 2001:db8:1::1 " << mac7 << "\nEthernet1 2001:db8:1::2 " << mac2
                           << "\nEthernet1 10.0.1.3 " << sw.hosts.front().port.mac.stringValue() << "\n";
  start();
  ASSERT_TRUE(sw.shows({all[0], all[1], all[4]}));
  EXPECT_EQ(sw.left, Lines());
}

TEST_F(Cache, InterfacesMayComeInAnyOrderAndDoNotDelayEachOther) {
  start();
  ASSERT_TRUE(sw.shows({all[4]}));
  makeKernelRefuse("Ethernet0");
  Kovkit::RunQueue::on(Kuv::activityManager().clock())->yieldInTest = [] { return true; };
  std::ofstream(cacheFile + "2") << "Ethernet0 10.0.9.2 02:00:00:00:00:02\nEthernet1 10.0.1.2 02:00:00:00:00:02\n"
                                    "Ethernet2 10.0.2.2 02:00:00:00:00:02\nEthernet3 10.0.3.2 02:00:00:00:00:02\n"
                                    "Ethernet4 10.0.4.2 02:00:00:00:00:02\nEthernet5 10.0.5.2 02:00:00:00:00:02\n";
  auto const request = client("client")->fileEntryIs(cacheFile + "2", Mode::fileRestore, 60);
  request->opCountInc();
  ASSERT_TRUE(sw.shows({all[0], all[2], all[4]}));
  sw.port("blue", "Ethernet3", "");
  sw.pass(3);
  sw.in("blue").ip("address add 10.0.3.1/24 dev Ethernet3");
  sw.namespaceIs("red");
  sw.port("red", "Ethernet4", "10.0.4.1/24");
  sw.vrfIs("red");
  EXPECT_TRUE(sw.shows({all[0], all[2], all[4], "blue 10.0.3.2 Ethernet3 " + mac2 + " learned",
                        "red 10.0.4.2 Ethernet4 " + mac2 + " learned"}));
  EXPECT_EQ(status()->opCount(request->name()), 0u);
  sw.pass(66);
  EXPECT_EQ(status()->errCode(request->name()), ErrorCode::outOfTime);
  EXPECT_EQ(status()->opCount(request->name()), 1u);
}

TEST_F(Cache, WritesFilesForClients) {
  sw.namespaceIs("blue");
  sw.port("blue", "Management1", "10.0.9.1/24");
  sw.learn("blue", "10.0.9.2", "Management1", mac2);
  learn();
  start();
  auto more = all;
  more.push_back("blue 10.0.9.2 Management1 " + mac2 + " learned");
  ASSERT_TRUE(sw.shows(more));
  String const eth1V4 = "Ethernet1 10.0.1.2 ", eth1V6 = "Ethernet1 2001:db8:1::2 ", eth2V4 = "Ethernet2 10.0.2.2 ",
               eth2Static = "Ethernet2 10.0.2.7 ", eth2V6 = "Ethernet2 2001:db8:2::2 ", none = "00:00:00:00:00:00\n";
  String const version = "Version 3.0\n", file = directory + "client";
  struct Case {
    Mode mode;
    bool skipMac;
    String text;
  };
  for (auto const& [mode, skipMac, wanted] : std::vector<Case>{
           {Mode::fileLog, false,
            eth1V4 + mac2 + "\n" + eth1V6 + mac2 + "\n" + eth2V4 + mac2 + "\n" + eth2Static + mac7 + "\n" + eth2V6 +
                mac2 + "\n"},
           {Mode::fileLogArp, true, eth1V4 + none + eth2V4 + none + eth2Static + none},
           {Mode::fileLogNeighbor, false, eth1V6 + mac2 + "\n" + eth2V6 + mac2 + "\n"},
       }) {
    auto const request = client("client")->fileEntryIs(file, mode, 0);
    request->skipMacIs(skipMac);
    request->opCountInc();
    request->opCountInc();
    ASSERT_TRUE(isDone(request));
    EXPECT_EQ(text(file), version + wanted);
  }

  // Another client requests the same file. Its request is ignored until the first client has removed its own.
  auto const second = client("other")->fileEntryIs(file, Mode::fileLogArp, 0);
  second->opCountIs(9);
  sw.pass(1);
  EXPECT_EQ(status()->opCount(file), 2u);
  client("client")->fileEntryDel(file);
  ASSERT_TRUE(isDone(second));

  // The requests of a removed input stay. A new input with its name replaces it. An entity that isn't an input is
  // ignored.
  auto const inputs =
      boost::dynamic_pointer_cast<Kuv::Dir>(sw.services.stateDatabase->getEntity("arp/file/input/config"));
  inputs->entityPtrDel("other");
  inputs->entityPtrIs("foreign", Pelmo::make<Config>());
  sw.pass(1);
  EXPECT_EQ(status()->opCount(file), 9u);
  auto const anew = client("other")->fileEntryIs(file, Mode::fileLogArp, 0);
  anew->opCountIs(4);
  ASSERT_TRUE(isDone(anew));
  client("other")->fileEntryDel(file);
  sw.pass(1);
  EXPECT_FALSE(status()->opCountHas(file));
}

TEST_F(Cache, AnOpCountIsCompleteOnlyWhenTheFileHasAllNeighboursOfThatTime) {
  start();
  learn();
  ASSERT_TRUE(sw.shows(all));
  Kovkit::RunQueue::on(Kuv::activityManager().clock())->yieldInTest = [] { return true; };
  auto const request = client("client")->fileEntryIs(directory + "client", Mode::fileLog, 0);
  for (U8 turns = 1; turns < 20; ++turns) {  // between the two increments, to hit each part of snapshot and write
    request->opCountInc();
    for (int i = 0; i < turns; ++i) Kuv::activityManager().turn(0);
    IpAddr const addr(Kovnet::Bytes<4>{{1, 0, 0, turns}});
    sw.table->arpEntryIs({{VrfId(0), addr, IntfId("Ethernet1")}, EthAddr(mac7), false, {}});
    request->opCountInc();
    ASSERT_TRUE(isDone(request));
    EXPECT_NE(text(request->name()).find("Ethernet1 " + addr.stringValue() + " " + mac7), String::npos) << turns;
  }
}

TEST_F(Cache, AStandbyRestoresEachCopyOfTheActiveSupervisorsFile) {
  sw.at<InputStatus>("arp/input/status")->vrfIs("blue");  // served by the active supervisor
  auto const copied = sw.at<FileReplication::Status>("redundancy/fileReplication/status")
                          ->requesterIs("RedSup")
                          ->fileIs(RedundancyAgentConfig().cacheFileLocation);
  sw.supervisor(3, 3);
  start();
  Lines seen;
  auto const arrives = [&](String const& addr, FileReplication::FileStatus::Status how) {
    std::ofstream(cacheFile) << "Version 3.0\nEthernet1 " << addr << " " << mac2 << "\n";
    copied->statusIs(how);
    copied->lastSynchronizedIs(copied->lastSynchronized() + 1);
  };
  using Status = FileReplication::FileStatus::Status;
  sw.hosts.front().answersForAll("10.0.1.128/25");
  for (auto const* addr : {"10.0.1.2", "10.0.1.130", "10.0.1.131"}) {
    arrives(addr, Status::synchronized);
    seen.push_back(String("default ") + addr + " Ethernet1 " + mac2 + " learned");
    ASSERT_TRUE(sw.shows(seen));
    ASSERT_TRUE(
        sw.eventually([&] { return sw.agent->standbyFileStatus()->errCode(cacheFile) == ErrorCode::restored; }));
  }
  arrives("10.0.1.5", Status::none);
  sw.pass(5);
  EXPECT_TRUE(sw.shows(seen));

  sw.left.clear();
  sw.supervisor(3, 5);
  seen.push_back(all[4]);
  ASSERT_TRUE(sw.shows(seen));
  EXPECT_FALSE(sw.agent->redundancySm()->arpSsoFileRestoreSm());  // its own file is the newer one now
  sw.pass(300);
  ASSERT_TRUE(sw.eventually([&] { return text().find("10.0.2.7") != String::npos; }));
  EXPECT_FALSE(std::filesystem::exists(recoverFile));
  EXPECT_EQ(sw.left, Lines());
}

}  // namespace
}  // namespace Arp
