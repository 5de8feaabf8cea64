// Reads a neighbour cache file, one line at a time:
//
//   Version 3.0
//   Ethernet1 10.0.1.2 02:00:00:00:00:09
//   # a comment; the MAC may be missing
//
// The file's name comes from other agents, and anything may stand in it. So only a regular file is opened, never
// through a link, and a line has a fixed size: what is longer goes on as the next line. What no neighbour can have is
// passed over. The reading ends with the file, at a line that cannot be understood, at another version, after 30
// seconds, or after as many lines as there can hardly be neighbours; what was read until then counts, and the operator
// is told that there was more.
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
    Kovnet::EthAddr mac;  // may be absent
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
