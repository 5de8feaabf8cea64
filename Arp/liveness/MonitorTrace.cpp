/*
 * Creates the monitors' trace handle from a ring file; while it is null, doInit tries again.
 */
#include "Arp/liveness/MonitorTrace.h"

#include "Arp/view/RingFile.h"

namespace ArpMonitor {

Brisktrace::TraceHandle* traceHandle = nullptr;

void doInit() {
  if (traceHandle) return;
  Brisktrace::SizeSpec sizes;
  sizes.fill(128);
  traceHandle = Brisktrace::initialize_handle(Arp::ringFile("ArpMonitor"), sizes);
}

}  // namespace ArpMonitor
