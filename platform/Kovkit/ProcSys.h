// Writes kernel settings under /proc/sys.
//
// The text is written as it is, in one call, and the kernel uses the value when the function returns. Returns true if
// the whole text was written, otherwise writes a trace and returns false. A missing file is normal: the kernel and the
// namespace determine which settings exist.
#pragma once

namespace Kovkit {

bool writeProcSys(char const* path, char const* value);
bool writeProcSysInNetNs(char const* path, char const* value, char const* netNs);

}  // namespace Kovkit
