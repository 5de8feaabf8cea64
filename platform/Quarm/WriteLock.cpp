/*
 * Takes a lock on one byte of the lock file and keeps it through a mapping, which holds the open
 * file description, and so the lock, after the descriptor is closed.
 */
#include "Quarm/WriteLock.h"

#include <fcntl.h>
#include <sys/mman.h>

#include "Pelmo/Descriptor.h"
#include "Quarm/BlockFile.h"

namespace Quarm {

// Without a slash, npos + 1 is 0 and the whole path is the name. The shift keeps the offset from
// becoming negative.
WriteLock::WriteLock(Pelmo::String const& path) {
  auto const name = path.rfind('/') + 1;
  auto const locks = path.substr(0, name) + file;
  Descriptor const opened(open(locks.c_str(), O_RDWR | O_CREAT | O_CLOEXEC, 0600));
  if (!opened) throw Kuv::Errno(errno, "open " + locks);
  struct flock byte {};
  byte.l_type = F_WRLCK;
  byte.l_start = static_cast<off_t>(hashOf(Bytes(path).substr(name)) >> 1);
  byte.l_len = 1;
  if (fcntl(opened.get(), F_OFD_SETLK, &byte) < 0) throw Kuv::Errno(errno, "lock " + path);
  auto* const memory = mmap(nullptr, 1, PROT_NONE, MAP_SHARED, opened.get(), 0);
  if (memory == MAP_FAILED) throw Kuv::Errno(errno, "mmap " + locks);
  held_.reset(memory);
  madvise(memory, 1, MADV_DONTFORK);
}

void WriteLock::Unmap::operator()(void* memory) const { munmap(memory, 1); }

}  // namespace Quarm
