// Handles the neighbours that the kernel reports as added, changed or removed.
//
// For most neighbours, the engine decides whether they are published (processKniEntryAdd). Neighbours on management
// interfaces, and IPv6 link-local ones, need no route and are published directly. If a neighbour is configured on this
// interface but not installed yet, the configured entry is installed first.
//
// A neighbour that the kernel has removed is withdrawn from the neighbour table. If it is configured, it is added to
// the kernel again, immediately or as soon as its interface is running.
#include "Arp/manager/ArpActiveManager.h"

namespace Arp {
using Quarm::Found;

namespace {
bool needsRoute(IpGenAddr const& addr, IntfId intfId) {
  return !Kovnet::MgmtIntfId::isMgmtIntfId(intfId) && !addr.isV6LinkLocal();
}
}  // namespace

void ArpActiveManager::handleKernelNeighbor(IpGenAddr const& addr, IntfId intfId, U32 ifIndex) {
  if (installIfMissing(addr, intfId)) return;
  if (!validateKniEntry(addr, intfId, ifIndex)) return;
  if (needsRoute(addr, intfId)) return void(processKniEntryAdd(addr, intfId));
  announceAgain(addr, intfId);
  if (quarmedArpEntryIs(addr, intfId) && addr.isV6LinkLocal())
    active.dynamicLinkLocalsPerIntf->linkLocalsPerIntfIs(intfId)->linkLocalIs(addr);
}

// An earlier agent may have ended after it published the neighbour, and before it wrote the host route.
void ArpActiveManager::announceAgain(IpGenAddr const& addr, IntfId intfId) {
  if (quarmEntries().has({common.vrfId, addr, intfId})) announce(addr, intfId);
}

bool ArpActiveManager::installIfMissing(IpGenAddr const& addr, IntfId intfId) {
  if (!isConfiguredPermanent(addr, intfId) || permanentStatusHas({addr, intfId})) return false;
  if (!shouldKeepStaticOnInterface(addr, intfId)) return false;
  installStatic(*permanentConfig(addr, intfId), intfId);
  return true;
}

bool ArpActiveManager::processKniEntryDelete(IpGenAddr const& addr, IntfId intfId) {
  TRACE(8, "vrf {} neighbor {} on {} managerAf {} is removed", vrfName(), addr, intfId, managerAf());
  pendingCodef()->delPendingNeighbor(addr, intfId);
  auto const published = quarmEntries().get({common.vrfId, addr, intfId});
  withdraw(addr, intfId);
  if (maybeAddBackStaticNeighbor(addr, intfId)) return true;
  // If a learned neighbour in the input status differs from the published one, it is still being added to the kernel.
  auto const entry = inputStatusEntry(addr, intfId);
  bool const isBeingAdded =
      entry && entry->type == ArpType::dynamic() && (published.isStatic || published.source != entry->source);
  if (!isBeingAdded) deleteInputStatusEntry(addr, intfId);
  return true;
}

void ArpActiveManager::withdraw(IpGenAddr const& addr, IntfId intfId) {
  if (addr.isV6LinkLocal()) {
    auto const published = active.dynamicLinkLocalsPerIntf->linkLocalsPerIntf(intfId);
    if (published) published->linkLocalDel(addr);
  } else {
    handleWithdrawn(addr, intfId);
  }
  quarmedArpEntryDel(addr, intfId);
}

// The events for a neighbour that needs no route never name one, even if a route covers its address. So the events that
// add and delete its host route match.
IpGenPrefix ArpActiveManager::attachedPrefix(IpGenAddr const& addr, IntfId intfId) const {
  return needsRoute(addr, intfId) ? getLongestMatch(addr) : Ipv4::noRoute();
}

// A route can have several interfaces. Makes the kernel resolve the neighbour on those where it isn't known yet.
void ArpActiveManager::resolveArpOnInterfaces(Intfs const& intfs, IpGenAddr const& addr) {
  for (auto const intfId : intfs) {
    auto const device = common.deviceIntfStatusDir->intfStatusAndDeviceName(intfId);
    if (!device.intfStatus || permanentStatusHas({addr, intfId})) continue;
    if (entryInKniArpStatus(addr, device.ifIndex) != Found::no) continue;
    TRACE(7, "request kernel to resolve neighbor {} on {} ifIndex {}", addr, intfId, device.ifIndex);
    ipNeighAddBase(device.ifIndex, addr, {}, NeighState::resolve);
  }
}

}  // namespace Arp
