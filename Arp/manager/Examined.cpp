// Functions for tests and tools that inspect a running manager: other names for its operations, and views of its data.
#include "Arp/manager/ArpManager.h"

namespace Arp {

// ---- both engines

void ArpActiveManager::handleArpChg(KernelNetInfo::InterfaceKey ifKey, IpAddr addr) {
  handleKernelArp(ifKey.value, addr);
}
void ArpActiveManager::handleNeighborChg(KernelNetInfo::InterfaceKey ifKey, Ip6Addr const& addr) {
  handleKernelArp(ifKey.value, addr);
}
// The entry type is ignored: for an added neighbour, processKniEntryAdd asks the kernel itself
// whether the entry is permanent. The result is false only if an added neighbour is on an
// interface that its route doesn't have.
bool ArpActiveManager::handleGenArp(IpGenAddr const& addr, IntfId intfId, EntryType, bool deleted) {
  return deleted ? processKniEntryDelete(addr, intfId) : processKniEntryAdd(addr, intfId);
}
void ArpActiveManager::addStaticNeighbor(IpGenAddr const& addr, IntfId intfId) {
  processInputStatusEntryAdd(addr, intfId);
}

void ArpActiveManager::updatePermanentEntriesForAddress(IpGenAddr const& addr, bool deleted) {
  // With deleted set, this only replays the kernel's report. processKniEntryDelete may add the
  // configured neighbour back right away.
  for (auto const intfId : permanentIntfs(addr)) handleGenArp(addr, intfId, EntryType::staticArp, deleted);
}

bool ArpActiveManager::prefixHasMatchingStaticEntry(IpGenPrefix const& prefix) const {
  auto const index = active.inputPerAfVrf->addressIntfs();
  auto const configured = index ? index->address(prefix.ipGenAddr()) : nullptr;
  if (!configured) return false;
  for (auto const& intfId : configured->intfs()) {
    if (permanentConfig(prefix.ipGenAddr(), intfId)) return true;
  }
  return false;
}

Table::ArpEntry ArpActiveManager::getQuarmEntry(IpGenAddr const& addr, IntfId intfId) const {
  return quarmEntries().get({common.vrfId, addr, intfId});
}
void ArpActiveManager::updateQuarmedArpEntry(IpGenAddr const& addr, IntfId intfId) {
  // A default-constructed entry counts as absent, so this refreshes a neighbour that is already
  // published but never publishes a new one.
  if (getQuarmEntry(addr, intfId) != Table::ArpEntry()) quarmedArpEntryIs(addr, intfId);
}
// These two change only the neighbour table. The attached-route managers are not notified.
void ArpActiveManager::updateQuarmEntry(Table::ArpEntry const& entry) { quarmEntries().set(entry); }
Table::ArpEntry ArpActiveManager::arpQuarmEntryDel(Table::ArpKey const& key) { return quarmEntries().del(key); }

// ---- the engine that uses the FIB's routes

FecId ArpManagerBase::prefixToAdjacency(IpGenPrefix const& prefix) const {
  for (auto const& [addr, below] : place().from(prefix.ipGenAddr())) {
    if (!prefix.contains(addr)) break;
    if (below.prefix == prefix) return below.fecId;
  }
  return {};
}

Ptr<PrefixList const> ArpManagerBase::pendingPrefixesForFec(FecId const& fecId) const {
  // A FEC stops being pending as soon as the forwarding status has it directly, even if prefixes
  // still use it.
  return fib.forwardingStatus->fecDirectHas(fecId) ? nullptr : adjacencyToPrefix(fecId);
}

FecId ArpManagerBase::pendingPrefixToFec(IpGenPrefix const& prefix) const {
  auto const fecId = prefixToAdjacency(prefix);
  // If no neighbour is filed under the prefix, fecId is already FecId(), so the result is the same
  // whichever way the check goes.
  return pendingPrefixesForFec(fecId) ? fecId : FecId();
}

std::vector<IpGenAddr> ArpManagerBase::pendingIpsForFec(FecId const& fecId) const {
  std::vector<IpGenAddr> waiting;
  for (auto const& [addr, below] : place()) {
    // The pending check depends only on the FEC, so the result has either all neighbours with this
    // FEC or none.
    if (below.fecId == fecId && pendingPrefixesForFec(fecId)) waiting.push_back(addr);
  }
  return waiting;
}

Ptr<AddrSet> ArpManagerBase::pendingStaticIpsForPrefix(IpGenPrefix const& prefix) const {
  return pendingPrefixToFec(prefix) == FecId() ? nullptr : fib.neighborsPerPrefix->ipsForPrefix(prefix);
}

void ArpManagerBase::handleGenRoute(IpGenPrefix const& prefix) { handleRoute(prefix); }
// Queues just the prefix's own address, which is enough for a host route but not for a wider one.
void ArpManagerBase::updateEntryForPrefix(IpGenPrefix const& prefix) { settleLater(prefix.ipGenAddr()); }
// Settles the address at once instead of queueing it, and passes on nothing else from the key.
void ArpManagerBase::processDeletedInputConfigEntry(InputConfigKey const& key) { settleAddress(key.addr); }
void ArpManagerBase::maybeAddStaticNeighbor(IpGenAddr const& addr, IntfId intfId) {
  maybeAddBackStaticNeighbor(addr, intfId);
}
bool ArpManagerBase::shouldKeepOnInterface(IpGenAddr const& addr, IntfId intfId) const {
  return shouldKeepStaticOnInterface(addr, intfId);
}
IntfId ArpManagerBase::clientNexthop(ClientNexthopKey const& key) const {
  return fib.clientNexthopStatus->clientNexthop(key);
}

}  // namespace Arp
