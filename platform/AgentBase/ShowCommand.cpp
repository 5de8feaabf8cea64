#include "AgentBase/ShowCommand.h"

#include "AgentBase/AgentBase.h"

namespace Agent {

void AgentCommandRequestDirSm::agentCommandCallbackWithHeartbeatIs(Ptr<AsynchShowCommandCallback> callback) {
  callbacks_[callback->command()] = callback;
}

void AgentCommandRequestDirSm::agentCommandCallbackDelAll() { callbacks_.clear(); }

String AgentCommandRequestDirSm::run(String const& command, String const& parameters) {
  auto const registry = boost::dynamic_pointer_cast<AgentLib::ShowDebug>(
      AgentBase::Services::current().stateDatabase->getEntity("agent/debug/registry/Arp"));
  auto const known = callbacks_.find(command);
  if (!registry || !registry->commandTypeHas(command) || known == callbacks_.end()) return {};
  auto const callback = known->second;
  auto const instance = callback->createInstanceSm(Pelmo::make<AgentCommandCallbackParams>(parameters));
  if (!instance) return {};
  while (instance->produceOutput()) continue;
  return std::move(instance->buffer()->text);
}

Ptr<AgentCommandRequestDirSm> agentCommandRequestDirSm() {
  static auto const directory = Pelmo::make<AgentCommandRequestDirSm>();
  return directory;
}

}  // namespace Agent
