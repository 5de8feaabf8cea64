// Declares the tables of host routes and connected routes, the tries that look up routes, and state machines that
// derive other data from routes.
//
// A trie finds the most specific route that covers a prefix. The lookup cuts the prefix to each length that routes
// have, the longest first, and checks whether there is such a route. In practice, routes have only a few different
// lengths. If no route covers the prefix, the lookup returns the family's null prefix, which callers ignore. Each
// added, changed or removed route is announced as changedRoute. There are two kinds of tries:
//
//   for connected routes  There are few, so the trie has a copy of them. It handles one route after the other: it
//                         updates its copy, and then notifies its watchers.
//   for the FIB           There may be a million routes, so the trie has no copy, but looks for routes in the FIB's
//                         table. So it is complete at once, always agrees with the table, and takes no memory. It may
//                         find a route before its watchers are notified of it. If a route can't be read, because the
//                         table is damaged, the trie treats it as existing.
//
// In a TrieGen, the default prefix is always present, even without a default route. So an address that no route covers
// matches 0.0.0.0/0 or ::/0, and neighbours without a route are filed there until they get one.
//
// A Builder copies every row of its table to a trie, whatever the route's type. It is ready when its constructor
// returns, even if the table is empty or missing.
#pragma once

#include <map>
#include <set>
#include <source_location>

#include "Kovkit/Passes.h"
#include "Kuv/Loop.h"
#include "Kuv/StateMachine.h"
#include "Model/Fib.h"
#include "Model/Vrf.h"

namespace Routing {
using namespace Model;

struct AttachedRouteKey {
  VrfId vrfId;
  IpGenAddr addr;
  IntfId intfId;
  KUV_VALUE(AttachedRouteKey, vrfId, addr, intfId)
};

struct AttachedRoute {
  AttachedRouteKey key;
  VrfId sourceVrfId;
  bool isHostRoute = false;
  KUV_VALUE(AttachedRoute, key, sourceVrfId, isHostRoute)
};

// Written by AttachedRouteManager and the classes derived from it
struct AttachedRouteStatus : Quarm::Table {
  using Table::Table;
  QUARM_ROWS(AttachedRoute, attachedRoute)
};

// Connected routes that are leaked to another VRF.
struct DestVrfPrefix {
  VrfId vrfId;
  IpGenPrefix prefix;
  KUV_VALUE(DestVrfPrefix, vrfId, prefix)
};

struct SourceVrfPrefix {
  VrfId vrfId;
  IpGenPrefix prefix;
  KUV_VALUE(SourceVrfPrefix, vrfId, prefix)
};

struct RouteLeakedToVrf {
  DestVrfPrefix destVrfPrefix;
  VrfId sourceVrfId;
  KUV_VALUE(RouteLeakedToVrf, destVrfPrefix, sourceVrfId)
};

// Written by clients
struct ConnectedRouteLeakStatus : Quarm::Table {
  using Table::Table;
  QUARM_ROWS(RouteLeakedToVrf, routeLeakedToVrf)
};

struct RouteLeakedFromVrf : Kuv::Entity {
  KUV_KEY(SourceVrfPrefix, sourceVrfPrefix)
  KUV_SET(VrfId, destVrfId)
};

struct ConnectedRouteLeakLocalStatus : Kuv::Entity {
  KUV_CHILDREN(SourceVrfPrefix, RouteLeakedFromVrf, routeLeakedFromVrf)
};

// Created by LeakIndex, one for each address family
class ConnectedRouteLeakSourceVrfSm : public Kuv::StateMachine {
 public:
  struct Inputs {
    Ptr<ConnectedRouteLeakStatus const> leakStatus;
    Ptr<ConnectedRouteLeakLocalStatus> localStatus;
    bool operator==(Inputs const&) const = default;
  } in;
  explicit ConnectedRouteLeakSourceVrfSm(Inputs inputs);

