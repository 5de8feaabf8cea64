#include "Arp/vrf/VrfRootSm.h"

#include "Arp/view/Toggles.h"

namespace Arp {

// Watches the neighbour table first, so that no VRF misses a change in it.
void VrfRootSm::follow() {
  unwatch(arpQuarm_);
  arpQuarm_ = in.shared.mounts->arpQuarm();
  watch(arpQuarm_, &Table::Status::arpEntryChanged, &VrfRootSm::handleArpEntry);
  watch(arpQuarm_, &Table::Status::neighborEntryChanged, &VrfRootSm::handleArpEntry);
  VrfFollower::follow();
  // A VRF may have been removed while no agent was running. The input status still lists what is installed in its
  // kernel.
  for (auto const& [vrfName, installed] : in.shared.mounts->arpInputStatus()->vrf()) handleVrfNameMap(vrfName);
  watch(in.shared.mounts->vrfNameToIdMapWrapper(), &Vrf::VrfIdMap::NameToIdMapWrapper::nameToIdMapChanged,
        &VrfRootSm::trackRoutes);
  trackRoutes();
  // Also checks VRFs that were removed after an earlier agent had served them.
  auto const& mounts = *in.shared.mounts;
  for (auto const& [vrfName, nexthops] : mounts.monitoredNexthopVrfStatus()->vrfStatus()) handleVrfNameMap(vrfName);
  for (auto const& [vrfName, answers] : mounts.ribNextHopResponse()->vrf()) handleVrfNameMap(vrfName);
  unwatch(ipGlobalConfig_);
  ipGlobalConfig_ = mounts.ipGlobalConfig();
  watch(ipGlobalConfig_, &Ip::IpGlobalConfigParams::duplicateAddressDetectionLoggingChanged, [this] {
    ipv4DadSmDel();
    vrfTask()->scheduleTask();
  });
}

// The detector searches the VRFs only once, when it starts. So it starts after the VRFs.
void VrfRootSm::handleVrfs() {
  VrfFollower::handleVrfs();
  handleDuplicateAddressDetection();
}

void VrfRootSm::handleDuplicateAddressDetection() {
  bool const wanted = ipGlobalConfig_->duplicateAddressDetectionLogging();
  TRACE(8, "it is {} that duplicate address detection logging is enabled", wanted);
  wanted ? startIpv4DadSm() : void(ipv4DadSmDel());
}

void VrfRootSm::startIpv4DadSm() {
  if (toggleArpFibRefactorEnabled()) return;
  auto const& mounts = *in.shared.mounts;
  ipv4DadSmIs({.ipStatus = mounts.ipStatus(),
               .virtualIpStatus = mounts.virtualIpStatus(),
               .virtualRouterMacStatus = mounts.virtualRouterMacStatus(),
               .kniArpStatus = mounts.kniArpIntfStatus(),
               .allVrfDir = in.shared.allVrfDir,
               .vrfNameToIdMapWrapper = mounts.vrfNameToIdMapWrapper(),
               .vrfFibs = in.shared.vrfFibs,
               .scheduler = in.shared.taskScheduler});
}

// Watches the shared FEC table as soon as a VRF uses it. If each VRF has its own FEC table, the managers watch these.
void VrfRootSm::followUnifiedFecs(VrfId vrfId) {
  auto const fib = in.shared.vrfFibs->vrfFib(vrfId);
  if (unifiedFecs_ || !fib || fib->in.fecMode != 2) return;
  unifiedFecs_ = fib->fecs;
  watch(unifiedFecs_->forwardingStatus(), &Quarm::FibGen::ForwardingStatus::fecDirectChanged,
        &VrfRootSm::handleUnifiedFec);
}

void VrfRootSm::trackRoutes() {
  auto const& mounts = *in.shared.mounts;
  routeTrackStatusSmIs({mounts.routingGeneralConfig(), mounts.vrfNameToIdMapWrapper()->nameToIdMap()});
}

void VrfRootSm::handleVrfCreate(VrfName const& vrfName) {
  auto const now = vrfNow(vrfName);
  auto const& shared = in.shared;
  auto const before = vrfRoot(vrfName);
  TRACE(8, "vrf {} is active", vrfName);
  VrfManagers::Vrf const vrf = before ? before->in.vrf : VrfManagers::Vrf{vrfName, now.ns, now.vrfId};
  auto const root = vrfRootIs(vrfName, {vrf, shared});
  vrfOfId_[vrf.vrfId] = vrfName;
  shared.inputRoot->makeVrf(vrfName, vrf.ns);
  shared.fibReady->vrfIs(vrfName)->readyIs(shared.fibReadyStatus->vrfHas(vrfName));
  now.nsId ? root->handleReadiness(now.nsId, !before) : root->handleNamespaceGone();
}

// Installed neighbours stay in the kernel for as long as the VRF exists in the same namespace.
bool VrfRootSm::clearAway(VrfName const& vrfName, VrfNow const& now) {
  auto& input = *in.shared.inputRoot;
  auto const installed = input.in.arpInputStatus->vrf(vrfName);
  if (!installed) return true;
  bool const moved = now.active && now.ns != installed->networkNamespace();
  if (in.shared.mounts->allVrfStatusLocal()->vrfHas(vrfName) && !moved) return true;
  return input.forgetVrf(vrfName, *vrfTask());
}

void VrfRootSm::handleVrfDel(VrfName const& vrfName) {
  TRACE(8, "for vrf {}", vrfName);
  auto const root = vrfRootDel(vrfName);
  if (!root) return;
  auto const vrfId = root->in.vrf.vrfId;
  auto const& shared = in.shared;
  vrfOfId_.erase(vrfId);
  for (auto const af : {Kovnet::ipv4(), Kovnet::ipv6()}) shared.reconcileSm->endVrfReconcile(vrfId, af);
  shared.fibReady->vrfDel(vrfName);
  shared.arpReviewedStatus->vrfDel(vrfId);
  shared.neighborsPerPrefix->vrfAddrSetDel(vrfId);
  shared.inputRoot->cleanupVrf(vrfName);
}

void VrfRootSm::handleVrfGone(VrfName const& vrfName) {
  in.shared.inputRoot->cleanupVrf(vrfName);  // also for a VRF that was removed while no agent was running
  in.shared.ipIntfConfigSm->delArpIpConfig(vrfName);
  in.shared.ipIntfStatusSm->delArpIpStatus(vrfName);
  in.shared.ip6IntfStatusSm->delArpIp6Status(vrfName);
  in.shared.aggOpIntfIdNhInputVrfDir->vrfStatusDel(vrfName);
  in.shared.ribInputVrfDir->vrfStatusDel(vrfName);
  auto& requests = *in.shared.aggNexthopRequestConfig;
  auto const requested = requests.nexthopConfig(vrfName);  // kept while clients still have requests
  if (requested && requested->ipRequest().empty() && requested->ip6Request().empty())
    requests.nexthopConfigDel(vrfName);
  in.shared.mounts->ribNextHopResponse()->vrfDel(vrfName);
  in.shared.mounts->monitoredNexthopVrfStatus()->vrfStatusDel(vrfName);
}

void VrfRootSm::handleArpEntry(Table::ArpKey const& key) {
  auto const vrf = vrfOfId_.find(key.vrfId);
  auto const root = key.vrfId == VrfId(0) ? defaultVrfRoot() : vrf != vrfOfId_.end() ? vrfRoot(vrf->second) : nullptr;
  if (root) root->handleArpEntry(key);
}

void VrfRootSm::handleUnifiedFec(Quarm::Fib::FecId const& fecId) {
  TRACE(8, "for fecId {}", fecId);
  auto const notify = [&](AllFecsVrfList const& lists, char const* family, auto managerOf) {
    auto const users = lists.fecVrfList(fecId);
    if (!users) return TRACE(6, "fecId {} is not of interest to {}", fecId, family);
    for (auto const& vrfName : users->vrfName()) {  // a VRF may leave the list meanwhile
      auto const root = rootOf(vrfName);
      if (auto const manager = root ? managerOf(*root) : nullptr) manager->handleFec(fecId);
    }
  };
  notify(*in.shared.allFecsVrfList4, "v4", [](VrfRoot& root) { return root.arpManager(); });
  notify(*in.shared.allFecsVrfList6, "v6", [](VrfRoot& root) { return root.arpIp6Manager(); });
}

Ptr<VrfRoot> VrfRootSm::rootOf(VrfName const& vrfName) {
  return vrfName == "default" ? defaultVrfRoot() : vrfRoot(vrfName);
}

Ptr<ArpMonitor::ArpMonitorSm> VrfRootSm::getArpMonitorSm(VrfName const& vrfName) {
  auto const root = rootOf(vrfName);
  return root ? root->arpMonitorSm() : nullptr;
}

std::vector<Ptr<ArpMonitor::ArpMonitorSm>> VrfRootSm::allArpMonitorSms() {
  std::vector<Ptr<ArpMonitor::ArpMonitorSm>> all;
  auto const add = [&](VrfRoot& root) {
    if (auto const monitor = root.arpMonitorSm()) all.push_back(monitor);
  };
  if (defaultVrfRoot()) add(*defaultVrfRoot());
  for (auto const& [vrfName, root] : vrfRoot()) add(*root);
  return all;
}

// Maintains the map from the ids of namespaces to their names, also when an id moves to another namespace.
void VrfRootSm::handleNsIdMap(KernelNetInfo::NsEntryKey const& key) {
  auto& names = *in.shared.allVrfDir->in.nsIdReverseMap;
  auto const namespaces = in.shared.mounts->kniNsIdMap();
  auto const& ns = key.nsName;
  if (nsIdMapShadowHas(ns) && names.reverseMap(nsIdMapShadow(ns)) == ns) names.reverseMapDel(nsIdMapShadow(ns));
  nsIdMapShadowDel(ns);
  if (namespaces->nsMapHas(key)) {
    auto const nsId = namespaces->nsMap(key).nsId;
    if (names.reverseMapHas(nsId)) TRACE(3, "nsId {} already present for ns {}", nsId, names.reverseMap(nsId));
    names.reverseMapIs(nsId, ns);
    nsIdMapShadowIs(ns, nsId);
  }
  VrfFollower::handleNsIdMap(key);
}

}  // namespace Arp
