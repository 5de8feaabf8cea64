#include "Arp/kernel/ProcSys.h"

#include <fcntl.h>
#include <unistd.h>

#include <cstring>

#include "Brisktrace/Trace.h"
#include "Kovkit/ProcSys.h"
#include "Kovnet/NetNs.h"

namespace ArpKernel {

namespace {
constinit Pelmo::TraceScope const traceScope{"ArpKernel", ""};
}  // namespace

String getProcSysNetNeighPath(Kovnet::AddressFamily af, String const& device, String const& key) {
  return Kuv::format("/proc/sys/net/{}/neigh/{}/{}", af == Kovnet::ipv4() ? "ipv4" : "ipv6", device, key);
}

String readProc(String const& path) {
  REQUIRE(!path.empty());
  TRACE(8, "{}", path);
  Kovnet::Descriptor const file(open(path.c_str(), O_RDONLY | O_CLOEXEC));
  if (!file) {
    TRACE(0, "error in open for path {} {}: {}", path, errno, std::strerror(errno));
    return {};
  }
  char text[32];
  auto const size = read(file.get(), text, sizeof text);
  if (size < 0) TRACE(0, "error in read from path {} {}: {}", path, errno, std::strerror(errno));
  return size > 0 ? String(text, size - 1) : String();
}

bool writeProc(String const& path, String const& value) {
  TRACE(8, "{} {}", path, value);
  return Kovkit::writeProcSys(path.c_str(), value.c_str());
}

}  // namespace ArpKernel
