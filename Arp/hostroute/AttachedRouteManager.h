// Publishes the host routes of one address family: a row for each neighbour, from which the rest of the switch routes.
//
// There are two kinds of rows. A neighbour's own route stands in its VRF, and follows the events of the neighbour
// managers. A copy stands in every other VRF into which the connected route above the neighbour is leaked; its row
// names the neighbour's VRF as its source. The concerns have a file each:
//
//   AttachedRouteManager.cpp   neighbours come and go; an interface wants host routes or not
//   LeakedRoutes.cpp           which copy is to stand, and what makes a route be looked at again
//   RouteReconcile.cpp         after a restart, what the last agent left is taken over or removed
//
// Where neighbours stand and routes lead, the manager asks the VRFs' connected routes, or all their routes
// (ArpAttachedRouteSm.h).
//
// A row's flag says that the host route is to be used as such: the interface asks for it, and the VRF has no other
// route to that address than the one below which the neighbour stands, which is not itself a host route. The rows stay
// when the manager ends: the neighbours live on.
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
  Ptr<KuvSharedMem::EntityManager const> shmemEm;  // says when refused rows are taken again; may be null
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
  void updateAttachedRoute(Key const& key);  // as a neighbour's own or as a copy, whichever it is
  void refreshAttachedRoutes();              // where an interface wants it otherwise now, or the row is lost
  KUV_CHILD(Kovkit::Task, refreshTask)
  // Whether the VRF has the neighbour below the prefix.
  virtual bool neighborHas(VrfId vrfId, IpGenPrefix const& prefix, IpGenAddr const& addr, IntfId intfId) const;

  // ---- LeakedRoutes.cpp
  void processLeakedEntryAdd(Key const& key);  // the one decision: writes the copy, or takes it out
  void processLeakedEntryDel(Key const& key);  // not the VRF's own route
  void reviewVrfPrefix(VrfId vrfId, IpGenPrefix const& lookupPrefix, IpGenPrefix const& containPrefix);
  KUV_MAP(VrfId, Ptr<Routing::TrieGen const>, vrfTrieSet)  // of the VRFs' connected routes
  KOVKIT_BACKLOG(AttachedRouteReviewKey, reviewRltv)
  KUV_ATTRIBUTE(U32, reviewsCount)
  KUV_CHILD(Kovkit::Task, reviewRltvTask)

  // ---- RouteReconcile.cpp
  void reconcileAttachedRoutes();
  void writeAgain();  // what the table has refused, or lost
  KUV_CHILD(Kovkit::Task, reconcileTask)

  KUV_ATTRIBUTE(bool, reviewForceYieldInTest)
  KUV_PART(RouteFiling, filing)
  KUV_CHILD(LeakIndex, leaks)

 protected:
  AttachedRouteInputs const common;
  Quarm::QuarmMap<Route>& rows() const { return common.attachRouteStatus->attachedRoute_; }
  void refreshLater(IntfId intfId);

  // ---- What a VRF's routes say. Without them nothing can be told of it.
  virtual bool hasRoutes(VrfId vrfId) const { return vrfTrieSetHas(vrfId); }
  virtual IpGenPrefix longestMatch(VrfId vrfId, IpGenAddr const& addr) const;
  // Whether the VRF's own route of the prefix leads to the neighbour.
  virtual Quarm::Found leadsTo(Key const& key, IpGenPrefix const& prefix) = 0;

  // ---- Where neighbours stand
  virtual IpGenPrefix neighborPrefix(Key const& key) const { return longestMatch(key.vrfId, key.addr); }
  // Those below the prefix whose addresses `within` contains.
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
  Kuv::Optional<Leaked> leakedRoute(Key const& key, Route const& standing);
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
  std::set<VrfId> judged_;         // whose rows the reconciliation passes over none of
};

// The manager of one family: its interfaces' settings, and the VRFs' tables of connected routes.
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
  std::set<IntfId> wasOff_;  // interfaces of which rows may say so
};
using AttachedRouteManager = AttachedRouteManagerOf<Ipv4>;
using AttachedRouteIp6Manager = AttachedRouteManagerOf<Ipv6>;

}  // namespace Arp
