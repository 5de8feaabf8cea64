#include "Arp/agent/ShowAgentDebug.h"

#include "Arp/agent/ArpAgent.h"
#include "Kovkit/Dump.h"

namespace Arp {

Ptr<::Agent::AsynchShowCommandInstanceSm> ShowAgentDebugCallback::createInstanceSm(
    Ptr<::Agent::AgentCommandCallbackParams> const& parameters) {
  TRACE(8, "params {}", parameters->toStrep());
  return Pelmo::make<ShowAgentDebugSm>(anchor(), scheduler(), parameters, agent_);
}

bool ShowAgentDebugSm::produceOutput() {
  TRACE(8, "");
  Kovkit::DumpContext context(-1, nullptr, 1);
  context.writerIs(cliprint::DumpStateWriterCallback(buffer()));
  context.objDumpGeneric(Ptr<Agent const>(agent_), 0);
  return false;
}

}  // namespace Arp
