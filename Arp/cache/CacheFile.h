// Reads a neighbour cache file, one line at a time:
//
//   Version 3.0
//   Ethernet1 10.0.1.2 02:00:00:00:00:09
//   # a comment; the MAC may be missing
//
// The file's name comes from other agents, and the file may contain anything. So only regular files are opened, and no
// symbolic links. The length of a line is limited; the rest of a longer line is read as the next line. A line with an
// address or MAC that no neighbour can have is skipped. Reading ends at the end of the file, at a line that can't be
// parsed, at an unknown version, after 30 seconds, or after more lines than there can be neighbours. The neighbours
// read so far are used in any case. Except at the end of the file, a trace reports where reading stopped.
#pragma once

#include <cstdio>
#include <memory>

#include "Brisktrace/Trace.h"
#include "Kovnet/Types.h"
#include "Kuv/Loop.h"

namespace ArpRestore {
inline constinit Pelmo::TraceScope const traceScope{"ArpRestore"};

class CacheFile {
 public:
  static constexpr unsigned mostLines = 500'000;
  explicit CacheFile(Pelmo::String const& path);  // throws Kuv::Errno
  struct Neighbor {
    Kovnet::IntfId intfId;
    Kovnet::IpGenAddr addr;
    Kovnet::EthAddr mac;  // zero if the file has none
  };
  enum class Line { neighbor, other, end };
  Line read(Neighbor& neighbor);

 private:
  Pelmo::String const path_;
  std::unique_ptr<std::FILE, int (*)(std::FILE*)> const file_;
  unsigned line_ = 0;
  Kuv::Seconds const deadline_ = Kuv::System::currentTime() + 30;
};

}  // namespace ArpRestore
