// Tests a hitless reload: the switch restarts while its hardware continues to forward. The switch's neighbours are
// restored, and its hosts keep its addresses.
#include <filesystem>

#include "Arp/test/Switch.h"

namespace Arp {
namespace {
String const directory = "/tmp/hitless/", savedFile = directory + "saved", backupFile = directory + "saved.bak";

struct HitlessReload : testing::Test {
  Switch sw;
  Ptr<Stage::Master> boot, shutdown;
  Lines logged;

  HitlessReload() {
    ::setenv("ZDU_PERSISTENT_FILE", savedFile.c_str(), 1);
    ::setenv("ZDU_PERSISTENT_FILE_BAK", backupFile.c_str(), 1);
    std::filesystem::remove_all(directory);
    std::filesystem::create_directory(directory);
    Kuv::logSinkIs([this](int, std::string_view line) { logged.emplace_back(line); });
    sw.vrfIs("blue");
    sw.host("blue", "Ethernet3", "10.0.3.1/24 10.0.3.2/24 2001:db8::1/64", "10.0.3.9/24 2001:db8::9/64");
  }
  ~HitlessReload() override {
    Kuv::logSinkIs({});
    Kovkit::RunQueue::on(Kuv::activityManager().clock())->yieldInTest = nullptr;
  }
  Ptr<Stage::Master> stages(String const& name) {
    auto const cell = [](String const& path) { return Cell::path(path, 0); };
    return Pelmo::make<Stage::Master>({sw.at<Stage::AgentConfig>(cell("stageInput/" + name + "/Arp")),
                                       sw.at<Stage::AgentStatus>(cell("stageAgentStatus/" + name + "/Arp")),
                                       sw.at<Stage::ProgressDir>(cell("stage/" + name + "/progress")),
                                       sw.at<Stage::CompletionStatusDir>(cell("stage/" + name + "/completionstatus"))});
  }
  void start() {
    sw.at<Zdu::ZduStatus>("zdu/hardware/status")->hitlessReloadIs(true);
    sw.start();
    boot = stages("boot");
  }
  void learn() {
    auto const mac = sw.hosts.front().eth0.mac.stringValue();
    sw.learn("blue", "10.0.3.9", "Ethernet3", mac);
    sw.learn("blue", "2001:db8::9", "Ethernet3", mac);
    all = {"blue 10.0.3.9 Ethernet3 " + mac + " learned", "blue 2001:db8::9 Ethernet3 " + mac + " learned"};
    ASSERT_TRUE(sw.shows(all));
  }
  void shutDown() {
    if (!shutdown) shutdown = stages("shutdown");
    ASSERT_TRUE(sw.eventually([&] { return shutdown->in.completion->complete(); }));
  }
  void reboot() {
    boot = shutdown = nullptr;
    sw.reboot();
  }
  Lines all;
};

Lines linesOf(std::vector<Frame> const& frames) {  // "reply 10.0.3.1 to 10.0.3.9", in order
  Lines lines;
  for (auto const& frame : frames) {
    if (!frame.sent || frame.kind == Frame::other || frame.kind == Frame::solicitation) continue;
    lines.push_back(Kuv::format("{} {} to {}", frame.kind, frame.from, frame.to));
  }
  return lines;
}

TEST_F(HitlessReload, AddressesAreAnnouncedAtShutdownAndNeighboursRestoredAtBoot) {
  start();
  learn();
  ASSERT_TRUE(sw.eventually([&] { return boot->in.completion->complete(); }))
      << "the boot stage did not end, although there was nothing to restore";
  Recorder wire(sw.hosts.front().port);
  Kovkit::RunQueue::on(Kuv::activityManager().clock())->yieldInTest = [] { return true; };
  shutdown = stages("shutdown");
  for (int i = 0; i < 1000 && linesOf(wire.frames()).empty(); ++i) Kuv::activityManager().turn(0);
  EXPECT_TRUE(std::filesystem::exists(savedFile)) << "the file must be written before the hosts are told";
  shutDown();
  Kovkit::RunQueue::on(Kuv::activityManager().clock())->yieldInTest = nullptr;
  EXPECT_TRUE(sw.agent->arpZduSm()->pamCollection().empty());
  auto frames = linesOf(wire.frames());
  std::erase_if(frames, [](String const& line) { return line.find("fe80") != String::npos; });
  EXPECT_EQ(frames, Lines({"reply 10.0.3.1 to 10.0.3.9", "reply 10.0.3.2 to 10.0.3.9", "request 10.0.3.1 to 10.0.3.1",
                           "request 10.0.3.2 to 10.0.3.2", "advertisement 2001:db8::1 to ff02::1",
                           "advertisement 2001:db8::1 to 2001:db8::9"}));

  reboot();
  start();
  auto const complete = boot->in.status;
  ASSERT_TRUE(sw.eventually([&] { return complete->stageHas("ArpStatusUpdate"); }));
  EXPECT_EQ(sw.shown(), all);
  EXPECT_FALSE(std::filesystem::exists(savedFile));
  EXPECT_TRUE(std::filesystem::exists(backupFile));
  EXPECT_EQ(logged, Lines());
  ASSERT_TRUE(sw.eventually([&] { return sw.agent->arpCommonData()->triggerArpRefresh() == 1; }));
  sw.pass(70);
  EXPECT_EQ(sw.agent->arpCommonData()->triggerArpRefresh(), 1u);
}

TEST_F(HitlessReload, TheBootStageEndsInTimeAndLogsHowManyAreMissing) {
  std::ofstream(savedFile) << "Ethernet3 10.0.3.9 02:00:00:00:00:09\nEthernet7 10.0.7.9 02:00:00:00:00:09\n"
                              "Ethernet7 10.0.7.8 02:00:00:00:00:09\n";
  start();
  ASSERT_TRUE(sw.shows({"blue 10.0.3.9 Ethernet3 02:00:00:00:00:09 learned"}));
  EXPECT_FALSE(boot->in.status->stageHas("ArpStatusUpdate"));
  sw.pass(55);
  EXPECT_TRUE(boot->in.status->stageHas("ArpStatusUpdate"));
  ASSERT_EQ(logged.size(), 1u);
  EXPECT_NE(logged[0].find("Failed to restore state for 2 ARP and IPv6 Neighbor entries"), String::npos) << logged[0];
}

TEST_F(HitlessReload, AShutdownDuringTheRestoreLosesNoNeighbour) {
  String const saved = "Ethernet3 10.0.3.9 02:00:00:00:00:09\nEthernet7 10.0.7.9 02:00:00:00:00:09\n";
  std::ofstream(savedFile) << saved;
  start();
  ASSERT_TRUE(sw.shows({"blue 10.0.3.9 Ethernet3 02:00:00:00:00:09 learned"}));
  shutDown();
  EXPECT_EQ(std::filesystem::file_size(savedFile), saved.size());
}

TEST_F(HitlessReload, TheShutdownEndsWhateverFails) {
  sw.vrfIs("red");
  sw.port("red", "Ethernet4", "10.0.4.1/24");
  sw.learn("red", "10.0.4.9", "Ethernet4", "02:00:00:00:00:09");
  start();
  ASSERT_TRUE(sw.eventually([&] { return sw.shown().size() == 1; }));
  std::ofstream(savedFile) << "old\n";
  Net::run("mount -t tmpfs -o size=4k,nr_inodes=1 full " + directory);  // no file can be created there
  Kovkit::RunQueue::on(Kuv::activityManager().clock())->yieldInTest = [] { return true; };
  shutdown = stages("shutdown");
  for (int i = 0; i < 6; ++i) Kuv::activityManager().turn(0);
  Net::ip("netns delete red");
  EXPECT_TRUE(sw.eventually([&] { return shutdown->in.completion->complete(); }));
  Net::run("umount " + directory);
  EXPECT_EQ(std::filesystem::file_size(savedFile), 4u);
}

}  // namespace
}  // namespace Arp
