// IPv6 link-local neighbours belong to an interface, not to a route.
//
// The kernel's are published like those of a management interface. A configured one is to be in the kernel while its
// interface has an IPv6 status in the VRF, that is, addresses. It may be configured long before that, so the configured
// ones are kept by interface, and are looked at when the status comes and when it goes.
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
    if ((isPermanent(now) || learnedLinkLocalWaits()) && !ipIntfHas(intfId))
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
