/*
 * Runs a small agent against fresh services and checks the order of the runner's calls, the
 * finding of entities by path, and the loading of the state database from JSON text. The fixture
 * puts new Services in place for each test and empties them afterwards, so no entity passes from
 * one test to the next. RecordingAgent appends a word to a global string in its callbacks, and the
 * first test compares that string after each step. What the runner defers shows up there only
 * after a turn of the activity manager.
 */
#include <gtest/gtest.h>

#include "AgentBase/AgentBase.h"
#include "Model/ArpConfig.h"
#include "Model/ArpTable.h"
#include "Model/Interface.h"
#include "Model/Ip.h"
#include "Model/Virtual.h"
#include "Model/Vrf.h"

namespace {
using AgentBase::Services;
using Kuv::Ptr, Kuv::String;

// Goes through entityIs, which creates an entity that is not there yet, so this is no mere lookup.
// The cast gives null when the path holds another type.
template <class T> Ptr<T> at(String const& path) {
  return boost::dynamic_pointer_cast<T>(Services::current().stateDatabase->entityIs(path));
}

struct Framework : testing::Test {
  Framework() { Services::current() = Services::fresh("/run/framework"); }
  ~Framework() override { Services::current() = {}; }
};

// Lives outside the tests because an agent still appends "gone " from its destructor, which for a
// runner held to the end of a test is after the last check.
String record;

struct RecordingAgent : AgentBase::CAgent {
  explicit RecordingAgent(String path = "arp/config") : CAgent("Arp"), path(std::move(path)) { record += "made "; }
  ~RecordingAgent() override { record += "gone "; }
  void doInit() override {
    auto const group = entityManager()->getMountGroup(this);
    group->doMountPath(path);
    // Ends the group after its paths are named. The outcome does not come back from this call but
    // later, through doMountsComplete.
    group->doClose(false, "", 0);
    EXPECT_TRUE(createLocalEntity("EthIntfStatusDir", "Interface::EthIntfStatusDir", "interface/status/eth/intf"));
    // The path already holds an EthIntfStatusDir, so asking for another type there must be refused
    // rather than replace the entity.
    EXPECT_FALSE(createLocalEntity("EthIntfStatusDir", "Interface::AllIntfStatusDir", "interface/status/eth/intf"));
    record += "init ";
  }
  void doMountsComplete(Statehub::MountStatus status, Ptr<Statehub::EntityManager> const& manager) override {
    EXPECT_EQ(manager, entityManager());
    // Any status other than success counts as a failure here.
    record += status == Statehub::mountSuccess_ ? "success " : "failure ";
  }
  void doStage(String const&, String const&) override {}
  void doCleanup() override { record += "cleanup "; }
  String const path;
};

TEST_F(Framework, CallsTheAgentsFunctionsInOrder) {
  at<Arp::Config>("arp/config")->globalArpTimeoutIs(7);
  at<Interface::EthIntfStatusDir>("interface/status/eth/intf")->intfStatusIs(Kovnet::IntfId("Ethernet1"));
  // When the tests are repeated in one process, the last runner of the previous round has left
  // "gone " behind.
  record.clear();
  auto runner = Pelmo::make<AgentBase::Runner>(Pelmo::make<RecordingAgent>());
  EXPECT_EQ(record, "made init ");
  // Construction has run only doInit; the result of the mount arrives on this turn, so "success "
  // is missing from the check before it.
  Kuv::activityManager().turn(0);
  EXPECT_EQ(record, "made init success ");
  // The mount itself succeeded, so the failure is handed to the runner directly.
  runner->mountsComplete(Statehub::mountFailure_);
  Kuv::activityManager().turn(0);
  // Drops the runner and with it the agent. The cleanup has to come before the destructor, because
  // a virtual call no longer reaches the override once the derived part is destroyed.
  runner = nullptr;
  EXPECT_EQ(record, "made init success failure cleanup gone ");

  // The entities keep their content when an agent starts, ends and starts again.
  EXPECT_EQ(at<Arp::Config>("arp/config")->globalArpTimeout(), 7u);
  EXPECT_TRUE(at<Interface::EthIntfStatusDir>("interface/status/eth/intf")->intfStatusHas(Kovnet::IntfId("Ethernet1")));
  record.clear();
  // The database knows no such path, so the mount fails, yet doInit still runs to its end.
  runner = Pelmo::make<AgentBase::Runner>(Pelmo::make<RecordingAgent>("arp/confog"));
  Kuv::activityManager().turn(0);
  EXPECT_EQ(record, "made init failure ");
}

TEST_F(Framework, FindsTheMembersOfADirectoryByPath) {
  auto const database = Services::current().stateDatabase;
  // Unlike entityIs, getEntity creates nothing, so the directory is still absent after this
  // question.
  EXPECT_FALSE(database->getEntity("arp/input/config"));
  auto const made = at<Arp::InputConfig>("arp/input/config/static");
  auto const directory = at<Kuv::Dir>("arp/input/config");
  ASSERT_TRUE(made);
  EXPECT_EQ(directory->entityPtr("static"), made);

  int calls = 0;
  // Counts three changes: "client" put, "client" deleted, and "static" deleted through the
  // database. The creation of "static" came before the watch and is not counted.
  auto const watch = directory->entityPtrChanged().watch([&] { ++calls; });
  Ptr<Kuv::Entity> const put = Pelmo::make<Arp::InputConfig>();
  directory->entityPtrIs("client", put);
  EXPECT_EQ(database->getEntity("arp/input/config/client"), put);
  directory->entityPtrDel("client");
  EXPECT_FALSE(database->getEntity("arp/input/config/client"));
  database->entityDel("arp/input/config/static");
  EXPECT_FALSE(directory->entityPtrHas("static"));
  EXPECT_EQ(calls, 3);

  auto const twin = database->entityIs(Cell::path("arp/input/config/local", 0));
  // With and without the cell prefix, the paths must lead to different entities.
  EXPECT_NE(database->entityIs("arp/input/config/local"), twin);
  EXPECT_FALSE(database->entityIs("arp/input/config/local/a/b"));
  EXPECT_FALSE(database->entityIs("l3/intf/config/x"));
}

TEST_F(Framework, LoadsAFileOrReportsThePlaceOfItsError) {
  auto const database = Services::current().stateDatabase;
  database->load(R"({
    "redundancy/status": {"protocol": 3, "mode": 5},
    "ip/vrf/status/local": {"vrf": {"blue": {"networkNamespace": "blue", "state": "active"}}},
    "arp/config": {"globalArpTimeout": 600, "arpIntfConfig": {"Ethernet1": {"timeoutV4": 60}}},
    "arp/neighborResolution/config/cli": {"interface": {"Ethernet1": {"v4Neighbor": {"10.0.1.9": "02:00:00:00:00:09"}}}},
    "ip/config": {"ipIntfConfig": {"Ethernet1": {"proxyArpEnabled": true}}},
    "arp/input/config/static": {"source": 50},
    "arp/input/config/local/proxy": {"source": 93}})");
  EXPECT_EQ(at<Redundancy::RedundancyStatus>("redundancy/status")->protocol(), 3u);
  // The file names this path without a cell, but the loaded entity is found beneath cell/0. The
  // same holds for the local proxy source below.
  EXPECT_EQ(at<Ip::AllVrfStatusLocal>("cell/0/ip/vrf/status/local")->vrf("blue")->state(), Ip::active);
  EXPECT_EQ(at<Arp::Config>("arp/config")->arpIntfConfig("Ethernet1")->timeoutV4(), 60u);
  auto const cli = at<Arp::Lib::NeighborResolution::Config::SourceRoot>("arp/neighborResolution/config/cli");
  EXPECT_EQ(cli->interface(Kovnet::IntfId("Ethernet1"))->v4Neighbor(Kovnet::IpAddr("10.0.1.9")).stringValue(),
            "02:00:00:00:00:09");
  EXPECT_TRUE(at<Ip::Config>("ip/config")->ipIntfConfig(Kovnet::IntfId("Ethernet1"))->proxyArpEnabled());
  EXPECT_EQ(at<Kuv::Dir>("arp/input/config")->entity<Arp::InputConfig>("static")->source(), 50);
  EXPECT_EQ(at<Arp::InputConfig>("cell/0/arp/input/config/local/proxy")->source(), 93);

  struct Refused {
    char const *file, *message;
  };
  // An expected text is the path down to the offending place, so only the start of the message is
  // compared. The timeout "x", for example, is reported under
  // arp/config/arpIntfConfig/Ethernet1/timeoutV4.
  for (auto const& [file, message] : {
           Refused{R"({"arp/confog": {}})", "arp/confog: "},
           Refused{R"({"arp/config": {"globalTimeout": 1}})", "arp/config/globalTimeout: "},
           Refused{R"({"arp/config": {"arpIntfConfig": {"Ethernet1": {"timeoutV4": "x"}}}})",
                   "arp/config/arpIntfConfig/Ethernet1/timeoutV4: "},
           Refused{R"({"ip/config": {"ipIntfConfig": {"eth0": {}}}})", "ip/config/ipIntfConfig/eth0: "},
           Refused{R"(["arp/config"])", ""},
           Refused{R"({"arp/config": {)", ""},
       }) {
    try {
      database->load(file);
      // Records the failure without leaving the loop, so the remaining files are still tried.
      ADD_FAILURE() << file << " was accepted";
    } catch (std::invalid_argument const& failure) {
      EXPECT_TRUE(String(failure.what()).starts_with(message)) << failure.what();
    }
  }
}
}  // namespace
