// The host's start is a boot of the switch, but the kernel has lived on: what an earlier run has left in it goes.
#pragma once

#include "Model/Ip.h"

// Deletes the permanent neighbours on the ports of all VRFs: only the state of the earlier run told which of them are
// still wanted. On other devices they stay.
void deletePermanentNeighbors(Ip::AllVrfStatusLocal const& vrfs);
