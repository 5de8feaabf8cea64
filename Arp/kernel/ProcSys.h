// Neighbour settings of the kernel.
//
// They are text files under /proc/sys/net, one for each family, device and setting. Reading and writing goes to the
// network namespace that the thread is in. A failure is traced; what it means is the caller's to decide.
#pragma once

#include "Kovnet/Types.h"

namespace ArpKernel {
using Pelmo::String;

String getProcSysNetNeighPath(Kovnet::AddressFamily af, String const& device, String const& key);
String readProc(String const& path);                      // without the line's end; empty after a failure
bool writeProc(String const& path, String const& value);  // true: all of it was written

}  // namespace ArpKernel
