#include "standalone/Boot.h"

#include "Brisktrace/Trace.h"
#include "Kovnet/NetNs.h"
#include "Neighbor/Neigh.h"

void deletePermanentNeighbors(Ip::AllVrfStatusLocal const& vrfs) {
  for (auto const& [name, vrf] : vrfs.vrf()) {
    auto const& ns = vrf->networkNamespace();
    if (Kovnet::namespaceId(ns.c_str()) == 0) continue;
    try {
      Arp::permanentNeighborsDel(ns);
    } catch (Kuv::Errno const& failure) {
      TRACE(0, "vrf {}: the permanent neighbours of an earlier run cannot be deleted: {}", name, failure.what());
    }
  }
}
