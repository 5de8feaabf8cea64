/*
 * One table defines the toggles; the accessors call its entries, and the check for mistakes gets
 * the same table, so it knows exactly the names used here.
 */
#include "Arp/view/Toggles.h"

#include "AgentBase/Toggle.h"

namespace Arp {
namespace {
constexpr char const* file = "Arp.json";
Toggle const toggles[] = {{"ArpFibRefactor", file, true},
                          {"ArpGratuitousNeighborResolution", file, true},
                          {"ForcedPeriodicArpRefresh", file, true}};
// Names are bound by position, so they must follow the order of the rows: swapping two rows alone
// would swap two toggles.
auto const& [fibRefactor, gratuitousNeighborResolution, forcedPeriodicRefresh] = toggles;
}  // namespace

bool toggleArpFibRefactorEnabled() { return fibRefactor(); }
bool toggleArpGratuitousNeighborResolutionEnabled() { return gratuitousNeighborResolution(); }
bool toggleForcedPeriodicArpRefreshEnabled() { return forcedPeriodicRefresh(); }
std::vector<Pelmo::String> toggleMistakes() { return ::toggleMistakes(file, toggles); }

}  // namespace Arp
