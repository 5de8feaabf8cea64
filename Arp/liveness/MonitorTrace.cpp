#include "Arp/liveness/MonitorTrace.h"

#include <cstdlib>

namespace ArpMonitor {

Brisktrace::TraceHandle* traceHandle = nullptr;

void doInit() {
  if (traceHandle) return;
  Brisktrace::SizeSpec sizes;
  sizes.fill(128);
  traceHandle =
      Brisktrace::initialize_handle(std::getenv("BRISKTRACEDIR") ? "ArpMonitor.bk" : "ArpMonitor-%d.bk", sizes);
}

}  // namespace ArpMonitor
