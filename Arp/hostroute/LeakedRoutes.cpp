// Copies of host routes: a VRF that shows another one's connected route gets the host routes of its neighbours, too.
//
// Whether a copy stands is one decision, taken anew whenever something that it depends on may have changed: a leak, the
// neighbour, the VRF's own connected routes, or an interface's setting. It looks at what is true now, so it may be
// asked for at any time:
//
//   - the neighbour's own route stands in its VRF, below the leaked prefix
//   - the VRF has no such neighbour itself: its own route hides the copy
//   - where the VRF has a connected route of the leaked prefix itself, that one leads to the neighbour's interface
//
// What cannot be told yet changes nothing: after a restart the neighbours of some VRFs are known later than others.
//
// A leak or a route may concern thousands of neighbours. They are queued, and looked at in slices.
#include "Arp/hostroute/AttachedRouteManager.h"

namespace Arp {
using Quarm::Found;

void AttachedRouteManagerBase::processLeakedEntryAdd(Key const& key) {
  auto const& [vrfId, addr, intfId] = key;
  TRACE(8, "dstVrfId {} addr {} intfId {}", vrfId, addr, intfId);
  Route standing;
  if (rows().find(key, standing) == Found::unreadable) return;
  if (standing.sourceVrfId == vrfId || neighborHas(vrfId, neighborPrefix(key), addr, intfId))
    return TRACE(8, "Skipping as the neighbor is in the dstVrfId {}", vrfId);
  auto const leaked = leakedRoute(key, standing);
  leaked ? maybeAddAttachedRoute(leaked->prefix, leaked->route) : processLeakedEntryDel(key);
}

void AttachedRouteManagerBase::processLeakedEntryDel(Key const& key) {
  if (rows().get(key).sourceVrfId != key.vrfId) processAttachedRouteDel(key);
}

// The copy that is to stand there. What nobody can tell yet leaves the one that stands.
Kuv::Optional<AttachedRouteManagerBase::Leaked> AttachedRouteManagerBase::leakedRoute(Key const& key,
                                                                                      Route const& standing) {
  for (auto const& prefix : leaks()->into(key.vrfId, key.addr)) {
    Routing::RouteLeakedToVrf leak;
    auto const read = common.connRouteLeakStatus->routeLeakedToVrfFind({key.vrfId, prefix}, leak);
    auto const found = read == Found::yes ? mayLeak(leak, key) : read;
    if (found == Found::yes) return Leaked{prefix, {key, leak.sourceVrfId, isHostRoute(key, prefix)}};
    bool const isItsCopy =
        standing.key == key && (read == Found::unreadable || standing.sourceVrfId == leak.sourceVrfId);
    if (found == Found::unreadable && isItsCopy) return Leaked{prefix, standing};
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

// ---- what may change it

// The neighbour's own route has come, moved below another prefix, or gone.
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
  judged_.erase(vrfId);
  auto const trie = vrfTrieSet(vrfId);
  if (!trie) return;
  watch(trie, &Routing::TrieGen::changedRouteChanged,
        [this, vrfId](IpGenPrefix const& changed) { handleTrie(vrfId, changed); });
  for (auto const& prefix : leaks()->into(vrfId)) reviewVrfPrefix(vrfId, prefix, prefix);
  if (isReviewed(vrfId)) reconcileTask()->scheduleTask();  // this manager is newer than the VRF
}

// The longest match of an address is, or was, the changed route or the one above it.
void AttachedRouteManagerBase::handleTrie(VrfId vrfId, IpGenPrefix const& changed) {
  auto const above = vrfTrieSet(vrfId)->findParent(changed);
  TRACE(8, "prefix {} parent {} in vrfId {}", changed, above, vrfId);
  for (auto const& prefix : {changed, above}) {
    if (leaks()->has(vrfId, prefix)) reviewVrfPrefix(vrfId, prefix, changed);
  }
}

// ---- the backlog

// The copies that stand, and those that may be missing.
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
