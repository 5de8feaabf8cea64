/*
 * Closes a descriptor that is still owned, and restores errno so that cleanup can't hide an
 * earlier error.
 */
#include "Pelmo/Descriptor.h"

#include <unistd.h>

#include <cerrno>

namespace Pelmo {

Descriptor::~Descriptor() {
  if (descriptor_ < 0) return;
  int const error = errno;
  close(descriptor_);
  errno = error;
}

}  // namespace Pelmo
