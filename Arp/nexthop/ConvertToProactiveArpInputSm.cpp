/*
 * Merges the inputs of the single VRFs into one client table for each directory. A change in a
 * directory sets up or removes the reactor for that client and VRF, and the reactor turns the next
 * hops of its input into table rows. The reactors of one directory share the table and a
 * ClientEntryVrfList, which decides when a row may go. Trigger changes reach the table as a count
 * in the row.
 */
#include "Arp/nexthop/ConvertToProactiveArpInputSm.h"

namespace MonitoredNexthopAgent {
using Arp::ProactiveArp::ClientConfig;
using Input = Arp::MonitoredNexthop::Input::Status;

ConvertToProactiveArpInputSm::ConvertToProactiveArpInputSm(Inputs inputs) : in(std::move(inputs)) {
  follow(in.aggOpIntfIdNhInputVrfDir);
  follow(in.ribInputVrfDir);
}

void ConvertToProactiveArpInputSm::follow(Ptr<VrfStatusDir const> const& dir) {
  // Called for its effect: the client table exists even while the directory has no VRF.
  getClientConfig(dir->name());
  watch(dir, &VrfStatusDir::vrfStatusChanged, [this, &dir = *dir](String const& vrf) { handleVrfStatus(dir, vrf); });
  for (auto const& [vrfName, input] : dir->vrfStatus()) handleVrfStatus(*dir, vrfName);
}

Ptr<ClientConfig> ConvertToProactiveArpInputSm::getClientConfig(String const& name) const {
  if (!in.allClientsConfig->clientConfigHas(name)) in.allClientsConfig->clientConfigIs(Pelmo::make<ClientConfig>(name));
  return in.allClientsConfig->clientConfig(name);
}

void ConvertToProactiveArpInputSm::handleVrfStatus(VrfStatusDir const& dir, String const& vrfName) {
  auto const app = dir.name();
  auto const vrf = VrfName::fromText(vrfName);
  TRACE(8, "app {} vrf {}", app, vrfName);
  if (!CHECK(vrf, "no vrf has so long a name: {}", vrfName)) return;
  if (auto const input = dir.vrfStatus(vrfName)) {
    nexthopReqEntryReactorIs({app, *vrf}, {{app, *vrf}, input, getClientConfig(app), clientEntryVrfListIs(app)});
  } else {
    nexthopReqEntryReactorDel({app, *vrf});
  }
}

using Reactor = ConvertToProactiveArpInputSm::NexthopReqEntryReactor;

Reactor::NexthopReqEntryReactor(Inputs inputs) : in(std::move(inputs)) {
  watch(in.mnhInputStatus, &Input::nextHopChanged, &Reactor::handleNexthop);
  for (auto const& [nexthop, request] : in.mnhInputStatus->nextHop()) add(nexthop);
}

void Reactor::handleDestruction() {
  TRACE(8, "for app {} vrf {}", in.appVrfName.appName, in.appVrfName.vrfName);
  // Withdraws just this VRF's share, since remove() keeps a row that other VRFs still request.
  for (auto const& [nexthop, request] : in.mnhInputStatus->nextHop()) remove(nexthop);
}

void Reactor::handleNexthop(Entry const& nexthop, Ptr<NexthopReqEntry> const& old) {
  // The entry may have been replaced by another object under the same key, so the old one is
  // dropped first and add() watches the current one.
  unwatch(old);
  in.mnhInputStatus->nextHopHas(nexthop) ? add(nexthop) : remove(nexthop);
}

void Reactor::add(Entry const& nexthop) {
  auto const& [app, vrf] = in.appVrfName;
  TRACE(9, "adding nexthop {} on {} for app {} vrf {}", nexthop.ipGenAddr, nexthop.intfId, app, vrf);
  in.clientEntryVrfList->entryVrfListIs(nexthop)->vrfIs(vrf);
  in.proactiveClientConfig->requestIs({nexthop, 0});
  watch(in.mnhInputStatus->nextHop(nexthop), &NexthopReqEntry::triggerResolutionChanged,
        [this, nexthop] { handleTriggerResolution(nexthop); });
}

void Reactor::remove(Entry const& nexthop) {
  auto const vrfs = in.clientEntryVrfList->entryVrfList(nexthop);
  // Without a list, no VRF of this client requests the next hop, and there is nothing to withdraw.
  if (!vrfs) return;
  auto const& [app, vrf] = in.appVrfName;
  TRACE(9, "deleting nexthop {} on {} for app {} vrf {}", nexthop.ipGenAddr, nexthop.intfId, app, vrf);
  vrfs->vrfDel(vrf);
  // With VRFs a and b in the list, removing a leaves the row in place, and removing b then deletes
  // both list and row.
  if (!vrfs->vrf().empty()) return;
  TRACE(9, "deleting nexthop {} on {} for app {} from proactiveClientConfig", nexthop.ipGenAddr, nexthop.intfId, app);
  in.clientEntryVrfList->entryVrfListDel(nexthop);
  in.proactiveClientConfig->requestDel(nexthop);
}

void Reactor::handleTriggerResolution(Entry const& nexthop) {
  TRACE(8, "nexthop {} on {}", nexthop.ipGenAddr, nexthop.intfId);
  auto request = in.proactiveClientConfig->request(nexthop);
  // A missing row shows by a key that differs from the one asked for. Without this check,
  // requestIs would write a row under the wrong key.
  if (!CHECK(request.key == nexthop, "request missing for nexthop {} on {}", nexthop.ipGenAddr, nexthop.intfId)) return;
  ++request.triggerResolution;
  in.proactiveClientConfig->requestIs(request);
}

}  // namespace MonitoredNexthopAgent
