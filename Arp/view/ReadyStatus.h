// A step of the agent's start on which other steps depend, for example that the input pipeline has caught up.
//
// The part of the agent that completes the step sets the flag. The parts that wait for the step watch the flag.
#pragma once

#include "Kuv/Entity.h"

namespace Arp {

struct ReadyStatus : Kuv::Entity {
  KUV_ATTRIBUTE(bool, ready)
};

}  // namespace Arp
