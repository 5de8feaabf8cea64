// Reads and writes the kernel's neighbour settings.
//
// They are text files under /proc/sys/net, one for each address family, device and setting. The functions use the
// network namespace that the thread is in. They trace each failure, and the caller decides how to react.
#pragma once

#include "Kovnet/Types.h"

namespace ArpKernel {
using Pelmo::String;

String getProcSysNetNeighPath(Kovnet::AddressFamily af, String const& device, String const& key);
String readProc(String const& path);                      // without the newline; empty if it fails
bool writeProc(String const& path, String const& value);  // false if it fails

}  // namespace ArpKernel
