// The neighbour engine that uses connected routes: the active manager of one VRF and address family.
//
// A neighbour belongs to the most specific connected route that covers its address, and is valid only on the interfaces
// of that route. So the manager files all neighbours under their routes, and checks those of a route again whenever the
// route is added, removed or gets other interfaces (ConnectedRoutes.cpp). Neighbours on management interfaces, and IPv6
// link-local ones, need no route.
//
// In the end, two functions decide about a neighbour on an interface: processKniEntryAdd whether it is published, and
// settleStatic whether it is installed in the kernel. They depend only on the current state, so they can be called at
// any time and in any order.
#pragma once

#include "Arp/manager/ArpActiveManager.h"
#include "Model/Routing.h"

namespace Arp {

struct NeighborSets {                           // the VRF's; they outlive the manager
  Ptr<VrfPrefixSet> dynamicNeighborsPerPrefix;  // published
  Ptr<VrfPrefixSet> staticNeighborsPerPrefix;   // configured, with the interfaces they are configured on
  bool operator==(NeighborSets const&) const = default;
};

class ArpStatusManagerBase : public ArpActiveManager {
 public:
  ArpStatusManagerBase(ManagerInputs manager, ActiveManagerInputs active, AddressFamily af, char const* name,
                       NeighborSets sets, Ptr<Routing::TrieGen const> trie);
  IpGenPrefix getLongestMatch(IpGenAddr const& addr) const override;
  bool isAllowedOn(IpGenAddr const& addr, IntfId intfId) const override;
  void settleAddress(IpGenAddr const& addr) override;
  bool processKniEntryAdd(IpGenAddr const& addr, IntfId intfId) override;  // false: its route lacks this interface

  virtual Quarm::Found routeHas(IpGenPrefix const& prefix) const = 0;
  virtual Kuv::Optional<Intfs> buildRouteIntfSet(IpGenPrefix const& prefix) const = 0;  // no value: can't be read
  Quarm::Found routeIntfHas(IpGenPrefix const& prefix, IntfId intfId) const;
  void handleConnectedAndUnderRoute(IpGenPrefix const& prefix);

 protected:
  void doInitializePrefix(IpGenPrefix const& prefix);

 private:
  void handleWithdrawn(IpGenAddr const& addr, IntfId intfId) override;
  void processAddedRoute(IpGenPrefix const& prefix);
  void processDeletedRoute(IpGenPrefix const& prefix);
  void moveIps(VrfPrefixSet& set, IpGenPrefix const& from, IpGenPrefix const& to);
  void settleSomeBelow(Below const& below) override;
  void fileConfigured(IpGenPrefix const& prefix, IpGenAddr const& addr);
  void reconcileStaticEntries(IpGenPrefix const& prefix, Kuv::Optional<Intfs> const& intfs, IpGenAddr const& addr);
  bool shouldInstallToAllIntf(IpGenPrefix const& prefix, IpGenAddr const& addr) const;
  bool reconcileDynamicEntries(IpGenPrefix const& prefix, Intfs const& intfs, IpGenAddr const& addr);
  Ptr<AddrIntfSet> published(IpGenPrefix const& prefix, IpGenAddr const& addr) const;  // null: it isn't published

  NeighborSets const sets_;
  Ptr<Routing::TrieGen const> const trie_;
};

// The manager of one address family, with its table of connected routes and its interfaces.
template <class Family> class StatusManager : public ArpStatusManagerBase {
 public:
  struct Inputs {
    ManagerInputs manager;
    ActiveManagerInputs active;
    NeighborSets sets;
    Ptr<typename Family::Routes const> connectedAndUnderRouteStatus;
    Ptr<Routing::TrieGen const> trie;  // of these routes
    Ptr<typename Family::IntfStatuses const> ipStatus;
    bool operator==(Inputs const&) const = default;
  } const in;
  explicit StatusManager(Inputs inputs);
  Quarm::Found routeHas(IpGenPrefix const& prefix) const override;
  Kuv::Optional<Intfs> buildRouteIntfSet(IpGenPrefix const& prefix) const override;

 private:
  bool ipIntfHas(IntfId intfId) const override { return Family::intfs(*in.ipStatus).has(intfId); }
};
using ArpStatusManager = StatusManager<Ipv4>;
using ArpIp6StatusManager = StatusManager<Ipv6>;

}  // namespace Arp
