// The neighbour engine that uses all routes of the FIB: the active manager of one VRF and address family.
//
// A neighbour belongs to the most specific valid route that covers its address, and is valid on the interfaces of the
// route's vias, which are listed in the route's FEC. adjacencyOf looks all this up and returns it as one value, an
// Adjacency. With it, settleAddress updates an address on all its interfaces. An address can have three roles, which
// are handled in this order:
//
//   configured  installed as permanent where a via leads to the address without a gateway; under a host route, also
//               where there is a gateway
//   next hop    monitored on the interface that the client names, otherwise on those of the vias (Nexthops.cpp)
//   learned     published if a via needs it, otherwise deleted from the kernel
//
// The same rules apply to a neighbour that the kernel reports, which is handled immediately.
//
// An address of the switch itself is never a neighbour, whether it is an interface's own (a receive route) or a virtual
// one. Neither is an address behind a tunnel. A host route through a tunnel doesn't say where the host is, so its
// parent route is used instead.
//
// Routes and FECs are in two tables, which don't change at the same moment. While a route's FEC is missing, or one of
// the two can't be read, existing neighbours stay as they are and new ones wait.
//
// When a route or a FEC changes, Adjacencies.cpp finds the affected addresses and adds them to the backlog.
#pragma once

#include "Arp/manager/ArpActiveManager.h"
#include "Arp/view/AddrSet.h"
#include "Arp/view/ClientNexthop.h"
#include "Arp/view/RouteInfo.h"
#include "Kovkit/Passes.h"
#include "Model/ArpConfig.h"

namespace Arp {
using Quarm::Fib::FecId;

struct AdjacencyInputs {
  Ptr<Quarm::FibGen::ForwardingStatus const> forwardingStatus;        // where FECs are looked up
  Ptr<Quarm::FibGen::ForwardingStatus const> perVrfForwardingStatus;  // watched; null: VrfRootSm calls handleFec
  Ptr<VrfAddrSet> neighborsPerPrefix;                                 // the VRF's; it outlives the manager
  Ptr<AllFecsVrfList> allFecsVrfList;                                 // of the family
  Ptr<VirtualIpAsReceiveRoute const> virtualIpAsReceiveRoute;
  Ptr<VrfAggNexthopRequest const> vrfAggNexthopRequest;     // the requests of all clients
  Ptr<ClientNexthop> clientNexthopStatus;                   // accepted requests, by client
  Ptr<ClientNexthopAgg> clientNexthopAgg;                   // the same by next hop
  Ptr<MonitoredNexthop::Input::Status> nhAggOpIntfIdInput;  // next hops to be monitored
  bool operator==(AdjacencyInputs const&) const = default;
};

// The route under which an address is filed, and the FECs that can change this.
struct Place {
  IpGenPrefix prefix;  // default value: no route
  FecId fecId;
  FecId tunnelFecId;  // of its own host route, if that leads through a tunnel
  KUV_VALUE(Place, prefix, fecId, tunnelFecId)
};

// The result of looking an address up in the FIB.
struct Adjacency {
  enum class State : U8 {
    none,      // no route
    refused,   // the address belongs to the switch itself
    waiting,   // its route or FEC isn't there yet, or can't be read
    resolved,  // the vias are known
  } state{};
  Place place;
  U8 preference = 0;  // of the route
  std::vector<Fec::Via> vias;
  bool throughTunnel = false;
};

struct PrefixList : Kuv::Entity {  // the prefixes whose neighbours depend on a FEC
  KUV_KEY(FecId, fecId)
  KUV_MAP(IpGenPrefix, U32, prefix)  // number of addresses there that depend on the FEC
  KUV_SET(IntfId, intf)              // of its vias; kept when the FEC is gone
};

class ArpManagerBase : public ArpActiveManager {
 public:
  ArpManagerBase(ManagerInputs manager, ActiveManagerInputs active, AdjacencyInputs fib, AddressFamily af,
                 char const* name);
  virtual Adjacency adjacencyOf(IpGenAddr const& addr) const = 0;
  IpGenPrefix getLongestMatch(IpGenAddr const& addr) const override;
  bool isAllowedOn(IpGenAddr const& addr, IntfId intfId) const override;
  void settleAddress(IpGenAddr const& addr) override;
  bool processKniEntryAdd(IpGenAddr const& addr, IntfId intfId) override;
  void handleFibReadyVrf() override;

