#include "Model/Routing.h"

namespace Routing {
using Quarm::Found;

ConnectedRouteLeakSourceVrfSm::ConnectedRouteLeakSourceVrfSm(Inputs inputs) : in(std::move(inputs)) {
  if (!in.leakStatus) return;
  watch(in.leakStatus, &ConnectedRouteLeakStatus::routeLeakedToVrfChanged, &ConnectedRouteLeakSourceVrfSm::handleRoute);
  for (auto const& [key, row] : in.leakStatus->routeLeakedToVrf()) handleRoute(key);
}

// The notification contains only the key, so source_ remembers which source VRF the row had before.
void ConnectedRouteLeakSourceVrfSm::handleRoute(DestVrfPrefix const& key) {
  RouteLeakedToVrf row;
  auto const found = in.leakStatus->routeLeakedToVrfFind(key, row);
  if (found == Found::unreadable) return;

  if (auto const old = source_.find(key); old != source_.end()) {
    if (found == Found::yes && old->second == row.sourceVrfId) return;
    SourceVrfPrefix const source{old->second, key.prefix};
    source_.erase(old);
    auto const leaked = in.localStatus->routeLeakedFromVrf(source);
    leaked->destVrfIdDel(key.vrfId);
    if (leaked->destVrfId().empty()) in.localStatus->routeLeakedFromVrfDel(source);
  }
  if (found == Found::no) return;
  source_[key] = row.sourceVrfId;
  in.localStatus->routeLeakedFromVrfIs({row.sourceVrfId, key.prefix})->destVrfIdIs(key.vrfId);
}

template <class P> P PrefixTrie<P>::upTo(int len, P const& prefix) const {
  if (prefix.isNullPrefix()) return null();
  P match = null();
  for (auto at = lengths_.lower_bound(len); at != lengths_.end() && match.isNullPrefix(); ++at) {
    if (P const cut(prefix.addr(), at->first); table_ ? table_(cut) : routes_.contains(cut)) match = cut;
  }
  // Checked after the search, because another process may have changed the table during it.
  if (!table_ || (lengthsAreKnown_ && allDelivered_())) return match;
  while (len >= 0 && !table_(P(prefix.addr(), len))) --len;
  return len < 0 ? null() : P(prefix.addr(), len);
}
template <class P> P PrefixTrie<P>::longestMatch(P const& prefix) const { return upTo(prefix.len(), prefix); }
template <class P> P PrefixTrie<P>::findParent(P const& prefix) const { return upTo(prefix.len() - 1, prefix); }

template <class P> void PrefixTrie<P>::routeIs(P const& prefix) {
  if (prefix.isNullPrefix()) return;
  if (routes_.insert(prefix).second) ++lengths_[prefix.len()];
  notify(prefix);
}

template <class P> void PrefixTrie<P>::routeDel(P const& prefix) {
  if (!routes_.contains(prefix)) return;
  if (prefix != permanent_) {
    if (--lengths_[prefix.len()] == 0) lengths_.erase(prefix.len());
    routes_.erase(P(prefix));  // a copy, because prefix may be the element itself
  }
  notify(prefix);
}

template <class P> void PrefixTrie<P>::routeDelAll() {
  for (auto const& prefix : std::set(routes_)) routeDel(prefix);
}

template <class P> void PrefixTrie<P>::permanentIs(P const& prefix) {
  permanent_ = prefix;
  if (routes_.insert(prefix).second) ++lengths_[prefix.len()];
}

template <class P> void PrefixTrie<P>::tableIs(Has table, std::function<bool()> allDelivered) {
  table_ = std::move(table);
  allDelivered_ = std::move(allDelivered);
  lengthsAreKnown_ = false;
}

template <class P> void PrefixTrie<P>::tableChanged(P const& route) {
  lengthIs(route.len());
  notify(route);
}

template <class P> void PrefixTrie<P>::notify(P const& prefix) {
  changedRoute_ = prefix;
  changed_(P(prefix));  // a copy, because a watcher may change the trie
}

template class PrefixTrie<Prefix>;
template class PrefixTrie<Ip6Prefix>;

// Calls use() with the trie of this address family, and with the prefix in the type of that trie. A prefix of the other
// family becomes the null prefix.
template <class F> auto TrieGen::on(IpGenPrefix const& prefix, F use) const {
  return in.af == Kovnet::ipv6() ? use(*trie6_.get(), prefix.v6Prefix()) : use(*trie_.get(), prefix.v4Prefix());
}

TrieGen::TrieGen(Inputs inputs) : in(std::move(inputs)) {
  in.af == Kovnet::ipv6() ? void(trie6Is()) : void(trieIs());
  on({}, [this](auto& trie, auto const& none) {
    trie.permanentIs({});
    watch_ = trie.changedRouteChanged().watch([this](decltype(none) prefix) { changed_(prefix); });
  });
}

IpGenPrefix TrieGen::longestMatch(IpGenPrefix const& prefix) const {
  return on(prefix, [](auto& trie, auto const& own) -> IpGenPrefix { return trie.longestMatch(own); });
}
IpGenPrefix TrieGen::findParent(IpGenPrefix const& prefix) const {
  return on(prefix, [](auto& trie, auto const& own) -> IpGenPrefix { return trie.findParent(own); });
}
IpGenPrefix TrieGen::changedRoute() const {
  return on({}, [](auto& trie, auto const&) -> IpGenPrefix { return trie.changedRoute(); });
}
void TrieGen::routeIs(IpGenPrefix const& prefix) {
  on(prefix, [](auto& trie, auto const& own) { trie.routeIs(own); });
}
void TrieGen::routeDel(IpGenPrefix const& prefix) {
  on(prefix, [](auto& trie, auto const& own) { trie.routeDel(own); });
}
void TrieGen::routeDelAll() {
  on({}, [](auto& trie, auto const&) { trie.routeDelAll(); });
}

template <class Status, class Trie> Builder<Status, Trie>::Builder(Inputs inputs) : in(std::move(inputs)) {
  in.trie->routeDelAll();
  if (in.status) {
    watch(in.status, &Status::routeChanged, [this](auto const& prefix) {
      auto row = in.status->route({});
      auto const found = in.status->routeFind(prefix, row);
      if (found == Found::yes) in.trie->routeIs(prefix);
      if (found == Found::no) in.trie->routeDel(prefix);
    });
    for (auto const& [prefix, row] : in.status->route()) in.trie->routeIs(prefix);
  }
  outputStateIs()->readyIs(true);
}
template class Builder<Quarm::Fib::ConnectedAndUnderRouteStatus, TrieGen>;
template class Builder<Quarm::Fib6::ConnectedAndUnderRouteStatus, TrieGen>;

template <class Status, class Trie> FibBuilder<Status, Trie>::FibBuilder(Inputs inputs)
    : in(std::move(inputs)), run_(Kuv::activityManager().clock()) {
  auto const has = [status = in.status](auto const& prefix) {
    decltype(status->route({})) row;
    return status->routeFind(prefix, row) != Found::no;
  };
  in.trie->tableIs(has, [status = in.status] { return status->route_.allDelivered(); });
  watch(in.status, &Status::routeChanged, [this](auto const& prefix) { in.trie->tableChanged(prefix); });
  watch(&run_, &Kovkit::Run::due, [this] { passes_.slice(run_) ? in.trie->lengthsAreKnown() : run_.timeMinIs(0); });
  passes_.add(in.status->route(), [this](auto const& route) { in.trie->lengthIs(route.first.len()); });
  run_.timeMinIs(0);
}
template class FibBuilder<Quarm::Fib::RouteStatus, Trie>;
template class FibBuilder<Quarm::Fib6::RouteStatus, PrefixTrie<Ip6Prefix>>;

namespace General {

VrfRoutePrioStatusSm::VrfRoutePrioStatusSm(Inputs inputs) : in(std::move(inputs)) {
  watch(in.vrfIdMap, &Vrf::VrfIdMap::Status::vrfChanged, &VrfRoutePrioStatusSm::handleVrf);
  watch(in.config, &VrfPrioritizationConfigAll::vrfPriorityChanged, [this](VrfName const& vrfName) {
    if (auto const known = idOf_.find(vrfName); known != idOf_.end()) handleVrf(VrfId(known->second));
  });
  if (!in.vrfIdMap) return;
  for (auto const& [vrfId, row] : in.vrfIdMap->vrf()) handleVrf(vrfId);
}

void VrfRoutePrioStatusSm::handleVrf(VrfId vrfId) {
  Vrf::VrfIdMap::VrfEntry row;
  if (in.vrfIdMap->vrfFind(vrfId, row) == Found::unreadable) return;
  if (!row.vrfName.empty()) idOf_[row.vrfName] = vrfId;

  if (!in.config || !in.config->vrfPriorityHas(row.vrfName)) return void(in.status->vrfRoutePrioStatusDel(vrfId));
  in.status->vrfRoutePrioStatusIs(vrfId)->priorityIs({in.config->vrfPriority(row.vrfName)});
}

RouteTrackStatusSm::RouteTrackStatusSm(Inputs inputs) : in(std::move(inputs)) {
  watch(in.config, &Config::trackedVrfChanged, &RouteTrackStatusSm::follow);
  watch(in.config, &Config::trackedPrefixChanged, &RouteTrackStatusSm::follow);
  watch(in.nameToIdMap, &Vrf::VrfIdMap::NameToIdMap::vrfNameToIdChanged, &RouteTrackStatusSm::follow);
  follow();
}

void RouteTrackStatusSm::handleDestruction() { routeTrackControl = nullptr; }

void RouteTrackStatusSm::follow() {
  auto& control = routeTrackControlAnchor;
  auto const prefix = in.config ? in.config->trackedPrefix() : IpGenPrefix();
  auto const vrfId = in.config && in.nameToIdMap ? in.nameToIdMap->vrfNameToId(in.config->trackedVrf()) : VrfId();
  if (prefix == IpGenPrefix() || vrfId == VrfId()) return void(routeTrackControl = nullptr);
  if (routeTrackControl && control.vrfId == vrfId && control.prefix == prefix) return;
  control = {.vrfId = vrfId, .prefix = prefix, .epoch = control.epoch + 1, .since = Kuv::System::currentTime()};
  routeTrackControl = &control;
}

}  // namespace General

RouteTrackControl routeTrackControlAnchor;
RouteTrackControl const* routeTrackControl = nullptr;

U64 RouteTrackControl::getContextForTrace() const { return (Kuv::System::currentTime() - since) * 1e9; }

void routeTrack(AttachedRouteKey const& key, char const* event, std::source_location where) {
  auto const* const control = routeTrackControl;
  if (!control || control->vrfId != key.vrfId || control->prefix != IpGenPrefix(key.addr)) return;
  String function = where.function_name();  // "void Arp::AttachedRouteManager::routeIs(...)"
  function.erase(std::min(function.find('('), function.size()));
  function.erase(0, function.rfind(' ') + 1);
  TRACE(0, "ns={} epoch={} id=0 {}:{} {}", control->getContextForTrace(), control->epoch, function, where.line(),
        event);
}

namespace RouteSummary {

void AllVrfRouteSummary::written(VrfId vrfId) {
  if (auto const summary = vrfRouteSummary(vrfId)) {
    summaryIs({vrfId, summary->json()});
  } else {
    summaryDel(vrfId);
  }
}

void AllVrfRouteSummary::handleMounted() {
  for (auto const& [vrfId, row] : summary()) try {
      vrfRouteSummaryIs(vrfId)->jsonIs(row.json);
    } catch (std::invalid_argument const& failure) {
      TRACE(0, "the route summary of VRF {} cannot be read: {}", vrfId, failure.what());
      vrfRouteSummaryDel(vrfId);
    }
}

}  // namespace RouteSummary
}  // namespace Routing
