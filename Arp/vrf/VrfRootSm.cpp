#include "Arp/vrf/VrfRootSm.h"

namespace Arp {

void VrfRootSm::follow() {
  VrfFollower::follow();
  watch(in.shared.mounts->vrfNameToIdMapWrapper(), &Vrf::VrfIdMap::NameToIdMapWrapper::nameToIdMapChanged,
        &VrfRootSm::trackRoutes);
  trackRoutes();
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
  shared.inputRoot->makeVrf(vrfName);
  shared.fibReady->vrfIs(vrfName)->readyIs(shared.fibReadyStatus->vrfHas(vrfName));
  now.nsId ? root->handleReadiness(now.nsId, !before) : root->handleNamespaceGone();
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
  shared.inputRoot->cleanupVrf(vrfName);
}

void VrfRootSm::handleVrfGone(VrfName const& vrfName) {
  in.shared.ipIntfConfigSm->delArpIpConfig(vrfName);
  in.shared.ipIntfStatusSm->delArpIpStatus(vrfName);
  in.shared.ip6IntfStatusSm->delArpIp6Status(vrfName);
}

// Keeps the way back from a namespace's id to its name, also when ids pass from one namespace to another.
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
