/*
 * Follows on which port the MAC of each dynamic neighbour of a monitored SVI is learned, and
 * passes this to L2IntfArpDelCodef. Neighbours arrive through handleArpGenEntryAdd, also from the
 * review that is started when monitoring is enabled; changes of the bridging table arrive through
 * handleFdbStatus. Both meet in fidToArp_, which holds the addresses and MACs of a VLAN, each MAC
 * with its last known port. Removals go through forget, which keeps both maps and the port's set
 * in step.
 */
#include "Arp/liveness/MonitorMacSm.h"

#include "Arp/liveness/MonitorTrace.h"

namespace Arp {
using ArpMonitor::traceScope;
using Kovnet::VlanIntfId;

MonitorMacSm::MonitorMacSm(Inputs inputs) : in(std::move(inputs)) {
  tableReviewIs({this, in.arpQuarm, in.clock});
  l2IntfArpDelCodefIs({in.vrfName, in.clock, in.allIntfStatusDir, in.neighborDel});
  watch(in.arpConfig, &Config::monitorMacChanged, &MonitorMacSm::handleGlobalMonitorMac);
  watch(in.arpConfig, &Config::arpIntfConfigChanged, &MonitorMacSm::handleArpIntfConfig);
  watch(in.bridgingStatus, &Quarm::Bridging::Status::hostChanged, &MonitorMacSm::handleFdbStatus);
  for (auto const& [name, config] : in.arpConfig->arpIntfConfig()) followArpIntfConfig(name);
}

// ---- Which SVIs are monitored

bool MonitorMacSm::monitorMacEnabled(IntfId svi) const {
  auto const config = in.arpConfig->arpIntfConfig(svi.stringValue());
  auto const own = config ? config->monitorMac() : Ip::TristateBool::unset;
  // The interface's own setting wins in both directions; the global one decides only if it is
  // unset or there is no interface configuration.
  return own == Ip::TristateBool::unset ? in.arpConfig->monitorMac() : own == Ip::TristateBool::true_;
}

void MonitorMacSm::handleArpIntfConfig(String const& name, Ptr<ArpIntfConfig> const& old) {
  unwatch(old);
  followArpIntfConfig(name);
  // A replacement or deletion can change the effective setting without a notification of
  // monitorMac, so it is evaluated again.
  if (auto const svi = IntfId::fromText(name)) handleMonitorMac(*svi);
}

void MonitorMacSm::followArpIntfConfig(String const& name) {
  auto const svi = IntfId::fromText(name);
  if (!CHECK(svi, "Invalid interface {}", name) || !VlanIntfId::isVlanIntfId(*svi)) return;
  watch(in.arpConfig->arpIntfConfig(name), &ArpIntfConfig::monitorMacChanged,
        [this, svi = *svi] { handleMonitorMac(svi); });
}

void MonitorMacSm::handleMonitorMac(IntfId svi) {
  if (!VlanIntfId::isVlanIntfId(svi)) return;
  bool const enabled = monitorMacEnabled(svi);
  TRACE(1, "{} MAC monitoring on SVI {} in vrf {}", enabled ? "Enable" : "Disable", svi, in.vrfName);
  enabled ? tableReview()->show({in.vrfId, svi}) : clearFidToArp(svi);
}

void MonitorMacSm::handleGlobalMonitorMac() {
  if (in.arpConfig->monitorMac()) return tableReview()->show({in.vrfId, {}});
  // Collected first, because clearFidToArp erases from the map that the loop would otherwise be
  // walking.
  std::vector<IntfId> svis;
  for (auto const& [vlan, fid] : fidToArp_) svis.push_back(fid.svi);
  for (auto const svi : svis) {
    if (!monitorMacEnabled(svi)) clearFidToArp(svi);
  }
}

void MonitorMacSm::clearFidToArp(IntfId svi) {
  auto const fid = fidToArp_.find(VlanIntfId::vlanId(svi));
  if (fid == fidToArp_.end()) return;
  while (!fid->second.ipToMac.empty()) forget(fid->second, fid->second.ipToMac.begin()->first);
  fidToArp_.erase(fid);
}

// ---- Their neighbours

void MonitorMacSm::handleArpGenEntryAdd(Table::ArpEntry const& entry) {
  auto const& [vrfId, addr, svi] = entry.key;
  // An entry that has become static must no longer be deleted with its port, so an earlier dynamic
  // record is removed.
  if (entry.isStatic) return handleArpGenEntryDel(entry.key);
  if (!VlanIntfId::isVlanIntfId(svi) || !monitorMacEnabled(svi)) return;
  auto const& mac = entry.ethAddr;
  TRACE(1, "Add ARP entry to MonitorMacSm: vrf {}, vrf id {}, svi {}, ip {}, mac {}", in.vrfName, vrfId, svi, addr,
        mac);
  ::Bridging::Fid const vlan = VlanIntfId::vlanId(svi);
  auto& fid = fidToArp_[vlan.value];
  fid.svi = svi;
  // Without this, the address would remain under its old MAC, and a later loss of that MAC would
  // delete the neighbour.
  if (auto const known = fid.ipToMac.find(addr); known != fid.ipToMac.end() && known->second != mac) forget(fid, addr);
  fid.ipToMac[addr] = mac;
  auto& macEntry = fid.macToIp[mac];
  macEntry.ipGenAddr.insert(addr);

  Quarm::Bridging::Host host;
  // A MAC that is new here and isn't found has no port yet; handleFdbStatus attaches its
  // neighbours when it is learned.
  if (in.bridgingStatus->hostFind({vlan, mac}, host) != Quarm::Found::yes) return;
  auto& ports = *l2IntfArpDelCodef();
  if (macEntry.l2Intf != host.intfId) ports.delArpFromL2Intf(macEntry.l2Intf, {addr, mac, svi});
  macEntry.l2Intf = host.intfId;
  // A deletion of this address that still waits is cancelled, because the table has just reported
  // the entry.
  ports.delBacklog({host.intfId, addr});
  ports.addArpToL2Intf(host.intfId, {addr, mac, svi});
}

void MonitorMacSm::handleArpGenEntryDel(Table::ArpKey const& key) {
  auto const& [vrfId, addr, svi] = key;
  if (!VlanIntfId::isVlanIntfId(svi)) return;
  auto const fid = fidToArp_.find(VlanIntfId::vlanId(svi));
  if (fid == fidToArp_.end()) return;
  TRACE(1, "Delete ARP entry from MonitorMacSm: vrf {}, vrf id {}, svi {}, ip {}", in.vrfName, vrfId, svi, addr);
  forget(fid->second, addr);
  if (fid->second.ipToMac.empty()) fidToArp_.erase(fid);
}

void MonitorMacSm::forget(FidToArp& fid, IpGenAddr const& addr) {
  // clearFidToArp passes a reference to the key of this very element. The extracted node keeps it
  // alive until the end of the method; erase would leave addr dangling.
  auto const known = fid.ipToMac.extract(addr);
  if (!known) return;
  auto const macEntry = fid.macToIp.find(known.mapped());
  l2IntfArpDelCodef()->delArpFromL2Intf(macEntry->second.l2Intf, {addr, known.mapped(), fid.svi});
  macEntry->second.ipGenAddr.erase(addr);
  if (macEntry->second.ipGenAddr.empty()) fid.macToIp.erase(macEntry);
}

// ---- The bridging table

void MonitorMacSm::handleFdbStatus(::Bridging::HostKey const& key) {
  auto const fid = fidToArp_.find(key.fid.value);
  if (fid == fidToArp_.end()) return;
  auto const known = fid->second.macToIp.find(key.ethAddr);
  if (known == fid->second.macToIp.end()) return;
  auto& [mac, macEntry] = *known;
  auto const svi = fid->second.svi;
  auto& ports = *l2IntfArpDelCodef();

  Quarm::Bridging::Host host;
  auto const found = in.bridgingStatus->hostFind(key, host);
  if (found == Quarm::Found::no) {
    TRACE(1, "Handling MAC entry deletion in vrf {}: fid {}, mac {}, interface {} svi {}", in.vrfName, key.fid, mac,
          macEntry.l2Intf, svi);
    // The port stays noted, and the neighbours stay behind it, because the backlog finds them
    // there.
    for (auto const& addr : macEntry.ipGenAddr) ports.addBacklog({macEntry.l2Intf, addr});
  } else if (found == Quarm::Found::yes && host.intfId != macEntry.l2Intf) {
    TRACE(1, "Handling MAC entry addition in vrf {}: fid {}, mac {}, interface {}", in.vrfName, key.fid, mac,
          host.intfId);
    // The old port is still needed here, so l2Intf changes only after the loop. Deletions of these
    // addresses that still wait under the old port find nothing there and are dropped.
    for (auto const& addr : macEntry.ipGenAddr) {
      ports.delArpFromL2Intf(macEntry.l2Intf, {addr, mac, svi});
      ports.addArpToL2Intf(host.intfId, {addr, mac, svi});
    }
    macEntry.l2Intf = host.intfId;
  }
}

}  // namespace Arp
