// The kernel reports a neighbour: is it one, and where?
//
// It is published when the connected route above its address has its interface. Neighbours on management interfaces and
// IPv6 link-local ones need no route. Any other that the kernel has learned is taken back from the table and waits for
// its route; one that is permanent there is deleted from the kernel, which reports that again. One that is configured
// there, and has not had its turn yet, is installed first.
//
// A neighbour that the kernel has lost leaves the table. When it is configured it goes back into the kernel, at once or
// as soon as its interface runs.
#include "Arp/manager/ArpStatusManager.h"

namespace Arp {
using Quarm::Found;

namespace {
bool needsRoute(IpGenAddr const& addr, IntfId intfId) {
  return !Kovnet::MgmtIntfId::isMgmtIntfId(intfId) && !addr.isV6LinkLocal();
}
}  // namespace

void ArpStatusManagerBase::handleKernelNeighbor(IpGenAddr const& addr, IntfId intfId, U32 ifIndex) {
  if (installsFirst(addr, intfId)) return;
  if (!validateKniEntry(addr, intfId, ifIndex)) return;
  if (needsRoute(addr, intfId)) return void(processKniEntryAdd(addr, intfId));
  if (quarmedArpEntryIs(addr, intfId) && addr.isV6LinkLocal())
    sets_.dynamicLinkLocalsPerIntf->linkLocalsPerIntfIs(intfId)->linkLocalIs(addr);
}

bool ArpStatusManagerBase::installsFirst(IpGenAddr const& addr, IntfId intfId) {
  if (!isConfiguredPermanent(addr, intfId) || permanentStatusHas({addr, intfId})) return false;
  if (!shouldKeepStaticOnInterface(addr, intfId)) return false;
  installStatic(*permanentConfig(addr, intfId), intfId);
  return true;
}

bool ArpStatusManagerBase::processKniEntryAdd(IpGenAddr const& addr, IntfId intfId) {
  if (installsFirst(addr, intfId)) return true;
  auto const prefix = getLongestMatch(addr);
  auto const intfs = buildRouteIntfSet(prefix);
  if (!intfs) return true;  // who knows? It stays as it is
  bool const isStatic = kniStaticEntryHas(addr, intfIdToIfIndex(intfId));
  if (!contains(*intfs, intfId)) {
    TRACE(7, "vrf {} neighbor {} on {} isStatic {} doesn't match any route intfs", vrfName(), addr, intfId, isStatic);
    if (isStatic) {
      withdrawStatic(addr, intfId);
    } else {
      withdraw(addr, intfId);
      pendingCodef()->addPendingNeighbor(addr, intfId);
    }
    return false;
  }

  TRACE(7, "vrf {} neighbor {} on {} found route with matching intf, removing from pending", vrfName(), addr, intfId);
  auto const published = sets_.dynamicNeighborsPerPrefix->prefixesPerVrfIs(prefix);
  published->addrsPerPrefixIs(addr)->intfsPerPrefixIs(intfId);
  if (!quarmedArpEntryIs(addr, intfId)) published->entryDel(addr, intfId);
  pendingCodef()->delPendingNeighbor(addr, intfId);
  resolveArpOnInterfaces(*intfs, addr);
  return true;
}

bool ArpStatusManagerBase::processKniEntryDelete(IpGenAddr const& addr, IntfId intfId) {
  TRACE(8, "vrf {} neighbor {} on {} managerAf {} is removed", vrfName(), addr, intfId, managerAf());
  pendingCodef()->delPendingNeighbor(addr, intfId);
  withdraw(addr, intfId);
  if (!maybeAddBackStaticNeighbor(addr, intfId)) deleteInputStatusEntry(addr, intfId);
  return true;
}

void ArpStatusManagerBase::withdraw(IpGenAddr const& addr, IntfId intfId) {
  if (addr.isV6LinkLocal()) {
    if (auto const published = sets_.dynamicLinkLocalsPerIntf->linkLocalsPerIntf(intfId)) published->linkLocalDel(addr);
  } else if (auto const published = sets_.dynamicNeighborsPerPrefix->prefixesPerVrf(getLongestMatch(addr))) {
    published->entryDel(addr, intfId);
  }
  quarmedArpEntryDel(addr, intfId);
}

// It depends on the neighbour alone, so that a host route goes from where it was made.
IpGenPrefix ArpStatusManagerBase::attachedPrefix(IpGenAddr const& addr, IntfId intfId) const {
  return needsRoute(addr, intfId) ? getLongestMatch(addr) : Ipv4::noRoute();
}

// A route may have several interfaces. The neighbour is asked for on those where nobody knows it yet.
void ArpStatusManagerBase::resolveArpOnInterfaces(Intfs const& intfs, IpGenAddr const& addr) {
  for (auto const intfId : intfs) {
    auto const device = common.deviceIntfStatusDir->intfStatusAndDeviceName(intfId);
    if (!device.intfStatus || permanentStatusHas({addr, intfId})) continue;
    if (entryInKniArpStatus(addr, device.ifIndex) != Found::no) continue;
    TRACE(7, "request kernel to resolve neighbor {} on {} ifIndex {}", addr, intfId, device.ifIndex);
    ipNeighAddBase(device.ifIndex, addr, {}, NeighState::resolve);
  }
}

Table::ArpEntry ArpStatusManagerBase::getQuarmEntry(IpGenAddr const& addr, IntfId intfId) const {
  return quarmEntries().get({common.vrfId, addr, intfId});
}
void ArpStatusManagerBase::updateQuarmedArpEntry(IpGenAddr const& addr, IntfId intfId) {
  if (getQuarmEntry(addr, intfId) != Table::ArpEntry()) quarmedArpEntryIs(addr, intfId);
}

}  // namespace Arp