  // ---- Adjacencies.cpp
  void handleRoute(IpGenPrefix const& prefix);  // added, changed or removed
  void handleFec(FecId const& fecId);
  KUV_CHILDREN(FecId, PrefixList, adjacencyToPrefix)
  KUV_MAP(IpGenAddr, Place, place)  // published, configured, requested or pending addresses, also without a route
  struct Dependent {
    FecId fecId;
    IpGenPrefix next;  // the first of its prefixes that isn't handled yet
    KUV_VALUE(Dependent, fecId, next)
  };
  KOVKIT_BACKLOG(Dependent, changedFec)
  KOVKIT_BACKLOG(IpGenAddr, newlyVirtual)  // their learned neighbours are deleted from the kernel
  bool isSettled() const override {
    return ArpActiveManager::isSettled() && nexthops_.empty() && changedFecSize() + newlyVirtualSize() == 0;
  }

  // ---- Nexthops.cpp
  void handleClientNexthopCommon(ClientNexthopKey const& key);
  void doUpdateClientNexthop(bool add, IpGenAddr const& addr, IntfId intfId, String const& client);
  void doUpdateFibNexthop(bool add, IpGenAddr const& addr, IntfId intfId) {
    doUpdateClientNexthop(add, addr, intfId, "Fib");
  }

 protected:
  AdjacencyInputs const fib;
  Kovkit::Passes nexthops_;  // over the next hops that exist when the manager starts
  void handleDestruction() override;
  void handleVirtualIp(IpGenAddr const& addr, bool wasVirtual, bool isVirtual);
  virtual bool isVirtual(IpGenAddr const& addr) const = 0;
  void followClientNexthops();
  // Whether the route needs a learned neighbour.
  virtual bool isArpEntryRequired(IpGenAddr const& addr, IntfId intfId, Adjacency const& at) const = 0;
  // Whether the FIB lists the address as a next hop, and the interface is unnumbered (without an address of its own),
  // but the route has no via with this next hop and interface.
  virtual bool isArpForUnnumberedNexthopButMissingVia(IpGenAddr const& addr, IntfId intfId,
                                                      Adjacency const& at) const = 0;

 private:
  enum class Verdict { valid, waits, refused };
  Verdict verdict(IpGenAddr const& addr, IntfId intfId, Adjacency const& at) const;
  bool isAllowedOn(IpGenAddr const& addr, IntfId intfId, Adjacency const& at) const;
  void settleConfigured(IpGenAddr const& addr, Adjacency const& at);
  void settleNexthop(IpGenAddr const& addr, Adjacency const& at);
  bool publish(IpGenAddr const& addr, IntfId intfId, Adjacency const& at);
  void refuse(IpGenAddr const& addr, IntfId intfId);
  void resolveOnOthers(IpGenAddr const& addr, Adjacency const& at);
  void handleWithdrawn(IpGenAddr const& addr, IntfId intfId) override;
  bool refusedEndsFirst() const override { return true; }
  bool learnedLinkLocalNeedsIntf() const override { return false; }
  IpGenPrefix attachedPrefix(IpGenAddr const& addr, IntfId intfId) const override;

