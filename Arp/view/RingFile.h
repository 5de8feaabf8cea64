// The name of a ring file: those of several agents stand beside each other, unless a folder was set for this one.
#pragma once

#include <cstdlib>

#include "Pelmo/Pelmo.h"

namespace Arp {

inline Pelmo::String ringFile(Pelmo::String const& name) {
  return name + (std::getenv("BRISKTRACEDIR") ? "" : "-%d") + ".bk";
}

}  // namespace Arp
