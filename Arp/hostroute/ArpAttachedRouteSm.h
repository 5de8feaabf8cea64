// Publishes the host routes of one address family when the neighbour managers use the FIB's own routes.
//
// It works like its base class (AttachedRouteManager.h), but has other inputs: the sets in which the neighbour managers
// file their neighbours by route, the FIB's routes, and the FECs of these routes. A copy is checked again when the
// route that covers it in its own VRF changes, or the FEC of that route.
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
    Kuv::Watch fecs;  // set once a copy depends on a FEC, because VRFs can share the table
    std::map<FecId, std::set<IpGenPrefix>> leakedByFec;  // leaked prefixes, by the FECs on which their copies depend
  };
  std::map<VrfId, Watched> watched_;
};
using ArpAttachedRouteSm = AttachedRouteSmOf<Ipv4>;
using ArpAttachedRoute6Sm = AttachedRouteSmOf<Ipv6>;

}  // namespace Arp
