#include "Arp/nexthop/NexthopTrace.h"

#include "Arp/view/RingFile.h"

namespace MonitoredNexthopAgent {

Brisktrace::TraceHandle* traceHandle = nullptr;

void doInit() {
  if (traceHandle) return;
  traceHandle =
      Brisktrace::initialize_handle(Arp::ringFile("ArpMonitoredNexthop"), {1, 128, 1, 128, 1, 1, 1, 1, 512, 512});
}

}  // namespace MonitoredNexthopAgent
