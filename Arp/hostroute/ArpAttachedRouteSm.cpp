/*
 * Answers the base class's questions about routes and neighbours from each VRF's FIB, and asks it
 * to review leaked prefixes when that FIB changes. A new or replaced FIB goes through handleFib,
 * which watches its trie, and later trie changes reach handleRoute. The link to FECs is built on
 * demand: leadsTo notes in watched_ which FEC a prefix used, and handleFec takes that note out
 * again to start the next review.
 */
#include "Arp/hostroute/ArpAttachedRouteSm.h"

#include "Arp/view/RouteLookup.h"

namespace Arp {
using Quarm::Found;

template <class Family> AttachedRouteSmOf<Family>::AttachedRouteSmOf(Inputs inputs)
    : Base(inputs.manager), in(std::move(inputs)) {
  this->watch(in.vrfFibs, &AllVrfFibs::vrfFibChanged, [this](VrfId vrfId) { handleFib(vrfId); });
  // The watch only reports later changes, so the FIBs that already exist are handled here.
  for (auto const& [vrfId, fib] : in.vrfFibs->vrfFib()) handleFib(vrfId);
}

template <class Family> void AttachedRouteSmOf<Family>::handleFib(VrfId vrfId) {
  // Drops the watches and FEC notes of the previous FIB, even if the VRF no longer has a trie.
  // leadsTo builds the notes again when it is next asked.
  watched_.erase(vrfId);
  auto const trie = in.vrfFibs->template of<P>(vrfId).trie;
  if (!trie) return;
  watched_[vrfId].routes =
      trie->changedRouteChanged().watch([this, vrfId](P const& prefix) { handleRoute(vrfId, prefix); });
  for (auto const& prefix : this->leaks()->into(vrfId)) this->reviewVrfPrefix(vrfId, prefix, prefix);
}

// ---- the routes under which neighbours are filed

template <class Family>
Ptr<AddrSet const> AttachedRouteSmOf<Family>::neighborsBelow(VrfId vrfId, IpGenPrefix const& prefix) const {
  auto const vrf = in.neighborsPerPrefix->vrfAddrSet(vrfId);
  return vrf ? vrf->ipsForPrefix(prefix) : nullptr;
}

template <class Family> bool AttachedRouteSmOf<Family>::neighborHas(VrfId vrfId, IpGenPrefix const& prefix,
                                                                    IpGenAddr const& addr, IntfId intfId) const {
  auto const below = neighborsBelow(vrfId, prefix);
  return below && below->ipHas({intfId, addr, EntryType::dynamicArp});
}

template <class Family> void AttachedRouteSmOf<Family>::eachNeighbor(VrfId vrfId, IpGenPrefix const& prefix,
                                                                     IpGenPrefix const& within,
                                                                     typename Base::UseNeighbor const& use) const {
  auto const below = neighborsBelow(vrfId, prefix);
  if (!below) return;
  // Relies on the order by address: the walk starts at the first possible entry of the range and
  // ends at the first address outside it.
  for (auto const& ip : below->ip().from(firstIn(within))) {
    if (!within.contains(ip.ipAddr)) break;
    if (ip.entryType == EntryType::dynamicArp) use(ip.ipAddr, ip.intfId);
  }
}

// Tries all prefixes, because a neighbour isn't always filed under its longest match: that route may be invalid, or the
// neighbour may still be filed under a route that was just deleted.
template <class Family> IpGenPrefix AttachedRouteSmOf<Family>::neighborPrefix(Key const& key) const {
  auto const& [vrfId, addr, intfId] = key;
  auto prefix = this->filing()->attRouteToPrefix(key);
  if (neighborHas(vrfId, prefix, addr, intfId)) return prefix;
  // Goes from the host prefix to shorter ones, so the most specific filing wins. If none has the
  // neighbour, the null prefix that ends the loop is returned.
  for (prefix = IpGenPrefix(addr); !prefix.isNullPrefix(); prefix = prefix.parent()) {
    if (neighborHas(vrfId, prefix, addr, intfId)) break;
  }
  return prefix;
}

// ---- the VRF's routes

template <class Family> IpGenPrefix AttachedRouteSmOf<Family>::longestMatch(VrfId vrfId, IpGenAddr const& addr) const {
  auto const fib = in.vrfFibs->template of<P>(vrfId);
  if (!fib.trie) return Ipv4::noRoute();
  return validPrefix(fib.trie->longestMatch(Family::own(IpGenPrefix(addr))), *fib.routeStatus, *fib.trie);
}

// The first via that needs the neighbour, or that is on its interface, decides. A missing FEC counts as unreadable,
// because it may still be written.
template <class Family> Found AttachedRouteSmOf<Family>::leadsTo(Key const& key, IpGenPrefix const& prefix) {
  auto const fib = in.vrfFibs->template of<P>(key.vrfId);
  RouteInfoOf<P> info;
  info.prefix = prefix;
  auto const found = fib.routeStatus->routeFind(Family::own(prefix), info.route);
  if (found != Found::yes) return found;
  auto& [routes, fecs, leakedByFec] = watched_[key.vrfId];
  if (leakedByFec.empty())
    fecs = fib.forwardingStatus->fecDirectChanged().watch(
        [this, vrfId = key.vrfId](FecId const& fecId) { handleFec(vrfId, fecId); });
  // Noted before the FEC is read, so that a FEC that is missing now still causes a review once it
  // is written.
  leakedByFec[info.route.fecId].insert(prefix);
  Quarm::FibGen::Fec fec;
  if (fib.forwardingStatus->fecDirectFind(info.route.fecId, fec) != Found::yes) return Found::unreadable;
  IntfIp const neighbor{key.intfId, key.addr, EntryType::dynamicArp};
  // Example: the neighbour is on interface 7 and the vias are on 5, 7 and 7. If the via on 5
  // doesn't need the neighbour, the first via on 7 settles the answer, and the last one isn't
  // looked at.
  for (auto const& via : makeArpFec(fec).vias) {
    if (isArpEntryRequired(neighbor, info, via.intfId, via.hop, prefix.isHost(), in.hostInjectConfig))
      return Found::yes;
    if (via.intfId == key.intfId) break;
  }
  return Found::no;
}

template <class Family> void AttachedRouteSmOf<Family>::handleRoute(VrfId vrfId, P const& changed) {
  auto const fib = in.vrfFibs->template of<P>(vrfId);
  auto const above = validPrefix(fib.trie->findParent(changed), *fib.routeStatus, *fib.trie);
  for (IpGenPrefix const prefix : {changed, above}) {
    if (this->leaks()->has(vrfId, prefix)) this->reviewVrfPrefix(vrfId, prefix, changed);
  }
}

template <class Family> void AttachedRouteSmOf<Family>::handleFec(VrfId vrfId, FecId const& fecId) {
  // Taken out of the map before the reviews, because leadsTo may insert the same prefixes again.
  // Prefixes that no longer use this FEC are thereby forgotten.
  auto const leaked = watched_[vrfId].leakedByFec.extract(fecId);
  if (!leaked) return;
  for (auto const& prefix : leaked.mapped()) this->reviewVrfPrefix(vrfId, prefix, prefix);
}

template class AttachedRouteSmOf<Ipv4>;
template class AttachedRouteSmOf<Ipv6>;

}  // namespace Arp
