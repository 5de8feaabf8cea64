/*
 * Logs a message when a host in the kernel's ARP table uses an IPv4 address that the switch has
 * too. Either side can appear first, so there are two paths: checkAgainstArp() looks up a new
 * address of the switch among the neighbours, and handleArpEntry() looks up a new neighbour among
 * the switch's addresses. The latter are held in two tables, one filled by IpIntfStatusSm and one
 * by VirtualIpSm. Neighbours that exist at the start are walked in turns by
 * ProcessKniArpStatusCodef, once the tables are filled.
 */
#include "Arp/proxy/Ipv4DuplicateAddressDetectionSm.h"

#include "AgentBase/Log.h"
#include "Arp/view/RouteLookup.h"

namespace Ipv4Dad {

namespace {
// The placeholders take the host's interface, MAC and address and then the VRF, in the order in
// which handleArpEntry() passes them.
constexpr Kuv::LogDescriptor arpDuplicateAddressWithIntf{
    "ARP_DUPLICATE_ADDRESS_WITH_INTF",
    "A host on interface %s with MAC address %s and IP address %a is using an IP address configured on an interface in "
    "VRF %s",
    "The switch detected a host using an IP address that is configured on an interface on the switch.",
    "Please check the host IP address and IP address configurations of interfaces on the switch.", 4};
// Here the switch's address and its interface come first, then the host's MAC and interface.
// checkAgainstArp() must pass them in this order.
constexpr Kuv::LogDescriptor intfDuplicateAddressWithHost{
    "INTF_DUPLICATE_ADDRESS_WITH_HOST",
    "IP address %a configured on interface %s is in use by a host with MAC address %s on interface %s in VRF %s",
    "An IP address configured on the switch is already in use by a host found in the ARP table.",
    "Please check the interface IP address configuration.", 4};
}  // namespace

// The order matters: the switch's addresses are filed before the walk over the neighbours is set
// up, because handleArpEntry() drops a neighbour whose address isn't filed.
Ipv4DuplicateAddressDetectionSm::Ipv4DuplicateAddressDetectionSm(Inputs inputs) : in(std::move(inputs)) {
  TRACE(8, "");
  watch(in.ipStatus, &Ip::Status::ipIntfStatusChanged, &Ipv4DuplicateAddressDetectionSm::handleIntf);
  for (auto const& [intfId, status] : in.ipStatus->ipIntfStatus()) handleIntf(intfId);
  // When virtual addresses are ignored, their table stays empty and neither path reports them.
  if (!in.ignoreVirtualIp) {
    watch(in.virtualIpStatus, &VirtualIp::VirtualIpStatus::virtualIpChanged,
          &Ipv4DuplicateAddressDetectionSm::handleVirtualIp);
    for (auto const& [address, status] : in.virtualIpStatus->virtualIp()) handleVirtualIp(address);
  }
  watch(in.kniArpStatus, &KernelNetInfo::ArpIntfStatus::arpEntryChanged,
        &Ipv4DuplicateAddressDetectionSm::handleArpEntry);
  kniArpStatusCodefIs({this, in.kniArpStatus, in.scheduler});
}

void Ipv4DuplicateAddressDetectionSm::handleIntf(IntfId const& intfId) {
  if (Kovnet::InternalIntfId::isInternalIntfId(intfId)) return;
  if (auto const status = in.ipStatus->ipIntfStatus(intfId)) {
    ipIntfStatusIs(intfId, {status, this});
  } else {
    ipIntfStatusDel(intfId);
  }
}

// True only if the interface also has an active address; the flag alone isn't enough.
bool Ipv4DuplicateAddressDetectionSm::usesVirtualAddr(IntfId intfId) const {
  auto const status = in.ipStatus->ipIntfStatus(intfId);
  return status && status->usingVirtualAddr() && status->activeAddrWithMask() != IpAddrWithMask();
}

// ---- The switch's own addresses

void Ipv4DuplicateAddressDetectionSm::IpIntfStatusSm::inputsIs(Inputs inputs) {
  in = std::move(inputs);
  follow(in.status);
  watch(in.status, &Ip::IpIntfStatus::activeAddrWithMaskChanged, [this](IpAddrWithMask const& old) {
    handleAddr(old);
    handleAddr(in.status->activeAddrWithMask());
  });
  watch(in.status, &Ip::IpIntfStatus::activeSecondaryWithMaskChanged, &IpIntfStatusSm::handleAddr);
}

void Ipv4DuplicateAddressDetectionSm::IpIntfStatusSm::handleVrf() {
  // Must run before filedIn_ changes, since the entries have to be deleted under the VRF in which
  // they were filed.
  if (vrf() != filedIn_) withdraw();
  filedIn_ = vrf();
  // First drops filed addresses that the interface no longer has, then files the present ones.
  // After a change of VRF nothing is filed any more, so all present addresses are entered anew.
  for (auto const& addr : filed()) handleAddr(addr);
  handleAddr(in.status->activeAddrWithMask());
  for (auto const& [addr, active] : in.status->activeSecondaryWithMask()) handleAddr(addr);
}

bool Ipv4DuplicateAddressDetectionSm::IpIntfStatusSm::has(IpAddrWithMask const& addr) const {
  // Without a VRF the interface has no address as far as this check goes, so handleAddr() removes
  // what was filed and adds nothing.
  if (filedIn_.empty() || addr == IpAddrWithMask()) return false;
  return addr == in.status->activeAddrWithMask() || in.status->activeSecondaryWithMaskHas(addr);
}

// Files the address if the interface has it now, and removes it otherwise. A secondary address that becomes the primary
// one simply stays filed.
void Ipv4DuplicateAddressDetectionSm::IpIntfStatusSm::handleAddr(IpAddrWithMask const& addr) {
  bool const isOwn = has(addr);
  // Acts only on a change, so the overlapping calls from handleVrf() and the watches neither file
  // an address twice nor log the same conflict again.
  if (isOwn == filedHas(addr)) return;
  auto const intfId = in.status->intfId();
  auto const own = in.detector->primaryOrSecondaryAddrToIntfId();
  TRACE(8, "{} on {} in vrf {}: {}", addr, intfId, filedIn_, isOwn ? "added" : "deleted");
  if (!isOwn) {
    filedDel(addr);
    return own->deleteAddrIntfId(addr, filedIn_, intfId);
  }
  filedIs(addr);
  own->addAddrIntfId(addr, filedIn_, intfId);
  // The interface is passed twice: as the place to look for the host, and as the one where the
  // address is configured. For virtual addresses these can differ.
  in.detector->checkAgainstArp(intfId, filedIn_, addr.addr(), intfId, in.detector->usesVirtualAddr(intfId));
}

// Goes by what was filed and not by the status, whose addresses may have changed since.
void Ipv4DuplicateAddressDetectionSm::IpIntfStatusSm::withdraw() {
  auto const own = in.detector->primaryOrSecondaryAddrToIntfId();
  for (auto const& addr : filed()) own->deleteAddrIntfId(addr, filedIn_, in.status->intfId());
  filedDelAll();
}

// Looks for a neighbour with ipAddr on intfId and logs it as a conflict with configuredIntfId. It
// returns quietly while the namespace or its devices aren't known yet.
void Ipv4DuplicateAddressDetectionSm::checkAgainstArp(IntfId intfId, VrfName const& vrfName, IpAddr ipAddr,
                                                      IntfId configuredIntfId, bool usingVirtualAddr) {
  TRACE(8, "look for arp for vrf {} ip {} usingVirtualAddr {} on {} configured on {}", vrfName, ipAddr,
        usingVirtualAddr, intfId, configuredIntfId);
  auto const& vrfs = *in.allVrfDir;
  auto const ns = vrfs.vrfToNs(vrfName);
  auto const nsId = vrfs.in.nsIdMap->nsMap({ns}).nsId;
  // An id of 0 means that the namespace has none yet, except for the default VRF, where 0 is
  // accepted.
  if (nsId == 0 && vrfName != "default") return TRACE(8, "ns {} of vrf {} has no id yet", ns, vrfName);
  auto const devices = vrfs.deviceIntfStatusDir(ns);
  if (!devices) return TRACE(8, "intfStatusManager not yet ready for ns {}", ns);
  // The kernel's table is keyed by its own interface index, so the name must be translated within
  // the namespace of the VRF.
  KernelNetInfo::ArpEntryKey const key{devices->intfStatusAndDeviceName(intfId).ifIndex, ipAddr, nsId};
  KernelNetInfo::ArpEntryStatus host;
  if (in.kniArpStatus->arpEntryFind(key, host) != Quarm::Found::yes) return;
  // A virtual address is shared between routers, so a neighbour that answers with a virtual
  // router's MAC isn't a foreign host.
  if (usingVirtualAddr && isVirtualRouter(host.ethAddr)) return;
  // Counted before the trace, which thus shows the number including this message.
  numDuplicateIpLoggingsInc();
  TRACE(8, "found arp for vrf {} ip {} on {} with mac {} configured on {} with {} loggings", vrfName, ipAddr, intfId,
        host.ethAddr, configuredIntfId, numDuplicateIpLoggings());
  Kuv::log(intfDuplicateAddressWithHost, ipAddr, configuredIntfId, host.ethAddr, intfId, vrfName);
}

// ---- Virtual addresses

void Ipv4DuplicateAddressDetectionSm::handleVirtualIp(VirtualIp::VrfIpWithMaskPair const& address) {
  // Only IPv4 addresses get a child, and VirtualIpSm relies on that when it calls v4Addr().
  if (!address.ipGenAddrWithMask.addr().isV4()) return;
  if (auto const status = in.virtualIpStatus->virtualIp(address)) {
    virtualIpIs(address, {status, this});
  } else {
    virtualIpDel(address);
  }
}

Ipv4DuplicateAddressDetectionSm::VirtualIpSm::VirtualIpSm(Inputs inputs) : in(std::move(inputs)) {
  // Later changes come through the watch, and the loop below treats the interfaces that are
  // already there in the same way.
  watch(in.status, &VirtualIp::VirtualIpIntfStatus::intfChanged, &VirtualIpSm::handleIntf);
  for (auto const& [intfId, acceptMode] : in.status->intf()) handleIntf(intfId);
}

void Ipv4DuplicateAddressDetectionSm::VirtualIpSm::handleIntf(IntfId const& intfId) {
  if (Kovnet::InternalIntfId::isInternalIntfId(intfId)) return;
  auto const& [vrfName, addr] = in.status->key();
  TRACE(8, "virtual ip {} on {}", addr, intfId);
  auto const filed = in.detector->virtualIpAddrToIntfId();
  // An interface that has left the virtual address only loses its entry; there is nothing to look
  // up for it.
  if (!in.status->intfHas(intfId)) return filed->deleteAddrIntfId(addr, vrfName, intfId);
  filed->addAddrIntfId(addr, vrfName, intfId);
  in.detector->doProcessVirtualIp(addr.addr().v4Addr(), vrfName, intfId);
}

// Removes the entries for the interfaces still listed; handleIntf() has removed those that left
// earlier. Otherwise handleArpEntry() would go on reporting hosts for an address that the switch
// no longer has.
void Ipv4DuplicateAddressDetectionSm::VirtualIpSm::handleDestruction() {
  auto const& [vrfName, addr] = in.status->key();
  for (auto const& [intfId, acceptMode] : in.status->intf())
    in.detector->virtualIpAddrToIntfId()->deleteAddrIntfId(addr, vrfName, intfId);
}

void Ipv4DuplicateAddressDetectionSm::doProcessVirtualIp(IpAddr ipAddr, VrfName const& vrfName, IntfId intfId) {
  auto const ids = in.vrfNameToIdMapWrapper->nameToIdMap();
  auto const [trie, routes, fecs] = in.vrfFibs->of<Prefix>(ids ? ids->vrfNameToId(vrfName) : VrfId());
  if (!trie) return TRACE(8, "true no yet ready for vrf {}", vrfName);
  // A prefix of full length, 32 bits, finds the most specific route that covers the address.
  auto const prefix = trie->longestMatch(Prefix(ipAddr, 32));
  auto const info =
      Arp::lookUpRouteAndFec<Prefix>(prefix, *routes, *fecs, *trie, Arp::dynamicTunnelIntfPresent<Arp::RouteInfo>);
  TRACE(8, "virtual ip {} convering prefix {} with fecId {}", ipAddr, info.prefix, info.fec.fecId);
  if (info.fec.fecId == Quarm::Fib::FecId()) return TRACE(8, "fec is missing");
  for (auto const& via : info.fec.vias) {
    bool const leadsToGateway = via.hop != IpGenAddr() && !via.hop.isUnspecified();
    // With false, the exemption for the MACs of virtual routers doesn't apply to virtual
    // addresses. handleArpEntry() likewise grants it only for an interface's own address.
    if (!leadsToGateway) checkAgainstArp(via.intfId, vrfName, ipAddr, intfId, false);
  }
}

// ---- The kernel's neighbours

// Checks first whether the switch has this address at all. Nearly all hosts have addresses of their own, so the table
// needn't be read for them.
void Ipv4DuplicateAddressDetectionSm::handleArpEntry(KernelNetInfo::ArpEntryKey const& key) {
  TRACE(8, "ip {} on ifIndex {} in nsId {}", key.addr, key.ifIndex, key.nsId);
  auto const& vrfs = *in.allVrfDir;
  // The key has only the id of a namespace, so the VRF is found in two steps, from the id to the
  // namespace and from there to the name.
  auto const ns = vrfs.in.nsIdReverseMap->reverseMap(key.nsId);
  if (ns.empty()) return TRACE(8, "nsReverseMap not yet ready for nsId {}", key.nsId);
  auto const vrfName = vrfs.nsToVrf(ns);
  VrfIpPair const address{vrfName, key.addr};
  bool const isOwn = primaryOrSecondaryAddrToIntfId()->vrfIpPairToIntfIdMapHas(address);
  if (!isOwn && !virtualIpAddrToIntfId()->vrfIpPairToIntfIdMapHas(address)) return;
  KernelNetInfo::ArpEntryStatus host;
  // The entry may have gone since its key was noted, and then there is nothing to report.
  if (in.kniArpStatus->arpEntryFind(key, host) != Quarm::Found::yes) return;

  auto const devices = vrfs.deviceIntfStatusDir(ns);
  if (!devices) return TRACE(8, "intfStatusManager not yet ready for ns {}", ns);
  // Interface indexes are unique only within a namespace, so the lookup must use the directory of
  // the one in the key.
  auto const intfStatus = devices->intfStatusByIfIndex(key.ifIndex).intfStatus;
  if (!intfStatus) return TRACE(8, "intfStatus not yet ready for ifIndex {}", key.ifIndex);
  auto const intfId = intfStatus->intfId();
  if (Kovnet::InternalIntfId::isInternalIntfId(intfId)) return;
  // Applies to an own address on an interface that uses virtual addressing, as in
  // checkAgainstArp().
  if (isOwn && usesVirtualAddr(intfId) && isVirtualRouter(host.ethAddr)) return;
  numDuplicateIpLoggingsInc();
  TRACE(8, "Host duplicate ip {} with mac {} in vrf {} on {} with {} loggings", key.addr, host.ethAddr, vrfName, intfId,
        numDuplicateIpLoggings());
  Kuv::log(arpDuplicateAddressWithIntf, intfId, host.ethAddr, key.addr, vrfName);
}

ProcessKniArpStatusCodef::ProcessKniArpStatusCodef(Inputs inputs)
    : WalkSmBase(inputs.scheduler, 3, "Ipvad::ProcessKniArpStatusCodef"), in(std::move(inputs)) {
  // Only schedules the walk, so the neighbours are handled in later turns and the constructor
  // returns without delay.
  scheduleWalk();
}

// Says whether there is anything to walk; with an empty table the answer is false.
bool ProcessKniArpStatusCodef::walkStartedNotification() {
  auto const count = in.kniArpStatus->arpEntry().size();
  TRACE(8, "added {} items to backlog", count);
  return count > 0;
}

// Handles entries until it must yield and returns whether more are left, with the number done in
// this turn. A turn that yields after 100 entries returns {true, 100}.
Kovkit::WalkRet ProcessKniArpStatusCodef::walk() {
  U32 count = 0;
  auto const all = in.kniArpStatus->arpEntry();
  for (auto const& [key, host] : bookmark_ ? all.from(*bookmark_) : all) {
    // At least one entry is handled before yielding, or a busy agent could come back here forever
    // without progress.
    if (count > 0 && mustYield()) {
      // The key of the first entry that hasn't been handled, where the next turn begins.
      bookmark_ = key;
      return {true, count};
    }
    ++count;
    in.parent->handleArpEntry(key);
  }
  return {false, count};
}

}  // namespace Ipv4Dad
