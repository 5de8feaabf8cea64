// The right to write a table, which one process has.
//
// Everybody may read the tables, and whoever can open a file can lock it. So the locks are on a file beside the tables
// that only its owner can open, where each name has a byte of its own. A table keeps its lock while another file takes
// its name.
//
// A mapping holds the lock. So it takes no descriptor, it ends with the process, however that comes, and a forked child
// does not keep it.
#pragma once

#include <memory>

#include "Pelmo/Pelmo.h"

namespace Quarm {

class WriteLock {
 public:
  static constexpr char const* file = ".write-locks";  // no table has this name
  WriteLock() = default;
  explicit WriteLock(Pelmo::String const& path);  // throws Kuv::Errno, EWOULDBLOCK when another process has it
  explicit operator bool() const { return held_ != nullptr; }

 private:
  struct Unmap {
    void operator()(void* memory) const;
  };
  std::unique_ptr<void, Unmap> held_;
};

}  // namespace Quarm
