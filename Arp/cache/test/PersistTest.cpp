// Tests the decision whether and how the previous boot's neighbours are restored.
#include <gtest/gtest.h>

#include <filesystem>
#include <fstream>

#include "Arp/cache/ArpPersistSm.h"

namespace ArpLogger {
namespace {
namespace fs = std::filesystem;

struct Boot {
  String const directory = "/tmp/persist/";
  Ptr<Arp::File::Input::Config> const requests = Pelmo::make<Arp::File::Input::Config>();
  Ptr<Arp::Config> const config = Pelmo::make<Arp::Config>();
  Ptr<Arp::Hardware::Status> const hardware = Pelmo::make<Arp::Hardware::Status>();
  bool standby = false;
  Ptr<ArpPersistSm> machine;

  Boot() {
    Kuv::activityManager().clock()->nowIs(1000);
    fs::remove_all(directory);
    fs::create_directory(directory);
  }
  ~Boot() { Kuv::activityManager().clock()->nowIs(0); }
  void start() {
    machine = Pelmo::make<ArpPersistSm>({requests, Kuv::activityManager().clock(), standby, directory + "cache",
                                         directory + "legacy", 300, config, hardware, directory + "reload"});
    Kuv::activityManager().pass(0.1);
  }
  void flagsAre(String const& flags) {  // "4": IPv4, "6": IPv6, "a" and "n": the legacy ones
    config->ip4PersistEnabledIs(flags.find('4') != String::npos);
    config->ip6PersistEnabledIs(flags.find('6') != String::npos);
    config->legacyIp4PersistEnabledIs(flags.find('a') != String::npos);
    config->legacyIp6PersistEnabledIs(flags.find('n') != String::npos);
  }
  void sizesAre(U32 size) {
    hardware->arpTableSizeIs(size);
    hardware->ip6NeighborTableSizeIs(size);
    Kuv::activityManager().pass(0.1);
  }
  void write(String const& files) {
    std::istringstream names(files);
    for (String name; names >> name;) std::ofstream(directory + name) << name;
  }
  String requestsText() const {  // "cache_recover fileRestore 300 #1; "
    String all;
    for (auto const& [name, entry] : requests->fileEntry()) {
      all += Kuv::format("{} {} {}{} #{}; ", fs::path(name).filename().string(), entry->fileMode(), entry->timeout(),
                         entry->skipMac() ? " without MACs" : "", entry->opCount());
    }
    return all;
  }
  String files() const {  // "cache_recover=cache "
    std::set<String> all;
    for (auto const& file : fs::directory_iterator(directory)) {
      String text;
      std::getline(std::ifstream(file.path()), text);
      all.insert(file.path().filename().string() + "=" + text + " ");
    }
    String joined;
    for (auto const& name : all) joined += name;
    return joined;
  }
};

TEST(ArpPersistSm, DecidesOncePerBootWhatToRestore) {
  String const writes = "cache fileLog 0 #1; ";
  struct Case {
    String flags, before;
    bool standby;
    String requestsText, after;
  };
  for (auto const& [flags, before, standby, requestsText, after] : std::vector<Case>{
           {"", "cache cache_recover", false, writes, "cache=cache "},
           {"46", "", false, writes, ""},
           {"46", "cache cache_recover", false, "cache_recover fileRestore 300 #1; ", "cache_recover=cache "},
           {"46", "cache_recover", false, "cache_recover fileRestore 300 #1; ", "cache_recover=cache_recover "},
           {"4", "cache", false, "cache_recover fileRestoreArp 300 #1; ", "cache_recover=cache "},
           {"6", "cache", false, "cache_recover fileRestoreNeighbor 300 #1; ", "cache_recover=cache "},
           {"6a", "cache", false, "cache_recover fileRestoreArp 300 #1; ", "cache_recover=cache "},
           {"46", "legacy", false, writes, "legacy=legacy "},
           {"an", "cache legacy", false, "cache_recover fileRestore inf without MACs #1; ",
            "cache_recover=cache legacy=legacy "},
           {"a", "legacy", false, "legacy_recover fileRestoreArp inf without MACs #1; ", "legacy_recover=legacy "},
           {"46", "cache", true, writes, "cache=cache "},
           {"46", "cache reload", false, "", "cache=cache reload=reload "},
       }) {
    SCOPED_TRACE(flags + ": " + before + (standby ? ", standby" : ""));
    Boot boot;
    boot.flagsAre(flags);
    boot.standby = standby;
    boot.write(before);
    boot.start();
    EXPECT_EQ(boot.requestsText(), flags.empty() || standby ? requestsText : "") << "before the hardware is known";
    boot.sizesAre(1000);
    EXPECT_EQ(boot.requestsText(), requestsText);
    EXPECT_EQ(boot.files(), after);

    // The agent restarts, and doesn't decide again.
    boot.write("cache");
    boot.start();
    boot.start();
    EXPECT_EQ(boot.requestsText().substr(0, requestsText.find('#')), requestsText.substr(0, requestsText.find('#')));
    EXPECT_NE(boot.files().find("cache=cache"), String::npos);
  }
}

TEST(ArpPersistSm, WritesEveryIntervalButNotDuringTheRestore) {
  Boot boot;
  boot.flagsAre("46");
  boot.write("cache");
  boot.sizesAre(1000);
  boot.start();
  Kuv::activityManager().pass(299);
  EXPECT_EQ(boot.requestsText(), "cache_recover fileRestore 300 #1; ");
  Kuv::activityManager().pass(1);
  EXPECT_EQ(boot.requestsText(), "cache fileLog 0 #1; cache_recover fileRestore 300 #1; ");
  boot.flagsAre("");
  EXPECT_EQ(boot.requestsText(), "cache fileLog 0 #1; ");
  EXPECT_EQ(boot.files(), "");
  Kuv::activityManager().pass(600);
  EXPECT_EQ(boot.requestsText(), "cache fileLog 0 #3; ");
}

}  // namespace
}  // namespace ArpLogger
