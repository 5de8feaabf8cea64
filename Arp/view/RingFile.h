// The name of a ring file for the debug trace. It contains the process id, because several agents write to the same
// folder. A folder that is set by BRISKTRACEDIR belongs to this agent alone, so the id isn't needed there.
#pragma once

#include <cstdlib>

#include "Pelmo/Pelmo.h"

namespace Arp {

inline Pelmo::String ringFile(Pelmo::String const& name) {
  return name + (std::getenv("BRISKTRACEDIR") ? "" : "-%d") + ".bk";
}

}  // namespace Arp
