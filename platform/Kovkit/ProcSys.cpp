#include "Kovkit/ProcSys.h"

#include <fcntl.h>
#include <unistd.h>

#include <cerrno>
#include <cstring>

#include "Brisktrace/Trace.h"
#include "Kovnet/NetNs.h"
#include "Kuv/Value.h"

namespace Kovkit {

bool writeProcSys(char const* path, char const* value) {
  int const file = open(path, O_WRONLY | O_TRUNC | O_CLOEXEC);
  auto const size = static_cast<ssize_t>(std::strlen(value));
  errno = file < 0 ? errno : 0;
  bool const written = file >= 0 && write(file, value, size) == size;
  if (!written) TRACE(1, "{}: {} not written, errno {}: {}", path, value, errno, std::strerror(errno));
  if (file >= 0) close(file);
  return written;
}

bool writeProcSysInNetNs(char const* path, char const* value, char const* netNs) {
  Kovnet::InNetNs const inside(netNs);
  if (inside) return writeProcSys(path, value);
  TRACE(1, "{}: no way into namespace {}, errno {}: {}", path, netNs, errno, std::strerror(errno));
  return false;
}

}  // namespace Kovkit