 private:
  void handleRoute(DestVrfPrefix const& key);
  std::map<DestVrfPrefix, VrfId> source_;
};

template <class P> class PrefixTrie : public Kuv::Entity {  // P: Prefix or Ip6Prefix
 public:
  KUV_NAMED(PrefixTrie)
  P longestMatch(P const& prefix) const;  // the most specific route that covers it, or is equal to it
  P findParent(P const& prefix) const;    // the next less specific route; prefix itself needn't be a route
  P changedRoute() const { return changedRoute_; }
  Kuv::Signal<P const&> const& changedRouteChanged() const { return changed_; }
  void routeIs(P const& prefix);  // added, or changed in any way
  void routeDel(P const& prefix);
  void routeDelAll();
  void permanentIs(P const& prefix);  // present even without a route

  // For routes that stay in their table. Lookups try every prefix length until lengthsAreKnown is called, and while
  // notices of the table are outstanding, because a new route may have a length that no other route has.
  using Has = std::function<bool(P const&)>;
  void tableIs(Has table, std::function<bool()> allDelivered);
  void tableChanged(P const& route);
  void lengthIs(int len) { ++lengths_[len]; }
  void lengthsAreKnown() { lengthsAreKnown_ = true; }

 private:
  P upTo(int len, P const& prefix) const;  // the most specific route that covers it and isn't longer than len
  void notify(P const& prefix);
  static P null() { return P({}, P::noRoute); }

  Has table_;
  std::function<bool()> allDelivered_;
  bool lengthsAreKnown_ = false;
  std::set<P> routes_;                                  // unused if there is a table
  std::map<int, std::size_t, std::greater<>> lengths_;  // number of routes by length; too high with a table
  P permanent_ = null(), changedRoute_ = null();
  Kuv::Signal<P const&> const changed_;
};

extern template class PrefixTrie<Prefix>;
extern template class PrefixTrie<Ip6Prefix>;

// Written by TrieBuilder
using Trie = PrefixTrie<Prefix>;

// Written by connected-route builders
class TrieGen : public Kuv::Entity {
 public:
  struct Inputs {
    String name;
    AddressFamily af;
    bool operator==(Inputs const&) const = default;
  } in;
  explicit TrieGen(Inputs inputs);
  KUV_CHILD(Trie, trie)  // IPv4; proxy ARP uses it directly
  KUV_CHILD(PrefixTrie<Ip6Prefix>, trie6)
  IpGenPrefix longestMatch(IpGenPrefix const& prefix) const;
  IpGenPrefix findParent(IpGenPrefix const& prefix) const;
  IpGenPrefix changedRoute() const;
  Kuv::Signal<IpGenPrefix const&> const& changedRouteChanged() const { return changed_; }
  void routeIs(IpGenPrefix const& prefix);
  void routeDel(IpGenPrefix const& prefix);
  void routeDelAll();

 private:
  template <class F> auto on(IpGenPrefix const& prefix, F use) const;
  Kuv::Signal<IpGenPrefix const&> const changed_;
  Kuv::Watch watch_;  // watches the family's trie
};

struct BuilderState : Kuv::Entity {
  KUV_ATTRIBUTE(bool, ready)
};
namespace KovexCode::ConnectedAndUnderRouteTrieBuilder {
using OutputState = BuilderState;
}
namespace KovexCode::ConnectedAndUnderRouteTrieBuilder6 {
using OutputState = BuilderState;
}

// Created by VrfRoot
template <class Status, class Trie> class Builder : public Kuv::StateMachine {
 public:
  struct Inputs {
    Ptr<Status const> status;
    Ptr<Trie> trie;
    bool operator==(Inputs const&) const = default;
  } in;
  explicit Builder(Inputs inputs);
  KUV_CHILD(BuilderState, outputState)  // read by TrieContext
};

// Lets a trie look up routes in the FIB's table. Reads the table once, in slices, to find out which lengths its routes
// have.
template <class Status, class Trie> class FibBuilder : public Kuv::StateMachine {
 public:
  struct Inputs {
    Ptr<Status const> status;
    Ptr<Trie> trie;
    bool operator==(Inputs const&) const = default;
  } in;
  explicit FibBuilder(Inputs inputs);

 private:
  Kovkit::Run run_;
  Kovkit::Passes passes_;
};

using TrieBuilder = FibBuilder<Quarm::Fib::RouteStatus, Trie>;
using ConnectedAndUnderRouteTrieBuilder = Builder<Quarm::Fib::ConnectedAndUnderRouteStatus, TrieGen>;
using ConnectedAndUnderRouteTrieBuilder6 = Builder<Quarm::Fib6::ConnectedAndUnderRouteStatus, TrieGen>;
extern template class FibBuilder<Quarm::Fib::RouteStatus, Trie>;
extern template class FibBuilder<Quarm::Fib6::RouteStatus, PrefixTrie<Ip6Prefix>>;
extern template class Builder<Quarm::Fib::ConnectedAndUnderRouteStatus, TrieGen>;
extern template class Builder<Quarm::Fib6::ConnectedAndUnderRouteStatus, TrieGen>;

KUV_NUMBER(RoutePreference, U8);  // lower values are preferred

enum RoutePriority : U8 { routePriorityUnspecified, routePriorityLow, routePriorityMedium, routePriorityHigh };

// Written by the file
struct VrfPrioritizationConfigAll : Kuv::Entity {
  KUV_MAP(VrfName, RoutePriority, vrfPriority)
};

namespace General {
using namespace Model;

// Written by the file
struct Config : Kuv::Entity {
  KUV_ATTRIBUTE(VrfName, trackedVrf)
  KUV_ATTRIBUTE(IpGenPrefix, trackedPrefix)
};

// Created by VrfRootSm
class RouteTrackStatusSm : public Kuv::StateMachine {
 public:
  struct Inputs {
    Ptr<Config const> config;
    Ptr<Vrf::VrfIdMap::NameToIdMap const> nameToIdMap;
    bool operator==(Inputs const&) const = default;
  } in;
  explicit RouteTrackStatusSm(Inputs inputs);

