// The monitors' own ring file: it tells months later why a neighbour was given up.
#pragma once

#include "Brisktrace/Trace.h"

namespace ArpMonitor {

extern Brisktrace::TraceHandle* traceHandle;
inline constinit Pelmo::TraceScope const traceScope("ArpMonitor", nullptr, &traceHandle);

void doInit();  // opens it, once

}  // namespace ArpMonitor
