// A step of the agent's start that others wait for: the input pipeline has caught up, the agent has started, ...
//
// The flag is raised once, by whoever does the step, and watched by whoever comes next.
#pragma once

#include "Kuv/Entity.h"

namespace Arp {

struct ReadyStatus : Kuv::Entity {
  KUV_ATTRIBUTE(bool, ready)
};

}  // namespace Arp
