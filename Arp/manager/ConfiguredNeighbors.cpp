// Adds configured neighbours to the kernel, and deletes them when they are no longer configured.
//
// A permanent neighbour is installed on every interface for which it is configured and on which the engine allows it.
// An IPv4 neighbour can be configured without an interface, and thereby for all interfaces. settleStatic applies this
// rule to one neighbour on one interface, whenever the configuration or the routes change. It writes or deletes an
// entry of the input status. From there the neighbour goes to the kernel, and from the kernel to the neighbour table,
// like any other.
//
// A learned neighbour (type dynamic) is written to the input status without such a check, for its own interface. If the
// neighbour is already published with this MAC, the VRF's monitor (Arp/liveness/) is notified, and refreshes it.
#include "Arp/manager/ArpActiveManager.h"
#include "Arp/manager/InputStatusEntry.h"

namespace Arp {
using Input::ConfigPerAfVrf;

namespace {
using Entry = Kuv::Optional<InputConfigEntry>;

Entry entryOf(Ptr<ConfigPerAfVrf const> const& config, InputConfigKey const& key) {
  return config && config->afEntryHas(key) ? Entry(config->afEntry(key)) : Entry();
}
bool isDynamic(InputConfigEntry const& entry) { return entry.type == ArpType::dynamic(); }
}  // namespace

void ArpActiveManager::followInputConfig() {
  watch(active.inputPerAfVrf->config(), &ConfigPerAfVrf::afEntryChanged,
        [this](InputConfigKey const& key, InputConfigEntry const& old) {
          handleInputConfigEntry(key, old == InputConfigEntry() ? Entry() : Entry(old),
                                 entryOf(active.inputPerAfVrf->config(), key));
        });
}

void ArpActiveManager::handleInputConfig(Ptr<ConfigPerAfVrf const> const& old) {
  unwatch(old);
  followInputConfig();
  auto const now = active.inputPerAfVrf->config();
  if (old) {
    for (auto const& [key, entry] : old->afEntry()) handleInputConfigEntry(key, entry, entryOf(now, key));
  }
  if (now) {
    for (auto const& [key, entry] : now->afEntry()) {
      if (!entryOf(old, key)) handleInputConfigEntry(key, {}, entry);
    }
  }
}

// Puts the entries that exist when the manager starts into a backlog.
void ArpActiveManager::handleInputConfigEntryAll() {
  TRACE(8, "{}", managerName());
  auto const config = active.inputPerAfVrf->config();
  if (!config) return;
  for (auto const& [key, entry] : config->afEntry()) existingConfigIs(key);
  settleTask()->scheduleTask();
}

void ArpActiveManager::handleConfigured(InputConfigKey const& key) {
  auto const entry = entryOf(active.inputPerAfVrf->config(), key);
  if (!entry) return;
  if (!isDynamic(*entry)) return handleInputConfigEntry(key, {}, *entry);
  // The kernel may have lost the neighbour while no manager was running. After a takeover, only the other supervisor's
  // kernel may have had it. What remains of it is removed first, so that writing its entry adds it to this kernel.
  if (entryInKniArpStatus(key.addr, intfIdToIfIndex(key.intfId)) == Quarm::Found::no) {
    withdraw(key.addr, key.intfId);
    deleteInputStatusEntry(key.addr, key.intfId);
  }
  processDynamicInputConfigAdd(key, {}, *entry);
}

void ArpActiveManager::handleInputConfigEntry(InputConfigKey const& key, Entry const& old, Entry const& now) {
  TRACE(8, "vrf {} key {}", vrfName(), key);
  if (key.addr.af() != managerAf()) return TRACE(1, "vrf {} ignoring {} of another family", vrfName(), key);
  if (now && refusedEndsFirst() && shouldIgnoreDynamicEntry(old, *now)) return handleInputConfigEntry(key, old, {});
  if (key.addr.isV6LinkLocal()) return processV6LinkLocalConfig(key, old, now);
  if (now) {
    isDynamic(*now) ? processDynamicInputConfigAdd(key, old, *now) : processStaticInputConfigAdd(key, old, *now);
  } else if (old) {
    processStaticInputConfigDel(key, *old);
  }
}

// ---- permanent neighbours

void ArpActiveManager::processStaticInputConfigAdd(InputConfigKey const& key, Entry const& old,
                                                   InputConfigEntry const& now) {
  TRACE(8, "vrf {} {} on {} => mac {} type {} source {}", vrfName(), key, key.intfId, now.ethAddr, now.type,
        now.source);
  if (old && isDynamic(*old)) deleteInputStatusEntry(key.addr, key.intfId);
  settleAddress(key.addr);
}

// Settles the address, because another entry may apply to it now.
void ArpActiveManager::processStaticInputConfigDel(InputConfigKey const& key, InputConfigEntry const& old) {
  TRACE(8, "del vrf {} {}", vrfName(), key);
  if (isDynamic(old)) deleteInputStatusEntry(key.addr, key.intfId);
  settleAddress(key.addr);
}

// reachable: whether the address can be a neighbour on this interface.
void ArpActiveManager::settleStatic(IpGenAddr const& addr, IntfId intfId, bool reachable) {
  auto const entry = reachable ? permanentConfig(addr, intfId) : Entry();
  if (entry) return installStatic(*entry, intfId);
  if (permanentStatusHas({addr, intfId})) withdrawStatic(addr, intfId);
}

void ArpActiveManager::installStatic(InputConfigEntry const& entry, IntfId intfId) {
  TRACE(8, "set static status for addr {} on {} configIntfId {}", entry.addr, intfId, entry.intfId);
  auto const before = inputStatusEntry(entry.addr, intfId);
  inputStatusEntryIs(active.inputStatusVrf->afIntfIs(managerAf(), intfId).get(), entry);
  auto const now = inputStatusEntry(entry.addr, intfId);
  if (now != before) return;  // the change itself has added it to the kernel
  // The kernel may have refused or lost the neighbour before, and may accept it now.
  if (!kernelHolds(*now, intfId)) processInputStatusEntryAdd(entry.addr, intfId);
}

void ArpActiveManager::withdrawStatic(IpGenAddr const& addr, IntfId intfId) {
  deleteInputStatusEntry(addr, intfId);
  deletePermanentFromKernel(addr, intfId);
}

void ArpActiveManager::deletePermanentFromKernel(IpGenAddr const& addr, IntfId intfId) {
  TRACE(7, "delete permanent vrf {} neighbor {} on {}", vrfName(), addr, intfId);
  kernelAddRetrySm()->entryDel(intfId, addr);
  pendingCodef()->delPendingNeighbor(addr, intfId);
  processIpNeigh(intfId, addr, {}, false, 0, NeighState::permanent);
}

// The entry that applies on this interface: its own or, for IPv4, the one without an interface.
Entry ArpActiveManager::permanentConfig(IpGenAddr const& addr, IntfId intfId) const {
  if (!isConfiguredPermanent(addr, intfId)) return {};
  auto const config = active.inputPerAfVrf->config();
  return config->fromIpIntfId(addr, config->hasIpIntfId(addr, intfId) ? intfId : IntfId());
}

ArpActiveManager::Intfs ArpActiveManager::configuredIntfs(IpGenAddr const& addr) const {
  Intfs intfs;
  auto const config = active.inputPerAfVrf->config();
  if (!config) return intfs;
  for (auto const& [key, entry] : config->afEntry().from({addr, IntfId(0)})) {
    if (key.addr != addr) break;
    if (!isDynamic(entry)) intfs.push_back(key.intfId);
  }
  return intfs;
}

ArpActiveManager::Intfs ArpActiveManager::permanentIntfs(IpGenAddr const& addr) const {
  Intfs intfs;
  for (auto const& key : permanentStatus().from({addr, IntfId(0)})) {
    if (key.addr != addr) break;
    intfs.push_back(key.intfId);
  }
  return intfs;
}

bool ArpActiveManager::shouldKeepStaticOnInterface(IpGenAddr const& addr, IntfId intfId) const {
  if (!isConfiguredPermanent(addr, intfId)) {
    TRACE(6, "vrf {} neighbor {} on {} not keeping neighbor since it is no longer configured", vrfName(), addr, intfId);
    return false;
  }
  if (addr.isV6LinkLocal()) return ipIntfHas(intfId);
  if (isAllowedOn(addr, intfId)) return true;
  TRACE(6, "vrf {} neighbor {} on {} not keeping neighbor since there is no route for it", vrfName(), addr, intfId);
  return false;
}

// Called when the kernel has lost a neighbour. Returns whether it should still be there. If so, it is added again, now
// or when its interface is running again.
bool ArpActiveManager::maybeAddBackStaticNeighbor(IpGenAddr const& addr, IntfId intfId) {
  if (!shouldKeepStaticOnInterface(addr, intfId)) return false;
  if (!isRunning(intfId)) {
    TRACE(8, "kernelIntf for {} is not up", intfId);
    return true;
  }
  TRACE(5, "readding static neighbor vrf {} neighbor {} on {}", vrfName(), addr, intfId);
  processInputStatusEntryAdd(addr, intfId);
  return true;
}

// ---- learned neighbours

void ArpActiveManager::processDynamicInputConfigAdd(InputConfigKey const& key, Entry const& old,
                                                    InputConfigEntry const& now) {
  TRACE(8, "add vrf {} {} => mac {} type {} source {}", vrfName(), key, now.ethAddr, now.type, now.source);
  if (old && !isDynamic(*old)) {
    deleteInputStatusEntry(key.addr, key.intfId);  // the kernel's entry is replaced below
    settleAddress(key.addr);
  } else if (shouldIgnoreDynamicEntry(old, now)) {
    return;
  }
  setInputStatusForDynamic(now);
}

// Whether a learned neighbour is ignored, because another source has configured this address before. Only sources from
// 100 on may replace another source.
bool ArpActiveManager::shouldIgnoreDynamicEntry(Entry const& old, InputConfigEntry const& now) const {
  if (!old || !shouldIgnoreChangeToDynamic(now, *old)) return false;
  TRACE(8, "ignore vrf {} neighbor {} on {} from source {} was source {}", vrfName(), now.addr, now.intfId, now.source,
        old->source);
  return true;
}
bool ArpActiveManager::shouldIgnoreChangeToDynamic(InputConfigEntry const& config,
                                                   InputStatusEntry const& status) const {
  if (config == InputConfigEntry() || status == InputStatusEntry()) return false;
  return isDynamic(config) && config.source.id() <= 99 && config.source != status.source;
}

void ArpActiveManager::setInputStatusForDynamic(InputConfigEntry const& entry) {
  inputStatusEntryIs(active.inputStatusVrf->afIntfIs(managerAf(), entry.intfId).get(), entry);
  active.refreshDispatcher->dispatchArpEntry(
      {{common.vrfId, entry.addr, entry.intfId}, entry.ethAddr, false, entry.source});
}

}  // namespace Arp
