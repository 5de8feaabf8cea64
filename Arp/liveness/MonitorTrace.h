// The monitors' own trace file. Other traces can't overwrite it, so it still shows months later why a neighbour was
// deleted.
#pragma once

#include "Brisktrace/Trace.h"

namespace ArpMonitor {

extern Brisktrace::TraceHandle* traceHandle;
inline constinit Pelmo::TraceScope const traceScope("ArpMonitor", nullptr, &traceHandle);

void doInit();  // opens the file; further calls do nothing

}  // namespace ArpMonitor
