/*
 * Turns readiness flags into two calls to the agent: handleRedundancyStatus() to build, and
 * handleVrfReady() to look at one VRF. The constructor registers the watches and then runs
 * handlers itself, so that state which was reached earlier counts too. Handlers can run repeatedly
 * and in varying order, so they read the current flags instead of relying on what triggered them.
 */
#include "Arp/agent/ArpAgentSm.h"

#include "Arp/agent/ArpAgent.h"
#include "Arp/agent/ShowAgentDebug.h"

namespace Arp {

ArpAgentSm::ArpAgentSm(Inputs inputs) : in(std::move(inputs)) {
  watch(asyncReadyStatus(), &ReadyStatus::readyChanged, &ArpAgentSm::handleAsyncReadyStatus);
  watch(in.inputReadyStatus, &ReadyStatus::readyChanged, &ArpAgentSm::handleAllAsyncStartupReadyStatuses);
  watch(in.agentRunMode, &AgentRunMode::modeChanged, &ArpAgentSm::handleAgentRunMode);
  watch(in.redundancyStatus, &Redundancy::RedundancyStatus::modeChanged, &ArpAgentSm::handleRedundancyMode);
  watch(in.fibReadyStatus, &FibReadyStatus::vrfChanged, &ArpAgentSm::handleFibReadyAndTrieReadyForVrf);
  watch(in.connTrieReadyStatus, &TrieReadyStatus::triesPerVrfChanged, &ArpAgentSm::handleTrieContext);
  watch(in.arpConfig, &Config::arpRefreshMaxNetlinksPerSecChanged, &ArpAgentSm::handleArpRefreshMaxNetlinksPerSec);
  handleArpRefreshMaxNetlinksPerSec();
  for (auto const& [vrfName, context] : in.connTrieReadyStatus->triesPerVrf()) handleTrieContext(vrfName, nullptr);
  registerShowCommand();
  // Comes last, because it can already lead to a build if the inputs are ready.
  handleAllAsyncStartupReadyStatuses();
}

void ArpAgentSm::registerShowCommand() {
  auto const anchor = asynchShowCommandAnchorIs();
  ::Agent::agentCommandRequestDirSm()->agentCommandCallbackWithHeartbeatIs(
      Pelmo::make<ShowAgentDebugCallback>(anchor, in.scheduler, in.agent));
  if (in.agentLibShowDebug) in.agentLibShowDebug->commandTypeIs("dumpState");
}

void ArpAgentSm::handleArpRefreshMaxNetlinksPerSec() {
  auto& limit = *in.arpRefreshRateLimit;
  U32 const maximum = in.arpConfig->arpRefreshMaxNetlinksPerSec();
  TRACE(6, "previous limit was {} and new limit is {}", limit.sentRateLimitMax(), maximum);
  limit.sentRateLimitMaxIs(maximum);
}

// ---- what the agent builds

void ArpAgentSm::handleAllAsyncStartupReadyStatuses() {
  TRACE(8, "inputReady is {}", in.inputReadyStatus->ready());
  if (in.inputReadyStatus->ready()) asyncReadyStatus()->readyIs(true);
}

void ArpAgentSm::handleAsyncReadyStatus() {
  TRACE(8, "ready is {}", asyncReadyStatus()->ready());
  handleAgentRunMode();
}

void ArpAgentSm::handleRedundancyMode() {
  if (in.agent->isBuilt()) return;
  in.agent->redundancySm()->handleRedundancyMode();  // it may not have updated the run mode yet
  // The call above can change the run mode, and that may already have started the build.
  if (!in.agent->isBuilt()) handleAgentRunMode();
}

void ArpAgentSm::handleAgentRunMode() {
  TRACE(8, "agentRunMode is {} asyncReadyStatus is {}", in.agentRunMode->mode(), asyncReadyStatus()->ready());
  if (!asyncReadyStatus()->ready() || in.agentRunMode->isUnknown()) return;
  // Withdrawn before the build: after a takeover, the flag is still set from the standby role.
  if (in.agentRunMode->isActive()) in.startupReadyStatus->readyIs(false);
  in.agent->handleRedundancyStatus();
  if (!in.agent->isBuilt()) return;
  if (in.agentRunMode->isStandby()) return in.startupReadyStatus->readyIs(true);

  // The old output state must be released before the next line can replace its owner. On the first
  // pass there is none.
  unwatch(fibReadySm() ? fibReadySm()->outputState() : nullptr);
  fibReadySmIs({.input = in.routingFibReady, .output = in.fibReadyStatus, .control = {}});
  watch(fibReadySm()->outputState(), &Kovx::OutputState::readyChanged, &ArpAgentSm::handleFibReadySmOutputState);
  // The state may already be ready. If fibReadySm was kept, no further change would come to set
  // the startup flag that was cleared above.
  handleFibReadySmOutputState();
}

void ArpAgentSm::handleFibReadySmOutputState() {
  TRACE(8, "ready is {}", fibReadySm()->ready());
  if (fibReadySm()->ready()) in.startupReadyStatus->readyIs(true);
}

// ---- when a VRF may start

// Only watches the flags. A VRF that is being created reads their current values itself.
void ArpAgentSm::handleTrieContext(L3::VrfName const& vrfName, Kuv::Ptr<TrieContext const> const& old) {
  unwatch(old);
  auto const context = in.connTrieReadyStatus->triesPerVrf(vrfName);
  // Captures the name by value, because the watches outlive this call and a reference would
  // dangle.
  auto const look = [this, vrfName] { handleConnTrieReadyStatus(vrfName); };
  watch(context, &TrieContext::v4ReadyChanged, look);
  watch(context, &TrieContext::v6ReadyChanged, look);
}

void ArpAgentSm::handleConnTrieReadyStatus(L3::VrfName const& vrfName) {
  auto const context = in.connTrieReadyStatus->triesPerVrf(vrfName);
  // One family is enough: v4Ready true and v6Ready false passes. Flags that are cleared later have
  // no effect here.
  if (context && (context->v4Ready() || context->v6Ready())) handleFibReadyAndTrieReadyForVrf(vrfName);
}

void ArpAgentSm::handleFibReadyAndTrieReadyForVrf(L3::VrfName const& vrfName) {
  bool const ready = in.fibReadyStatus->vrfHas(vrfName);
  TRACE(8, "vrf {} is {}", vrfName, ready ? "FibReady" : "no longer FibReady");
  // A VRF that isn't in fibReady yet is skipped. The agent is told in either case, also when ready
  // is false.
  if (auto const vrf = in.fibReady->vrf(vrfName)) vrf->readyIs(ready);
  in.agent->handleVrfReady(vrfName);
}

}  // namespace Arp
