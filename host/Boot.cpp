/*
 * Deletes permanent neighbours from the kernel, namespace by namespace. A feed first collects
 * links and neighbours into a sink; then a separate netlink socket deletes those that are
 * permanent and on a device whose name reads as an interface. A failure in one namespace is
 * traced, and the next VRF still gets its turn.
 */
#include "host/Boot.h"

#include <sys/socket.h>

#include <set>

#include "Arp/Neigh.h"
#include "Brisktrace/Trace.h"
#include "Kovnet/KernelFeed.h"

namespace {
using namespace Kovnet;

struct Ports : KernelFeed::Sink {
  std::set<U32> ports;
  std::vector<KernelNeighbor> neighbors;
  // A pass starts from nothing, so a repeated one leaves no stale entries.
  void passBegins() override {
    ports.clear();
    neighbors.clear();
  }
  void link(KernelLink const& link, bool) override {
    if (IntfId::fromText(link.deviceName)) ports.insert(link.ifIndex);
  }
  void address(KernelAddress const&, bool) override {}
  void neighbor(KernelNeighbor const& neighbor, bool) override { neighbors.push_back(neighbor); }
};

void deletePermanentNeighborsOf(NamespaceName const& ns) {
  Ports found;
  KernelFeed feed(ns, found);
  while (feed.readPass()) continue;
  netlinkHandle handle{};
  if (createNetlinkSocket(handle, 0, ns.c_str(), SOCK_DGRAM, true, 0) != 0) throw Kuv::Errno(errno, "netlink socket");
  Descriptor const socket(handle.fd);
  for (auto const& [ifIndex, addr, mac, isStatic] : found.neighbors) {
    // Checked after the passes, because a neighbour carries only the index of its device.
    if (!isStatic || !found.ports.contains(ifIndex)) continue;
    addr.isV4() ? Arp::ipNeighDel(handle.fd, ifIndex, addr.v4Addr(), Arp::NeighState::permanent)
                : Arp::ip6NeighDel(handle.fd, ifIndex, addr.v6Addr(), Arp::NeighState::permanent);
  }
}
}  // namespace

void deletePermanentNeighbors(Ip::AllVrfStatusLocal const& vrfs) {
  for (auto const& [name, vrf] : vrfs.vrf()) {
    auto const& ns = vrf->networkNamespace();
    if (namespaceId(ns.c_str()) == 0) continue;
    try {
      deletePermanentNeighborsOf(ns);
    } catch (Kuv::Errno const& failure) {
      TRACE(0, "vrf {}: its permanent neighbours stay, {}", name, failure.what());
    }
  }
}
