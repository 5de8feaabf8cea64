/*
 * Writes a value to a settings file and reports a failure as a trace with the errno of the failed
 * call. For another namespace, a guard object enters it first and lives until the write is over.
 */
#include "Kovkit/ProcSys.h"

#include <fcntl.h>
#include <unistd.h>

#include <cerrno>
#include <cstring>

#include "Brisktrace/Trace.h"
#include "Kovnet/NetNs.h"
#include "Kuv/Value.h"

namespace Kovkit {

namespace {
bool failed(char const* what, char const* path) {
  int const level = errno == ENOENT ? 1 : 0;  // normal: devices are removed and renamed at any time
  TRACE(level, "error in {} path {} {}: {}", what, path, errno, std::strerror(errno));
  return false;
}
}  // namespace

bool writeProcSys(char const* path, char const* value) {
  Kovnet::Descriptor const file(open(path, O_WRONLY | O_TRUNC | O_CLOEXEC));
  if (!file) return failed("open for", path);
  auto const size = static_cast<ssize_t>(std::strlen(value));
  // A short write, or an empty value that isn't written at all, sets no errno. Without the reset,
  // the trace could show an older error.
  errno = 0;
  return (size > 0 && write(file.get(), value, size) == size) || failed("write to", path);
}

bool writeProcSysInNetNs(char const* path, char const* value, char const* netNs) {
  Kovnet::InNetNs const inside(netNs);
  if (inside) return writeProcSys(path, value);
  TRACE(1, "{}: cannot enter namespace {}, errno {}: {}", path, netNs, errno, std::strerror(errno));
  return false;
}

}  // namespace Kovkit
