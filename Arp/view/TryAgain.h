// The time after which a failed start is tried again.
#pragma once

#include "Kuv/Loop.h"

namespace Arp {
constexpr Kuv::Seconds untilTriedAgain = 5;
}
