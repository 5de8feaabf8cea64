#include "Arp/nexthop/RibNexthopSm.h"

#include "Neighbor/Neigh.h"

namespace MonitoredNexthopAgent {
using Arp::RibNextHop::RequestSet;

namespace {
Entry hostOf(Entry const& nexthop) {
  return {nexthop.ipGenAddr, nexthop.ipGenAddr.isLinkLocal() ? nexthop.intfId : IntfId()};
}
}  // namespace

RibNexthopSm::RibNexthopSm(Inputs inputs) : in(std::move(inputs)) {
  for (auto const& [nexthop, forwarded] : in.nhRibInput->nextHop())
    ribRequestedNextHopIs(hostOf(nexthop), nexthop.intfId);
  watch(&run_, &Kovkit::Run::due, [this] { passes_.slice(run_) ? reviewedOnceIs(true) : run_.timeMinIs(0); });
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
  passes_ = {};
  passes_.add(in.ribNextHopResponseSet->response(),
              [this](Entry const& nexthop) { doUpdateRibNextHopResponseSet(nexthop); });
  passes_.add(ribRequestedNextHop(), [this](auto const& forwarded) {
    Entry const nexthop{forwarded.first.ipGenAddr, forwarded.second};
    if (!isRequested(nexthop)) doUpdateRibNextHop(false, nexthop);
  });
  if (requests_) {
    passes_.add(requests_->request(), [this](auto const& request) {
      auto const host = hostOf(request.first);
      if (!ribRequestedNextHopHas(host)) doUpdateRibNextHop(true, {host.ipGenAddr, requestedIntf(host)});
      doUpdateRibNextHopResponseSet(request.first);
    });
  }
  run_.timeMinIs(0);
}

void RibNexthopSm::handleRibNextHopRequestSet(Entry const& nexthop) {
  auto const& [addr, intf] = nexthop;
  TRACE(8, "nexthop {} on {}", addr, intf);
  doUpdateRibNextHop(isRequested(nexthop), nexthop);
  doUpdateRibNextHopResponseSet(nexthop);
}

void RibNexthopSm::handleNeighbor(Entry const& neighbor) {
  for (auto const& nexthop : nexthopsOfNeighbor_.of(neighbor)) doUpdateRibNextHopResponseSet(nexthop);
}

void RibNexthopSm::doUpdateRibNextHop(bool isAdd, Entry const& nexthop) {
  auto const& [addr, intf] = nexthop;
  TRACE(8, "nexthop {} on {} isAdd {}", addr, intf, isAdd);
  auto const host = hostOf(nexthop);
  auto const old = ribRequestedNextHop(host);
  if (isAdd ? !Arp::eligibleMonitoredNextHopEntry(intf, addr) : old != intf) return;
  auto const now = isAdd ? intf : requestedIntf(host);
  if (old != IntfId()) in.nhRibInput->nextHopDel({addr, old});
  ribRequestedNextHopDel(host);
  if (now == IntfId()) return;
  ribRequestedNextHopIs(host, now);
  in.nhRibInput->nextHopIs({addr, now});
}

IntfId RibNexthopSm::requestedIntf(Entry const& host) const {
  IntfId last;
  if (!requests_) return last;
  for (auto const& [nexthop, value] : requests_->request().from({host.ipGenAddr, IntfId(0)})) {
    if (nexthop.ipGenAddr != host.ipGenAddr) break;
    if (hostOf(nexthop) == host && Arp::eligibleMonitoredNextHopEntry(nexthop.intfId, nexthop.ipGenAddr))
      last = nexthop.intfId;
  }
  return last;
}

// The response depends only on the request, its value and the neighbour table.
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
