/*
 * Follows the kernel's neighbours of one VRF and address family and copies them into the neighbour
 * table. Events name a device by its ifIndex, which is translated through the device directory and
 * a mapping kept here in both directions, so that a device that has gone can still be matched to
 * its interface. handleKernelArp then reads the kernel's present entry and calls the handler for
 * an existing or a deleted neighbour. quarmedArpEntryIs and quarmedArpEntryDel change the table
 * and notify the dispatchers if something changed. A failed read is kept apart from a missing
 * entry, so that it doesn't delete a neighbour.
 */
#include "Arp/manager/ArpManagerCommon.h"

#include <net/if.h>

namespace Arp {
using Device = Interface::DeviceIntfStatusDir::IntfStatusAndDeviceName;
using KernelNetInfo::NeighborDirByInterface;
using Quarm::Found;

namespace {
// status is overwritten even if no row is found, so callers have to test the result before they
// use it.
template <class Rows, class Address>
Found find(Rows const& rows, U32 nsId, U32 ifIndex, Address const& addr, ArpGenEntryStatus& status) {
  KernelNetInfo::Neighbor<Address> row;
  auto const found = rows.find({ifIndex, addr, nsId}, row);
  status = {addr, row.ethAddr, row.isStatic};
  return found;
}
}  // namespace

Found kernelNeighbor(KernelNetInfo::ArpIntfStatus const& kernel, U32 nsId, U32 ifIndex, IpGenAddr const& addr,
                     ArpGenEntryStatus& status) {
  if (addr.isV4()) return find(kernel.arpEntry_, nsId, ifIndex, addr.v4Addr(), status);
  if (addr.isV6()) return find(kernel.neighborEntry_, nsId, ifIndex, addr.v6Addr(), status);
  return Found::no;
}

ArpManagerCommon::ArpManagerCommon(ManagerInputs inputs, AddressFamily af) : common(std::move(inputs)), af_(af) {
  watch(common.deviceIntfStatusDir, &Interface::DeviceIntfStatusDir::intfStatusAndDeviceNameChanged,
        &ArpManagerCommon::handleIntf);
  watch(common.kniRoot->kniStatus(), &KernelNetInfo::Status::interfaceChanged, &ArpManagerCommon::handleKniIntf);
  watch(common.neighborDir, &KernelNetInfo::NeighborDir::neighborDirByInterfaceChanged,
        &ArpManagerCommon::handleNeighborDir);
  // The mappings must exist before the neighbours are followed, because their events carry just an
  // ifIndex. The watches are set up first, so that changes after this copy are reported.
  for (auto const& [intfId, device] : common.deviceIntfStatusDir->intfStatusAndDeviceName()) {
    intfIdToIfIndexIs(intfId, device.ifIndex);
    ifIndexToIntfIdIs(device.ifIndex, intfId);
  }
  for (auto const& [key, row] : common.kniRoot->kniStatus()->interface()) kniIfIs(row);
  for (auto const& [key, neighbors] : common.neighborDir->neighborDirByInterface()) followNeighbors(key.value);
  arpNeighborDirCodefIs({common.clock, common.neighborDir, this});
  watch(common.sharedMemory, &KuvSharedMem::EntityManager::writeAgain, &ArpManagerCommon::reviewAll);
}

// The addresses are the keys of the change counters, not neighbour entries, so the callback has to
// look up for itself whether the kernel has the neighbour.
template <class F> void ArpManagerCommon::eachNeighbor(U32 ifIndex, F use) const {
  auto const neighbors = common.neighborDir->neighborDirByInterface(ifIndex);
  if (!neighbors) return;
  auto const each = [&](auto const& changeCounts) {
    for (auto const& [addr, count] : changeCounts) use(addr);
  };
  ipv4() ? each(neighbors->arpChgCount()) : each(neighbors->neighborChgCount());
}

// ---- interfaces

void ArpManagerCommon::handleIntf(IntfId intfId) {
  auto const device = common.deviceIntfStatusDir->intfStatusAndDeviceName(intfId);
  if (device == Device()) {
    TRACE(8, "device is unknown for {} in vrf {}", intfId, vrfName());
    return leaveDevice(intfId);
  }
  // The mapping must be current before the device's neighbours are looked at. That look also picks
  // up those that were ignored while the index had no interface.
  ifIndexIs(intfId, device.ifIndex);
  TRACE(7, "device {} for {} has ifIndex {} in vrf {}", device.deviceName, intfId, device.ifIndex, vrfName());
  processEntriesOnIntf(device.ifIndex);
}

void ArpManagerCommon::ifIndexIs(IntfId intfId, U32 ifIndex) {
  if (intfIdToIfIndex(intfId) != ifIndex) leaveDevice(intfId);
  // If ifIndex 5 belonged to one interface and is now reported for a second, the first still maps
  // to 5: it leaves the device and loses its mapping, while 5 already points to the second. If the
  // first has moved to 7 by then, it is left alone.
  auto const before = ifIndexToIntfId(ifIndex);
  intfIdToIfIndexIs(intfId, ifIndex);
  ifIndexToIntfIdIs(ifIndex, intfId);
  if (before == intfId || intfIdToIfIndex(before) != ifIndex) return;
  leaveDevice(before);
  intfIdToIfIndexDel(before);
}

// The device may only have been renamed. The kernel then keeps its neighbours, but they no longer belong to this
// interface.
void ArpManagerCommon::leaveDevice(IntfId intfId) {
  auto const ifIndex = intfIdToIfIndex(intfId);
  if (!ifIndex) return;
  handleDeviceDel(intfId, ifIndex);
  eachNeighbor(ifIndex, [&](IpGenAddr const& addr) { arpNeighborDirCodef()->lookAtOrphan({addr, intfId}); });
  forgetDevice(ifIndex);
}

// The mapping of a device that is gone is needed until the last neighbour on it has been reported as gone.
void ArpManagerCommon::forgetDevice(U32 ifIndex) {
  auto const intfId = ifIndexToIntfId(ifIndex);
  auto const& neighbors = *common.neighborDir;
  // The index may still be the interface's current one. And while the directory is filling, an
  // absent index doesn't yet mean that its neighbours are gone.
  if (deviceIndex(intfId) == ifIndex || neighbors.filling() || neighbors.neighborDirByInterfaceHas(ifIndex)) return;
  // If the interface has already moved from 5 to 7, its mapping to 7 stays and only the way back
  // from 5 is removed.
  if (intfIdToIfIndex(intfId) == ifIndex) intfIdToIfIndexDel(intfId);
  ifIndexToIntfIdDel(ifIndex);
}

void ArpManagerCommon::handleOrphan(IpGenAddr const& addr, IntfId intfId) {
  // Looks on the device that the interface has now. If the address is there too, or the entry
  // can't be read, the neighbour stays.
  if (entryInKniArpStatus(addr, deviceIndex(intfId)) == Found::no) handleKernelNeighborDel(addr, intfId);
}

// 0 if the interface has no device.
U32 ArpManagerCommon::deviceIndex(IntfId intfId) const {
  return common.deviceIntfStatusDir->intfStatusAndDeviceName(intfId).ifIndex;
}

void ArpManagerCommon::handleKniIntf(KernelNetInfo::InterfaceKey const& key) {
  KernelNetInfo::Interface now;
  auto const found = common.kniRoot->kniStatus()->interfaceFind(key, now);
  if (found == Found::unreadable) return;
  TRACE(8, "device {} with ifIndex {} in vrf {}", now.deviceName, key, vrfName());
  if (found == Found::no) return void(kniIfDel(key));
  // Copied before the new state replaces it. For a device seen for the first time the key doesn't
  // match, and there is nothing to compare.
  auto const before = kniIf(key);
  kniIfIs(now);
  if (before.key == key) handleFlags(before, now);
}

void ArpManagerCommon::handleFlags(KernelNetInfo::Interface const& before, KernelNetInfo::Interface const& now) {
  // The count reveals a device that stopped and started again between two events: if it is running
  // before and after, a step from 3 to 5 still counts as a change.
  if (!(now.flags & IFF_RUNNING) || before.changeCount == now.changeCount) return;
  TRACE(6, "device {} with ifIndex {} in vrf {} has running state change from {} to {} with change count from {} to {}",
        now.deviceName, now.key, vrfName(), before.flags, now.flags, before.changeCount, now.changeCount);
  auto const device = common.deviceIntfStatusDir->intfStatusByIfIndex(now.key.value);
  if (device.intfStatus) handleRunning(device.intfStatus->intfId());
}

IntfId ArpManagerCommon::lookupIntfIdByIfIndex(U32 ifIndex) const {
  auto const device = common.deviceIntfStatusDir->intfStatusByIfIndex(ifIndex);
  // The fallback serves a device that has left the directory, so that deletions reported for it
  // still reach its interface.
  return device.intfStatus ? device.intfStatus->intfId() : ifIndexToIntfId(ifIndex);
}

// ---- the kernel's neighbours

void ArpManagerCommon::handleNeighborDir(KernelNetInfo::InterfaceKey const& key,
                                         Ptr<NeighborDirByInterface> const& old) {
  unwatch(old);
  if (!neighborDirByInterfaceHas(key.value)) return forgetDevice(key.value);
  followNeighbors(key.value);
  // The qualified name calls this class's version even if a subclass overrides the method.
  ArpManagerCommon::processEntriesOnIntf(key.value);
}

void ArpManagerCommon::followNeighbors(U32 ifIndex) {
  auto const handle = [this, ifIndex](auto const& addr) { handleKernelArp(ifIndex, addr); };
  auto const neighbors = common.neighborDir->neighborDirByInterface(ifIndex);
  if (ipv4()) {
    watch(neighbors, &NeighborDirByInterface::arpChgCountChanged, handle);
  } else {
    watch(neighbors, &NeighborDirByInterface::neighborChgCountChanged, handle);
  }
}

void ArpManagerCommon::processEntriesOnIntf(U32 ifIndex) {
  TRACE(4, "process neighborDirByInterface vrf {} ifIndex {} intfId {}", vrfName(), ifIndex, ifIndexToIntfId(ifIndex));
  arpNeighborDirCodef()->lookAt(ifIndex);
}

void ArpManagerCommon::handleKernelArp(U32 ifIndex, IpGenAddr const& addr) {
  auto const intfId = lookupIntfIdByIfIndex(ifIndex);
  if (intfId == IntfId())
    return TRACE(8, "ignore vrf {} neighbor {} on emptyIntfId with ifIndex {}", vrfName(), addr, ifIndex);
  TRACE(8, "vrf {} managerAf {} neighbor {} on {} with ifIndex {}", vrfName(), af_, addr, intfId, ifIndex);
  if (Kovnet::InternalIntfId::isInternalIntfId(intfId)) return;
  // The event only says that something changed. The kernel's present entry decides, so a deletion
  // followed at once by an addition is handled as an existing neighbour.
  switch (entryPresentInKni(addr, intfId, ifIndex)) {
    case Found::yes: return handleKernelNeighbor(addr, intfId, ifIndex);
    case Found::no: return handleKernelNeighborDel(addr, intfId);
    case Found::unreadable:
      return TRACE(1, "vrf {} neighbor {} on {} is unchanged, because the kernel's entry cannot be read", vrfName(),
                   addr, intfId);
  }
}

// An event can still name the interface's previous index. Only the current one counts.
Found ArpManagerCommon::entryPresentInKni(IpGenAddr const& addr, IntfId intfId, U32 ifIndex) const {
  auto const current = deviceIndex(intfId);
  auto const found = entryInKniArpStatus(addr, current);
  // The result is the same on all paths; the rest is tracing. After a move from 5 to 7, a deletion
  // reported on 5 doesn't remove a neighbour that exists on 7.
  if (current == ifIndex) return found;
  if (found == Found::yes) {
    TRACE(8, "ip {} present on new ifIndex {}", addr, current);
  } else {
    TRACE(8, "ip {} not found on new ifIndex {}", addr, current);
  }
  return found;
}

Found ArpManagerCommon::entryInKniArpStatus(IpGenAddr const& addr, U32 ifIndex) const {
  ArpGenEntryStatus status;
  return kernelNeighbor(*common.kniArpStatus, common.nsId, ifIndex, addr, status);
}

bool ArpManagerCommon::kniStaticEntryHas(IpGenAddr const& addr, U32 ifIndex) const {
  ArpGenEntryStatus status;
  // False also covers an entry that is missing or can't be read, so it doesn't prove that the
  // neighbour is learned.
  return kernelNeighbor(*common.kniArpStatus, common.nsId, ifIndex, addr, status) == Found::yes && status.isStatic;
}

bool ArpManagerCommon::neighborDirByInterfaceHas(U32 ifIndex) const {
  return common.neighborDir->neighborDirByInterfaceHas(ifIndex);
}

Ptr<NeighborDirByInterface const> ArpManagerCommon::intfIdToNeighborDirByInterface(IntfId intfId) const {
  return common.neighborDir->neighborDirByInterface(
      common.deviceIntfStatusDir->intfStatusAndDeviceName(intfId).ifIndex);
}

Kuv::Optional<ArpGenEntryStatus> ArpManagerCommon::kniToGenEntryStatus(IpGenAddr const& addr, IntfId intfId) const {
  ArpGenEntryStatus status;
  auto const ifIndex = intfIdToIfIndex(intfId);
  if (kernelNeighbor(*common.kniArpStatus, common.nsId, ifIndex, addr, status) == Found::yes) return status;
  TRACE(1, "vrf {} ip {} af {} on {} not found in kniArpStatus", vrfName(), addr, addr.af(), intfId);
  return {};
}

// ---- the neighbour table

Quarm::QuarmMap<Table::ArpEntry>& ArpManagerCommon::quarmEntries() const { return common.arpQuarm->of(af_); }

// Returns whether the table holds the neighbour afterwards, possibly in an older form: if the
// kernel's entry can't be had or the table refuses the new one, an existing entry stays and
// counts.
bool ArpManagerCommon::quarmedArpEntryIs(IpGenAddr const& addr, IntfId intfId) {
  Brisktrace::BlockTimer const timer("quarmedArpEntryIs");
  Table::ArpKey const key{common.vrfId, addr, intfId};
  auto& entries = quarmEntries();
  auto const kernel = addr.af() == af_ ? kniToGenEntryStatus(addr, intfId) : std::nullopt;
  if (!kernel) return entries.has(key);

  Table::ArpEntry const entry{key, kernel->ethAddr, kernel->isStatic, identifyArpSource(*kernel, intfId)};
  // An equal entry isn't announced again. A different MAC address, static flag or source makes it
  // a change.
  if (entries.get(key) == entry) {
    TRACE(6, "duplicate add for neighbor vrf {} isStatic {} {} [{}] on {} from source {}", vrfName(), entry.isStatic,
          addr, entry.ethAddr, intfId, entry.source);
    return true;
  }
  TRACE(6, "adding neighbor vrf {} isStatic {} {} {} [{}] on {} from source {}", vrfName(), entry.isStatic, addr, af_,
        entry.ethAddr, intfId, entry.source);
  if (!entries.set(entry)) {
    TRACE(1, "the neighbor table refuses vrf {} neighbor {} on {}", vrfName(), addr, intfId);
    return entries.has(key);
  }
  announce(addr, intfId);
  return true;
}

void ArpManagerCommon::announce(IpGenAddr const& addr, IntfId intfId) {
  common.attHostAddDispatcher->dispatchAttachedHost({common.vrfId, attachedPrefix(addr, intfId), addr, intfId});
}

void ArpManagerCommon::quarmedArpEntryDel(IpGenAddr const& addr, IntfId intfId) {
  TRACE(8, "deleting vrf {} neighbor {} on {}", vrfName(), addr, intfId);
  // del returns the entry it removed. A default one means that there was none, so a repeated call
  // doesn't dispatch a second deletion.
  if (quarmEntries().del({common.vrfId, addr, intfId}) == Table::ArpEntry())
    return TRACE(7, "vrf {} vrfId {} neighbor {} on {} not found", vrfName(), common.vrfId, addr, intfId);
  common.attHostDelDispatcher->dispatchAttachedHost({common.vrfId, attachedPrefix(addr, intfId), addr, intfId});
}

void ArpManagerCommon::doArpQuarmCleanup() {
  if (common.vrfId == VrfId(0) || common.vrfId == VrfId()) return;
  TRACE(7, "vrf {} deleting all {} entries with vrfId {}", vrfName(), afStr(), common.vrfId);
  // The table also holds entries of other VRFs, so each key is compared with this VRF's id before
  // it is withdrawn.
  for (auto const& [key, entry] : quarmEntries().walk()) {
    if (key.vrfId == common.vrfId) withdraw(IpGenAddr(key.addr), IntfId(key.intfId));
  }
}

}  // namespace Arp
