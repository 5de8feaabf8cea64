// The kernel reports a neighbour: is it one, and where?
//
// The engine decides (processKniEntryAdd), but for neighbours on management interfaces and IPv6 link-local ones, which
// need no route. One that is configured there, and has not had its turn yet, is installed first.
//
// A neighbour that the kernel has lost leaves the table. When it is configured it goes back into the kernel, at once or
// as soon as its interface runs.
#include "Arp/manager/ArpActiveManager.h"

namespace Arp {
using Quarm::Found;

namespace {
bool needsRoute(IpGenAddr const& addr, IntfId intfId) {
  return !Kovnet::MgmtIntfId::isMgmtIntfId(intfId) && !addr.isV6LinkLocal();
}
}  // namespace

void ArpActiveManager::handleKernelNeighbor(IpGenAddr const& addr, IntfId intfId, U32 ifIndex) {
  if (installsFirst(addr, intfId)) return;
  if (!validateKniEntry(addr, intfId, ifIndex)) return;
  if (needsRoute(addr, intfId)) return void(processKniEntryAdd(addr, intfId));
  announceAgain(addr, intfId);
  if (quarmedArpEntryIs(addr, intfId) && addr.isV6LinkLocal())
    active.dynamicLinkLocalsPerIntf->linkLocalsPerIntfIs(intfId)->linkLocalIs(addr);
}

// The agent before this one may have ended between a neighbour and its host route.
void ArpActiveManager::announceAgain(IpGenAddr const& addr, IntfId intfId) {
  if (quarmEntries().has({common.vrfId, addr, intfId})) announce(addr, intfId);
}

bool ArpActiveManager::installsFirst(IpGenAddr const& addr, IntfId intfId) {
  if (!isConfiguredPermanent(addr, intfId) || permanentStatusHas({addr, intfId})) return false;
  if (!shouldKeepStaticOnInterface(addr, intfId)) return false;
  installStatic(*permanentConfig(addr, intfId), intfId);
  return true;
}

bool ArpActiveManager::processKniEntryDelete(IpGenAddr const& addr, IntfId intfId) {
  TRACE(8, "vrf {} neighbor {} on {} managerAf {} is removed", vrfName(), addr, intfId, managerAf());
  pendingCodef()->delPendingNeighbor(addr, intfId);
  auto const gone = quarmEntries().get({common.vrfId, addr, intfId});
  withdraw(addr, intfId);
  if (maybeAddBackStaticNeighbor(addr, intfId)) return true;
  // A writer's learned neighbour that was not the published one is still on its way into the kernel.
  auto const entry = inputStatusEntry(addr, intfId);
  bool const comes = entry && entry->type == ArpType::dynamic() && (gone.isStatic || gone.source != entry->source);
  if (!comes) deleteInputStatusEntry(addr, intfId);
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

// It depends on the neighbour alone, so that a host route goes from where it was made.
IpGenPrefix ArpActiveManager::attachedPrefix(IpGenAddr const& addr, IntfId intfId) const {
  return needsRoute(addr, intfId) ? getLongestMatch(addr) : Ipv4::noRoute();
}

// A route may have several interfaces. The neighbour is asked for on those where nobody knows it yet.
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
