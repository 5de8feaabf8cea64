// Copies host routes into other VRFs. If a connected route is leaked into a VRF, that VRF also gets the host routes of
// the neighbours under it.
//
// processLeakedEntryAdd decides whether a copy exists. It is called whenever something changes that the copy depends
// on: a leak, the neighbour, the routes of the copy's VRF, or an interface's setting. It only uses the present state,
// so it may be called at any time. A copy exists if all of these conditions are met:
//
//   - the neighbour has its own host route in its VRF, and is filed under the leaked prefix there
//   - the copy's VRF doesn't have the same neighbour itself. Otherwise, that neighbour's own host route replaces the
//     copy
//   - if the leaked prefix is also the most specific route to the address in the copy's VRF, that route leads to the
//     neighbour's interface
//
// If a condition can't be checked yet, an existing copy stays: after a restart, the neighbours of some VRFs are known
// later than others.
//
// A leak or a route can affect thousands of neighbours. They are added to a backlog, which is processed in slices.
#include "Arp/hostroute/AttachedRouteManager.h"

namespace Arp {
using Quarm::Found;

void AttachedRouteManagerBase::processLeakedEntryAdd(Key const& key) {
  auto const& [vrfId, addr, intfId] = key;
  TRACE(8, "dstVrfId {} addr {} intfId {}", vrfId, addr, intfId);
  Route existing;
  if (rows().find(key, existing) == Found::unreadable) return;
  if (existing.sourceVrfId == vrfId || neighborHas(vrfId, neighborPrefix(key), addr, intfId))
    return TRACE(8, "Skipping as the neighbor is in the dstVrfId {}", vrfId);
  auto const leaked = leakedRoute(key, existing);
  leaked ? maybeAddAttachedRoute(leaked->prefix, leaked->route) : processLeakedEntryDel(key);
}

void AttachedRouteManagerBase::processLeakedEntryDel(Key const& key) {
  if (rows().get(key).sourceVrfId != key.vrfId) processAttachedRouteDel(key);
}

// Returns the copy that should exist, if any. While that can't be decided, returns the existing copy.
Kuv::Optional<AttachedRouteManagerBase::Leaked> AttachedRouteManagerBase::leakedRoute(Key const& key,
                                                                                      Route const& existing) {
  for (auto const& prefix : leaks()->into(key.vrfId, key.addr)) {
    Routing::RouteLeakedToVrf leak;
    auto const read = common.connRouteLeakStatus->routeLeakedToVrfFind({key.vrfId, prefix}, leak);
    auto const found = read == Found::yes ? mayLeak(leak, key) : read;
    if (found == Found::yes) return Leaked{prefix, {key, leak.sourceVrfId, isHostRoute(key, prefix)}};
    bool const isItsCopy =
        existing.key == key && (read == Found::unreadable || existing.sourceVrfId == leak.sourceVrfId);
    if (found == Found::unreadable && isItsCopy) return Leaked{prefix, existing};
  }
  return {};
}

Found AttachedRouteManagerBase::mayLeak(Routing::RouteLeakedToVrf const& leak, Key const& key) {
  auto const& [vrfId, addr, intfId] = key;
  auto const source = leak.sourceVrfId;
  auto const& prefix = leak.destVrfPrefix.prefix;
  Route original;
  auto const found = source == vrfId ? Found::no : rows().find({source, addr, intfId}, original);
  if (found == Found::unreadable) return found;
  if (original.sourceVrfId != source) return Found::no;
  if (!neighborHas(source, prefix, addr, intfId)) return isReviewed(source) ? Found::no : Found::unreadable;
  if (!hasRoutes(vrfId)) {
    TRACE(8, "Skipping as the trie is not in dstVrfId {}", vrfId);
    return Found::unreadable;
  }
  return longestMatch(vrfId, addr) == prefix ? leadsTo(key, prefix) : Found::yes;
}

// ---- changes that affect copies

// Updates the copies of a neighbour's own host route after it was added, filed under another prefix, or deleted.
void AttachedRouteManagerBase::maybeLeakFromEntry(Key const& key) {
  for (auto const vrfId : leaks()->destinations(key.vrfId, key.addr))
    processLeakedEntryAdd({vrfId, key.addr, key.intfId});
}

void AttachedRouteManagerBase::handleConnRouteLeak(Routing::DestVrfPrefix const& key) {
  auto const& [vrfId, prefix] = key;
  TRACE(8, "managerAf {} vrfId {} prefix {}", af_, vrfId, prefix);
  reviewVrfPrefix(vrfId, prefix, prefix);
}

void AttachedRouteManagerBase::handleVrfTrie(VrfId vrfId, Ptr<Routing::TrieGen const> const& old) {
  unwatch(old);
  checkable_.erase(vrfId);
  auto const trie = vrfTrieSet(vrfId);
  if (!trie) return;
  watch(trie, &Routing::TrieGen::changedRouteChanged,
        [this, vrfId](IpGenPrefix const& changed) { handleTrie(vrfId, changed); });
  for (auto const& prefix : leaks()->into(vrfId)) reviewVrfPrefix(vrfId, prefix, prefix);
  if (isReviewed(vrfId)) reconcileTask()->scheduleTask();  // the VRF was reviewed before this manager started
}

// A changed route affects the addresses whose longest match is, or was, this route or its parent route.
void AttachedRouteManagerBase::handleTrie(VrfId vrfId, IpGenPrefix const& changed) {
  auto const above = vrfTrieSet(vrfId)->findParent(changed);
  TRACE(8, "prefix {} parent {} in vrfId {}", changed, above, vrfId);
  for (auto const& prefix : {changed, above}) {
    if (leaks()->has(vrfId, prefix)) reviewVrfPrefix(vrfId, prefix, changed);
  }
}

// ---- the backlog

// Adds the existing copies to the backlog, and those that may be missing.
void AttachedRouteManagerBase::reviewVrfPrefix(VrfId vrfId, IpGenPrefix const& lookupPrefix,
                                               IpGenPrefix const& containPrefix) {
  for (auto const& key : filing()->routes(vrfId, lookupPrefix, containPrefix)) {
    auto const source = rows().get(key).sourceVrfId;
    if (source != vrfId) review(key, lookupPrefix, source);
  }
  auto const source = common.connRouteLeakStatus->routeLeakedToVrf({vrfId, lookupPrefix}).sourceVrfId;
  eachNeighbor(source, lookupPrefix, containPrefix, [&](IpGenAddr const& addr, IntfId intfId) {
    review({vrfId, addr, intfId}, lookupPrefix, source);
  });
}

void AttachedRouteManagerBase::review(Key const& key, IpGenPrefix const& prefix, VrfId source) {
  auto const& [vrfId, addr, intfId] = key;
  if (!reviewRltvIs({{vrfId, prefix}, {intfId, addr, EntryType::dynamicArp}, source})) return;
  TRACE(8, "adding vrfId {} {} {}", vrfId, addr, intfId);
  reviewsCountInc();
  reviewRltvTask()->scheduleTask();
}

void AttachedRouteManagerBase::handleRltv() {
  TRACE(6, "start backlog processing with {} reviewRltvs in the backlog", reviewRltvSize());
  auto const progress = reviewRltvDrain(reviewRltvTask(), [this](AttachedRouteReviewKey const& review) {
    auto const& [destination, neighbor, source] = review;
    updateAttachedRoute({destination.vrfId, neighbor.ipAddr, neighbor.intfId});
  });
  TRACE(6, "{}", progress);
}

}  // namespace Arp
