// The next hops' own ring file, so that their many messages do not push the agent's out.
#pragma once

#include "Brisktrace/Trace.h"

namespace MonitoredNexthopAgent {

extern Brisktrace::TraceHandle* traceHandle;
inline constinit Pelmo::TraceScope const traceScope("MonitoredNexthop", nullptr, &traceHandle);

void doInit();  // opens it, once

}  // namespace MonitoredNexthopAgent
