// The toggles that change how the whole agent works, from the file "Arp.json"; on when nothing else is said.
#pragma once

namespace Arp {
// Which neighbour engine serves every VRF: the status managers (on) or the adjacency managers. Read once a process.
bool toggleArpFibRefactorEnabled();
// Whether hosts are told when an interface has another MAC.
bool toggleArpGratuitousNeighborResolutionEnabled();
// Whether interfaces may have their neighbours probed whenever their time is up, whatever the kernel knows of them.
bool toggleForcedPeriodicArpRefreshEnabled();
}  // namespace Arp
