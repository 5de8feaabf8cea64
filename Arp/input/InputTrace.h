// The input pipeline's own ring file, so that its many messages do not push the agent's out.
#pragma once

#include "Brisktrace/Trace.h"

namespace Arp::Input {

extern Brisktrace::TraceHandle* traceHandle;
inline constinit Pelmo::TraceScope const traceScope("ArpInput", nullptr, &traceHandle);

void doInit();                        // opens it, once
Brisktrace::TraceHandle* bkHandle();  // null before

}  // namespace Arp::Input
