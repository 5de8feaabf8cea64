/*
 * Starts, adjusts and stops the limits inside one VRF. ConfigVrfSm keeps a child for each
 * interface in its VrfState, and that child holds one IntfCacheSm per address family, which builds
 * the enforcement when its family has a capacity. Next-hop changes go down the same tree, from the
 * interface to the family of the address and on to its EnforcementSm.
 */
#include "Arp/capacity/ConfigVrfSm.h"

namespace Arp::CacheCapacity {

// ---- One cache of an interface

template <class Cache> IntfCacheSm<Cache>::IntfCacheSm(Inputs inputs) : in(std::move(inputs)) {
  this->watch(in.intfState, Cache::capacityChanged, &IntfCacheSm::handleCapacity);
  handleCapacity();
}

template <class Cache> void IntfCacheSm<Cache>::handleCapacity() {
  auto const capacity = Cache::capacity(*in.intfState);
  auto const intfId = in.intfState->intfId();
  // Can be missing while no limit runs. It is used below only after the check for enforcementSm(),
  // which start() creates together with it.
  auto const status = Cache::statuses(*in.vrf.statusDir).get(intfId);
  if (!capacity) {
    TRACE(8, "{} has unlimited {} capacity", intfId, Cache::name);
    return stop();
  }
  TRACE(8, "{} has {} capacity of {} link-local excluded {}", intfId, Cache::name, capacity->capacity,
        capacity->linkLocalExcluded);
  // Stays false for ARP, so changing the link-local option there never causes a restart.
  bool const excluded = Cache::af == Kovnet::ipv6() && capacity->linkLocalExcluded;
  // A change from 100 to 50 only updates the status, which the running EnforcementSm watches. The
  // counted addresses are kept.
  if (enforcementSm() && status->linkLocalExcluded() == excluded) return status->capacityIs(capacity->capacity);
  stop();  // counts all neighbours again, because link-local ones are now included or excluded
  start({capacity->capacity, excluded});
}

template <class Cache> void IntfCacheSm<Cache>::start(ArpCacheCapacity const& capacity) {
  auto const intfId = in.intfState->intfId();
  auto const status = Cache::statuses(*in.vrf.statusDir).is(intfId, {});
  // Both values must be in place before enforcementSmIs, because the constructor of EnforcementSm
  // derives its threshold from the capacity.
  status->capacityIs(capacity.capacity);
  status->linkLocalExcludedIs(capacity.linkLocalExcluded);
  auto const dispatcher = in.vrf.all->dispatcher(Cache::af)->dispatcherByIntfIs(dispatcherKey());
  enforcementSmIs({.status = status,
                   .nexthopHelper = in.nexthopHelper,
                   .arpOrIpv6 = Cache::label,
                   .netlinkCodef = in.vrf.netlinkCodef,
                   .dispatcher = dispatcher});
}

template <class Cache> void IntfCacheSm<Cache>::stop() {
  if (!enforcementSm()) return;
  // The EnforcementSm goes first, since it watches the dispatcher and counts in the status that
  // are removed next. Because of the check above, stop() may be called when nothing runs.
  enforcementSmDel();
  in.vrf.all->dispatcher(Cache::af)->dispatcherByIntfDel(dispatcherKey());
  Cache::statuses(*in.vrf.statusDir).del(in.intfState->intfId());
}

template <class Cache> void IntfCacheSm<Cache>::handleNexthop(IpGenAddr const& address, bool isNexthop) {
  auto const enforcement = enforcementSm();
  // While the dispatcher is pending, there is nothing to correct: the neighbour is checked when the table is loaded.
  if (!enforcement || enforcement->in.dispatcher->state() == DispatcherBase::State::pending) return;
  Table::ArpKey const key{in.vrf.vrfId, address, in.intfState->intfId()};
  TRACE(8, "next-hop {} {} on {}", address, isNexthop ? "added" : "deleted", key.intfId);
  if (isNexthop) return enforcement->handleNexthopAdd(key);
  // A former next hop is treated like a newly learned neighbour: it is counted if there is room,
  // otherwise passed on for deletion. An empty entry means that the table has no such row, so
  // nothing is left to count.
  auto const entry = in.vrf.arpQuarm->of(Cache::af).get(key);
  if (entry != Table::ArpEntry()) enforcement->handleNexthopDel(entry);
}

// The member functions are defined in this source file, so both variants must be instantiated here
// for other files to link against them.
template class IntfCacheSm<ArpCache>;
template class IntfCacheSm<NbrCache>;

// ---- An interface

ConfigVrfIntfSm::ConfigVrfIntfSm(Inputs inputs) : in(std::move(inputs)) {
  arpCacheSmIs(in);
  // Has the same fields as the ARP inputs but a different type, because Inputs is nested in the
  // template. They are therefore passed one by one.
  nbrCacheSmIs({in.vrf, in.intfState, in.nexthopHelper});
}

void ConfigVrfIntfSm::handleNexthop(IpGenAddr const& address, bool isNexthop) {
  if (address.isV4()) return arpCacheSm()->handleNexthop(address, isNexthop);
  // A link-local next hop can carry an interface index, which plain() removes so that the key
  // matches the address in the neighbour table.
  if (address.isV6()) return nbrCacheSm()->handleNexthop(address.v6Addr().plain(), isNexthop);
  TRACE(1, "a next hop on {} has no address family", in.intfState->intfId());
}

// ---- A VRF

ConfigVrfSm::ConfigVrfSm(Inputs inputs) : in(std::move(inputs)) {
  TRACE(8, "for vrfId {}", in.vrf.vrfId);
  nexthopHelper_.put(in.helperFactory->createNexthopHelper(in.vrfCtx, this));
  // The helper is created and registered before the loop below, because handleVrfIntf hands it to
  // each interface.
  in.vrf.all->nexthopHelperIs(in.vrf.vrfId, nexthopHelper());
  watch(in.vrfState, &VrfState::intfStateChanged, &ConfigVrfSm::handleVrfIntf);
  for (auto const& [intfId, intf] : in.vrfState->intfState()) handleVrfIntf(intfId);
}

void ConfigVrfSm::handleDestruction() {
  TRACE(8, "for vrfId {}", in.vrf.vrfId);
  in.vrf.all->nexthopHelperDel(in.vrf.vrfId);
}

void ConfigVrfSm::handleVrfIntf(IntfId const& intfId) {
  TRACE(8, "on {} with vrfId {}", intfId, in.vrf.vrfId);
  if (auto const intf = in.vrfState->intfState(intfId)) {
    configVrfIntfSmIs(intfId, {in.vrf, intf, nexthopHelper()});
  } else {
    configVrfIntfSmDel(intfId);
  }
}

}  // namespace Arp::CacheCapacity
