// The FIB of a VRF, for the neighbour engine that uses the FIB's own routes (ArpManager.h): the VRF's routes, a trie of
// them for each address family, and their FECs. Depending on the switch's configuration, the FECs are in a table of the
// VRF or in one that all VRFs share.
//
// AllVrfFibs contains the FIBs of all VRFs, for code that has to know where the routes of several VRFs lead. A VRF's
// FIB is added when its managers start, and removed when the VRF ends.
#pragma once

#include "Arp/view/ClientNexthop.h"
#include "Arp/view/RouteInfo.h"
#include "Arp/view/VrfMounts.h"

namespace Arp {

template <class P> struct FibOf {  // the routes of one address family
  Ptr<typename RoutesOf<P>::Trie const> trie;
  Ptr<typename RoutesOf<P>::Status const> routeStatus;
  Ptr<Quarm::FibGen::ForwardingStatus const> forwardingStatus;
  bool operator==(FibOf const&) const = default;
};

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
    if (!routeStatus() || !routeStatus6() || !fecs->forwardingStatus())
      throw std::runtime_error("its routes cannot be mounted");
    trieBuilderIs({routeStatus(), trieIs()});
    trie6BuilderIs({routeStatus6(), trie6Is()});
  }
  MountedTable<Quarm::Fib::RouteStatus> const routeStatus;
  MountedTable<Quarm::Fib6::RouteStatus> const routeStatus6;
  Ptr<ForwardingStatusMounts> const fecs;
  KUV_CHILD(Routing::Trie, trie)
  KUV_CHILD(Routing6::Trie, trie6)
  KUV_CHILD(Routing::TrieBuilder, trieBuilder)
  KUV_CHILD(Routing6::TrieBuilder, trie6Builder)
  KUV_PART(ClientNexthop, mnhClientNexthop)
  KUV_PART(ClientNexthopAgg, mnhClientNexthopAgg)

  template <class P> FibOf<P> of() const {
    if constexpr (std::is_same_v<P, Prefix>) {
      return {trie(), routeStatus(), fecs->forwardingStatus()};
    } else {
      return {trie6(), routeStatus6(), fecs->forwardingStatus()};
    }
  }
};

struct AllVrfFibs : Kuv::Entity {
  KUV_MAP(VrfId, Ptr<VrfFib const>, vrfFib)
  template <class P> FibOf<P> of(VrfId vrfId) const {  // null members: not known yet
    auto const fib = vrfFib(vrfId);
    return fib ? fib->of<P>() : FibOf<P>();
  }
};

}  // namespace Arp
