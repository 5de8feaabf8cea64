#include "Arp/nexthop/RibNexthopSm.h"

#include "Arp/Neigh.h"

namespace MonitoredNexthopAgent {
using Arp::RibNextHop::RequestSet;

RibNexthopSm::RibNexthopSm(Inputs inputs) : in(std::move(inputs)) {
  for (auto const& [nexthop, forwarded] : in.nhRibInput->nextHop())
    ribRequestedNextHopIs(nexthop.ipGenAddr, nexthop.intfId);
  watch(in.ribNextHopRequest, &Kuv::Dir::entityPtrChanged, &RibNexthopSm::handleRequestDir);
  handleRequestDir(in.vrfName);
}

void RibNexthopSm::handleRequestDir(String const& vrfName) {
  if (vrfName != in.vrfName) return;
  unwatch(requests_);
  requests_ = in.ribNextHopRequest->entity<RequestSet>(vrfName);
  CHECK(requests_ || !in.ribNextHopRequest->entityPtrHas(vrfName), "vrf {} has no request set", vrfName);
  watch(requests_, &RequestSet::requestChanged, [this](Entry const& nexthop) { handleRibNextHopRequestSet(nexthop); });
  handleRibNextHopRequestSet();
}

void RibNexthopSm::handleRibNextHopRequestSet() {
  TRACE(8, "");
  for (auto const& nexthop : in.ribNextHopResponseSet->response()) doUpdateRibNextHopResponseSet(nexthop);
  for (auto const& [addr, intf] : ribRequestedNextHop()) {
    if (!isRequested({addr, intf})) doUpdateRibNextHop(false, intf, addr);
  }
  if (!requests_) return;
  for (auto const& [nexthop, value] : requests_->request()) {
    auto const& addr = nexthop.ipGenAddr;
    if (!ribRequestedNextHopHas(addr)) doUpdateRibNextHop(true, requestedIntf(addr), addr);
    doUpdateRibNextHopResponseSet(nexthop);
  }
}

void RibNexthopSm::handleRibNextHopRequestSet(Entry const& nexthop) {
  auto const& [addr, intf] = nexthop;
  TRACE(8, "nexthop {} on {}", addr, intf);
  doUpdateRibNextHop(isRequested(nexthop), intf, addr);
  doUpdateRibNextHopResponseSet(nexthop);
}

void RibNexthopSm::handleNeighbor(Entry const& neighbor) {
  for (auto const& nexthop : nexthopsOfNeighbor_.of(neighbor)) doUpdateRibNextHopResponseSet(nexthop);
}

void RibNexthopSm::doUpdateRibNextHop(bool isAdd, IntfId intf, IpGenAddr const& addr) {
  TRACE(8, "nexthop {} on {} isAdd {}", addr, intf, isAdd);
  auto const old = ribRequestedNextHop(addr);
  if (isAdd ? !Arp::eligibleMonitoredNextHopEntry(intf, addr) : old != intf) return;
  auto const now = isAdd ? intf : requestedIntf(addr);
  if (old != IntfId()) in.nhRibInput->nextHopDel({addr, old});
  ribRequestedNextHopDel(addr);
  if (now == IntfId()) return;
  ribRequestedNextHopIs(addr, now);
  in.nhRibInput->nextHopIs({addr, now});
}

IntfId RibNexthopSm::requestedIntf(IpGenAddr const& addr) const {
  IntfId last;
  if (!requests_) return last;
  for (auto const& [nexthop, value] : requests_->request().from({addr, IntfId(0)})) {
    if (nexthop.ipGenAddr != addr) break;
    if (Arp::eligibleMonitoredNextHopEntry(nexthop.intfId, addr)) last = nexthop.intfId;
  }
  return last;
}

// The answer is a function of the request, its value and the neighbour table.
void RibNexthopSm::doUpdateRibNextHopResponseSet(Entry const& nexthop) {
  auto const& [addr, intf] = nexthop;
  bool const requested = isRequested(nexthop);
  requested ? nexthopsOfNeighbor_.is(nexthop) : nexthopsOfNeighbor_.del(nexthop);
  Arp::Table::ArpEntry neighbor;
  auto const found = findNeighbor(*in.arpQuarm, in.vrfId, nexthop, neighbor);
  if (!requested || requests_->request(nexthop) == 0 || found == Quarm::Found::no) {
    if (in.ribNextHopResponseSet->responseDel(nexthop)) TRACE(9, "removed nexthop {} on {}", addr, intf);
  } else if (found == Quarm::Found::yes) {
    in.ribNextHopResponseSet->responseIs(nexthop);
    TRACE(9, "added nexthop {} on {}", addr, intf);
  }
}

}  // namespace MonitoredNexthopAgent
