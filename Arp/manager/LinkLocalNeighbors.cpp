// Handles IPv6 link-local neighbours, which belong to an interface, not to a route.
//
// Those that the kernel reports are published without a route, like neighbours on management interfaces. A configured
// one is installed in the kernel while its interface has an IPv6 status in the VRF, that is, while it has IPv6
// addresses. It can be configured long before that. So the manager keeps a list of the configured ones for each
// interface, and settles them when the status is added or removed.
#include "Arp/manager/ArpActiveManager.h"

namespace Arp {
namespace {
using Entry = Kuv::Optional<InputConfigEntry>;
bool isPermanent(Entry const& entry) { return entry && entry->type != ArpType::dynamic(); }
}  // namespace

void ArpActiveManager::processV6LinkLocalConfig(InputConfigKey const& key, Entry const& old, Entry const& now) {
  auto const& [addr, intfId] = key;
  auto& configured = *active.staticLinkLocalsPerIntf;
  if (isPermanent(now)) {
    TRACE(8, "tracking link-local {}", key);
    configured.linkLocalsPerIntfIs(intfId)->linkLocalIs(addr);
  }
  if (now) {
    if ((isPermanent(now) || learnedLinkLocalNeedsIntf()) && !ipIntfHas(intfId))
      return TRACE(8, "{} has no IPv6 status yet", intfId);
    return isPermanent(now) ? installStatic(*now, intfId) : setInputStatusForDynamic(*now);
  }

  TRACE(8, "no longer tracking link-local {}", key);
  if (auto const onIntf = configured.linkLocalsPerIntf(intfId)) {
    onIntf->linkLocalDel(addr);
    if (onIntf->linkLocal().empty()) configured.linkLocalsPerIntfDel(intfId);
  }
  bool const held =
      permanentStatusHas({addr, intfId}) || entryInKniArpStatus(addr, intfIdToIfIndex(intfId)) == Quarm::Found::yes;
  deleteInputStatusEntry(addr, intfId);
  if (isPermanent(old) && held) deletePermanentFromKernel(addr, intfId);
}

void ArpActiveManager::handleIp6IntfStatus(IntfId intfId) {
  TRACE(8, "vrf {} on {}", vrfName(), intfId);
  if (ipIntfHas(intfId)) {
    active.dynamicLinkLocalsPerIntf->linkLocalsPerIntfIs(intfId);
  } else {
    active.dynamicLinkLocalsPerIntf->linkLocalsPerIntfDel(intfId);
  }
  processStaticLinkLocalNeighborAdd(intfId);
}

void ArpActiveManager::processStaticLinkLocalNeighborAdd(IntfId intfId) {
  auto const configured = active.staticLinkLocalsPerIntf->linkLocalsPerIntf(intfId);
  if (!configured) return;
  for (auto const& addr : configured->linkLocal()) settleStatic(addr, intfId, ipIntfHas(intfId));
}

}  // namespace Arp
