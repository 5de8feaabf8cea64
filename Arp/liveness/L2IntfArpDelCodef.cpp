/*
 * Keeps the neighbours of each port in l2IntfToArp_ and works off a backlog of deletions. A port
 * with neighbours gets an L2IntfStatusSm, which puts the whole port on the backlog when it isn't
 * up and takes it off when it is. processBacklog takes each listed neighbour out of its set and
 * then asks the kernel to delete it; a port without neighbours is forgotten together with its
 * watcher.
 */
#include "Arp/liveness/L2IntfArpDelCodef.h"

#include <cstring>

#include "Arp/liveness/MonitorTrace.h"

namespace Arp {
using ArpMonitor::traceScope;

namespace {
bool isEthOrPortChannel(IntfId intfId) {
  return Kovnet::EthIntfId::isEthIntfId(intfId) || Kovnet::PortChannelIntfId::isPortChannelIntfId(intfId);
}
}  // namespace

L2IntfStatusSm::L2IntfStatusSm(Inputs inputs) : in(std::move(inputs)) {
  watch(in.intfStatus, &Interface::IntfStatus::operStatusChanged, &L2IntfStatusSm::handleOperStatus);
  handleOperStatus();
}

void L2IntfStatusSm::handleOperStatus() {
  L2IntfIdAndIp const all{in.intfStatus->intfId()};
  // Every state but up counts as down. Coming up cancels only the item of the whole port; items
  // for single addresses stay.
  bool const up = in.intfStatus->operStatus() == Interface::OperStatus::up;
  up ? in.parent->delBacklog(all) : in.parent->addBacklog(all);
}

L2IntfArpDelCodef::L2IntfArpDelCodef(Inputs inputs) : CodefBase(inputs.clock), in(std::move(inputs)) {
  watch(in.allIntfStatusDir, &Interface::AllIntfStatusDir::intfStatusChanged, &L2IntfArpDelCodef::handleIntf);
}

// ---- The neighbours behind each port

void L2IntfArpDelCodef::addArpToL2Intf(IntfId l2Intf, ArpAndSvi const& neighbor) {
  if (!isEthOrPortChannel(l2Intf)) return;
  TRACE(1, "Add ARP entry to L2 interface: interface {}, neighbor {}, vrf {}", l2Intf, neighbor, in.vrfName);
  l2IntfToArp_[l2Intf].insert(neighbor);
  handleIntf(l2Intf);
}

void L2IntfArpDelCodef::delArpFromL2Intf(IntfId l2Intf, ArpAndSvi const& neighbor) {
  auto const port = l2IntfToArp_.find(l2Intf);
  if (port == l2IntfToArp_.end()) return;
  TRACE(1, "Delete ARP entry from L2 interface: interface {}, neighbor {}, vrf {}", l2Intf, neighbor, in.vrfName);
  port->second.erase(neighbor);
  if (port->second.empty()) forget(l2Intf);
}

void L2IntfArpDelCodef::handleIntf(IntfId l2Intf) {
  if (!l2IntfToArp_.contains(l2Intf)) return;
  if (auto const status = in.allIntfStatusDir->intfStatus(l2Intf)) {
    l2IntfStatusSmIs(l2Intf, {status, this});
  } else {
    // A removed port has no state to watch, so it is treated like one that went down.
    l2IntfStatusSmDel(l2Intf);
    addBacklog({l2Intf});
  }
}

void L2IntfArpDelCodef::forget(IntfId l2Intf) {
  l2IntfToArp_.erase(l2Intf);
  l2IntfStatusSmDel(l2Intf);
  delBacklog({l2Intf});
}

// ---- Deleting neighbours

void L2IntfArpDelCodef::addBacklog(L2IntfIdAndIp const& item) {
  if (!l2IntfToArp_.contains(item.intfId) || backlogHas(item)) return;
  TRACE(2, "Added {} to the ARP withdrawal backlog in vrf {}", item, in.vrfName);
  backlogIs(item);
  if (timeMin() == Kuv::never) scheduleCodef();
}

void L2IntfArpDelCodef::delBacklog(L2IntfIdAndIp const& item) {
  if (backlogDel(item)) TRACE(2, "Deleted {} from the ARP withdrawal backlog in vrf {}", item, in.vrfName);
}

std::uint32_t L2IntfArpDelCodef::processBacklog(Kuv::Seconds start) {
  std::uint32_t done = 0;
  for (auto const& item : backlog()) {
    auto const port = l2IntfToArp_.find(item.intfId);
    bool const whole = item.ipGenAddr == IpGenAddr();
    // If the port was forgotten after the item was added, the loop is skipped and the item is just
    // removed.
    while (port != l2IntfToArp_.end()) {
      // Finds the first neighbour with the address, whatever its MAC and SVI. For a whole port,
      // this relies on the unset address being ordered before the others.
      auto const next = port->second.lower_bound({item.ipGenAddr, {}, IntfId(U64(0))});
      if (next == port->second.end() || (!whole && next->ipGenAddr != item.ipGenAddr)) break;
      // The first neighbour is deleted without a look at the clock, so that a slow start can't
      // stop all progress. The item stays in the backlog on return.
      if (done++ > 0 && Kuv::System::currentTime() >= start + backlogQuantum()) return done;  // resumes here next time
      // The neighbour leaves the set before the kernel is asked, so a refused deletion isn't
      // repeated.
      deleteArp(item.intfId, port->second.extract(next).value());
    }
    backlogDel(item);
    if (port != l2IntfToArp_.end() && port->second.empty()) forget(item.intfId);
  }
  TRACE(2, "Backlog is empty, processed {} ARP entries in vrf {}", done, in.vrfName);
  return done;
}

void L2IntfArpDelCodef::deleteArp(IntfId l2Intf, ArpAndSvi const& neighbor) {
  // Counts attempts, so failed ones are included.
  arpDeleteCountIs(l2Intf, arpDeleteCount(l2Intf) + 1);
  int const result = in.neighborDel(neighbor.ipGenAddr, neighbor.svi);
  if (result == 0)
    return TRACE(2, "Successfully deleted ARP entry: vrf {}, ip {}, interface {}", in.vrfName, neighbor.ipGenAddr,
                 neighbor.svi);
  netlinkErrCountInc();
  TRACE(0, "Error deleting ARP entry: vrf {}, ip {}, interface {}, netlink error {}", in.vrfName, neighbor.ipGenAddr,
        neighbor.svi, std::strerror(-result));
}

}  // namespace Arp
