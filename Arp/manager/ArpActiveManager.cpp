#include "Arp/manager/ArpActiveManager.h"

#include <net/if.h>

#include <cstring>

namespace Arp {
namespace {
constexpr Kuv::Seconds longestWait = 30;  // of a pending neighbour, however often others become pending

ActiveManagerInputs complete(ActiveManagerInputs inputs) {
  if (!inputs.inputStatusVrf) inputs.inputStatusVrf = Pelmo::make<InputStatusVrf>();
  if (!inputs.inputPerAfVrf) inputs.inputPerAfVrf = Pelmo::make<Input::InputPerAfVrf>();
  return inputs;
}

// The kernel holds what the entry says.
bool agrees(InputStatusEntry const& entry, ArpGenEntryStatus const& kernel) {
  return entry.ethAddr == kernel.ethAddr && kernel.isStatic == (entry.type != ArpType::dynamic());
}
}  // namespace

ArpActiveManager::ArpActiveManager(ManagerInputs manager, ActiveManagerInputs inputs, AddressFamily af,
                                   char const* name, Ptr<ManagerWrapperBase> mgrWrapper)
    : ArpManagerCommon(std::move(manager), af),
      mgrWrapper(std::move(mgrWrapper)),
      active(complete(std::move(inputs))),
      name_(name),
      retry_(common.clock) {
  watch(&retry_, &Kuv::Alarm::due, &ArpActiveManager::handleClock);
  watch(this, &ArpActiveManager::kniReviewedCountChanged, &ArpActiveManager::updateReviewedOnce);
  auto const& status = active.inputStatusVrf;
  watch(status, af == Kovnet::ipv4() ? &InputStatusVrf::ipv4Changed : &InputStatusVrf::ipv6Changed,
        &ArpActiveManager::handleInputStatusIntf);
  kernelAddRetrySmIs({active.scheduler, getMgrWrapper(), active.arpManagerConfig});
  pendingCodefIs({common.clock, getMgrWrapper()});
  watch(settleTaskIs({active.scheduler, 3, "settleTask"}), &Kovkit::Task::taskRun, &ArpActiveManager::handleSettleTask);
  for (auto const& [intfId, intfStatus] : af == Kovnet::ipv4() ? status->ipv4() : status->ipv6()) {
    if (intfStatus->entry().empty()) status->afIntfDel(af, intfId);
    followInputStatus(intfId);
    for (auto const& [addr, entry] : intfStatus->entry())
      permanentStatusAre(addr, intfId, entry.type != ArpType::dynamic());
  }
}

// ---- the kernel's neighbours

void ArpActiveManager::processIpNeigh(IntfId intfId, IpGenAddr const& addr, EthAddr const& ethAddr, bool add,
                                      ArpType type, NeighState state) {
  auto const* const word = add ? "add" : "remove";
  TRACE(8, "{} vrf {} neighbor {} on {} => {} {}", word, vrfName(), addr, intfId, ethAddr, type);
  auto const device = common.deviceIntfStatusDir->intfStatusAndDeviceName(intfId);
  // A neighbour may still have to go when its device has gone already.
  U32 const ifIndex = device.ifIndex || add ? device.ifIndex : intfIdToIfIndex(intfId);
  if (!ifIndex) return TRACE(6, "could not find deviceName for interface {}", intfId);
  if (add && type != ArpType::dynamic()) return kernelAddRetrySm()->entryIs(intfId, addr);

  int const result = add ? ipNeighAddBase(ifIndex, addr, ethAddr, state) : ipNeighDelBase(ifIndex, addr, type);
  int const error = errno;
  if (result == 0 || (!add && error == ENOENT)) return;  // the latter: it has left by itself
  TRACE(1, "could not {} vrf {} neighbor {} on {} => {} {} : {}, {}", word, vrfName(), addr, intfId, ethAddr, type,
        error, std::strerror(error));
}

int ArpActiveManager::ipNeighAddBase(U32 ifIndex, IpGenAddr const& addr, EthAddr const& ethAddr,
                                     NeighState const& state) {
  return active.kernelNetlinkCaller->ipNeighAdd(active.netlinkSocket->fd(), ifIndex, addr, ethAddr, state);
}

int ArpActiveManager::ipNeighDelBase(U32 ifIndex, IpGenAddr const& addr, ArpType type) {
  auto const state = type == ArpType::dynamic() ? NeighState::reachable : NeighState::permanent;
  return active.kernelNetlinkCaller->ipNeighDel(active.netlinkSocket->fd(), ifIndex, addr, state);
}

String ArpActiveManager::intfIdToDeviceName(IntfId intfId) const {
  return common.deviceIntfStatusDir->intfStatusAndDeviceName(intfId).deviceName;
}

bool ArpActiveManager::isRunning(IntfId intfId) const {
  auto const name = intfIdToDeviceName(intfId);
  return !name.empty() && common.kniRoot->interfaceByDeviceName(name).flags & IFF_RUNNING;
}

void ArpActiveManager::processEntriesOnIntf(U32 ifIndex) {
  ArpManagerCommon::processEntriesOnIntf(ifIndex);
  processAllInputStatusEntries(ifIndexToIntfId(ifIndex));
}

// What was installed there goes, should the device live on under another name.
void ArpActiveManager::handleDeviceDel(IntfId intfId, U32 ifIndex) {
  kernelAddRetrySm()->delIntfEntries(intfId);
  auto const status = active.inputStatusVrf->afIntfConst(managerAf(), intfId);
  if (!status) return;
  for (auto const& [addr, entry] : status->entry()) {
    if (entry.type != ArpType::dynamic() && kniStaticEntryHas(addr, ifIndex)) ipNeighDelBase(ifIndex, addr, entry.type);
  }
}

// ---- the backlog

void ArpActiveManager::settleLater(IpGenAddr const& addr) {
  unsettledIs(addr);
  if (!settleTask()->taskScheduled()) settleTask()->scheduleTask();
}

void ArpActiveManager::handleSettleTask() {
  auto const unheard = unheardDrain(settleTask(), [this](InputConfigKey const& key) { handleConfigured(key); });
  auto const progress = unsettledDrain(settleTask(), [this](IpGenAddr const& addr) { settleAddress(addr); });
  TRACE(8, "vrf {} {}", vrfName(), progress);
  if (!unheard.left && !progress.left) updateReviewedOnce();
}

// ---- the input status

void ArpActiveManager::handleInputStatusIntf(IntfId const& intfId, Ptr<InputStatusIntf> const& old) {
  unwatch(old);
  followInputStatus(intfId);
  for (auto const& status : {old, active.inputStatusVrf->afIntf(managerAf(), intfId)}) {
    if (!status) continue;
    for (auto const& [addr, entry] : status->entry()) handleInputStatusEntry(intfId, addr);
  }
}

void ArpActiveManager::followInputStatus(IntfId intfId) {
  watch(active.inputStatusVrf->afIntf(managerAf(), intfId), &InputStatusIntf::entryChanged,
        [this, intfId](IpGenAddr const& addr) { handleInputStatusEntry(intfId, addr); });
}

void ArpActiveManager::permanentStatusAre(IpGenAddr const& addr, IntfId intfId, bool permanent) {
  permanent ? permanentStatusIs({addr, intfId}) : void(permanentStatusDel({addr, intfId}));
}

Kuv::Optional<InputStatusEntry> ArpActiveManager::inputStatusEntry(IpGenAddr const& addr, IntfId intfId) const {
  auto const status = active.inputStatusVrf->afIntfConst(managerAf(), intfId);
  if (!status || !status->entryHas(addr)) return {};
  return status->entry(addr);
}

void ArpActiveManager::handleInputStatusEntry(IntfId intfId, IpGenAddr const& addr) {
  TRACE(8, "vrf {} neighbor {} on {}", vrfName(), addr, intfId);
  auto const entry = inputStatusEntry(addr, intfId);
  bool const permanent = entry && entry->type != ArpType::dynamic();
  permanentStatusAre(addr, intfId, permanent);
  if (permanent) {
    pendingCodef()->delPendingNeighbor(addr, intfId);
  } else {
    kernelAddRetrySm()->entryDel(intfId, addr);
  }
  if (entry) return processInputStatusEntryAdd(addr, intfId);

  TRACE(8, "deleted vrf {} neighbor {} on {}", vrfName(), addr, intfId);
  auto const work = processInputStatusSm(intfId);
  if (!work || work->task()->taskCurrentlyRunning()) return;  // running, it finds out by itself
  work->backlogDel(addr);
  if (work->backlogSize() == 0) processInputStatusSmDel(intfId);
}

void ArpActiveManager::processInputStatusEntryAdd(IpGenAddr const& addr, IntfId intfId) {
  auto const entry = inputStatusEntry(addr, intfId);
  if (!entry) return TRACE(7, "inputStatusEntry addr {} not found", addr);
  TRACE(7, "added vrf {} neighbor {} on {}", vrfName(), addr, intfId);
  auto const state = entry->type != ArpType::dynamic()                          ? NeighState::permanent
                     : entry->quickRefreshTime == QuickRefreshTime::immediate() ? NeighState::unconfirmed
                                                                                : NeighState::reachable;
  processIpNeigh(intfId, addr, entry->ethAddr, true, entry->type, state);

  // The kernel does not report an add that changes nothing.
  if (kernelHolds(*entry, intfId)) handleKernelArp(intfIdToIfIndex(intfId), addr);
}

bool ArpActiveManager::kernelHolds(InputStatusEntry const& entry, IntfId intfId) const {
  ArpGenEntryStatus kernel;
  auto const found = kernelNeighbor(*common.kniArpStatus, common.nsId, intfIdToIfIndex(intfId), entry.addr, kernel);
  return found == Quarm::Found::yes && agrees(entry, kernel);
}

void ArpActiveManager::deleteInputStatusEntry(IpGenAddr const& addr, IntfId intfId) {
  auto const status = active.inputStatusVrf->afIntf(managerAf(), intfId);
  if (!status) return;
  TRACE(7, "delete input status vrf {} neighbor {} on {}", vrfName(), addr, intfId);
  status->immediateRefreshStatusDel(addr);
  status->entryDel(addr);
  if (status->entry().empty()) active.inputStatusVrf->afIntfDel(managerAf(), intfId);
}

void ArpActiveManager::processAllInputStatusEntries(IntfId intfId) {
  auto const status = active.inputStatusVrf->afIntfConst(managerAf(), intfId);
  if (!status) return;
  TRACE(8, "{} vrf {} on {}", managerName(), vrfName(), intfId);
  Ptr<ProcessInputStatusSm> work;
  for (auto const& [addr, entry] : status->entry()) {
    if (entry.type == ArpType::dynamic()) continue;
    if (!work) work = processInputStatusSmIs(intfId, {getMgrWrapper(), intfId, active.scheduler});
    kernelAddRetrySm()->entryDel(intfId, addr);  // the work hands it over again
    work->backlogIs(addr);
  }
  if (!work) return;
  TRACE(8, "vrf {} added {} items to the backlog", vrfName(), work->backlogSize());
  work->task()->scheduleTask();
}

// ---- what the kernel reports, against what it is to hold

bool ArpActiveManager::isConfiguredPermanent(IpGenAddr const& addr, IntfId intfId) const {
  auto const config = active.inputPerAfVrf->config();
  return config && config->afEntryPermanentHas(addr, intfId);
}

// Whether the kernel's neighbour may be published.
bool ArpActiveManager::validateKniEntry(IpGenAddr const& addr, IntfId intfId, U32 ifIndex) {
  auto const entry = inputStatusEntry(addr, intfId);
  if (!entry || entry->type == ArpType::dynamic()) return true;
  if (!isConfiguredPermanent(addr, intfId)) {
    TRACE(1, "vrf {} neighbor {} on {} has stale static status entry", vrfName(), addr, intfId);
    kernelAddRetrySm()->entryDel(intfId, addr);
    return true;
  }
  if (intfIdToIfIndex(intfId) != ifIndex) {
    TRACE(4, "vrf {} neighbor {} on {} added on old ifIndex {}", vrfName(), addr, intfId, ifIndex);
    return false;
  }
  auto const kernel = kniToGenEntryStatus(addr, intfId);
  if (kernel && agrees(*entry, *kernel)) {
    kernelAddRetrySm()->entryDel(intfId, addr);
    return true;
  }
  if (kernel && kernel->ethAddr != entry->ethAddr) {
    TRACE(1, "vrf {} neighbor {} on {} with kernel mac [{}] and with inputStatus mac [{}]", vrfName(), addr, intfId,
          kernel->ethAddr, entry->ethAddr);
  }
  if (kernel && !kernel->isStatic) {
    TRACE(1, "vrf {} neighbor {} on {} with kernel type as dynamic and with inputStatus type as static", vrfName(),
          addr, intfId);
  }
  if (!kernelAddRetrySm()->entryHas(intfId, addr)) processInputStatusEntryAdd(addr, intfId);
  return false;
}

ArpSource ArpActiveManager::identifyArpSource(ArpGenEntryStatus const& kernel, IntfId intfId) const {
  auto const entry = inputStatusEntry(kernel.ipGenAddr, intfId);
  return entry && agrees(*entry, kernel) ? entry->source : ArpSource(1);
}

// ---- the clock of the pending queue

// It comes some time after the latest neighbour has become pending, but not ever later when more and more do.
void ArpActiveManager::timerStart() {
  auto const now = Kuv::System::currentTime();
  if (retry_.timeMin() == Kuv::never) retrySince_ = now;
  retry_.timeMinIs(std::min(now + pendingCodefRetryTime(), retrySince_ + longestWait));
}

void ArpActiveManager::timerStop() { retry_.timeMinIs(Kuv::never); }

void ArpActiveManager::handleClock() {
  TRACE(8, "{} vrf {}", managerName(), vrfName());
  timerStart();
  if (pendingCodef()->isTimerRunning()) return;
  pendingCodef()->addBacklog({});
  pendingCodef()->timerStart(false);
}

}  // namespace Arp
