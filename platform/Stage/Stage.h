// Starts and shutdowns in stages, and what an agent finds out about how it was started.
//
// The switch starts and stops in stages, which its agents must complete before it goes on. An agent awaits a stage, is
// called when it has begun, and says when it has completed it:
//
//   awaited       waitForStage(): nothing else happens in the call
//   in progress   Stage::Master has begun it: doStage() comes on a later turn, once
//   complete      doStageComplete(): Master begins the next one; after the last the whole class is complete
//
// A hitless reload is a start in which the hardware went on forwarding; it is over when the boot class is complete.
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

// Plays the switch for one agent: begins the stages that it awaits one at a time, in the order in which they were
// awaited.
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
  void goOn();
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
  KUV_ATTRIBUTE(bool, complete)  // turns true when a hitless reload is over, never in another start
};

}  // namespace Stage

namespace Agent {
using Pelmo::Ptr, Pelmo::String;

// How the agent was started; settled when the constructor returns.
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

// Whether the forwarding entries of all VRFs share one table (2) or each VRF has its own (1); settled when the
// constructor returns, so that FecModeRestartSm has nothing to do.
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
