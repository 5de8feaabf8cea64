#include "Arp/agent/RedundancySm.h"

namespace Arp {

namespace {
char const* const requesterName = "RedSup";
}

RedundancySm::RedundancySm(Inputs inputs) : in(std::move(inputs)) { follow(); }

void RedundancySm::inputsIs(Inputs inputs) {
  if (inputs == in) return;
  unwatch(in.redundancyStatus);
  unwatch(in.fileReplicationStatus);
  unwatch(in.fileReplicationStatus->requester(requesterName));
  in = std::move(inputs);
  follow();
}

void RedundancySm::follow() {
  watch(in.redundancyStatus, &Redundancy::RedundancyStatus::modeChanged, &RedundancySm::handleRedundancyMode);
  watch(in.fileReplicationStatus, &FileReplication::Status::requesterChanged, &RedundancySm::handleRequester);
  handleRequester(requesterName, nullptr);
  handleRedundancyMode();
}

void RedundancySm::handleRequester(Kuv::String const& name, Kuv::Ptr<FileReplication::RequesterStatus> const& old) {
  if (name != requesterName) return;
  unwatch(old);
  watch(in.fileReplicationStatus->requester(name), &FileReplication::RequesterStatus::fileChanged,
        &RedundancySm::handleArpReplication);
  handleArpReplication();
}

void RedundancySm::handleArpReplication() {
  auto const requester = in.fileReplicationStatus->requester(requesterName);
  auto const file = requester ? requester->file(in.cacheFileLocation) : nullptr;
  TRACE(3, "run mode is {}, file exists is {}", in.agentRunMode->mode(), file != nullptr);
  if (file && in.agentRunMode->isStandby()) {
    arpSsoFileRestoreSmIs({in.arpFileConfig, in.cacheFileName, file});
  } else {
    arpSsoFileRestoreSmDel();
  }
}

void RedundancySm::handleRedundancyMode() {
  updateRunMode();
  handleArpReplication();
}

void RedundancySm::updateRunMode() {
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
