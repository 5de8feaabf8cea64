#include "Arp/vrf/VrfFollower.h"

namespace Arp {

namespace {
// The name comes from another agent and becomes part of a path. The default namespace is the default VRF's alone.
bool isNamespaceName(NamespaceName const& ns) {
  return !ns.empty() && ns != NamespaceName::defaultNamespace() && ns != "." && ns != ".." &&
         ns.find_first_of(std::string_view("/\0", 2)) == String::npos;
}
}  // namespace

VrfFollower::VrfFollower(Sources sources) : sources_(std::move(sources)), lookAgain_(Kuv::activityManager().clock()) {
  watch(&lookAgain_, &Kuv::Alarm::due, [this] {
    for (auto const& vrfName : std::exchange(failed_, {})) lookAt(vrfName);
  });
}

void VrfFollower::follow() {
  auto const& [statuses, names, namespaces] = sources_;
  watch(statuses, &Ip::AllVrfStatusLocal::vrfChanged, &VrfFollower::handleVrfStatus);
  watch(names, &Vrf::VrfIdMap::NameToIdMapWrapper::nameToIdMapChanged, &VrfFollower::handleNameToIdMap);
  watch(namespaces, &KernelNetInfo::NsIdMap::nsMapChanged, &VrfFollower::handleNsIdMap);
  if (names)
    watch(names->nameToIdMap(), &Vrf::VrfIdMap::NameToIdMap::vrfNameToIdChanged, &VrfFollower::handleVrfNameMap);
  for (auto const& [vrfName, status] : statuses->vrf()) handleVrfStatus(vrfName, nullptr);
}

VrfFollower::VrfNow VrfFollower::vrfNow(VrfName const& vrfName) const {
  auto const& [statuses, names, namespaces] = sources_;
  auto const status = statuses->vrf(vrfName);
  if (!status || status->state() != Ip::active) return {};
  VrfNow now{.ns = status->networkNamespace()};
  if (!isNamespaceName(now.ns)) {
    TRACE(1, "vrf {} names no namespace: \"{}\"", vrfName, now.ns);
    return {};
  }
  now.active = true;
  auto const ids = names ? names->nameToIdMap() : nullptr;
  if (ids && ids->vrfNameToIdHas(vrfName)) now.vrfId = ids->vrfNameToId(vrfName);
  if (now.vrfId == VrfId(0)) {
    TRACE(1, "vrf {} has the default VRF's id", vrfName);
    now.vrfId = {};
  }
  if (namespaces) now.nsId = namespaces->nsMap({now.ns}).nsId;
  return now;
}

bool VrfFollower::VrfNow::is(VrfManagers const& managers) const {
  auto const& [vrfName, itsNs, itsId] = managers.in.vrf;
  auto const itsNsId = managers.nsId();
  return ns == itsNs && (vrfId == VrfId() || vrfId == itsId) && (nsId == 0 || !itsNsId || nsId == itsNsId);
}

void VrfFollower::endVrfOfId(VrfId vrfId) {
  auto const holder = vrfOfId_.find(vrfId);
  if (holder == vrfOfId_.end()) return;
  auto const vrfName = holder->second;
  TRACE(3, "vrfId {} passes on from vrf {}", vrfId, vrfName);
  handleVrfDel(vrfName);
}

void VrfFollower::lookAt(VrfName const& vrfName) {
  TRACE(8, "for vrf {}", vrfName);
  if (vrfName == "default" || vrfName.empty()) return;
  try {
    handleVrf(vrfName);
  } catch (std::exception const& failure) {
    TRACE(0, "vrf {} cannot be served: {}", vrfName, failure.what());
    handleVrfDel(vrfName);
    failed_.insert(vrfName);
    lookAgain_.timeMinIs(Kuv::System::currentTime() + untilTriedAgain);
  }
}

void VrfFollower::handleVrfStatus(VrfName const& vrfName, Ptr<Ip::VrfStatusLocal> const& old) {
  unwatch(old);
  auto const status = sources_.allVrfStatusLocal->vrf(vrfName);
  if (old) vrfsOfNs_.erase({old->networkNamespace(), vrfName});
  if (status) vrfsOfNs_.emplace(status->networkNamespace(), vrfName);
  watch(status, &Ip::VrfStatusLocal::stateChanged, [this, vrfName] { lookAt(vrfName); });
  watch(status, &Ip::VrfStatusLocal::networkNamespaceChanged,
        [this, vrfName](NamespaceName const& before) { handleNetworkNamespace(vrfName, before); });
  lookAt(vrfName);
}

void VrfFollower::handleNetworkNamespace(VrfName const& vrfName, NamespaceName const& old) {
  vrfsOfNs_.erase({old, vrfName});
  vrfsOfNs_.emplace(sources_.allVrfStatusLocal->vrf(vrfName)->networkNamespace(), vrfName);
  lookAt(vrfName);
}

void VrfFollower::handleNameToIdMap(Ptr<Vrf::VrfIdMap::NameToIdMap> const& old) {
  unwatch(old);
  auto const map = sources_.vrfNameToIdMapWrapper->nameToIdMap();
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
  std::vector<VrfName> vrfs;
  for (auto at = vrfsOfNs_.lower_bound({key.nsName, {}}); at != vrfsOfNs_.end() && at->first == key.nsName; ++at)
    vrfs.push_back(at->second);
  for (auto const& vrfName : vrfs) lookAt(vrfName);
}

}  // namespace Arp
