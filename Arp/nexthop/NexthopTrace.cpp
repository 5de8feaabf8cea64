#include "Arp/nexthop/NexthopTrace.h"

#include <cstdlib>

namespace MonitoredNexthopAgent {

Brisktrace::TraceHandle* traceHandle = nullptr;

void doInit() {
  if (traceHandle) return;
  char const* const file = std::getenv("BRISKTRACEDIR") ? "ArpMonitoredNexthop.bk" : "ArpMonitoredNexthop-%d.bk";
  traceHandle = Brisktrace::initialize_handle(file, {1, 128, 1, 128, 1, 1, 1, 1, 512, 512});
}

Brisktrace::TraceHandle* bkHandle() { return traceHandle; }

}  // namespace MonitoredNexthopAgent
