#include "Arp/kernel/ProcSys.h"

#include <fcntl.h>
#include <unistd.h>

#include <cstring>

#include "Brisktrace/Trace.h"
#include "Kovnet/NetNs.h"

namespace ArpKernel {

namespace {
constinit Pelmo::TraceScope const traceScope{"ArpKernel", ""};

int level() { return errno == ENOENT ? 1 : 0; }  // devices go and are renamed at any moment

Kovnet::Descriptor openAt(String const& path, int flags) {
  Kovnet::Descriptor file(open(path.c_str(), flags | O_CLOEXEC));
  if (!file) TRACE(level(), "error in open for path {} {}: {}", path, errno, std::strerror(errno));
  return file;
}
}  // namespace

String getProcSysNetNeighPath(Kovnet::AddressFamily af, String const& device, String const& key) {
  return Kuv::format("/proc/sys/net/{}/neigh/{}/{}", af == Kovnet::ipv4() ? "ipv4" : "ipv6", device, key);
}

String readProc(String const& path) {
  REQUIRE(!path.empty());
  TRACE(8, "{}", path);
  auto const file = openAt(path, O_RDONLY);
  if (!file) return {};
  char text[32];
  auto const size = read(file.get(), text, sizeof text);
  if (size < 0) TRACE(0, "error in read from path {} {}: {}", path, errno, std::strerror(errno));
  return size > 0 ? String(text, size - 1) : String();
}

bool writeProc(String const& path, String const& value) {
  TRACE(8, "{} {}", path, value);
  auto const file = openAt(path, O_WRONLY);
  if (!file) return false;
  errno = 0;
  auto const length = static_cast<ssize_t>(std::strlen(value.c_str()));
  if (length > 0 && write(file.get(), value.c_str(), length) == length) return true;
  TRACE(level(), "error in write to path {} {}: {}", path, errno, std::strerror(errno));
  return false;
}

}  // namespace ArpKernel
