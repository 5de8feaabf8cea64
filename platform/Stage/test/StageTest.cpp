#include <gtest/gtest.h>

#include "Stage/Stage.h"

namespace {
using Kuv::Ptr, Kuv::String;

struct Agent : AgentBase::CAgent {
  Agent() : CAgent("Arp") {}
  void doInit() override {}
  void doMountsComplete(Statehub::MountStatus, Ptr<Statehub::EntityManager> const&) override {}
  void doStage(String const& stageClass, String const& stage) override { stages += stageClass + ":" + stage + " "; }
  void doCleanup() override {}
  String stages;
};

struct Stages : testing::Test {
  Stages() {
    helper->agentStatusIs(status);
    clock->nowIs(100);
  }
  ~Stages() override {
    clock->nowIs(0);
    AgentBase::Services::current() = {};
  }
  void wait() {
    helper->waitForStage("NetworkAgent");
    helper->waitForStage("ArpStatusUpdate");
    EXPECT_EQ(agent->stages, "");
    Kuv::activityManager().pass(1);
  }
  AgentBase::Services const services = AgentBase::Services::current() = AgentBase::Services::fresh("/run/stages");
  Ptr<Kuv::Clock> const clock = Kuv::activityManager().clock();
  Ptr<Agent> const agent = Pelmo::make<Agent>();
  Ptr<Stage::AgentConfig> const config = Pelmo::make<Stage::AgentConfig>();
  Ptr<Stage::AgentStatus> const status = Pelmo::make<Stage::AgentStatus>();
  Ptr<Stage::ProgressDir> const progress = Pelmo::make<Stage::ProgressDir>();
  Ptr<Stage::CompletionStatusDir> const completion = Pelmo::make<Stage::CompletionStatusDir>();
  Ptr<AgentBase::StagesHelper> const helper = Pelmo::make<AgentBase::StagesHelper>(
      {.stageClass = "bootStageClass", .progress = progress, .config = config, .agent = agent.get()});
  Ptr<Stage::Master> master = Pelmo::make<Stage::Master>({config, status, progress, completion});
};

TEST_F(Stages, BeginOneAtATimeInTheOrderInWhichTheyWereAwaited) {
  wait();
  EXPECT_EQ(agent->stages, "bootStageClass:NetworkAgent ");
  EXPECT_TRUE(helper->stageInProgress("NetworkAgent"));
  EXPECT_FALSE(helper->stageInProgress("ArpStatusUpdate"));
  helper->waitForStage("NetworkAgent");  // a second call has no effect
  helper->doStageComplete("NetworkAgent");
  EXPECT_FALSE(helper->stageInProgress("NetworkAgent"));
  EXPECT_FALSE(completion->complete());
  Kuv::activityManager().pass(1);
  EXPECT_EQ(agent->stages, "bootStageClass:NetworkAgent bootStageClass:ArpStatusUpdate ");
  helper->doStageComplete("ArpStatusUpdate");
  EXPECT_TRUE(completion->complete());
}

TEST_F(Stages, CallTheAgentOnALaterTurnIfTheyHaveAlreadyBegun) {
  master = nullptr;
  progress->stageIs("ArpStatusUpdate");
  Kuv::activityManager().pass(1);
  wait();
  EXPECT_EQ(agent->stages, "bootStageClass:ArpStatusUpdate ");
}

TEST_F(Stages, DistinguishAHitlessReloadFromAColdStart) {
  for (bool hitless : {false, true}) {
    auto const zdu = Pelmo::make<Zdu::ZduStatus>();
    zdu->hitlessReloadIs(hitless);
    completion->completeIs(false);
    auto const detector = Pelmo::make<Stage::ZduCompletionDetector>({zdu, completion, agent->redundancyStatus()});
    int ends = 0;
    auto const watch = detector->completeChanged().watch([&] { ++ends; });
    EXPECT_EQ(detector->isHitlessReloadInProgress(), hitless);

    auto const config = Pelmo::make<::Agent::StartupModeConfig>({false, detector->isHitlessReloadInProgress()});
    auto const mode = Pelmo::make<::Agent::StartupModeStatus>();
    auto const machine = Pelmo::make<::Agent::StartupModeSm>({.agentName = "Arp", .config = config, .status = mode});
    auto const wanted = hitless ? ::Agent::hitlessReload_ : ::Agent::StartupMode::coldStart;
    EXPECT_EQ(mode->startupMode(), wanted);
    completion->completeIs(true);
    config->startupCompleteIs(true);
    EXPECT_EQ(mode->startupMode(), wanted);
    EXPECT_FALSE(detector->isHitlessReloadInProgress());
    EXPECT_EQ(ends, hitless);
  }
}
}  // namespace
