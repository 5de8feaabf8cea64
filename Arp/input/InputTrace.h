// Opens a separate ring file for the input pipeline, so that its many traces don't displace those of the agent.
#pragma once

#include "Brisktrace/Trace.h"

namespace Arp::Input {

extern Brisktrace::TraceHandle* traceHandle;
inline constinit Pelmo::TraceScope const traceScope("ArpInput", nullptr, &traceHandle);

void doInit();                        // opens the file, unless it is open
Brisktrace::TraceHandle* bkHandle();  // null before doInit

}  // namespace Arp::Input
