// Calls an agent in each stage of a start or shutdown, and finds out how the agent was started.
//
// The switch starts and stops in stages. A stage ends when the switch's agents have completed it. For an agent, a stage
// has these states:
//
//   awaited      The agent has called waitForStage(). doStage() is never called within this call.
//   in progress  Stage::Master has begun the stage. doStage() is called once, on a later turn of the event loop.
//   complete     The agent has called doStageComplete(). Master begins the next stage. After the last one, the whole
//                class is complete.
//
// A hitless reload is a start during which the hardware continues to forward packets. It is over when the boot class is
// complete.
#pragma once

#include "AgentBase/AgentBase.h"
#include "Model/Fib.h"
#include "Model/Vrf.h"

namespace AgentBase {

class StagesHelper : public Kuv::StateMachine {
 public:
  struct Inputs {
    String stageClass;
    Ptr<Stage::Status const> status = {};
    Ptr<Stage::ProgressDir const> progress;
    Ptr<Stage::AgentConfig> config;
    CAgent* agent;  // the owner
    bool operator==(Inputs const&) const = default;
  } in;
  explicit StagesHelper(Inputs inputs);
  void agentStatusIs(Ptr<Stage::AgentStatus> status) { agentStatus_ = std::move(status); }
  void setInstanceCompletionStatusDir(Ptr<Stage::CompletionStatusDir const> const&) {}

  void waitForStage(String const& stage);
  bool stageInProgress(String const& stage) const;
  void doStageComplete(String const& stage) { agentStatus_->stageIs(stage); }

 private:
  void callAgent();
  Ptr<Stage::AgentStatus> agentStatus_ = Pelmo::make<Stage::AgentStatus>();
  std::set<String> awaited_, called_;
  Kuv::Alarm next_;
};

}  // namespace AgentBase

namespace Stage {
using Pelmo::Ptr;

// Acts as the switch for a single agent. It begins the stages for which the agent waits, one after the other, in the
// order of the waitForStage() calls. Stages for which the agent already waits when Master is created come first, in the
// order of their names.
class Master : public Kuv::StateMachine {
 public:
  struct Inputs {
    Ptr<AgentConfig const> config;
    Ptr<AgentStatus const> status;
    Ptr<ProgressDir> progress;
    Ptr<CompletionStatusDir> completion;
    bool operator==(Inputs const&) const = default;
  } in;
  explicit Master(Inputs inputs);

 private:
  void handleAwaited(String const& stage);
  void beginNextStage();
  std::vector<String> awaited_;
};

class ZduCompletionDetector : public Kuv::StateMachine {
 public:
  struct Inputs {
    Ptr<Zdu::ZduStatus const> zduStatus;
    Ptr<CompletionStatusDir const> bootCompletion;
    Ptr<Redundancy::RedundancyStatus const> redundancyStatus;
    bool operator==(Inputs const&) const = default;
  } in;
  explicit ZduCompletionDetector(Inputs inputs);
  bool isHitlessReloadInProgress() const { return in.zduStatus->hitlessReload() && !in.bootCompletion->complete(); }
  KUV_ATTRIBUTE(bool, complete)  // becomes true when a hitless reload is over; stays false in other starts
};

}  // namespace Stage

namespace Agent {
using Pelmo::Ptr, Pelmo::String;

// Finds out how the agent was started. The status is set when the constructor returns.
class StartupModeSm : public Kuv::StateMachine {
 public:
  struct Inputs {
    String agentName;
    Ptr<StartupModeConfig const> config;
    Ptr<StartupModeStatus> status;
    Ptr<GlobalStartupConfig> globalStartupConfig = {};
    Ptr<StartupConfig const> startupConfig = {};
    Ptr<StartupStatus> startupStatus = {};
    bool operator==(Inputs const&) const = default;
  } in;
  explicit StartupModeSm(Inputs inputs) : in(std::move(inputs)) {
    in.status->startupModeIs(in.config->in.hitlessReload ? StartupMode::hitlessReload : StartupMode::coldStart);
  }
};

}  // namespace Agent

namespace Vorta {
using Pelmo::Ptr;

// Decides whether all VRFs share one table of forwarding entries (2), or each VRF has its own table (1). The mode is
// set when the constructor returns and doesn't change later, so FecModeRestartSm has nothing to do.
class FecModeSm : public Kuv::StateMachine {
 public:
  struct Inputs {
    Ptr<L3::Config const> config;
    Ptr<Quarm::Fib::FecModeStatus> status;
    bool operator==(Inputs const&) const = default;
  } in;
  explicit FecModeSm(Inputs inputs) : in(std::move(inputs)) { in.status->fecModeIs(in.config->fecMode() == 2 ? 2 : 1); }
};

struct FecModeRestartSm : Kuv::StateMachine {
  struct Inputs {
    Ptr<Quarm::Fib::FecModeStatus const> status;
    bool operator==(Inputs const&) const = default;
  } in;
  explicit FecModeRestartSm(Inputs inputs) : in(std::move(inputs)) {}
};

}  // namespace Vorta
