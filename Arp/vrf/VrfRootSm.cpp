#include "Arp/vrf/VrfRootSm.h"

namespace Arp {

VrfRootSm::VrfRootSm(Inputs inputs)
    : VrfFollower({inputs.shared.mounts->allVrfStatusLocal(), inputs.shared.mounts->vrfNameToIdMapWrapper(),
                   inputs.shared.mounts->kniNsIdMap()}),
      in(std::move(inputs)) {
  for (auto const& [key, ns] : in.shared.mounts->kniNsIdMap()->nsMap()) VrfRootSm::handleNsIdMap(key);
  follow();
}

void VrfRootSm::handleVrf(VrfName const& vrfName) {
  if (vrfNow(vrfName).active) return handleVrfCreate(vrfName);
  handleVrfDel(vrfName);
  handleVrfGone(vrfName);
}

void VrfRootSm::handleVrfCreate(VrfName const& vrfName) {
  auto const now = vrfNow(vrfName);
  TRACE(8, "vrf {} is active", vrfName);
  if (auto const root = vrfRoot(vrfName)) {
    if (now.is(*root)) return now.nsId ? root->handleReadiness(now.nsId, false) : root->handleNamespaceGone();
    TRACE(6, "vrfRoot for vrf {} has previous vrfId {}", vrfName, root->in.vrf.vrfId);
    handleVrfDel(vrfName);
  }
  if (now.vrfId == VrfId()) return TRACE(8, "vrfNameToId map not yet ready for vrf {}", vrfName);
  create(vrfName, now);
}

void VrfRootSm::create(VrfName const& vrfName, VrfNow const& now) {
  auto const& shared = in.shared;
  endVrfOfId(now.vrfId);
  auto const root = vrfRootIs(vrfName, {{vrfName, now.ns, now.vrfId}, shared});
  vrfOfId_[now.vrfId] = vrfName;
  shared.inputRoot->makeVrf(vrfName);
  if (vrfRoot(vrfName) != root) return;  // who heard of the VRF has ended it
  shared.fibReady->vrfIs(vrfName)->readyIs(shared.fibReadyStatus->vrfHas(vrfName));
  if (now.nsId) root->handleReadiness(now.nsId, true);
}

void VrfRootSm::handleVrfDel(VrfName const& vrfName) {
  TRACE(8, "for vrf {}", vrfName);
  auto const root = vrfRoot(vrfName);
  if (!root) return;
  auto const vrfId = root->in.vrf.vrfId;
  auto const& shared = in.shared;
  root->endFeatures();
  root->doArpQuarmCleanup();
  vrfRootDel(vrfName);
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
