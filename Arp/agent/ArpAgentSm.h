// Decides when the agent builds what it runs, and when a VRF may start.
//
// The agent builds nothing before its input pipeline has caught up. Then the run mode says what it builds:
//
//   unknown   nothing yet
//   standby   the mirrors of every VRF's kernel; the agent is ready at once
//   active    everything; it is ready when the routing agents have told of all VRFs
//
// On the active supervisor a VRF waits for its routes, which the routing agents announce (FibReadySm), and for a trie
// of them. Whichever comes last starts it, and losing one stops nothing. The names of the VRFs that have their routes
// outlive this machine: the next one puts them right.
//
// A redundancy mode of which nothing can be built may already stand for an active agent; what was missed is built when
// the mode settles.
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
    Agent* agent;  // the owner, which builds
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
  KUV_PART(ReadyStatus, asyncReadyStatus)  // the inputs have once been ready
  KUV_CHILD(FibReadySm, fibReadySm)

 private:
  void handleArpRefreshMaxNetlinksPerSec();
  void handleRedundancyMode();
  void handleTrieContext(L3::VrfName const& vrfName, Kuv::Ptr<TrieContext const> const& old);
  void registerShowCommand();
};

}  // namespace Arp
