// Locks a table, so that only one process writes it.
//
// All users may read the tables, and a process that can open a file can also lock it. So the locks are not on the
// tables, but on a separate file in their directory, which only its owner can open. Each table name has its own byte
// there. So a table stays locked when its file is replaced by another one with the same name.
//
// The lock is held by a memory mapping of that file. So it needs no open descriptor, it is released when the process
// ends, for whatever reason, and a forked child does not inherit it.
#pragma once

#include <memory>

#include "Pelmo/Pelmo.h"

namespace Quarm {

class WriteLock {
 public:
  static constexpr char const* file = ".write-locks";  // no table has this name
  WriteLock() = default;
  explicit WriteLock(Pelmo::String const& path);  // throws Kuv::Errno; EWOULDBLOCK: another process has the lock
  explicit operator bool() const { return held_ != nullptr; }

 private:
  struct Unmap {
    void operator()(void* memory) const;
  };
  std::unique_ptr<void, Unmap> held_;
};

}  // namespace Quarm
