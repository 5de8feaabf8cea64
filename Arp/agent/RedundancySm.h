// Turns the supervisor's redundancy status into the run mode of the agent.
//
//   protocol 0 to 2             the switch has no standby: the agent is active whatever the mode is
//   protocol 3, stateful        mode 5 makes it active, mode 3 a standby; once the agent has served the switch there
//                               is no way back to standby, but a role that is learned late counts
//
// On a standby the platform copies the active supervisor's neighbour cache file over; a machine of its own has each
// copy restored.
//
// The machine is handed new inputs while it lives, so that the run mode of a running agent stands; only the machine's
// end makes the mode unknown again.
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
    Kuv::Ptr<File::Config> arpFileConfig;  // the standby's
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
  void runModeIs();
};

}  // namespace Arp
