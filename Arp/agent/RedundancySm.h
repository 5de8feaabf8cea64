// Sets the agent's run mode according to the redundancy status of the supervisor.
//
//   protocol 0 to 2             the switch has no standby: the agent is active in every mode
//   protocol 3, stateful        mode 5 makes the agent active, mode 3 makes it a standby. An agent that has already
//                               served the switch can't become a standby any more. Before that it can, because the
//                               supervisor may learn its role late
//
// On a standby, the platform keeps a copy of the active supervisor's neighbour cache file. ArpSsoFileRestoreSm restores
// the neighbours from each new copy.
//
// New inputs don't replace this state machine, because a running agent must keep its run mode. The mode becomes unknown
// only when the state machine ends.
#pragma once

#include "Arp/cache/ArpSsoFileRestoreSm.h"
#include "Arp/view/AgentRunMode.h"
#include "Kuv/StateMachine.h"
#include "Stage/Entities.h"

namespace Arp {

class RedundancySm : public Kuv::StateMachine {
 public:
  struct Inputs {
    Kuv::Ptr<Redundancy::RedundancyStatus const> redundancyStatus;
    Kuv::Ptr<AgentRunMode> agentRunMode;
    Kuv::Ptr<FileReplication::Status const> fileReplicationStatus;
    Kuv::Ptr<File::Config> arpFileConfig;  // of the standby
    Kuv::String cacheFileLocation, cacheFileName;
    bool operator==(Inputs const&) const = default;
  } in;
  explicit RedundancySm(Inputs inputs);
  void inputsIs(Inputs inputs);
  void handleRedundancyMode();
  void handleArpReplication();
  KUV_CHILD(ArpSsoSync::ArpSsoFileRestoreSm, arpSsoFileRestoreSm)

 private:
  static inline constinit Pelmo::TraceScope const traceScope{"RedundancySm"};
  void handleDestruction() override;
  void follow();
  void handleRequester(Kuv::String const& name, Kuv::Ptr<FileReplication::RequesterStatus> const& old);
  void updateRunMode();
};

}  // namespace Arp
