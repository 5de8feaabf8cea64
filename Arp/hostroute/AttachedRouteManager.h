// Publishes the host routes of one address family: a table with a row for each neighbour, which the rest of the switch
// uses for routing.
//
// There are two kinds of rows. A neighbour's own host route is in the neighbour's VRF. It is added and deleted when the
// neighbour managers send a notification. If the connected route that covers the neighbour is leaked into other VRFs,
// each of these VRFs has a copy of the host route. The copy names the neighbour's VRF as its source. Each subject has
// its own file:
//
//   AttachedRouteManager.cpp   the neighbours' own host routes, and the interfaces' settings
//   LeakedRoutes.cpp           decides which copies exist, and when they are checked again
//   RouteReconcile.cpp         takes over or removes the rows that the last agent has left
//
// This manager looks up the routes of neighbours in the VRFs' connected routes. The derived class in
// ArpAttachedRouteSm.h uses all routes of the FIB instead.
//
// The flag isHostRoute of a row says whether the switch uses the row as a host route. It is set if the interface's
// setting allows this, and if the route under which the neighbour is filed is the VRF's most specific one for the
// address, and isn't a host route itself. (Neighbours that need no route are an exception, see
// maybeUpdateAttachedRouteNoFib.) The rows stay when the manager ends, because the neighbours stay, too.
#pragma once

#include <functional>

#include "Arp/hostroute/LeakIndex.h"
#include "Arp/hostroute/RouteFiling.h"
#include "Arp/view/ArpReviewed.h"
#include "Arp/view/AttachedHost.h"
#include "Arp/view/Family.h"
#include "Arp/view/PrefixAddrSet.h"
#include "Kovkit/Passes.h"
#include "Quarm/SharedMem.h"

namespace Arp {

struct AttachedRouteInputs {
  Ptr<AllVrfsPrefixSet const> dynamicNeighborsPerVrf;  // published neighbours that need a route
  Ptr<DispatchAttachedHost const> attachedHostAddDispatcher, attachedHostDelDispatcher;
  Ptr<Kovkit::TaskScheduler> scheduler;
  Ptr<Vrf::VrfIdMap::Status const> vrfIdMap;
  Ptr<ArpReviewedStatus const> arpReviewedStatus;
  Ptr<Routing::ConnectedRouteLeakStatus const> connRouteLeakStatus;
  Ptr<Routing::AttachedRouteStatus> attachRouteStatus;
  Ptr<KuvSharedMem::EntityManager const> shmemEm;  // signals when refused rows can be written again; may be null
  bool operator==(AttachedRouteInputs const&) const = default;
};

class AttachedRouteManagerBase : public Kuv::StateMachine {
 public:
  using Route = Routing::AttachedRoute;
  using Key = Routing::AttachedRouteKey;
  AttachedRouteManagerBase(AttachedRouteInputs inputs, AddressFamily af);
  AddressFamily managerAf() const { return af_; }
  virtual bool getAttachedRoutesFlag(IntfId intfId) const = 0;  // the interface's setting

  // ---- AttachedRouteManager.cpp
  void handleAttachedRouteAdd(AttachedHost const& host);
  void handleAttachedRouteDel(AttachedHost const& host);
  void updateAttachedRoute(Key const& key);  // a neighbour's own host route or a copy
  void refreshAttachedRoutes();              // after a changed interface setting, or when rows were lost
  KUV_CHILD(Kovkit::Task, refreshTask)
  // Whether this neighbour of the VRF is filed under the prefix.
  virtual bool neighborHas(VrfId vrfId, IpGenPrefix const& prefix, IpGenAddr const& addr, IntfId intfId) const;

  // ---- LeakedRoutes.cpp
  void processLeakedEntryAdd(Key const& key);  // writes the copy if it should exist, otherwise deletes it
  void processLeakedEntryDel(Key const& key);  // deletes a copy, but not the VRF's own host route
  void reviewVrfPrefix(VrfId vrfId, IpGenPrefix const& lookupPrefix, IpGenPrefix const& containPrefix);
  KUV_MAP(VrfId, Ptr<Routing::TrieGen const>, vrfTrieSet)  // of the VRFs' connected routes
  KOVKIT_BACKLOG(AttachedRouteReviewKey, reviewRltv)
  KUV_ATTRIBUTE(U32, reviewsCount)
  KUV_CHILD(Kovkit::Task, reviewRltvTask)

