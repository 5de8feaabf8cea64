// The active neighbour manager of one VRF and address family, by the FIB's own routes.
//
// A neighbour belongs to the longest valid route above its address, and is one on the interfaces out of which the vias
// of that route's FEC lead. What the FIB says of an address is one value (Adjacency), and one decision puts the address
// right on all its interfaces (settleAddress): first as configured, then as a next hop, then as learned. A neighbour
// that the kernel reports is decided at once, by the same rule:
//
//   configured  permanent where a via leads straight to it; below a host route also where there is a gateway
//   next hop    monitored where its client says, otherwise where the vias lead                         (Nexthops.cpp)
//   learned     published when a via needs it, otherwise deleted from the kernel
//
// Nobody stands on an address of the switch itself, be it its own (a receive route) or a virtual one, and no neighbour
// beyond a tunnel. A host route through a tunnel says nothing of where the host is, so the route above it counts.
//
// Routes and FECs stand in two tables that are never in step. While the FEC of a route is missing, or one of both
// cannot be read, what stands there stays, and what is new waits.
//
// Whom a change of a route or a FEC concerns is kept in Adjacencies.cpp. They are only put into the backlog of
// addresses to be settled.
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
  Ptr<Quarm::FibGen::ForwardingStatus const> perVrfForwardingStatus;  // to be watched; null: handleFec is called
  Ptr<VrfAddrSet> neighborsPerPrefix;                                 // the VRF's; it outlives the manager
  Ptr<AllFecsVrfList> allFecsVrfList;                                 // of the family
  Ptr<VirtualIpAsReceiveRoute const> virtualIpAsReceiveRoute;
  Ptr<VrfAggNexthopRequest const> vrfAggNexthopRequest;     // what clients ask for
  Ptr<ClientNexthop> clientNexthopStatus;                   // what has been taken on, by client
  Ptr<ClientNexthopAgg> clientNexthopAgg;                   // and by next hop
  Ptr<MonitoredNexthop::Input::Status> nhAggOpIntfIdInput;  // what is to be monitored
  bool operator==(AdjacencyInputs const&) const = default;
};

// Where an address stands: below its route, and which FECs can change that.
struct Place {
  IpGenPrefix prefix;  // default: no route
  FecId fecId;
  FecId tunnelFecId;  // of its own host route, when that leads through a tunnel
  KUV_VALUE(Place, prefix, fecId, tunnelFecId)
};

// What the FIB says of an address.
struct Adjacency {
  enum class State : U8 {
    none,      // no route
    refused,   // it is the switch's own
    waiting,   // for the FEC of its route
    resolved,  // the vias are known
  } state{};
  Place place;
  U8 preference = 0;  // of the route
  std::vector<Fec::Via> vias;
  bool throughTunnel = false;
};

struct PrefixList : Kuv::Entity {  // the prefixes whose neighbours depend on a FEC
  KUV_KEY(FecId, fecId)
  KUV_MAP(IpGenPrefix, U32, prefix)  // how many addresses stand or wait there
  KUV_SET(IntfId, intf)              // of its vias; of a FEC that is missing, those it had
};

class ArpManagerBase : public ArpActiveManager {
 public:
  ArpManagerBase(ManagerInputs manager, ActiveManagerInputs active, AdjacencyInputs fib, AddressFamily af,
                 char const* name);
  virtual Adjacency adjacencyOf(IpGenAddr const& addr) const = 0;
  IpGenPrefix getLongestMatch(IpGenAddr const& addr) const override;
  bool mayStandOn(IpGenAddr const& addr, IntfId intfId) const override;
  void settleAddress(IpGenAddr const& addr) override;
  bool processKniEntryAdd(IpGenAddr const& addr, IntfId intfId) override;
  void handleFibReadyVrf() override;

  // ---- Adjacencies.cpp
  void handleRoute(IpGenPrefix const& prefix);  // added, changed or removed
  void handleFec(FecId const& fecId);
  KUV_CHILDREN(FecId, PrefixList, adjacencyToPrefix)
  KUV_MAP(IpGenAddr, Place, place)  // of everybody who stands or waits, be it without a route
  struct Dependent {
    FecId fecId;
    IpGenPrefix next;  // the first of its prefixes that has not been looked at
    KUV_VALUE(Dependent, fecId, next)
  };
  KOVKIT_BACKLOG(Dependent, changedFec)
  KOVKIT_BACKLOG(IpGenAddr, newlyVirtual)  // whose learned neighbours are to leave the kernel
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
  Kovkit::Passes nexthops_;  // over those that there are when the manager begins
  void handleDestruction() override;
  void handleVirtualIp(IpGenAddr const& addr, bool wasVirtual, bool isVirtual);
  virtual bool isVirtual(IpGenAddr const& addr) const = 0;
  void followClientNexthops();
  // Whether the route needs a learned neighbour.
  virtual bool isArpEntryRequired(IpGenAddr const& addr, IntfId intfId, Adjacency const& at) const = 0;
  // The FIB names it as a next hop on an interface without address of its own, but the route has no such via.
  virtual bool isArpForUnnumberedNexthopButMissingVia(IpGenAddr const& addr, IntfId intfId,
                                                      Adjacency const& at) const = 0;

 private:
  enum class Verdict { stands, waits, refused };
  Verdict verdict(IpGenAddr const& addr, IntfId intfId, Adjacency const& at) const;
  bool mayStandOn(IpGenAddr const& addr, IntfId intfId, Adjacency const& at) const;
  void settleConfigured(IpGenAddr const& addr, Adjacency const& at);
  void settleNexthop(IpGenAddr const& addr, Adjacency const& at);
  bool publish(IpGenAddr const& addr, IntfId intfId, Adjacency const& at);
  void refuse(IpGenAddr const& addr, IntfId intfId);
  void resolveOnOthers(IpGenAddr const& addr, Adjacency const& at);
  void handleWithdrawn(IpGenAddr const& addr, IntfId intfId) override;
  bool refusedEndsFirst() const override { return true; }
  bool learnedLinkLocalWaits() const override { return false; }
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
  void follow(Place const& place, IpGenAddr const& addr, int by);
  void dependsOn(FecId const& fecId, IpGenPrefix const& prefix, int by);
  void maybeAddOrDeleteFecVrfList(FecId const& fecId);

 public:  // Examined.cpp: for whoever examines a running manager. The agent does without.
  FecId prefixToAdjacency(IpGenPrefix const& prefix) const;  // on which the neighbours below a prefix depend
  // Who waits for a FEC depends on one that the FIB does not have.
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

// The manager of one family: its route table, and its virtual addresses.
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

 public:  // For whoever examines a running manager, which looks into the tables itself.
  RouteInfoOf<P> getRouteAndFecInfo(IpGenPrefix const& prefix) const;
  KUV_MAP(P, typename RoutesOf<P>::Route, prefixToRoute, .key)
};
using ArpManager = AdjacencyManager<Ipv4>;
using ArpIp6Manager = AdjacencyManager<Ipv6>;

}  // namespace Arp
