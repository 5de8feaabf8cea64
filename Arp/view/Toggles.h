// The toggles that change how the whole agent works, from the file "Arp.json". All of them are on by default. Each one
// is read once per process.
#pragma once

#include <vector>

#include "Pelmo/Pelmo.h"

namespace Arp {
// Selects the neighbour engine for all VRFs: ArpStatusManager if it is on, ArpManager if it is off.
bool toggleArpFibRefactorEnabled();
// Whether an interface's addresses are announced when its MAC changes.
bool toggleArpGratuitousNeighborResolutionEnabled();
// Whether an interface can be configured to probe its neighbours at every timeout, even those that were reachable a
// short time ago.
bool toggleForcedPeriodicArpRefreshEnabled();
// Describes the mistakes in the file, for example unknown toggles, with one line for each.
std::vector<Pelmo::String> toggleMistakes();
}  // namespace Arp
