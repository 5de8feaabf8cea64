// Declares the member names that the state machines of the input pipeline use in their paths (Kovx/Paths.h).
#pragma once

#include "Kovx/Paths.h"

namespace Arp::Input::Members {
KOVX_MEMBER(address)
KOVX_MEMBER(afEntry)
KOVX_MEMBER(blockedEntry)
KOVX_MEMBER(interface)
KOVX_MEMBER(intfs)
KOVX_MEMBER(intfStatus)
KOVX_MEMBER(ipv4)
KOVX_MEMBER(ipv6)
KOVX_MEMBER(priorityInterface)
KOVX_MEMBER(source)
KOVX_MEMBER(v4Neighbor)
KOVX_MEMBER(v6Neighbor)
KOVX_MEMBER(vrf)
}  // namespace Arp::Input::Members
