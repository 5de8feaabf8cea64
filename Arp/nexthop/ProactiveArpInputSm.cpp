#include "Arp/nexthop/ProactiveArpInputSm.h"

namespace MonitoredNexthopAgent {

ProactiveArpInputSm::ProactiveArpInputSm(Inputs inputs) : in(std::move(inputs)) {
  using Sm = ProactiveArpInputSm;
  watch(intfToVrfIs({in.ipStatus}), &IntfVrfs<UsableIp4>::vrfChanged, &Sm::handleIntf);
  watch(intf6ToVrfIs({in.ip6Status}), &IntfVrfs<UsableIp6>::vrfChanged, &Sm::handleIntf);
  watch(intfConfigToVrfIs({in.ipConfig}), &IntfVrfs<Configured>::vrfChanged, &Sm::handleIntfConfig);
  watch(in.vrfStatusDir, &Arp::MonitoredNexthop::VrfStatusDir::vrfStatusChanged, &Sm::handleVrfStatus);
  watch(in.vrfIdMap, &Vrf::VrfIdMap::Status::vrfChanged, &Sm::handleVrfId);
  for (auto const& [app, table] : in.allClientsConfig->clientConfig()) clientConfigIs(app, {table, this});
  for (auto const& [app, table] : in.opIntfIdClientsConfig->clientConfig()) opIntfIdClientConfigIs(app, {table, this});

  maybeCleanupVrfStatus("default");
  for (auto const& [vrfName, status] : in.vrfStatusDir->vrfStatus()) maybeCleanupVrfStatus(vrfName);
  for (auto const& [vrfName, requests] : in.aggNextHopReq->nexthopConfig()) maybeCleanupAggRequests(*requests);
}

VrfName ProactiveArpInputSm::getVrfName(Arp::ProactiveArp::Entry const& entry) const {
  return entry.ipGenAddr.isV4() ? intfToVrf()->vrf(entry.intfId) : intf6ToVrf()->vrf(entry.intfId);
}

VrfName ProactiveArpInputSm::getVrfName(Arp::ProactiveArp::OpIntfIdEntry const& entry) const {
  return entry.intfId == IntfId() ? in.vrfIdMap->vrf(entry.vrfId).vrfName : intfConfigToVrf()->vrf(entry.intfId);
}

Ptr<Arp::MonitoredNexthop::Status> ProactiveArpInputSm::getVrfStatus(String const& vrfName) const {
  return vrfName == "default" ? in.status : in.vrfStatusDir->vrfStatus(vrfName);
}

void ProactiveArpInputSm::handleIntf(IntfId const& intf) {
  TRACE(8, "on {}", intf);
  for (auto const& [app, client] : clientConfig()) client->handleIntf(intf);
}

void ProactiveArpInputSm::handleIntfConfig(IntfId const& intf) {
  TRACE(8, "on {}", intf);
  for (auto const& [app, client] : opIntfIdClientConfig()) client->handleIntf(intf);
}

void ProactiveArpInputSm::handleVrfStatus(String const& vrfName) {
  TRACE(8, "vrf {}", vrfName);
  auto const handle = [this](IntfId intf) { handleIntf(intf); };
  intfToVrf()->eachIntfOf(vrfName, handle);
  intf6ToVrf()->eachIntfOf(vrfName, handle);
}

void ProactiveArpInputSm::handleVrfId(VrfId const& vrfId) {
  TRACE(8, "vrfId {}", vrfId);
  for (auto const& [app, client] : opIntfIdClientConfig()) client->handleVrfId(vrfId);
}

// Keeps the requests of clients without a table, because this state machine may not have written them.
void ProactiveArpInputSm::maybeCleanupVrfStatus(String const& vrfName) {
  TRACE(8, "vrf {}", vrfName);
  auto const status = getVrfStatus(vrfName);
  for (auto const& [entry, nexthop] : status->nextHop()) {
    for (auto const& [app, requested] : nexthop->client()) {
      auto const client = clientConfig(app);
      if (client && !client->isFiled(entry, *status)) nexthop->clientDel(app);
    }
    TRACE(9, "nexthop {} on {} has {} client(s)", entry.ipGenAddr, entry.intfId, nexthop->client().size());
    if (nexthop->client().empty()) status->nextHopDel(entry);
  }
}

void ProactiveArpInputSm::maybeCleanupAggRequests(Arp::VrfAggNexthopRequest& requests) {
  for (auto* const family : {&requests.ipRequest_, &requests.ip6Request_}) {
    for (auto const& [key, request] : family->walk()) {
      auto const client = opIntfIdClientConfig(key.client);
      if (client && !client->isFiled(key.ipAddr, requests)) family->del(key);
    }
  }
}

}  // namespace MonitoredNexthopAgent
