#include "Arp/agent/RedundancySm.h"

namespace Arp {

RedundancySm::RedundancySm(Inputs inputs) : in(std::move(inputs)) { follow(); }

void RedundancySm::inputsIs(Inputs inputs) {
  if (inputs == in) return;
  unwatch(in.redundancyStatus);
  in = std::move(inputs);
  follow();
}

void RedundancySm::follow() {
  watch(in.redundancyStatus, &Redundancy::RedundancyStatus::modeChanged, &RedundancySm::handleRedundancyMode);
  handleRedundancyMode();
}

void RedundancySm::handleRedundancyMode() {
  using Mode = AgentRunMode::Mode;
  auto const protocol = in.redundancyStatus->protocol();
  auto const mode = in.redundancyStatus->mode();
  TRACE(8, "redundacy protocol is {} mode is {} and agentRunMode is {}", protocol, mode, in.agentRunMode->mode());
  if (protocol < 3 || (protocol == 3 && mode == 5)) return in.agentRunMode->modeIs(Mode::active);
  if (protocol > 3) return;
  if (!CHECK(mode >= 3, "unexpected redundancy mode {}", mode) || mode != 3) return;
  if (CHECK(!in.agentRunMode->activeOnce(), "unsupported transition from active to standby"))
    in.agentRunMode->modeIs(Mode::standby);
}

void RedundancySm::handleDestruction() {
  TRACE(8, "agentRunMode was {}", in.agentRunMode->mode());
  in.agentRunMode->modeIs(AgentRunMode::Mode::unknown);
}

}  // namespace Arp
