/*
 * Moves the next-hop requests of one client table into the objects of the VRFs they belong to, and
 * out again. A changed row, interface or VRF id leads to the shared handleRequest, which compares
 * the recorded place with the one placeOf gives now, and calls takeOut and file for the
 * difference. ClientSm merges the clients of a next hop into one entry, while OpIntfIdClientSm
 * lets several requests of its client share one.
 */
#include "Arp/nexthop/ProactiveArpInputSm.h"

namespace MonitoredNexthopAgent {
using Arp::ClientNexthopKey;

// Has to wait for the derived constructor, because handleRequest needs the pure virtual functions
// and the members of the derived class, which don't exist yet while the base is constructed.
template <class Table, class Place> void TableSm<Table, Place>::start() {
  watch(in.table, &Table::requestChanged, [this](Key const& key) { handleRequest(key); });
  handleRequest();
}

template <class Table, class Place> void TableSm<Table, Place>::handleRequest() {
  TRACE(8, "app {}", app());
  for (auto const& [key, request] : in.table->request()) handleRequest(key);
}

template <class Table, class Place> void TableSm<Table, Place>::handleRequest(Key const& key) {
  Row request;
  auto const found = in.table->requestFind(key, request);
  // An unreadable row doesn't tell whether the request still exists, so the request stays where it
  // is filed.
  if (found == Quarm::Found::unreadable) return;
  bool const isAdd = found == Quarm::Found::yes;
  TRACE(8, "app {} nexthop {} on {} isAdd {}", app(), key.ipGenAddr, key.intfId, isAdd);
  if (isAdd && !isValid(key)) return;

  auto const at = requests_.find(key);
  auto const old = at == requests_.end() ? nullptr : at->second;
  auto const now = isAdd ? placeOf(key) : nullptr;
  if (isAdd) {
    // This comes before takeOut and file, so isFiled already gives the new place while they run. A
    // request without a place is kept with null, so that handleIntf finds it once its VRF is
    // known.
    requests_[key] = now;
  } else {
    // takeOut uses key again below, so key must not refer to the one inside requests_ that is
    // destroyed here. handleRequests passes a copy.
    requests_.erase(key);
  }
  if (old && old != now) takeOut(*old, key);
  // Also runs when the place is unchanged, with isNew false: if a request stays in its VRF but its
  // trigger rises, takeOut is skipped and ClientSm::file updates the sum.
  if (now) file(*now, request, old != now);
}

template class TableSm<Arp::ProactiveArp::ClientConfig, Arp::MonitoredNexthop::Status>;
template class TableSm<Arp::ProactiveArp::OpIntfIdClientConfig, Arp::VrfAggNexthopRequest>;

ClientSm::ClientSm(Inputs inputs) : TableSm(std::move(inputs)) { start(); }

void ClientSm::handleIntf(IntfId intf) {
  handleRequests({{}, intf}, [intf](Key const& key) { return key.intfId == intf; });
}

bool ClientSm::isValid(Key const& key) const {
  return CHECK(key.intfId != IntfId(), "ProactiveArp entry for nexthop {} has empty intfId", key.ipGenAddr) &&
         CHECK(key.ipGenAddr.width() > 0, "invalid af for nexthop {} on {}", key.ipGenAddr, key.intfId);
}

Ptr<Arp::MonitoredNexthop::Status> ClientSm::placeOf(Key const& key) {
  auto const vrfName = in.owner->getVrfName(key);
  if (vrfName.empty()) {
    TRACE(9, "no vrfName found for app {} nexthop {} on {} isAdd {}", app(), key.ipGenAddr, key.intfId, true);
    return nullptr;
  }
  auto const status = in.owner->getVrfStatus(vrfName);
  if (!status)
    TRACE(9, "no vrfStatus for vrf {} for app {} nexthop {} on {} isAdd {}", vrfName, app(), key.ipGenAddr, key.intfId,
          true);
  return status;
}

// Returns the sum of the triggers of all clients. Each client counts its own, and the monitor only checks whether the
// number has changed.
Kovnet::U64 ClientSm::triggers(Arp::MonitoredNexthop::NexthopAggEntry const& nexthop) const {
  Kovnet::U64 sum = 0;
  for (auto const& [app, requested] : nexthop.client()) {
    // A client without a table adds nothing. With counts 2 and 3 the sum is 5, and one more
    // trigger from either client makes it 6.
    if (auto const table = in.owner->in.allClientsConfig->clientConfig(app))
      sum += table->request(nexthop.key()).triggerResolution;
  }
  return sum;
}

void ClientSm::file(Place& status, Row const& request, bool) {
  TRACE(9, "adding app {} to vrf {} nexthop {} on {}", app(), status.name(), request.key.ipGenAddr, request.key.intfId);
  auto const nexthop = status.nextHopIs(request.key);
  // The client must be entered before the sum is taken, since triggers() goes through the entry's
  // client list.
  nexthop->clientIs(app(), true);
  nexthop->triggerResolutionIs(triggers(*nexthop));
}

void ClientSm::takeOut(Place& status, Key const& key) {
  auto const nexthop = status.nextHop(key);
  if (!nexthop) return;
  TRACE(9, "deleting app {} to vrf {} nexthop {} on {}", app(), status.name(), key.ipGenAddr, key.intfId);
  nexthop->clientDel(app());
  if (!nexthop->client().empty()) return nexthop->triggerResolutionIs(triggers(*nexthop));
  TRACE(9, "deleting vrf {} from nexthop {} on {}", status.name(), key.ipGenAddr, key.intfId);
  status.nextHopDel(key);
}

namespace {
auto& requestsFor(Arp::VrfAggNexthopRequest& vrf, IpGenAddr const& addr) {
  return addr.isV4() ? vrf.ipRequest_ : vrf.ip6Request_;
}
}  // namespace

OpIntfIdClientSm::OpIntfIdClientSm(Inputs inputs) : TableSm(std::move(inputs)) { start(); }

void OpIntfIdClientSm::handleIntf(IntfId intf) {
  handleRequests({{}, intf, VrfId(0)}, [intf](Key const& key) { return key.intfId == intf; });
}

void OpIntfIdClientSm::handleVrfId(VrfId vrfId) {
  handleRequests({{}, {}, vrfId}, [vrfId](Key const& key) { return key.intfId == IntfId() && key.vrfId == vrfId; });
}

// An empty interface is allowed here, unlike in ClientSm, because the key can name its VRF by
// vrfId.
bool OpIntfIdClientSm::isValid(Key const& key) const {
  return CHECK(key.ipGenAddr.width() > 0, "invalid address family for app {} vrfId {} nexthop {} on {}", app(),
               key.vrfId, key.ipGenAddr, key.intfId);
}

Ptr<Arp::VrfAggNexthopRequest> OpIntfIdClientSm::placeOf(Key const& key) {
  auto const vrfName = in.owner->getVrfName(key);
  if (!vrfName.empty()) return in.owner->in.aggNextHopReq->nexthopConfigIs(vrfName);
  if (key.intfId == IntfId()) {
    TRACE(9, "vrfId {} not found in vrfIdToName map", key.vrfId);
  } else {
    TRACE(9, "vrfName not found for {}", key.intfId);
  }
  return nullptr;
}

void OpIntfIdClientSm::file(Place& vrf, Row const& request, bool isNew) {
  if (!isNew) return;
  auto const& [addr, intf, vrfId] = request.key;
  TRACE(3, "adding request app {} nexthop {} on {} to vrfAggNexthopRequest", app(), addr, intf);
  sharing_.emplace(&vrf, addr, intf, vrfId);
  // Overwrites the shared entry, so the interface filed last wins: after requests on interfaces 1
  // and 2, it holds 2.
  requestsFor(vrf, addr).set({addr, app()}, {{addr, app()}, intf});
}

void OpIntfIdClientSm::takeOut(Place& vrf, Key const& key) {
  auto const& [addr, intf, vrfId] = key;
  // Must come before firstFor, which would otherwise find the very request that is being removed.
  sharing_.erase({&vrf, addr, intf, vrfId});
  auto& requests = requestsFor(vrf, addr);
  ClientNexthopKey const shared{addr, app()};
  // If the entry holds interface 2, removing the request on 1 changes nothing, while removing the
  // one on 2 puts 1 back.
  if (requests.get(shared).intfId != intf) return;
  if (auto const other = firstFor(vrf, addr); other != sharing_.end()) {
    requests.set(shared, {shared, std::get<IntfId>(*other)});
  } else {
    TRACE(3, "delete app {} nexthop {} from vrfAggNextHopRequest", app(), addr);
    requests.del(shared);
  }
}

std::set<OpIntfIdClientSm::Sharing>::const_iterator OpIntfIdClientSm::firstFor(Place const& vrf,
                                                                               IpGenAddr const& addr) const {
  // Requests with the same place and address are adjacent in sharing_, and the zero ids put the
  // search at their start. If there are none, lower_bound may land on another group, hence the
  // comparison.
  auto const first = sharing_.lower_bound({&vrf, addr, IntfId(0), VrfId(0)});
  bool const found = first != sharing_.end() && std::get<0>(*first) == &vrf && std::get<1>(*first) == addr;
  return found ? first : sharing_.end();
}

bool OpIntfIdClientSm::isFiled(IpGenAddr const& addr, Place const& vrf) const {
  return firstFor(vrf, addr) != sharing_.end();
}

}  // namespace MonitoredNexthopAgent
