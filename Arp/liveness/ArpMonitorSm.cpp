#include "Arp/liveness/ArpMonitorSm.h"

#include <cstring>

#include "Arp/liveness/MonitorTrace.h"

namespace ArpMonitor {

ArpMonitorSm::ArpMonitorSm(Inputs inputs) : in(std::move(inputs)) {
  TRACE(8, "vrf {} vrfId {}", in.vrfName, in.vrfId);
  ip4ChannelIs({Kovnet::ipv4(), this});
  ip6ChannelIs({Kovnet::ipv6(), this});
  watch(in.arpConfig, &Arp::Config::arpIntfConfigChanged, &ArpMonitorSm::handleArpIntfConfig);
  watch(in.arpConfig, &Arp::Config::globalArpTimeoutChanged, [this] {
    for (auto const& [intfId, intf] : arpMonitorIntfSm()) intf->handleGlobalArpTimeout();
  });
  watch(in.routerAdvtStatus, &Arp::ArpRouterAdvtStatus::intfStatusChanged, [this](IntfId intfId) {
    if (auto const intf = arpMonitorIntfSm(intfId)) intf->handleRouterAdvt();
  });
  watch(in.arpCommonData, &Arp::CommonData::triggerArpRefreshChanged, [this] { doRefreshArpForVrf({}); });
  watch(in.refreshDispatcher, &Arp::DispatchArpEntry::dispatchChanged,
        [this] { handleArpGenEntryAdd(in.refreshDispatcher->arpEntry); });
}

void ArpMonitorSm::handleArpIntfConfig(String const& name) {
  auto const intfId = IntfId::fromText(name);
  if (!CHECK(intfId, "Invalid interface {}", name)) return;
  if (auto const intf = arpMonitorIntfSm(*intfId)) intf->handleArpIntfConfig();
}

// ---- The neighbour table

void ArpMonitorSm::handleArpGenEntryAdd(Arp::Table::ArpEntry const& entry) {
  auto const& [vrfId, addr, intfId] = entry.key;
  REQUIRE(vrfId == in.vrfId, "invalid vrfId sm vrfId {} entry vrfId {}", in.vrfId, vrfId);
  if (entry.isStatic) {
    TRACE_DEBUG(3, "vrf {} neighbor {} on {} is a static entry, treating it as delete", in.vrfName, addr, intfId);
    return handleArpGenEntryDel(entry.key);
  }
  TRACE_DEBUG(3, "vrf {} vrfId {} neighbor {} [{}] on {} adding neighbor", in.vrfName, vrfId, addr, entry.ethAddr,
              intfId);
  arpMonitorIntfSmIs(intfId, {intfId, this})->handleArpGenEntryAdd(entry);
}

void ArpMonitorSm::handleArpGenEntryDel(Arp::Table::ArpKey const& key) {
  auto const& [vrfId, addr, intfId] = key;
  REQUIRE(vrfId == in.vrfId, "invalid vrfId sm vrfId {} entry vrfId {}", in.vrfId, vrfId);
  TRACE_DEBUG(3, "vrf {} vrfId {} neighbor {} on {} deleting neighbor", in.vrfName, vrfId, addr, intfId);
  auto const intf = arpMonitorIntfSm(intfId);
  if (intf && !intf->arpGenEntryDel(addr)) arpMonitorIntfSmDel(intfId);
}

// ---- Refresh requests

void ArpMonitorSm::doTriggerArpRefresh() {
  if (in.arpCommonData->triggerArpRefresh() != 0) doRefreshArpForVrf({});
}

void ArpMonitorSm::doRefreshArpForVrf(AddressFamily af) {
  TRACE_DEBUG(2, "for address family {}", af);
  for (auto const& [intfId, intf] : arpMonitorIntfSm()) intf->refreshArpEntries(af);
}

void ArpMonitorSm::doRefreshArpForIntf(AddressFamily af, IntfId intfId) {
  auto const intf = arpMonitorIntfSm(intfId);
  if (!intf) return TRACE_DEBUG(2, "unable to find arpMonitorIntfSm for {}", intfId);
  intf->refreshArpEntries(af);
}

void ArpMonitorSm::doRefreshArpForIpAddr(IntfId intfId, IpGenAddr const& addr) {
  if (auto const wanted = arpMonitorIntfSm(intfId); wanted && wanted->refreshOneArpEntry(addr)) return;
  for (auto const& [any, intf] : arpMonitorIntfSm()) {
    if (intfId == IntfId() && intf->refreshOneArpEntry(addr)) return;
  }
  TRACE_DEBUG(2, "vrf {} neighbor {} on {} unable to find arpMonitorIntfSm", in.vrfName, addr, intfId);
}

// ---- The kernel's answers

void ArpMonitorSm::processNeighborConfirmed(IpGenAddr const& addr, U32 ifIndex, Seconds confirmed, U32 kernelState,
                                            U64 query) {
  auto const device = in.neighborDel.deviceIntfStatusDir->intfStatusByIfIndex(ifIndex);
  if (!device.intfStatus) return;  // it isn't an interface of the switch
  if (auto const intf = arpMonitorIntfSm(device.intfStatus->intfId()))
    intf->processNeighborConfirmed(addr, confirmed, kernelState, query);
}

void ArpMonitorSm::nlSentToArpNeeded(AddressFamily af, U64 query) {
  TRACE_DEBUG(8, "process netlink reply in address family {}", af);
  for (auto const& [intfId, intf] : arpMonitorIntfSm()) intf->nlSentToArpNeeded(af, query);
}

// ---- Quick refreshes, requested by writers of configured neighbours

U32 ArpMonitorSm::getQuickRefreshTimeout(IpGenAddr const& addr, IntfId intfId) const {
  auto const status = in.arpInputStatusVrf ? in.arpInputStatusVrf->afIntf(addr.af(), intfId) : nullptr;
  return status && status->entryHas(addr) ? status->entry(addr).quickRefreshTime.value : 0;
}

void ArpMonitorSm::updateQuickRefreshStatus(IpGenAddr const& addr, IntfId intfId, Arp::QuickRefreshStatus status) {
  auto const intf = in.arpInputStatusVrf ? in.arpInputStatusVrf->afIntf(addr.af(), intfId) : nullptr;
  if (intf) intf->immediateRefreshStatusIs(addr, status);
}

// ---- Queries, probes, deletions

U64 ArpMonitorSm::sendArpGenGetConfirmTime(ArpGenEntryStatus const& entry, IntfId intfId) {
  auto const& addr = entry.ipGenAddr;
  return (addr.isV4() ? ip4Channel() : ip6Channel())->request(addr, intfId);
}

// The first request for an IPv4 neighbour is sent to its known MAC. If there is no answer, the neighbour may have
// another MAC by now, so the next requests are broadcast.
ProbeResult ArpMonitorSm::sendArpGenRefresh(ArpGenEntryStatus const& entry, IntfId intfId) {
  auto const& addr = entry.ipGenAddr;
  auto const ip6 = addr.isV6() ? in.ip6Status->intf(intfId) : nullptr;
  // If the interface no longer has an address of this family, no probe is possible. It counts as sent and unanswered,
  // so that the neighbour is deleted in the end.
  if (addr.isV6() ? !ip6 : !in.ipStatus->ipIntfStatusHas(intfId)) return ProbeResult::sent;
  if (ip6 && ip6->linkLocalAddrWithMask().addr() == addr.v6Addr()) return ProbeResult::notNeeded;
  if (!in.arpRefreshRateLimit->isNetlinkUnderRateLimit()) return ProbeResult::overTheLimit;
  bool const toItsMac = addr.isV6() || entry.retriesLeft == retries;
  if (!in.arpRefresh->sendArpGenRefresh(addr, intfId, toItsMac ? entry.ethAddr : EthAddr())) {
    rawTxFailCountInc();
    return ProbeResult::notSent;
  }
  TRACE(2, "vrf {} neighbor {} [{}] on {} packet sent", in.vrfName, addr, entry.ethAddr, intfId);
  in.arpRefreshRateLimit->sentRateLimitCountInc();
  return ProbeResult::sent;
}

void ArpMonitorSm::deleteArpGenEntry(ArpGenEntryStatus const& entry, IntfId intfId) {
  int const result = in.neighborDel(entry.ipGenAddr, intfId);
  if (result != 0 && result != -ENOENT) {  // ENOENT: it is gone, but the table hasn't followed yet
    TRACE(0, "vrf {} neighbor {} on {} error while deleting neighbor {}:{}", in.vrfName, entry.ipGenAddr, intfId,
          -result, std::strerror(-result));
  }
}

}  // namespace ArpMonitor
