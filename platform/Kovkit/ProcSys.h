// Kernel settings under /proc/sys.
//
// The text is written as it is, in one call; the value is in the kernel when the function returns. True when all of it
// was written, else false, with a trace. A missing file is ordinary: which settings exist depends on the kernel and the
// namespace.
#pragma once

namespace Kovkit {

bool writeProcSys(char const* path, char const* value);
bool writeProcSysInNetNs(char const* path, char const* value, char const* netNs);

}  // namespace Kovkit
