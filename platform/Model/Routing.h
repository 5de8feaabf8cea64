// Host routes and connected routes: tables, tries over them, and what follows from them.
//
// A trie answers which route covers a prefix. A look-up cuts the prefix to each length in use, the longest first, which
// are few in practice, and looks whether there is such a route. Every added, changed and removed route is announced as
// changedRoute. Where nothing covers the prefix the answer is the family's null prefix, which readers ignore.
//
// Connected routes are few, and are copied into their trie: first it changes, then its watchers are told, then the next
// route follows. The FIB may have a million. Their trie asks the table itself, so it is complete at once, is never out
// of step and takes no memory. It may know a route before its watchers are told. A prefix of which the table cannot
// tell, since it is damaged, counts as a route.
//
// In a TrieGen the default prefix is always a node, route or not. So an uncovered address matches 0.0.0.0/0 or ::/0,
// and neighbours without a route are filed there until one comes.
//
// Builders give a trie every row of their table, whatever its type, and are ready from their constructor on, over an
// empty or a missing table too.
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

// Written by the attached-route engine in use
struct AttachedRouteStatus : Quarm::Table {
  using Table::Table;
  QUARM_ROWS(AttachedRoute, attachedRoute)
};

// Connected routes that another VRF shows too.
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

// Made by both engines, one a family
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
  P longestMatch(P const& prefix) const;  // the most specific route that covers it, itself included
  P findParent(P const& prefix) const;    // the most specific one above it, which may itself be gone by now
  P changedRoute() const { return changedRoute_; }
  Kuv::Signal<P const&> const& changedRouteChanged() const { return changed_; }
  void routeIs(P const& prefix);  // added, or changed in any way
  void routeDel(P const& prefix);
  void routeDelAll();
  void permanentIs(P const& prefix);  // a node that needs no route

  // For routes that stand in a table. All lengths count as in use until it is known which are.
  using Has = std::function<bool(P const&)>;
  void tableIs(Has table);
  void tableChanged(P const& route);
  void lengthIs(int len) { ++lengths_[len]; }
  void lengthsAreKnown();

 private:
  P upTo(int len, P const& prefix) const;
  void tell(P const& prefix);
  static P null() { return P({}, P::noRoute); }

  Has table_;
  std::set<P> routes_;                                  // unless there is a table
  std::map<int, std::size_t, std::greater<>> lengths_;  // how many routes of each length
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
  KUV_CHILD(Trie, trie)  // IPv4; proxy ARP takes it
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
  Kuv::Watch told_;  // by the family's trie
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

// Made by VrfRoot
template <class Status, class Trie> class Builder : public Kuv::StateMachine {
 public:
  struct Inputs {
    Ptr<Status const> status;
    Ptr<Trie> trie;
    bool operator==(Inputs const&) const = default;
  } in;
  explicit Builder(Inputs inputs);
  KUV_CHILD(BuilderState, outputState)  // -> TrieContext
};

// Looks through the FIB's routes in slices, for their lengths.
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

KUV_NUMBER(RoutePreference, U8);  // the lower is preferred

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

// Made by VrfRootSm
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

// Made by ArpAttachedRouteSm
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
  std::map<VrfName, VrfId> idOf_;  // where to look when a name gets another priority; may be out of date
};

}  // namespace General

struct RouteTrackControl {
  VrfId vrfId;
  IpGenPrefix prefix;
  U32 epoch = 0;                   // one more each time tracking begins
  Kuv::Seconds since = 0;          // when it began
  U64 getContextForTrace() const;  // nanoseconds since then
};

extern RouteTrackControl routeTrackControlAnchor;
extern RouteTrackControl const* routeTrackControl;  // null: off
// Traces the event when it is of the tracked host. Called just before the table changes.
void routeTrack(AttachedRouteKey const& key, char const* event,
                std::source_location where = std::source_location::current());

// Written by ArpAttachedRouteSm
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
  QUARM_ROWS(Summary, summary)    // what other processes see
  void written(VrfId vrfId);      // after a change: stores the VRF's json()
  void handleMounted() override;  // makes the children from the rows
};

}  // namespace RouteSummary

}  // namespace Routing

namespace Routing6 {
// Written by TrieBuilder
using Trie = Routing::PrefixTrie<Kovnet::Ip6Prefix>;
using TrieBuilder = Routing::FibBuilder<Quarm::Fib6::RouteStatus, Trie>;

}  // namespace Routing6
