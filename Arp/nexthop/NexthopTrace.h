// Opens a separate ring file for the next hops, so that their many traces don't displace those of the agent.
#pragma once

#include "Brisktrace/Trace.h"

namespace MonitoredNexthopAgent {

extern Brisktrace::TraceHandle* traceHandle;
inline constinit Pelmo::TraceScope const traceScope("MonitoredNexthop", nullptr, &traceHandle);

void doInit();  // opens the file, unless it is open

}  // namespace MonitoredNexthopAgent
