/*
 * Deletes neighbours from the kernel, and tells whether a neighbour is a requested next hop.
 * Changes of the next hops are sent through ConfigVrfSm to the interface, which then corrects its
 * count.
 */
#include "Arp/capacity/Helpers.h"

#include <cerrno>
#include <cstring>

#include "Arp/capacity/ConfigVrfSm.h"
#include "Neighbor/Neigh.h"

namespace Arp::CacheCapacity {
namespace {
constinit Pelmo::TraceScope const traceScope{"CacheCapacity", "NetlinkHelper"};
}

void NetlinkHelper::neighborDelete(int netlinkSocket, U32 ifIndex, IpGenAddr const& address) {
  // Counts attempts, including those that fail below.
  address.isV4() ? deletedArpNeighborInc() : deletedIpv6NeighborInc();
  auto const state = NeighState::reachable;
  int const result = address.isV4() ? ipNeighDel(netlinkSocket, ifIndex, address.v4Addr(), state)
                                    : ip6NeighDel(netlinkSocket, ifIndex, address.v6Addr(), state);
  if (result == 0 || errno == ENOENT || errno == ENODEV) return;  // it is already gone, or its device is
  TRACE(0, "{} on ifIndex {} socket {} error {}:{}", address, ifIndex, netlinkSocket, errno, std::strerror(errno));
}

NexthopHelper::NexthopHelper(Inputs inputs) : in(std::move(inputs)) {
  watch(in.vrfCtx->in.nhStatus, &MonitoredNexthop::Status::nextHopChanged, &NexthopHelper::handleNexthopEntry);
}

bool NexthopHelper::isNexthop(Table::ArpEntry const& entry) const {
  auto const& [vrfId, addr, intfId] = entry.key;
  auto const& nextHops = *in.vrfCtx->in.nhStatus;
  if (nextHops.nextHopHas({addr, intfId})) return true;
  // A link-local next hop may be recorded with its interface index. For fe80::1 on a device with
  // index 7, the plain address is looked up first, then the one with index 7.
  if (!addr.isV6() || !addr.v6Addr().isLinkLocal()) return false;
  auto const ifIndex = in.vrfCtx->in.deviceIntfStatusDir->intfStatusAndDeviceName(intfId).ifIndex;
  return nextHops.nextHopHas({addr.v6Addr().withIfIndex(ifIndex), intfId});
}

void NexthopHelper::handleNexthopEntry(MonitoredNexthop::Entry const& nextHop) {
  TRACE(8, "vrf {} next-hop {} on {}", in.vrfCtx->in.nhStatus->name(), nextHop.ipGenAddr, nextHop.intfId);
  auto const intf = in.configVrfSm->configVrfIntfSm(nextHop.intfId);
  // The same notification reports additions and removals, so the present state is looked up.
  // Interfaces without a limit have no child here and are skipped.
  if (intf) intf->handleNexthop(nextHop.ipGenAddr, in.vrfCtx->in.nhStatus->nextHopHas(nextHop));
}

}  // namespace Arp::CacheCapacity
