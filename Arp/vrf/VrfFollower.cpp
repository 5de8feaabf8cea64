/*
 * Turns changes in the watched tables into starts, updates and removals of VRFs. The handlers only
 * queue a name through lookAt; the task then runs process and handleVrf, which compare the VRF's
 * current data with what is served. A removal takes several passes: leave starts a cleanup for
 * each address family, withdrawIfDead decides about the rows, and handleCleanup queues the VRF
 * again until handleVrf can release it. Derived classes do the actual serving through the virtual
 * functions and keep vrfOfId_ in step with it.
 */
#include "Arp/vrf/VrfFollower.h"

namespace Arp {

namespace {
// The name is checked, because it comes from another agent and becomes part of a path. The default namespace is
// reserved for the default VRF.
bool isNamespaceName(NamespaceName const& ns) {
  // The length 2 is given because the literal contains a NUL, at which the view would otherwise
  // end. So "a/b" is refused, as are "." and "..", which would change the path.
  return !ns.empty() && ns != NamespaceName::defaultNamespace() && ns != "." && ns != ".." &&
         ns.find_first_of(std::string_view("/\0", 2)) == String::npos;
}
}  // namespace

// ---- the data of a VRF

VrfFollower::VrfFollower(Inputs inputs) : in(std::move(inputs)), tryAgain_(in.shared.clock) {
  // follow isn't called in this constructor, because it is virtual and calls other virtual
  // functions. The overrides of the derived class wouldn't be reached yet.
  vrfTaskIs({in.shared.taskScheduler, 3, "vrfTask"});
  watch(vrfTask(), &Kovkit::Task::taskRun, [this] {
    vrfsToLookAtDrain(vrfTask(), [this](VrfName const& vrfName) { process(vrfName); });
    // Entries can remain after a drain, so handleVrfs waits for the pass that empties the backlog.
    if (vrfsToLookAtSize() == 0) handleVrfs();
  });
  watch(&tryAgain_, &Kuv::Alarm::due, [this] {
    // The set is emptied before the VRFs are queued. One that fails again is put back by process.
    for (auto const& vrfName : std::exchange(failed_, {})) lookAt(vrfName);
  });
}

void VrfFollower::inputsIs(Inputs inputs) {
  // Works on the stored tables, so follow must have run once before. Otherwise these pointers are
  // still null.
  unfollow();
  in = std::move(inputs);
  follow();
}

void VrfFollower::unfollow() {
  for (auto const& [vrfName, status] : statuses_->vrf()) unwatch(status);
  unwatch(statuses_);
  unwatch(names_->nameToIdMap());
  unwatch(names_);
  unwatch(namespaces_);
  unwatch(ids_);
}

void VrfFollower::follow() {
  auto const& mounts = *in.shared.mounts;
  statuses_ = mounts.allVrfStatusLocal();
  names_ = mounts.vrfNameToIdMapWrapper();
  namespaces_ = mounts.kniNsIdMap();
  ids_ = mounts.vrfIdMap();
  watch(statuses_, &Ip::AllVrfStatusLocal::vrfChanged, &VrfFollower::handleVrfStatus);
  watch(names_, &Vrf::VrfIdMap::NameToIdMapWrapper::nameToIdMapChanged, &VrfFollower::handleNameToIdMap);
  watch(names_->nameToIdMap(), &Vrf::VrfIdMap::NameToIdMap::vrfNameToIdChanged, &VrfFollower::handleVrfNameMap);
  watch(namespaces_, &KernelNetInfo::NsIdMap::nsMapChanged, &VrfFollower::handleNsIdMap);
  watch(ids_, &Vrf::VrfIdMap::Status::vrfChanged, &VrfFollower::handleVrfId);

  // handleVrfStatus erases a pair only if it is given the old status, and below it gets null.
  // Without this line, pairs from the previous tables would remain.
  vrfsOfNs_.clear();
  // vrfsOfNs_ is still empty, so the base version queues nothing here, and only an override can
  // act on the key. The VRFs are queued by the next two loops.
  for (auto const& [key, ns] : namespaces_->nsMap()) handleNsIdMap(key);
  for (auto const& [vrfName, status] : statuses_->vrf()) handleVrfStatus(vrfName, nullptr);
  // A served VRF may be missing from the new status table. Unless it is queued here, nothing would
  // notice that it has to be removed.
  for (auto const& [vrfId, vrfName] : vrfOfId_) lookAt(vrfName);
  // A cleanup that is still running under the empty id is dropped, so that handleVrfs begins a new
  // one over the current table.
  cleanup4Del({});
  cleanup6Del({});
  mayHaveStrays_ = true;
  // If there are no VRFs, lookAt hasn't scheduled the task, and handleVrfs would not run.
  vrfTask()->scheduleTask();
}

// Starts the cleanup of unused ids only now, because the ids of all VRFs are known by now.
void VrfFollower::handleVrfs() {
  if (std::exchange(mayHaveStrays_, false)) beginCleanup({});
}

// Returns the default value, which is inactive, if the VRF can't be served at all. An active VRF
// may still lack its id or its namespace's id.
VrfFollower::VrfNow VrfFollower::vrfNow(VrfName const& vrfName) const {
  auto const status = statuses_->vrf(vrfName);
  if (!status || status->state() != Ip::active) return {};
  VrfNow now{.ns = status->networkNamespace()};
  if (!isNamespaceName(now.ns)) {
    TRACE(1, "vrf {} names no namespace: \"{}\"", vrfName, now.ns);
    return {};
  }
  now.active = true;
  auto const ids = names_->nameToIdMap();
  if (ids && ids->vrfNameToIdHas(vrfName)) now.vrfId = ids->vrfNameToId(vrfName);
  // Id 0 is treated as missing, so handleVrf doesn't start the VRF and waits for another id.
  if (now.vrfId == VrfId(0)) {
    TRACE(1, "vrf {} has the default VRF's id", vrfName);
    now.vrfId = {};
  }
  now.nsId = namespaces_->nsMap({now.ns}).nsId;
  return now;
}

// For example, managers with id 5 still match while the name map has no id for the VRF, but no
// longer match once it says 6.
bool VrfFollower::VrfNow::is(VrfManagers const& managers) const {
  auto const& [vrfName, itsNs, itsId] = managers.in.vrf;
  auto const itsNsId = managers.nsId();
  return ns == itsNs && (vrfId == VrfId() || vrfId == itsId) && (nsId == 0 || !itsNsId || nsId == itsNsId);
}

void VrfFollower::handleVrfStatus(VrfName const& vrfName, Ptr<Ip::VrfStatusLocal> const& old) {
  unwatch(old);
  auto const status = statuses_->vrf(vrfName);
  // Erasing comes before inserting. If the old and new status name the same namespace, the reverse
  // order would lose the pair.
  if (old) vrfsOfNs_.erase({old->networkNamespace(), vrfName});
  if (status) vrfsOfNs_.emplace(status->networkNamespace(), vrfName);
  watch(status, &Ip::VrfStatusLocal::stateChanged, [this, vrfName] { lookAt(vrfName); });
  watch(status, &Ip::VrfStatusLocal::networkNamespaceChanged,
        [this, vrfName](NamespaceName const& before) { handleNetworkNamespace(vrfName, before); });
  lookAt(vrfName);
}

void VrfFollower::handleNetworkNamespace(VrfName const& vrfName, NamespaceName const& old) {
  // The status already returns the new namespace, so the old pair can only be found by the name
  // passed in.
  vrfsOfNs_.erase({old, vrfName});
  vrfsOfNs_.emplace(statuses_->vrf(vrfName)->networkNamespace(), vrfName);
  lookAt(vrfName);
}

void VrfFollower::handleNameToIdMap(Ptr<Vrf::VrfIdMap::NameToIdMap> const& old) {
  unwatch(old);
  auto const map = names_->nameToIdMap();
  // Without a map, vrfNow reports no ids, and missing ids aren't compared. So VRFs that are
  // already served stay as they are.
  if (!map) return;
  watch(map, &Vrf::VrfIdMap::NameToIdMap::vrfNameToIdChanged, &VrfFollower::handleVrfNameMap);
  for (auto const& [name, vrfId] : map->vrfNameToId()) handleVrfNameMap(name);
}

void VrfFollower::handleVrfNameMap(String const& name) {
  auto const vrfName = VrfName::fromText(name);
  if (CHECK(vrfName, "no vrf has so long a name: {}", name)) lookAt(*vrfName);
}

void VrfFollower::handleNsIdMap(KernelNetInfo::NsEntryKey const& key) {
  TRACE(8, "for namespace {}", key.nsName);
  // The pairs are sorted by namespace, then by VRF. With (blue, v1), (blue, v2) and (red, v3), the
  // key blue queues v1 and v2 and stops at red.
  for (auto at = vrfsOfNs_.lower_bound({key.nsName, {}}); at != vrfsOfNs_.end() && at->first == key.nsName; ++at)
    lookAt(at->second);
}

// The VRF of a removed id may have been removed before it was served here. Its neighbours are cleaned up all the same.
void VrfFollower::handleVrfId(VrfId vrfId) {
  // If the id is still served, its VRF is removed through handleVrf instead.
  if (!ids_->vrfHas(vrfId) && !vrfOfId_.contains(vrfId)) beginCleanup(vrfId);
}

// ---- serving the VRFs

void VrfFollower::lookAt(VrfName const& vrfName) {
  if (vrfName == "default" || vrfName.empty()) return;
  vrfsToLookAtIs(vrfName);
  vrfTask()->scheduleTask();
}

void VrfFollower::process(VrfName const& vrfName) try {
  TRACE(8, "for vrf {}", vrfName);
  handleVrf(vrfName);
} catch (std::exception const& failure) {
  TRACE(0, "vrf {} cannot be served: {}", vrfName, failure.what());
  // The exception may have come before the VRF was served, so handleVrfDel must accept a VRF that
  // isn't.
  handleVrfDel(vrfName);
  failed_.insert(vrfName);
  // The alarm is shared and is set anew by each failure, so the last one decides when all failed
  // VRFs are queued again.
  tryAgain_.timeMinIs(Kuv::System::currentTime() + untilTriedAgain);
}

void VrfFollower::handleVrf(VrfName const& vrfName) {
  auto const now = vrfNow(vrfName);
  auto const vrf = served(vrfName);
  // If red changes from id 5 to 6, this pass calls leave. Once both cleanups of id 5 have ended, a
  // later pass gets beyond the next check, deletes the old root and can start red with id 6 at
  // once.
  if (vrf && !vrf->leaving()) return now.active && now.is(*vrf) ? handleVrfCreate(vrfName) : leave(*vrf);
  if (vrf && (cleanup4Has(vrf->in.vrf.vrfId) || cleanup6Has(vrf->in.vrf.vrfId))) return;
  // Queued again instead of looping here, so that other VRFs get their turn between the slices.
  if (!clearAway(vrfName, now)) return lookAt(vrfName);
  if (vrf) {
    handleVrfDel(vrfName);
    // handleVrfDel has released an id. The waiting VRFs are all queued, and isIdFree puts back
    // those whose id is still taken.
    for (auto const& other : std::exchange(waiting_, {})) lookAt(other);
  }
  if (!now.active) return handleVrfGone(vrfName);
  if (now.vrfId == VrfId()) return TRACE(8, "vrfNameToId map not yet ready for vrf {}", vrfName);
  if (isIdFree(now.vrfId, vrfName)) handleVrfCreate(vrfName);
}

// The VRF that is served under this id may have lost it, but not have been processed yet. In that case it is removed
// first.
bool VrfFollower::isIdFree(VrfId vrfId, VrfName const& vrfName) {
  auto const holder = vrfOfId_.find(vrfId);
  if (holder == vrfOfId_.end()) return true;
  TRACE(3, "vrf {} waits for the vrfId {} of vrf {}", vrfName, vrfId, holder->second);
  waiting_.insert(vrfName);
  // Unlike in VrfNow::is, a missing id counts as lost here, because another VRF now claims it.
  if (vrfNow(holder->second).vrfId != vrfId) leave(*served(holder->second));
  return false;
}

// ---- removing neighbours from the table

void VrfFollower::leave(VrfManagers& vrf) {
  if (vrf.leaving()) return;
  TRACE(7, "removing the neighbors of vrf {} with vrfId {}", vrf.in.vrf.vrfName, vrf.in.vrf.vrfId);
  // The VRF must be leaving before the cleanup starts, because withdrawIfDead keeps the rows of a
  // served VRF that isn't.
  vrf.leave();
  beginCleanup(vrf.in.vrf.vrfId);
}

void VrfFollower::beginCleanup(VrfId vrfId) {
  auto const arpQuarm = in.shared.mounts->arpQuarm();
  cleanup4Is(vrfId, {this, vrfId, Kovnet::ipv4(), arpQuarm, in.shared.clock});
  cleanup6Is(vrfId, {this, vrfId, Kovnet::ipv6(), arpQuarm, in.shared.clock});
}

void VrfFollower::handleCleanup(VrfId vrfId, AddressFamily af) {
  // Deletes the VrfCleanup that is calling. After the first family, handleVrf still finds the
  // other cleanup and returns; after the second it goes on. The empty id has no holder, so nothing
  // is queued for it.
  af == Kovnet::ipv4() ? cleanup4Del(vrfId) : cleanup6Del(vrfId);
  auto const holder = vrfOfId_.find(vrfId);
  if (holder != vrfOfId_.end()) lookAt(holder->second);
}

void VrfFollower::withdrawIfDead(Table::ArpKey const& key) {
  auto const holder = vrfOfId_.find(key.vrfId);
  auto const vrf = holder == vrfOfId_.end() ? nullptr : served(holder->second);
  // A served VRF's rows go only while it is leaving. For an id that isn't served, isDead decides.
  if (vrf ? !vrf->leaving() : !isDead(key.vrfId)) return;
  if (auto const manager = vrf ? vrf->manager(key.addr.af()) : nullptr) return manager->withdraw(key.addr, key.intfId);
  // No manager handles this row, so it is deleted directly, and the attached-route managers are
  // notified with noRoute in place of a route.
  in.shared.mounts->arpQuarm()->of(key.addr.af()).del(key);
  bool const v4 = key.addr.isV4();
  (v4 ? in.shared.attHostV4DelDispatcher : in.shared.attHostV6DelDispatcher)
      ->dispatchAttachedHost({key.vrfId, v4 ? Ipv4::noRoute() : Ipv6::noRoute(), key.addr, key.intfId});
}

// Whether the VRF of this id is gone. A VRF that isn't served or has no status isn't necessarily gone: after a start,
// both may take a moment.
bool VrfFollower::isDead(VrfId vrfId) {
  if (vrfId == VrfId(0)) return false;
  Vrf::VrfIdMap::VrfEntry entry;
  auto const found = ids_->vrfFind(vrfId, entry);
  // An unreadable entry doesn't count as gone, so its neighbours are kept.
  if (found != Quarm::Found::yes) return found == Quarm::Found::no;
  auto const status = statuses_->vrf(entry.vrfName);
  if (status && status->state() != Ip::active) return true;
  auto const vrf = served(entry.vrfName);
  // If ids 5 and 6 both name red and red is served under 6, the rows under 5 are left over.
  return vrf && vrf->in.vrf.vrfId != vrfId;
}

// Completes the removals that are in progress, because the successor of this state machine wouldn't know about them.
void VrfFollower::handleDestruction() {
  bool anyLeaves = false;
  for (auto const& [vrfId, vrfName] : vrfOfId_) {
    auto const vrf = served(vrfName);
    auto const now = vrfNow(vrfName);
    // Calls leave on the VRF itself, not VrfFollower::leave, because a cleanup started now
    // couldn't finish. The walk below removes the rows directly.
    if (!vrf->leaving() && !(now.active && now.is(*vrf))) vrf->leave();
    anyLeaves |= vrf->leaving();
  }
  // Without a VRF that is leaving, the walk is skipped. Rows under unused ids are left to the
  // cleanup that a successor begins after follow.
  if (!anyLeaves) return;
  auto const& arpQuarm = *in.shared.mounts->arpQuarm();
  for (auto const* entries : {&arpQuarm.arpEntry_, &arpQuarm.neighborEntry_}) {
    for (auto const& [key, entry] : entries->walk()) withdrawIfDead(key);
  }
}

}  // namespace Arp
