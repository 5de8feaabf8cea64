/*
 * Turns the hardware's table sizes and DoS rates into limits for the kernel's neighbour tables,
 * separately for IPv4 and IPv6. The IPv6 limit also yields two limits for routes, which are kept
 * in routeMax and routeThresh and written to the namespaces of the VRFs too. A change of size or
 * rate recomputes its family completely, while a new VRF or namespace only receives the stored
 * route limits. These must therefore be computed before the first VRF is handled, as the
 * constructor does.
 */
#include "Arp/kernel/ArpTableSizeSm.h"

#include <limits>

#include "Kovkit/ProcSys.h"

namespace ArpKernel {

namespace {
constexpr char const* routeThreshPath = "/proc/sys/net/ipv6/route/gc_thresh";
constexpr char const* routeMaxPath = "/proc/sys/net/ipv6/route/max_size";

// Multiplies in single precision, and rounds down.
U32 times(U32 entries, float factor) {
  // A float holds 24 significant bits, so counts above 16777216 may be rounded before they are
  // multiplied.
  float const product = static_cast<float>(entries) * factor;
  // Written as a negation so that NaN also gives 0, like zero and negative products.
  if (!(product > 0)) return 0;
  // Converting a float of 2^32 or more to U32 is undefined, so the result is capped first. For
  // example, 4294967295 times 1 becomes 4294967296 as a float and returns 4294967295.
  return product >= 4294967296.0F ? std::numeric_limits<U32>::max() : static_cast<U32>(product);
}
}  // namespace

ArpTableSizeSm::ArpTableSizeSm(Inputs inputs) : in(std::move(inputs)) {
  using Arp::Hardware::Status;
  watch(in.arpHardwareStatus, &Status::arpTableSizeChanged, &ArpTableSizeSm::handleArpTableSize);
  watch(in.arpHardwareStatus, &Status::arpDosRateChanged, &ArpTableSizeSm::handleArpDosRate);
  watch(in.arpHardwareStatus, &Status::ip6NeighborTableSizeChanged, &ArpTableSizeSm::handleIp6NeighborTableSize);
  watch(in.arpHardwareStatus, &Status::neighborDosRateChanged, &ArpTableSizeSm::handleIp6NeighborDosRate);
  watch(in.allVrfStatusLocal, &Ip::AllVrfStatusLocal::vrfChanged, &ArpTableSizeSm::handleVrf);
  watch(in.kniNsIdMap, &KernelNetInfo::NsIdMap::nsMapChanged, [this](KernelNetInfo::NsEntryKey const& key) {
    // Applies to each namespace that enters the map, whether or not a VRF names it. A removed one
    // needs no write.
    if (in.kniNsIdMap->nsMapHas(key)) limitRoutesIn(key.nsName);
  });
  handleArpTableSize();
  handleArpDosRate();
  handleIp6NeighborTableSize();
  handleIp6NeighborDosRate();
  for (auto const& [vrfName, status] : in.allVrfStatusLocal->vrf()) handleVrf(vrfName, nullptr);
}

ArpTableSizeSm::Thresholds ArpTableSizeSm::thresholds(U32 tableSize, U32 dosRate) const {
  auto const& constants = in.arpTableSizeConst;
  // A rate of 0 selects the default, which is then capped like any other rate. With a default of
  // 300, a maximum of 200 and a factor of 2, incomplete1 is 400. A table of 1000 with 50 and 10
  // extra entries then gives a gc3 of 1460; with 30 entries to be freed, gc2 is 1430, and
  // incomplete2 is 450.
  if (dosRate == 0) dosRate = constants.defaultHwDosRate;
  U32 const incomplete1 = std::min(dosRate, constants.maxHwDosRate) * constants.dosRateFactor;
  U32 const gc3 = tableSize + constants.thresh2ExtraEntries + constants.mcastExtraEntries + incomplete1;
  return {gc3 - constants.forcedGcFreeEntries, gc3, incomplete1, constants.thresh2ExtraEntries + incomplete1};
}

void ArpTableSizeSm::write(char const* family, Thresholds const& thresholds) {
  std::pair<char const*, U32> const settings[] = {{"gc_thresh2", thresholds.gc2},
                                                  {"gc_thresh3", thresholds.gc3},
                                                  {"incomplete_thresh1", thresholds.incomplete1},
                                                  {"incomplete_thresh2", thresholds.incomplete2}};
  for (auto const& [name, value] : settings) {
    auto const path = Kuv::format("/proc/sys/net/{}/neigh/default/{}", family, name);
    Kovkit::writeProcSys(path.c_str(), std::to_string(value).c_str());
  }
}

void ArpTableSizeSm::handleArpTableSize() {
  auto const size = in.arpHardwareStatus->arpTableSize(), rate = in.arpHardwareStatus->arpDosRate();
  TRACE(1, "HW Arp table size is {} and HW Arp DoS rate is {}", size, rate);
  auto const limits = thresholds(size, rate);
  TRACE(1, "gc_thresh2: {} gc_thresh3: {} incomplete_thresh1: {} incomplete_thresh2: {}", limits.gc2, limits.gc3,
        limits.incomplete1, limits.incomplete2);
  write("ipv4", limits);
  configuredArpTableSizeIs(limits.gc3);
}

void ArpTableSizeSm::handleArpDosRate() {
  TRACE_DEBUG(1, "");
  // The limits depend on size and rate together, so a new rate needs the whole computation.
  handleArpTableSize();
}

void ArpTableSizeSm::handleIp6NeighborTableSize() {
  auto const size = in.arpHardwareStatus->ip6NeighborTableSize(), rate = in.arpHardwareStatus->neighborDosRate();
  TRACE(1, "HW Neighbor size is {} and HW Neighbor DoS rate is {}", size, rate);
  auto const limits = thresholds(size, rate);
  // Both route limits must be stored before handleVrfAll() below, which reads them back for each
  // namespace.
  routeMaxIs(in.arpTableSizeConst.routeSizeFactor * limits.gc3);
  routeThreshIs(times(limits.gc3, in.arpTableSizeConst.routeThreshFactor));
  TRACE(1, "gc_thresh2: {} gc_thresh3: {} incomplete_thresh1: {} incomplete_thresh2: {} route_max: {} route_thresh: {}",
        limits.gc2, limits.gc3, limits.incomplete1, limits.incomplete2, routeMax(), routeThresh());
  write("ipv6", limits);
  configuredIp6NeighborTableSizeIs(limits.gc3);
  Kovkit::writeProcSys(routeThreshPath, std::to_string(routeThresh()).c_str());
  Kovkit::writeProcSys(routeMaxPath, std::to_string(routeMax()).c_str());
  handleVrfAll();
}

void ArpTableSizeSm::handleIp6NeighborDosRate() {
  TRACE_DEBUG(1, "");
  handleIp6NeighborTableSize();
}

void ArpTableSizeSm::handleVrfAll() const {
  for (auto const& [vrfName, status] : in.allVrfStatusLocal->vrf()) handleNetworkNamespace(vrfName);
}

void ArpTableSizeSm::handleNetworkNamespace(VrfName const& vrfName) const {
  auto const status = in.allVrfStatusLocal->vrf(vrfName);
  // A VRF without a namespace of its own is skipped, since the writes in
  // handleIp6NeighborTableSize() already cover the agent's namespace.
  if (status && !status->networkNamespace().empty()) limitRoutesIn(status->networkNamespace());
}

void ArpTableSizeSm::limitRoutesIn(NamespaceName const& ns) const {
  Kovkit::writeProcSysInNetNs(routeThreshPath, std::to_string(routeThresh()).c_str(), ns.c_str());
  Kovkit::writeProcSysInNetNs(routeMaxPath, std::to_string(routeMax()).c_str(), ns.c_str());
}

// Serves new, replaced and deleted VRFs. The watch on the old status is dropped first, so a
// replaced object can no longer trigger writes. For a deleted VRF the status is null, and
// handleNetworkNamespace() writes nothing.
void ArpTableSizeSm::handleVrf(VrfName const& vrfName, Ptr<Ip::VrfStatusLocal> const& old) {
  unwatch(old);
  auto const status = in.allVrfStatusLocal->vrf(vrfName);
  // The name is captured by value, because the callback runs long after this call has returned.
  watch(status, &Ip::VrfStatusLocal::networkNamespaceChanged, [this, vrfName] { handleNetworkNamespace(vrfName); });
  handleNetworkNamespace(vrfName);
}

}  // namespace ArpKernel
