/*
 * Keeps a monitor for each next hop in the VRF's status, and tells the monitors when to start over
 * or stop. Changes of the status create and delete monitors. Deleted neighbours and changed
 * configuration entries reach them through eachMonitorOf, which uses nexthopsOfNeighbor_ to get
 * from a neighbour back to its next hops. In the other direction, the monitors call neighbor,
 * resolve and refresh to look up their neighbour and to send.
 */
#include "Arp/nexthop/MonitoredNexthopSm.h"

namespace MonitoredNexthopAgent {
using Arp::Input::ConfigPerAfVrf, Arp::Input::InputPerAfVrf;

MonitoredNexthopSm::MonitoredNexthopSm(Inputs inputs) : in(std::move(inputs)) {
  watch(in.nhStatus, &Arp::MonitoredNexthop::Status::nextHopChanged,
        [this](Entry const& nexthop) { handleNexthop(nexthop); });
  for (auto const& view : {in.inputPerAfVrfIp4, in.inputPerAfVrfIp6}) {
    // Captures the object rather than the loop variable, which is gone after the loop.
    watch(view, &InputPerAfVrf::configChanged,
          [this, &view = *view](Ptr<ConfigPerAfVrf const> const& old) { handleConfigPerAfVrf(old, view.config()); });
    handleConfigPerAfVrf(nullptr, view->config());
  }
  for (auto const& [nexthop, nhAggEntry] : in.nhStatus->nextHop()) handleNexthop(nexthop);
  // handleArpOrNeighEntry uses this child without a test, so neighbour changes may be passed in
  // only after construction.
  ribNexthopSmIs({in.vrfName, in.vrfId, in.ribNextHopRequest, in.ribNextHopResponseSet, in.nhRibInput, in.arpQuarm});
}

void MonitoredNexthopSm::handleNexthop(Entry const& nexthop) {
  auto const& [addr, intf] = nexthop;
  TRACE(8, "nexthop {} on {}", addr, intf);
  if (auto const nhAggEntry = in.nhStatus->nextHop(nexthop)) {
    nexthopEntrySmIs(nexthop, {this, nhAggEntry});
    nexthopsOfNeighbor_.is(nexthop);
    TRACE(9, "nexthop {} on {} is added", addr, intf);
  } else {
    TRACE(9, "nexthop {} on {} is deleted", addr, intf);
    nexthopEntrySmDel(nexthop);
    nexthopsOfNeighbor_.del(nexthop);
  }
}

// If the neighbour has no interface, this includes the monitors of its address on all interfaces.
template <class Use> void MonitoredNexthopSm::eachMonitorOf(Entry const& neighbor, Use use) {
  if (neighbor.intfId == IntfId()) {
    // The search relies on an order by address and then interface: interface 0 starts the range,
    // and the first other address ends it.
    for (auto const& [nexthop, monitor] : nexthopEntrySm().from({neighbor.ipGenAddr, IntfId(0)})) {
      if (nexthop.ipGenAddr != neighbor.ipGenAddr) break;
      use(*monitor);
    }
    return;
  }
  for (auto const& nexthop : nexthopsOfNeighbor_.of(neighbor)) {
    if (auto const monitor = nexthopEntrySm(nexthop)) use(*monitor);
  }
}

// ---- changes of neighbours

void MonitoredNexthopSm::handleArpOrNeighEntry(Arp::Table::ArpKey const& key, bool isAdd) {
  TRACE(8, "nexthop {} on {} vrfId {}", key.addr, key.intfId, key.vrfId);
  // An added neighbour needs no restart, because a probing monitor finds its MAC at the next
  // expiry and stops.
  if (!isAdd) restartSm({key.addr, key.intfId});
  ribNexthopSm()->handleNeighbor({key.addr, key.intfId});
}

void MonitoredNexthopSm::restartSm(Entry const& neighbor) {
  auto const& [addr, intf] = neighbor;
  TRACE(8, "nexthop {} on {}", addr, intf);
  if (isNexthopCacheEntryPermanent(neighbor))
    return TRACE(9, "nexthop {} on {} is permanent, not monitoring", addr, intf);
  eachMonitorOf(neighbor, [](MonitoredNexthopEntrySm& monitor) { monitor.restartTimer(); });
}

bool MonitoredNexthopSm::isNexthopCacheEntryPermanent(Entry const& nexthop) const {
  auto const [addr, intf] = neighborOf(nexthop);
  auto const config = (addr.isV4() ? in.inputPerAfVrfIp4 : in.inputPerAfVrfIp6)->config();
  // Without a configuration, no neighbour counts as permanent.
  return config && config->afEntryPermanentHas(addr, intf);
}

void MonitoredNexthopSm::handleConfigPerAfVrf(Config const& old, Config const& now) {
  unwatch(old);
  watch(now, &ConfigPerAfVrf::afEntryChanged, &MonitoredNexthopSm::handleInputConfigEntry);
  // A new configuration object can differ from the old one in any entry, so all monitors are
  // checked.
  for (auto const& [nexthop, monitor] : nexthopEntrySm()) handlePermanence(*monitor);
}

void MonitoredNexthopSm::handleInputConfigEntry(Arp::InputConfigKey const& key) {
  eachMonitorOf({key.addr, key.intfId}, [this](MonitoredNexthopEntrySm& monitor) { handlePermanence(monitor); });
}

void MonitoredNexthopSm::handlePermanence(MonitoredNexthopEntrySm& monitor) {
  if (isNexthopCacheEntryPermanent(monitor.nexthop())) {
    // A monitor that is still probing keeps its current delay, say 16 seconds. One that was
    // stopped by a MAC is restarted too if its neighbour isn't permanent; it finds the MAC at its
    // next expiry and stops again.
    monitor.monitorTimerStop();
  } else if (monitor.isStopped()) {
    monitor.restartTimer();
  }
}

// ---- functions for the monitors

Arp::Table::ArpEntry MonitoredNexthopSm::neighbor(Entry const& nexthop) const {
  Arp::Table::ArpEntry row;
  // If there is no such neighbour, the row is returned as it is, and monitorTimerExpired relies on
  // its MAC being zero.
  findNeighbor(*in.arpQuarm, in.vrfId, nexthop, row);
  return row;
}

void MonitoredNexthopSm::resolve(Entry const& nexthop) {
  auto const [addr, intf] = neighborOf(nexthop);
  auto const device = in.deviceIntfStatusDir->intfStatusAndDeviceName(intf);
  if (device.ifIndex == 0) {
    // Nothing is sent without a device, but monitorTimerExpired has already set the timer, so the
    // monitor tries again.
    mapFailedInc();
    return TRACE(1, "nexthop {} on {} unable to map device {} to ifIndex", addr, intf, device.deviceName);
  }
  auto const& caller = addr.isV4() ? in.callerV4 : in.callerV6;
  if (caller->ipNeighAdd(in.netlinkSocket->fd(), device.ifIndex, addr, {}, Arp::NeighState::resolve) < 0) {
    TRACE(3, "netlink msg for nexthop {} on {} device {} failed, error count {}", addr, intf, device.deviceName,
          sentErrorsInc());
  } else {
    TRACE(3, "netlink msg for nexthop {} on {} device {} successful, send count {}", addr, intf, device.deviceName,
          sentInc());
  }
}

void MonitoredNexthopSm::refresh(Entry const& nexthop) {
  auto const [addr, intf] = neighborOf(nexthop);
  in.arpRefresh->sendArpGenRefresh(addr, intf);
  in.arpRefresh->arpRefreshesSentInc(1);
}

}  // namespace MonitoredNexthopAgent
