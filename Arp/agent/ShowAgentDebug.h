// Answers the show command "dumpState" with the state of the whole agent, as text. The command's parameters are
// ignored.
#pragma once

#include "AgentBase/ShowCommand.h"

namespace Arp {

class Agent;

class ShowAgentDebugCallback : public ::Agent::AsynchShowCommandCallback {
 public:
  ShowAgentDebugCallback(Pelmo::Ptr<::Agent::AsynchShowCommandAnchor> anchor,
                         Pelmo::Ptr<Kovkit::TaskScheduler> scheduler, Agent const* agent)
      : AsynchShowCommandCallback("dumpState", std::move(anchor), std::move(scheduler)), agent_(agent) {}
  Pelmo::Ptr<::Agent::AsynchShowCommandInstanceSm> createInstanceSm(
      Pelmo::Ptr<::Agent::AgentCommandCallbackParams> const& parameters) override;

 private:
  Agent const* const agent_;
};

class ShowAgentDebugSm : public ::Agent::AsynchShowCommandInstanceSm {
 public:
  ShowAgentDebugSm(Pelmo::Ptr<::Agent::AsynchShowCommandAnchor> anchor, Pelmo::Ptr<Kovkit::TaskScheduler> scheduler,
                   Pelmo::Ptr<::Agent::AgentCommandCallbackParams> parameters, Agent const* agent)
      : AsynchShowCommandInstanceSm(std::move(anchor), std::move(scheduler), std::move(parameters)), agent_(agent) {}
  bool produceOutput() override;

 private:
  Agent const* const agent_;
};

}  // namespace Arp
