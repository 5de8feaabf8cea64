// Handles the next hops that other agents request, and those of the FIB, which is treated as one more client ("Fib").
//
// A request can name an interface. The next hop is then monitored on that interface, whatever the routes say. Otherwise
// it is monitored on the interfaces of all vias of its route, tunnels included, and follows changes of the route. The
// state machines in Arp/nexthop/ read the list of monitored next hops, and probe them.
#include "Arp/manager/ArpManager.h"

namespace Arp {

// Whether the address is requested as a next hop without an interface. Only these are filed under their route.
bool ArpManagerBase::isNexthopOfRoute(IpGenAddr const& addr) const {
  return fib.clientNexthopAgg->clientNexthopHas({addr, IntfId()});
}

void ArpManagerBase::followClientNexthops() {
  auto const follow = [this](auto const& requests, auto changed) {
    watch(fib.vrfAggNexthopRequest, changed, &ArpManagerBase::handleClientNexthopCommon);
    nexthops_.add(requests, [this](auto const& request) { handleClientNexthopCommon(request.first); });
  };
  auto const& all = *fib.vrfAggNexthopRequest;
  ipv4() ? follow(all.ipRequest(), &VrfAggNexthopRequest::ipRequestChanged)
         : follow(all.ip6Request(), &VrfAggNexthopRequest::ip6RequestChanged);
}

void ArpManagerBase::handleClientNexthopCommon(ClientNexthopKey const& key) {
  auto const& all = *fib.vrfAggNexthopRequest;
  auto const& requests = ipv4() ? all.ipRequest_ : all.ip6Request_;
  auto const intfId = requests.get(key).intfId;
  TRACE(3, "vrf {} nexthop {} on {} client {}", vrfName(), key.ipAddr, intfId, key.client);
  doUpdateClientNexthop(requests.has(key), key.ipAddr, intfId, key.client);
}

void ArpManagerBase::doUpdateClientNexthop(bool add, IpGenAddr const& addr, IntfId intfId, String const& client) {
  if (addr.af() != managerAf()) return;
  ClientNexthopKey const key{addr, client};
  auto& byClient = *fib.clientNexthopStatus;
  auto& byNexthop = *fib.clientNexthopAgg;
  bool const known = byClient.clientNexthopHas(key);
  TRACE(3, "{} vrf {} next-hop {} on {} for client {} nhEntryExists {} nhAggExists {}", add ? "adding" : "removing",
        vrfName(), addr, intfId, client, known, byNexthop.clientNexthopHas({addr, intfId}));
  if (known) {
    auto const before = byClient.clientNexthop(key);
    if (add && before == intfId)
      return TRACE(3, "duplicate add for vrf {} next-hop {} on {} for client {}", vrfName(), addr, intfId, client);
    byClient.clientNexthopDel(key);
    auto const clients = byNexthop.clientNexthopIs({addr, before});
    clients->clientDel(client);
    if (clients->client().empty()) byNexthop.clientNexthopDel({addr, before});
  }
  if (add) {
    byClient.clientNexthopIs(key, intfId);
    byNexthop.clientNexthopIs({addr, intfId})->clientIs(client);
  }
  if (!known && !add) return;
  addr.isV6LinkLocal() ? settleNexthop(addr, {}) : settleLater(addr);  // link-local ones have no route
}

void ArpManagerBase::settleNexthop(IpGenAddr const& addr, Adjacency const& at) {
  auto& monitored = *fib.nhAggOpIntfIdInput;
  Intfs before, now;
  for (auto const& [nexthop, request] : monitored.nextHop().from({addr, IntfId(0)})) {
    if (nexthop.ipGenAddr != addr) break;
    before.push_back(nexthop.intfId);
  }
  for (auto const& [key, intfId] : fib.clientNexthopStatus->clientNexthop().from({addr, {}})) {
    if (key.ipAddr != addr) break;
    if (intfId != IntfId()) {
      now.push_back(intfId);
    } else if (at.state == Adjacency::State::waiting) {
      now.insert(now.end(), before.begin(), before.end());
    } else {
      for (auto const& via : at.vias) now.push_back(via.intfId);
    }
  }
  for (auto const intfId : before) {
    if (contains(now, intfId)) continue;
    TRACE(3, "vrf {} delete {} {} from nhAggOpIntfIdInput", vrfName(), addr, intfId);
    monitored.nextHopDel({addr, intfId});
  }
  for (auto const intfId : now) {
    if (eligibleMonitoredNextHopEntry(intfId, addr)) monitored.nextHopIs({addr, intfId});
  }
}

// Withdraws the next hops and FECs that this manager has registered with other parts of the agent.
void ArpManagerBase::handleDestruction() {
  auto const mine = [this](IpGenAddr const& addr) { return addr.af() == managerAf(); };
  for (auto const& [key, intfId] : fib.clientNexthopStatus->clientNexthop()) {
    if (mine(key.ipAddr)) fib.clientNexthopStatus->clientNexthopDel(key);
  }
  for (auto const& [nexthop, clients] : fib.clientNexthopAgg->clientNexthop()) {
    if (mine(nexthop.ipGenAddr)) fib.clientNexthopAgg->clientNexthopDel(nexthop);
  }
  for (auto const& [nexthop, request] : fib.nhAggOpIntfIdInput->nextHop()) {
    if (mine(nexthop.ipGenAddr)) fib.nhAggOpIntfIdInput->nextHopDel(nexthop);
  }
  for (auto const& [fecId, prefixes] : adjacencyToPrefix()) {
    adjacencyToPrefixDel(fecId);
    maybeAddOrDeleteFecVrfList(fecId);
  }
}

}  // namespace Arp
