// Publishes the host routes of one address family while the neighbour managers go by the FIB's own routes.
//
// Rows come, go, are copied and taken over as ever (AttachedRouteManager.h). Only whom it asks is another one: where a
// neighbour stands say the sets in which its manager keeps it, and where a VRF's own routes lead say its FIB and their
// FECs. The copies below a leaked prefix are looked at again when the VRF's route of that prefix changes, or its FEC.
#pragma once

#include "Arp/hostroute/AttachedRouteManager.h"
#include "Arp/view/AddrSet.h"
#include "Arp/view/VrfFib.h"
#include "Model/Virtual.h"

namespace Arp {

template <class Family> class AttachedRouteSmOf : public AttachedRouteManagerOf<Family> {
  using Base = AttachedRouteManagerOf<Family>;
  using Key = typename Base::Key;
  using P = typename Family::OwnPrefix;
  using FecId = Quarm::Fib::FecId;

 public:
  struct Inputs {
    typename Base::Inputs manager;
    Ptr<AllVrfsAddrSet const> neighborsPerPrefix;
    Ptr<AllVrfFibs const> vrfFibs;
    Ptr<HostInject::HostInjectConfig const> hostInjectConfig;
    bool operator==(Inputs const&) const = default;
  } const in;
  explicit AttachedRouteSmOf(Inputs inputs);
  bool neighborHas(VrfId vrfId, IpGenPrefix const& prefix, IpGenAddr const& addr, IntfId intfId) const override;

 private:
  Ptr<AddrSet const> neighborsBelow(VrfId vrfId, IpGenPrefix const& prefix) const;
  IpGenPrefix neighborPrefix(Key const& key) const override;
  void eachNeighbor(VrfId vrfId, IpGenPrefix const& prefix, IpGenPrefix const& within,
                    typename Base::UseNeighbor const& use) const override;

  bool hasRoutes(VrfId vrfId) const override { return in.vrfFibs->vrfFibHas(vrfId); }
  IpGenPrefix longestMatch(VrfId vrfId, IpGenAddr const& addr) const override;  // of the valid routes
  Quarm::Found leadsTo(Key const& key, IpGenPrefix const& prefix) override;
  void handleFib(VrfId vrfId);
  void handleRoute(VrfId vrfId, P const& changed);
  void handleFec(VrfId vrfId, FecId const& fecId);

  struct Watched {
    Kuv::Watch routes;
    Kuv::Watch fecs;                               // while copies depend on some: the VRFs may share one table
    std::map<FecId, std::set<IpGenPrefix>> asked;  // leaked prefixes, by the FECs on which their copies depend
  };
  std::map<VrfId, Watched> watched_;
};
using ArpAttachedRouteSm = AttachedRouteSmOf<Ipv4>;
using ArpAttachedRoute6Sm = AttachedRouteSmOf<Ipv6>;

}  // namespace Arp
