// Decides when the agent is built, and when a VRF may start.
//
// The agent builds nothing until its input pipeline has caught up. Then the run mode decides what it builds:
//
//   unknown   nothing yet
//   standby   the standby managers of every VRF. The agent is ready immediately
//   active    everything. The agent is ready when FibReadySm has read which VRFs have their routes
//
// On the active supervisor, the managers of the default engine (ArpStatusManager.h) start when two conditions are met:
// the routing agents have reported that the VRF's routes are complete (FibReadySm), and a trie of its connected routes
// is built. Those of the other engine (ArpManager.h) start immediately, except after a switchover, when they wait for
// the first condition. If a condition is no longer met later, the managers keep running. The list of VRFs that have
// their routes is kept when this state machine ends, and the next one updates it.
//
// The run mode can already be active while the redundancy mode doesn't allow a build yet
// (Agent::handleRedundancyStatus). In this case, the build is tried again whenever the redundancy mode changes.
#pragma once

#include "AgentBase/ShowCommand.h"
#include "Arp/liveness/Aging.h"
#include "Arp/view/AgentRunMode.h"
#include "Arp/view/FibReadySm.h"
#include "Arp/view/ReadyStatus.h"
#include "Arp/view/TrieReadyStatus.h"
#include "Model/ArpConfig.h"
#include "Stage/Entities.h"

namespace Arp {
class Agent;

class ArpAgentSm : public Kuv::StateMachine {
 public:
  struct Inputs {
    Agent* agent;  // the owner, which does the build
    Kuv::Ptr<AgentRunMode const> agentRunMode;
    Kuv::Ptr<Redundancy::RedundancyStatus const> redundancyStatus;
    Kuv::Ptr<ReadyStatus const> inputReadyStatus;
    Kuv::Ptr<FibReadyStatus> fibReadyStatus;
    Kuv::Ptr<FibReady> fibReady;
    Kuv::Ptr<TrieReadyStatus const> connTrieReadyStatus;
    Kuv::Ptr<ReadyStatus> startupReadyStatus;
    Kuv::Ptr<Kovkit::TaskScheduler> scheduler;
    Kuv::Ptr<Kuv::Dir const> routingFibReady;
    Kuv::Ptr<AgentLib::ShowDebug> agentLibShowDebug;
    Kuv::Ptr<Config const> arpConfig;
    Kuv::Ptr<ArpMonitor::ArpRefreshRateLimit> arpRefreshRateLimit;
    bool operator==(Inputs const&) const = default;
  } const in;
  explicit ArpAgentSm(Inputs inputs);

  void handleAllAsyncStartupReadyStatuses();
  void handleAsyncReadyStatus();
  void handleAgentRunMode();
  void handleFibReadySmOutputState();
  void handleFibReadyAndTrieReadyForVrf(L3::VrfName const& vrfName);
  void handleConnTrieReadyStatus(L3::VrfName const& vrfName);

  KUV_CHILD(::Agent::AsynchShowCommandAnchor, asynchShowCommandAnchor)
  KUV_PART(ReadyStatus, asyncReadyStatus)  // stays set once the inputs have been ready
  KUV_CHILD(FibReadySm, fibReadySm)

 private:
  void handleArpRefreshMaxNetlinksPerSec();
  void handleRedundancyMode();
  void handleTrieContext(L3::VrfName const& vrfName, Kuv::Ptr<TrieContext const> const& old);
  void registerShowCommand();
};

}  // namespace Arp