  void takeUpPublished();
  void file(IpGenAddr const& addr, Place now, Intfs const& published);
  Intfs publishedIntfs(IpGenAddr const& addr) const;
  bool isNexthopOfRoute(IpGenAddr const& addr) const;
  template <class F> void eachEntry(IpGenPrefix const& route, IpGenAddr const& addr, F use) const;
  void settleChanges() override;
  void settleSomeOf(Dependent const& dependent);
  void deleteLearned(IpGenAddr const& addr);
  void settleSomeBelow(Below const& below) override;
  void getIntfsForPrefixList(PrefixList& list) const;
  void countDependencies(Place const& place, IpGenAddr const& addr, int by);
  void countDependency(FecId const& fecId, IpGenPrefix const& prefix, int by);
  void maybeAddOrDeleteFecVrfList(FecId const& fecId);

 public:  // Examined.cpp: for tests and tools that inspect a running manager. The agent doesn't use it.
  FecId prefixToAdjacency(IpGenPrefix const& prefix) const;  // on which the neighbours under a prefix depend
  // "Pending" are the prefixes and addresses that depend on a FEC that is missing in the FIB.
  Ptr<PrefixList const> pendingPrefixesForFec(FecId const& fecId) const;
  FecId pendingPrefixToFec(IpGenPrefix const& prefix) const;
  std::vector<IpGenAddr> pendingIpsForFec(FecId const& fecId) const;
  Ptr<AddrSet> pendingStaticIpsForPrefix(IpGenPrefix const& prefix) const;
  void handleGenRoute(IpGenPrefix const& prefix);
  void updateEntryForPrefix(IpGenPrefix const& prefix);
  void processDeletedInputConfigEntry(InputConfigKey const& key);
  void maybeAddStaticNeighbor(IpGenAddr const& addr, IntfId intfId);
  bool shouldKeepOnInterface(IpGenAddr const& addr, IntfId intfId) const;
  IntfId clientNexthop(ClientNexthopKey const& key) const;
  KUV_ATTRIBUTE(bool, standby)
  KUV_ATTRIBUTE(U32, pendingAttempt)
  KUV_ATTRIBUTE(U32, pendingAttempts, 3)
  KUV_ATTRIBUTE(Kuv::Seconds, pendingDelay, 5)
};

// The manager of one address family, with its route table and its virtual addresses.
template <class Family> class AdjacencyManager : public ArpManagerBase {
  using P = typename Family::OwnPrefix;
  using Routes = typename RoutesOf<P>::Status;
  using Trie = typename RoutesOf<P>::Trie;

 public:
  struct Inputs {
    ManagerInputs manager;
    ActiveManagerInputs active;
    AdjacencyInputs fib;
    Ptr<Routes const> routeStatus;
    Ptr<Trie const> trie;  // of these routes
    Ptr<typename Family::IntfStatuses const> ipStatus;
    Ptr<typename Family::VirtualIps const> virtualIps;
    bool operator==(Inputs const&) const = default;
  } const in;
  explicit AdjacencyManager(Inputs inputs);
  Adjacency adjacencyOf(IpGenAddr const& addr) const override;
  void handleFibNexthop(IpGenAddr const& addr);

 private:
  bool ipIntfHas(IntfId intfId) const override { return Family::intfs(*in.ipStatus).has(intfId); }
  bool isArpEntryRequired(IpGenAddr const& addr, IntfId intfId, Adjacency const& at) const override;
  bool isArpForUnnumberedNexthopButMissingVia(IpGenAddr const& addr, IntfId intfId, Adjacency const& at) const override;
  Adjacency byRoutes(IpGenAddr const& addr) const;
  void followVirtualIps();
  bool isVirtual(IpGenAddr const& addr) const override;
  void handleVirtualIpAsReceiveRoute();

 public:  // For tests and tools that inspect a running manager. The manager reads the tables directly.
  RouteInfoOf<P> getRouteAndFecInfo(IpGenPrefix const& prefix) const;
  KUV_MAP(P, typename RoutesOf<P>::Route, prefixToRoute, .key)
};
using ArpManager = AdjacencyManager<Ipv4>;
using ArpIp6Manager = AdjacencyManager<Ipv6>;

}  // namespace Arp