  // ---- RouteReconcile.cpp
  void reconcileAttachedRoutes();
  // Writes the filed host routes that the table has refused or lost. Active neighbour managers report the others again.
  void writeAgain();
  KUV_CHILD(Kovkit::Task, reconcileTask)

  KUV_ATTRIBUTE(bool, reviewForceYieldInTest)
  KUV_PART(RouteFiling, filing)
  KUV_CHILD(LeakIndex, leaks)

 protected:
  AttachedRouteInputs const common;
  Quarm::QuarmMap<Route>& rows() const { return common.attachRouteStatus->attachedRoute_; }
  void refreshLater(IntfId intfId);

  // ---- The routes of a VRF. hasRoutes returns false while they aren't known.
  virtual bool hasRoutes(VrfId vrfId) const { return vrfTrieSetHas(vrfId); }
  virtual IpGenPrefix longestMatch(VrfId vrfId, IpGenAddr const& addr) const;
  // Whether the VRF's own route of the prefix leads to the neighbour.
  virtual Quarm::Found leadsTo(Key const& key, IpGenPrefix const& prefix) = 0;

  // ---- The routes under which neighbours are filed
  virtual IpGenPrefix neighborPrefix(Key const& key) const { return longestMatch(key.vrfId, key.addr); }
  // Calls use for each neighbour that is filed under the prefix and has an address in `within`.
  using UseNeighbor = std::function<void(IpGenAddr const&, IntfId)>;
  virtual void eachNeighbor(VrfId vrfId, IpGenPrefix const& prefix, IpGenPrefix const& within,
                            UseNeighbor const& use) const;

 private:
  void maybeUpdateAttachedRouteNoFib(IpGenAddr const& addr, IntfId intfId, VrfId vrfId, bool isAdd);
  void ownRouteDel(Key const& key);
  void maybeAddAttachedRoute(IpGenPrefix const& prefix, Route const& route);
  void processAttachedRouteDel(Key const& key);
  void addOrUpdateAttachedRoute(Route const& route);
  bool isHostRoute(Key const& key, IpGenPrefix const& prefix) const;
  void refresh(Route const& route);

  struct Leaked {
    IpGenPrefix prefix;
    Route route;
  };
  Kuv::Optional<Leaked> leakedRoute(Key const& key, Route const& existing);
  Quarm::Found mayLeak(Routing::RouteLeakedToVrf const& leak, Key const& key);
  void maybeLeakFromEntry(Key const& key);
  void handleConnRouteLeak(Routing::DestVrfPrefix const& key);
  void handleVrfTrie(VrfId vrfId, Ptr<Routing::TrieGen const> const& old);
  void handleTrie(VrfId vrfId, IpGenPrefix const& changed);
  void review(Key const& key, IpGenPrefix const& prefix, VrfId source);
  void handleRltv();

  void reconcile(Route const& route);
  bool isReviewed(VrfId vrfId) const;
  std::set<VrfId> reviewedVrfs() const;

  AddressFamily const af_;
  Kovkit::Passes refreshed_, reconciled_;
  std::set<IntfId> changedIntfs_;  // since the last pass over their rows began
  std::set<VrfId> checkable_;      // VRFs of which the current reconciliation can check all rows
};

// The manager of one address family, with the parts that depend on it: the interfaces' settings and the VRFs' connected
// routes.
template <class Family> class AttachedRouteManagerOf : public AttachedRouteManagerBase {
 public:
  struct Inputs {
    AttachedRouteInputs common;
    Ptr<typename Family::AllIntfStatuses const> ipStatus;
    bool operator==(Inputs const&) const = default;
  } const in;
  explicit AttachedRouteManagerOf(Inputs inputs);
  bool getAttachedRoutesFlag(IntfId intfId) const override;
  Quarm::Found routeIntfHas(VrfId vrfId, IpGenPrefix const& prefix, IntfId intfId) const;
  KUV_MAP(VrfId, Ptr<typename Family::Routes const>, routeStatusPerVrf)

 private:
  using IntfStatus = typename Family::IntfStatus;
  Quarm::Found leadsTo(Key const& key, IpGenPrefix const& prefix) override {
    return routeIntfHas(key.vrfId, prefix, key.intfId);
  }
  void follow(IntfId intfId);
  void handleIpIntfAttachedRoutes(IntfId intfId);
  std::set<IntfId> wasOff_;  // interfaces that may have rows from a time when their setting was off
};
using AttachedRouteManager = AttachedRouteManagerOf<Ipv4>;
using AttachedRouteIp6Manager = AttachedRouteManagerOf<Ipv6>;

}  // namespace Arp