 private:
  void handleDestruction() override;
  void follow();
};

struct RouteVrfProtoPriority {
  RoutePriority value{};
  RoutePriority priority() const { return value; }
  KUV_VALUE(RouteVrfProtoPriority, value)
};

struct VrfRoutePrioStatus : Kuv::Entity {
  KUV_KEY(VrfId, vrfId)
  KUV_ATTRIBUTE(RouteVrfProtoPriority, priority)
};

struct VrfRoutePrioStatusAll : Kuv::Entity {
  KUV_NAMED(VrfRoutePrioStatusAll)
  KUV_CHILDREN(VrfId, VrfRoutePrioStatus, vrfRoutePrioStatus)
};

// Created by RouteSummarySm
class VrfRoutePrioStatusSm : public Kuv::StateMachine {
 public:
  struct Inputs {
    Ptr<VrfPrioritizationConfigAll const> config;
    Ptr<Vrf::VrfIdMap::Status const> vrfIdMap;
    Ptr<VrfRoutePrioStatusAll> status;
    bool operator==(Inputs const&) const = default;
  } in;
  explicit VrfRoutePrioStatusSm(Inputs inputs);

 private:
  void handleVrf(VrfId vrfId);
  std::map<VrfName, VrfId> idOf_;  // finds the VRF when a name's priority changes; may be out of date
};

}  // namespace General

struct RouteTrackControl {
  VrfId vrfId;
  IpGenPrefix prefix;
  U32 epoch = 0;                   // counts how often tracking was started
  Kuv::Seconds since = 0;          // when tracking was started
  U64 getContextForTrace() const;  // nanoseconds since then
};

extern RouteTrackControl routeTrackControlAnchor;
extern RouteTrackControl const* routeTrackControl;  // null: off
// Traces the event if it concerns the tracked host. Called just before the table changes.
void routeTrack(AttachedRouteKey const& key, char const* event,
                std::source_location where = std::source_location::current());

// Written by RouteSummarySm
namespace RouteSummary {
using namespace Model;

KUV_NUMBER(V4RouteType, U8);  // 5: attached
KUV_NUMBER(V6RouteType, U8);  // 3: attached
KUV_NUMBER(MaskLen, U8);

struct PriorityCount {
  U32 unspecified = 0, low = 0, medium = 0, high = 0;
  U32 counterInc(RoutePriority priority, U32 by) { return of(priority) += by; }
  U32 counterDec(RoutePriority priority, U32 by) { return of(priority) -= by; }
  U32 total() const { return unspecified + low + medium + high; }
  KUV_VALUE(PriorityCount, unspecified, low, medium, high)

 private:
  U32& of(RoutePriority priority) {
    switch (priority) {
      case routePriorityLow: return low;
      case routePriorityMedium: return medium;
      case routePriorityHigh: return high;
      default: return unspecified;
    }
  }
};

struct CountInfoBase : Kuv::Entity {
  KUV_ATTRIBUTE(PriorityCount, prioritiesCount)
};

struct V4CountInfo : CountInfoBase {
  KUV_KEY(V4RouteType, type)
};

struct V6CountInfo : CountInfoBase {
  KUV_KEY(V6RouteType, type)
};

struct MaskLenInfo : Kuv::Entity {
  KUV_KEY(MaskLen, len)
  KUV_ATTRIBUTE(U32, count)
};

struct RouteSummaryForVrf : Kuv::Entity {
  KUV_KEY(VrfId, vrfId)
  KUV_ATTRIBUTE(VrfName, vrfName)
  KUV_CHILDREN(V4RouteType, V4CountInfo, v4RouteCount)
  KUV_CHILDREN(V6RouteType, V6CountInfo, v6RouteCount)
  KUV_CHILDREN(MaskLen, MaskLenInfo, v4MaskLen)
  KUV_CHILDREN(MaskLen, MaskLenInfo, v6MaskLen)
};

struct Summary {
  VrfId vrfId;
  String json;
  KUV_VALUE(Summary, vrfId, json)
};

struct AllVrfRouteSummary : Quarm::Table {
  using Table::Table;
  KUV_CHILDREN(VrfId, RouteSummaryForVrf, vrfRouteSummary)
  QUARM_ROWS(Summary, summary)    // the same data, for other processes
  void written(VrfId vrfId);      // must be called after each change; writes the VRF's row
  void handleMounted() override;  // restores the children from the rows
};

}  // namespace RouteSummary

}  // namespace Routing

namespace Routing6 {
// Written by TrieBuilder
using Trie = Routing::PrefixTrie<Kovnet::Ip6Prefix>;
using TrieBuilder = Routing::FibBuilder<Quarm::Fib6::RouteStatus, Trie>;

}  // namespace Routing6
