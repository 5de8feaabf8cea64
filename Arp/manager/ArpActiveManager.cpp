/*
 * Keeps the kernel's neighbours of one VRF and address family in step with the input status. The
 * constructor sets up the queues and watches and takes over the entries of an earlier manager;
 * handleInitialized then starts the reviews. A changed entry reaches handleInputStatusEntry, which
 * updates permanentStatus and the queues, and goes on through processInputStatusEntryAdd to
 * processIpNeigh. In the other direction, validateKniEntry compares a neighbour in the kernel with
 * the same input status before it may be published. Bulk work goes into backlogs that settleTask
 * drains, while the alarm retry_ drives the pending queue.
 */
#include "Arp/manager/ArpActiveManager.h"

#include <net/if.h>

#include <cstring>

#include "Arp/manager/ArpStatusManagerWrapper.h"

namespace Arp {
namespace {
constexpr Kuv::Seconds longestWait = 30;  // after this, pending neighbours are retried even if more keep coming

// Whether the kernel has the MAC and type of the entry.
bool agrees(InputStatusEntry const& entry, ArpGenEntryStatus const& kernel) {
  // The kernel knows just static or not, so each type other than dynamic matches a static
  // neighbour.
  return entry.ethAddr == kernel.ethAddr && kernel.isStatic == (entry.type != ArpType::dynamic());
}
}  // namespace

// The watches on the input status are set before its existing entries are walked, so that the
// deletions made during the walk are noticed too. Nothing is compared with the kernel here; that
// waits for handleInitialized, when the engine has read its routes.
ArpActiveManager::ArpActiveManager(ManagerInputs manager, ActiveManagerInputs inputs, AddressFamily af,
                                   char const* name)
    : ArpManagerCommon(std::move(manager), af),
      mgrWrapper(Pelmo::make<ArpManagerWrapper>(this)),
      active(std::move(inputs)),
      name_(name),
      retry_(common.clock) {
  watch(&retry_, &Kuv::Alarm::due, &ArpActiveManager::handleClock);
  watch(this, &ArpActiveManager::kniReviewedCountChanged, &ArpActiveManager::updateReviewedOnce);
  auto const& status = active.inputStatusVrf;
  watch(status, ipv4() ? &InputStatusVrf::ipv4Changed : &InputStatusVrf::ipv6Changed,
        &ArpActiveManager::handleInputStatusIntf);
  kernelAddRetrySmIs({active.scheduler, getMgrWrapper(), active.arpManagerConfig});
  pendingCodefIs({common.clock, getMgrWrapper()});
  watch(settleTaskIs({active.scheduler, 3, "settleTask"}), &Kovkit::Task::taskRun, &ArpActiveManager::handleSettleTask);
  auto const config = active.inputPerAfVrf->config();
  for (auto const& [intfId, intfStatus] : ipv4() ? status->ipv4() : status->ipv6()) {
    if (intfStatus->entry().empty()) status->afIntfDel(af, intfId);
    followInputStatus(intfId);
    for (auto const& [addr, entry] : intfStatus->entry()) {
      // Fills permanentStatus from the entries found at the start, because the watches report
      // later changes only. handleInitialized walks this set to settle them.
      updatePermanentStatus(addr, intfId, entry.type != ArpType::dynamic());
      // Without any configuration, the test fails for each learned entry, so all of them are
      // deleted. Permanent entries stay for now and are checked when the backlog is worked
      // through.
      if (entry.type == ArpType::dynamic() && !(config && config->fromIpIntfId(addr, intfId).type == entry.type))
        deleteInputStatusEntry(addr, intfId);  // it is no longer configured as a learned neighbour
    }
  }
  watch(active.fibReadyVrf, &FibReadyVrf::readyChanged, &ArpActiveManager::handleFibReadyVrf);
  watch(active.inputPerAfVrf, &Input::InputPerAfVrf::configChanged, &ArpActiveManager::handleInputConfig);
  followInputConfig();
  // Drops the link-local neighbours of an earlier manager. They are collected again from the current state.
  if (!ipv4()) {
    active.dynamicLinkLocalsPerIntf->linkLocalsPerIntfDelAll();
    active.staticLinkLocalsPerIntf->linkLocalsPerIntfDelAll();
  }
  // Takes back the result of an earlier manager: this one has not reviewed anything yet.
  active.arpReviewedVrf->reviewedIs(af, false);
}

// Runs inside the engine's constructor, so a virtual call from here reaches the override of that
// engine, but not one of a class derived from it.
void ArpActiveManager::handleInitialized() {
  TRACE(8, "vrf {} nsId {} vrfId {}", vrfName(), common.nsId, common.vrfId);
  active.reconcileSm->startVrfReconcile(common.vrfId, managerAf());

  for (auto const& [addr, intfId] : permanentStatus()) settleLater(addr);  // installed by an earlier manager
  handleInputConfigEntryAll();
  handleFibReadyVrf();
}

// Called at the start and at each change of the ready state, which it doesn't look at. The check
// is turned on before the reviews start, so that they already take the routes into account.
void ArpActiveManager::handleFibReadyVrf() {
  TRACE(1, "{} vrf {} enabling FIB check", managerName(), vrfName());
  fibCheckIs(true);
  reconcileKernelAndStatus();
}

// ---- interfaces and their addresses

template <class Family>
void ArpActiveManager::followInterfaces(Ptr<typename Family::IntfStatuses const> const& statuses) {
  // The callback holds a plain pointer to the collection and so doesn't keep it alive.
  watch(statuses, Family::intfsChanged,
        [this, all = statuses.get()](IntfId const& intfId, Ptr<typename Family::IntfStatus const> const& old) {
          // The old status object has to be released first. Otherwise its address changes would
          // still call handleIntf for this interface.
          unwatch(old);
          followAddresses<Family>(intfId, Family::intfs(*all).get(intfId));
          if (ipIntfHas(intfId)) handleIntf(intfId);
        });
  // Interfaces that already exist are followed without a call of handleIntf. The reviews started
  // by handleInitialized cover their neighbours.
  for (auto const& [intfId, status] : Family::intfs(*statuses).walk()) followAddresses<Family>(intfId, status);
}

// Checks an interface's neighbours again when it gets an address: some may be valid only now.
template <class Family>
void ArpActiveManager::followAddresses(IntfId intfId, Ptr<typename Family::IntfStatus const> const& status) {
  if constexpr (Family::af == Kovnet::ipv4()) {
    watch(status, &Ip::IpIntfStatus::activeAddrWithMaskChanged, [this, intfId, status = status.get()] {
      if (!status->activeAddrWithMask().addr().isAny()) handleIntf(intfId);
    });
    watch(status, &Ip::IpIntfStatus::activeSecondaryWithMaskChanged,
          [this, intfId, status = status.get()](auto const& addr) {
            // The notification comes for added and removed addresses alike. Only an address that
            // is still there was added.
            if (status->activeSecondaryWithMaskHas(addr)) handleIntf(intfId);
          });
  } else {
    handleIp6IntfStatus(intfId);
    watch(status, &Ip6::IntfStatus::addrChanged, [this, intfId, status = status.get()](auto const& addr) {
      if (status->addrHas(addr)) handleIntf(intfId);
    });
  }
}

// The template is defined in this source file, but the engines call it from theirs. Without these
// two instantiations, they would not link.
template void ArpActiveManager::followInterfaces<Ipv4>(Ptr<Ipv4::IntfStatuses const> const&);
template void ArpActiveManager::followInterfaces<Ipv6>(Ptr<Ipv6::IntfStatuses const> const&);

// ---- the kernel's neighbours

void ArpActiveManager::processIpNeigh(IntfId intfId, IpGenAddr const& addr, EthAddr const& ethAddr, bool add,
                                      ArpType type, NeighState state) {
  auto const* const word = add ? "add" : "remove";
  TRACE(8, "{} vrf {} neighbor {} on {} => {} {}", word, vrfName(), addr, intfId, ethAddr, type);
  // The choice below reads as (device.ifIndex || add) ? current : last known. With a current index
  // of 7, both operations use 7. With 0, an add stays at 0 and ends at the next check, while a
  // delete falls back to the last known index.
  auto const device = common.deviceIntfStatusDir->intfStatusAndDeviceName(intfId);
  // An interface that has lost its device keeps the last known index, so that its neighbours can still be deleted.
  U32 const ifIndex = device.ifIndex || add ? device.ifIndex : intfIdToIfIndex(intfId);
  if (!ifIndex) return TRACE(6, "could not find deviceName for interface {}", intfId);
  // The retry queue gets just the interface and the address, so ethAddr and state have no effect
  // for a permanent add. Without a device, the function has already returned and nothing is
  // queued; processAllInputStatusEntries queues the entry when the interface is running again.
  if (add && type != ArpType::dynamic()) return kernelAddRetrySm()->entryIs(intfId, addr);

  int const result = add ? ipNeighAddBase(ifIndex, addr, ethAddr, state) : ipNeighDelBase(ifIndex, addr, type);
  // Saved at once, because later calls, such as the trace, may overwrite errno.
  int const error = errno;
  if (result == 0 || (!add && error == ENOENT)) return;  // ENOENT: it is gone already
  TRACE(1, "could not {} vrf {} neighbor {} on {} => {} {} : {}, {}", word, vrfName(), addr, intfId, ethAddr, type,
        error, std::strerror(error));
}

int ArpActiveManager::ipNeighAddBase(U32 ifIndex, IpGenAddr const& addr, EthAddr const& ethAddr,
                                     NeighState const& state) {
  return active.kernelNetlinkCaller->ipNeighAdd(active.netlinkSocket->fd(), ifIndex, addr, ethAddr, state);
}

int ArpActiveManager::ipNeighDelBase(U32 ifIndex, IpGenAddr const& addr, ArpType type) {
  // The type decides the state passed on: each type other than dynamic is deleted as permanent,
  // the same state with which processInputStatusEntryAdd adds it.
  auto const state = type == ArpType::dynamic() ? NeighState::reachable : NeighState::permanent;
  return active.kernelNetlinkCaller->ipNeighDel(active.netlinkSocket->fd(), ifIndex, addr, state);
}

String ArpActiveManager::intfIdToDeviceName(IntfId intfId) const {
  return common.deviceIntfStatusDir->intfStatusAndDeviceName(intfId).deviceName;
}

bool ArpActiveManager::isRunning(IntfId intfId) const {
  auto const name = intfIdToDeviceName(intfId);
  // An interface without a device counts as not running. The name is tested first, so no lookup is
  // made with an empty one.
  return !name.empty() && common.kniRoot->interfaceByDeviceName(name).flags & IFF_RUNNING;
}

void ArpActiveManager::processEntriesOnIntf(U32 ifIndex) {
  ArpManagerCommon::processEntriesOnIntf(ifIndex);
  processAllInputStatusEntries(ifIndexToIntfId(ifIndex));
}

// The device may only have been renamed. It then keeps its neighbours, so the permanent ones are deleted here. They are
// taken from the input status, because the kernel may not have reported all of them yet.
void ArpActiveManager::handleDeviceDel(IntfId intfId, U32 ifIndex) {
  // Cancels the queued adds first, or the retry queue could put back a neighbour that the loop
  // below has just deleted.
  kernelAddRetrySm()->delIntfEntries(intfId);
  auto const status = active.inputStatusVrf->afIntfConst(managerAf(), intfId);
  if (!status) return;
  for (auto const& [addr, entry] : status->entry()) {
    if (entry.type == ArpType::dynamic()) continue;
    // Uses the index passed in, since the interface may already have another one. Any error except
    // ENODEV is ignored, and the loop goes on with the next neighbour.
    if (ipNeighDelBase(ifIndex, addr, entry.type) == -ENODEV) return;  // the device is gone, and its neighbours with it
  }
}

// ---- the backlog

void ArpActiveManager::settleLater(IpGenAddr const& addr) {
  unsettledIs(addr);
  if (!settleTask()->taskScheduled()) settleTask()->scheduleTask();
}

void ArpActiveManager::settleBelowLater(IpGenPrefix const& prefix) {
  unsettledBelowIs({prefix, prefix.ipGenAddr()});
  settleTask()->scheduleTask();
}

// How many addresses one portion has (settleBelowLater). Tests that divide long work into the smallest slices get 1.
int ArpActiveManager::batchSize() {
  return Kovkit::RunQueue::on(Kuv::activityManager().clock())->yieldInTest ? 1 : 1000;
}

void ArpActiveManager::handleSettleTask() {
  // The order matters within one run: configuration from before the start comes first, then the
  // engine's own changes, then the prefixes, whose portions add addresses to the backlog that is
  // drained last.
  existingConfigDrain(settleTask(), [this](InputConfigKey const& key) { handleConfigured(key); });
  settleChanges();
  unsettledBelowDrain(settleTask(), [this](Below const& below) { settleSomeBelow(below); });
  auto const progress = unsettledDrain(settleTask(), [this](IpGenAddr const& addr) {
    // A link-local address belongs to an interface and has no route to look up. It is therefore
    // settled separately on each interface where it is installed, and counts as reachable if that
    // interface has addresses in the VRF.
    if (!addr.isV6LinkLocal()) return settleAddress(addr);
    for (auto const intfId : permanentIntfs(addr)) settleStatic(addr, intfId, ipIntfHas(intfId));
  });
  TRACE(8, "vrf {} {}", vrfName(), progress);
  // A run may end with work left over. The review can only be completed by a run that leaves each
  // backlog empty, including those that an engine adds by overriding isSettled.
  if (isSettled()) updateReviewedOnce();
}

// ---- the input status

void ArpActiveManager::handleInputStatusIntf(IntfId const& intfId, Ptr<InputStatusIntf> const& old) {
  unwatch(old);
  followInputStatus(intfId);
  // Goes through the entries of both objects, because an address may be in just one of them. If
  // the old one has A and B and the new one B and C, A is handled as deleted, C as added, and B
  // twice, each time from the current state.
  for (auto const& status : {old, active.inputStatusVrf->afIntf(managerAf(), intfId)}) {
    if (!status) continue;
    for (auto const& [addr, entry] : status->entry()) handleInputStatusEntry(intfId, addr);
  }
}

void ArpActiveManager::followInputStatus(IntfId intfId) {
  watch(active.inputStatusVrf->afIntf(managerAf(), intfId), &InputStatusIntf::entryChanged,
        [this, intfId](IpGenAddr const& addr) { handleInputStatusEntry(intfId, addr); });
}

void ArpActiveManager::updatePermanentStatus(IpGenAddr const& addr, IntfId intfId, bool permanent) {
  permanent ? permanentStatusIs({addr, intfId}) : void(permanentStatusDel({addr, intfId}));
}

Kuv::Optional<InputStatusEntry> ArpActiveManager::inputStatusEntry(IpGenAddr const& addr, IntfId intfId) const {
  auto const status = active.inputStatusVrf->afIntfConst(managerAf(), intfId);
  if (!status || !status->entryHas(addr)) return {};
  return status->entry(addr);
}

void ArpActiveManager::handleInputStatusEntry(IntfId intfId, IpGenAddr const& addr) {
  TRACE(8, "vrf {} neighbor {} on {}", vrfName(), addr, intfId);
  // The notification names just the address, so additions, changes and deletions all arrive here
  // and are told apart by reading the entry again.
  auto const entry = inputStatusEntry(addr, intfId);
  bool const permanent = entry && entry->type != ArpType::dynamic();
  updatePermanentStatus(addr, intfId, permanent);
  if (permanent) {
    // A permanent entry goes through the retry queue and need not wait in the pending queue. In
    // the other branch, the entry is learned or gone, and the retry queue must stop adding it as
    // permanent.
    pendingCodef()->delPendingNeighbor(addr, intfId);
  } else {
    kernelAddRetrySm()->entryDel(intfId, addr);
  }
  if (entry) return processInputStatusEntryAdd(addr, intfId);

  TRACE(8, "deleted vrf {} neighbor {} on {}", vrfName(), addr, intfId);
  auto const work = processInputStatusSm(intfId);
  if (!work || work->task()->taskCurrentlyRunning()) return;  // a running task skips missing entries
  work->backlogDel(addr);
  // Ends the worker once it has nothing left to do. The return above keeps a worker from being
  // destroyed in the middle of its own run.
  if (work->backlogSize() == 0) processInputStatusSmDel(intfId);
}

void ArpActiveManager::processInputStatusEntryAdd(IpGenAddr const& addr, IntfId intfId) {
  auto const entry = inputStatusEntry(addr, intfId);
  if (!entry) return TRACE(7, "inputStatusEntry addr {} not found", addr);
  TRACE(7, "added vrf {} neighbor {} on {}", vrfName(), addr, intfId);
  // Picks the state for the kernel. A learned entry is added as unconfirmed if its
  // quickRefreshTime is immediate, otherwise as reachable.
  auto const state = entry->type != ArpType::dynamic()                          ? NeighState::permanent
                     : entry->quickRefreshTime == QuickRefreshTime::immediate() ? NeighState::unconfirmed
                                                                                : NeighState::reachable;
  // For a permanent entry this only fills the retry queue. If the kernel already has the same
  // neighbour, no report will follow, so handleKernelArp is called directly below; otherwise the
  // neighbour would never be published.
  processIpNeigh(intfId, addr, entry->ethAddr, true, entry->type, state);

  // The kernel does not report an add that changes nothing.
  if (kernelHolds(*entry, intfId)) handleKernelArp(intfIdToIfIndex(intfId), addr);
}

bool ArpActiveManager::kernelHolds(InputStatusEntry const& entry, IntfId intfId) const {
  ArpGenEntryStatus kernel;
  auto const found = kernelNeighbor(*common.kniArpStatus, common.nsId, intfIdToIfIndex(intfId), entry.addr, kernel);
  return found == Quarm::Found::yes && agrees(entry, kernel);
}

// Leaves the neighbour in the kernel. A caller that wants it gone there must delete it separately.
void ArpActiveManager::deleteInputStatusEntry(IpGenAddr const& addr, IntfId intfId) {
  auto const status = active.inputStatusVrf->afIntf(managerAf(), intfId);
  if (!status) return;
  TRACE(7, "delete input status vrf {} neighbor {} on {}", vrfName(), addr, intfId);
  status->immediateRefreshStatusDel(addr);
  status->entryDel(addr);
  // An interface without entries isn't kept in the input status. The constructor applies the same
  // rule to what it finds.
  if (status->entry().empty()) active.inputStatusVrf->afIntfDel(managerAf(), intfId);
}

void ArpActiveManager::processAllInputStatusEntries(IntfId intfId) {
  auto const status = active.inputStatusVrf->afIntfConst(managerAf(), intfId);
  if (!status) return;
  TRACE(8, "{} vrf {} on {}", managerName(), vrfName(), intfId);
  Ptr<ProcessInputStatusSm> work;
  for (auto const& [addr, entry] : status->entry()) {
    if (entry.type == ArpType::dynamic()) continue;
    // The worker is created at the first permanent entry, so an interface with only learned ones
    // gets none and the function ends without scheduling anything.
    if (!work) work = processInputStatusSmIs(intfId, {getMgrWrapper(), intfId, active.scheduler});
    kernelAddRetrySm()->entryDel(intfId, addr);  // the task below adds it again
    work->backlogIs(addr);
  }
  if (!work) return;
  TRACE(8, "vrf {} added {} items to the backlog", vrfName(), work->backlogSize());
  work->task()->scheduleTask();
}

// ---- comparing the kernel's neighbours with the input status

bool ArpActiveManager::isConfiguredPermanent(IpGenAddr const& addr, IntfId intfId) const {
  auto const config = active.inputPerAfVrf->config();
  return config && config->afEntryPermanentHas(addr, intfId);
}

// Whether the kernel's neighbour may be published.
bool ArpActiveManager::validateKniEntry(IpGenAddr const& addr, IntfId intfId, U32 ifIndex) {
  auto const entry = inputStatusEntry(addr, intfId);
  if (!entry || entry->type == ArpType::dynamic()) return true;
  // The entry is still in the input status, but the configuration no longer asks for it. It must
  // not override the kernel any more, so its retries stop and the kernel's neighbour is accepted
  // as it is.
  if (!isConfiguredPermanent(addr, intfId)) {
    TRACE(1, "vrf {} neighbor {} on {} has stale static status entry", vrfName(), addr, intfId);
    kernelAddRetrySm()->entryDel(intfId, addr);
    return true;
  }
  // A report can arrive late, after the interface got a new device. If it names index 12 and the
  // interface now has 15, it says nothing about the current device and is dropped without another
  // add.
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
  // A queued entry is being repeated already, so it isn't added a second time. The result is false
  // even after a new add: publishing has to wait until the kernel has the right MAC and type.
  if (!kernelAddRetrySm()->entryHas(intfId, addr)) processInputStatusEntryAdd(addr, intfId);
  return false;
}

ArpSource ArpActiveManager::identifyArpSource(ArpGenEntryStatus const& kernel, IntfId intfId) const {
  auto const entry = inputStatusEntry(kernel.ipGenAddr, intfId);
  // The source of the entry applies only while MAC and type match. If the kernel has since changed
  // the MAC, the neighbour no longer comes from that entry.
  return entry && agrees(*entry, kernel) ? entry->source : ArpSource(1);
}

// ---- the timer of the pending queue

// Each new pending neighbour postpones the timer, but it fires after longestWait at the latest.
void ArpActiveManager::timerStart() {
  auto const now = Kuv::System::currentTime();
  if (retry_.timeMin() == Kuv::never) retrySince_ = now;
  // If the timer is first armed at 100, it is due at 105. Another neighbour at 104 moves it to
  // 109. If they keep coming, one at 128 would move it to 133, but the limit of 100 + 30 holds it
  // at 130.
  retry_.timeMinIs(std::min(now + pendingCodefRetryTime(), retrySince_ + longestWait));
}

// Also ends the waiting period: the next timerStart finds Kuv::never and measures longestWait from
// that moment.
void ArpActiveManager::timerStop() { retry_.timeMinIs(Kuv::never); }

void ArpActiveManager::handleClock() {
  TRACE(8, "{} vrf {}", managerName(), vrfName());
  // Arms the alarm again before anything else, so the retries continue until timerStop, even if
  // this round is skipped because the queue's own timer is still running.
  timerStart();
  if (pendingCodef()->isTimerRunning()) return;
  pendingCodef()->addBacklog({});
  pendingCodef()->timerStart(false);
}

}  // namespace Arp
