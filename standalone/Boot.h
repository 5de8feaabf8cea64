// Cleans up the kernel when the program starts. For the agent, each start is a boot of the switch. But the kernel has
// kept running, and still has neighbours of an earlier run.
#pragma once

#include "Model/Ip.h"

// Deletes all permanent neighbours on the ports of all VRFs, because it is no longer known which of them are still
// wanted. Permanent neighbours on other devices stay.
void deletePermanentNeighbors(Ip::AllVrfStatusLocal const& vrfs);
