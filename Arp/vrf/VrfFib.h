// What a VRF's managers by the FIB's own routes are made upon: the VRF's routes with a trie over those of each family,
// and their FECs, which stand in a table of the VRF or, as the switch is configured, in one that all VRFs share.
#pragma once

#include "Arp/view/ClientNexthop.h"
#include "Arp/vrf/VrfMounts.h"

namespace Arp {

class VrfFib : public Kuv::Entity {
 public:
  struct Inputs {
    VrfName vrfName;
    U32 fecMode;
    Ptr<KuvSharedMem::EntityManager> shmemEm;
    bool operator==(Inputs const&) const = default;
  } const in;
  explicit VrfFib(Inputs inputs)
      : in(std::move(inputs)),
        routeStatus(in.shmemEm, vrfPath("routing", "status", in.vrfName)),
        routeStatus6(in.shmemEm, vrfPath("routing6", "status", in.vrfName)),
        fecs(in.fecMode == 2 ? ForwardingStatusMounts::makeUnifiedMounts(in.shmemEm)
                             : ForwardingStatusMounts::makePerVrfMounts(in.shmemEm, in.vrfName)) {
    trieBuilderIs({routeStatus(), trieIs()});
    trie6BuilderIs({routeStatus6(), trie6Is()});
    mnhClientNexthopIs();
    mnhClientNexthopAggIs();
  }
  MountedTable<Quarm::Fib::RouteStatus> const routeStatus;
  MountedTable<Quarm::Fib6::RouteStatus> const routeStatus6;
  Ptr<ForwardingStatusMounts> const fecs;
  KUV_CHILD(Routing::Trie, trie)
  KUV_CHILD(Routing6::Trie, trie6)
  KUV_CHILD(Routing::TrieBuilder, trieBuilder)
  KUV_CHILD(Routing6::TrieBuilder, trie6Builder)
  KUV_CHILD(ClientNexthop, mnhClientNexthop)
  KUV_CHILD(ClientNexthopAgg, mnhClientNexthopAgg)
};

}  // namespace Arp
