// The toggles that change how the whole agent works, from the file "Arp.json"; on when nothing else is said.
#pragma once

#include <vector>

#include "Pelmo/Pelmo.h"

namespace Arp {
// Which neighbour engine serves every VRF: the status managers (on) or the adjacency managers. Read once a process.
bool toggleArpFibRefactorEnabled();
// Whether hosts are told when an interface has another MAC.
bool toggleArpGratuitousNeighborResolutionEnabled();
// Whether interfaces may have their neighbours probed whenever their time is up, whatever the kernel knows of them.
bool toggleForcedPeriodicArpRefreshEnabled();
// What stands in the file and changes nothing: a line for each mistake.
std::vector<Pelmo::String> toggleMistakes();
}  // namespace Arp
