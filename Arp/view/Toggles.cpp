#include "Arp/view/Toggles.h"

#include "AgentBase/Toggle.h"

namespace Arp {

bool toggleArpFibRefactorEnabled() {
  static Toggle const toggle("ArpFibRefactor", "Arp.json", true);
  return toggle();
}

bool toggleArpGratuitousNeighborResolutionEnabled() {
  static Toggle const toggle("ArpGratuitousNeighborResolution", "Arp.json", true);
  return toggle();
}

bool toggleForcedPeriodicArpRefreshEnabled() {
  static Toggle const toggle("ForcedPeriodicArpRefresh", "Arp.json", true);
  return toggle();
}

}  // namespace Arp
