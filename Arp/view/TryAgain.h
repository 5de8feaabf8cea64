// How long what could not start waits until it is tried again.
#pragma once

#include "Kuv/Loop.h"

namespace Arp {
constexpr Kuv::Seconds untilTriedAgain = 5;
}
