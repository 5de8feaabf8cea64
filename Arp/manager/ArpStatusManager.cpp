#include "Arp/manager/ArpStatusManager.h"

namespace Arp {

ArpStatusManagerBase::ArpStatusManagerBase(ManagerInputs manager, ActiveManagerInputs inputs, AddressFamily af,
                                           char const* name, NeighborSets sets, Ptr<Routing::TrieGen const> trie)
    : ArpActiveManager(std::move(manager), std::move(inputs), af, name),
      sets_(std::move(sets)),
      trie_(std::move(trie)) {
  watch(trie_, &Routing::TrieGen::changedRouteChanged, &ArpStatusManagerBase::handleConnectedAndUnderRoute);
  // Empties the sets of an earlier manager. They are filled again from the current kernel, configuration and routes.
  for (auto const& set : {sets_.dynamicNeighborsPerPrefix, sets_.staticNeighborsPerPrefix}) {
    for (auto const& [prefix, addrs] : set->prefixesPerVrf()) {
      if (prefix.af() == managerAf()) set->prefixesPerVrfDel(prefix);
    }
  }
}

template <class Family> StatusManager<Family>::StatusManager(Inputs inputs)
    : ArpStatusManagerBase(inputs.manager, inputs.active, Family::af, Family::manager, inputs.sets, inputs.trie),
      in(std::move(inputs)) {
  doInitializePrefix(decltype(Family::own({}))());
  for (auto const& [prefix, route] : in.connectedAndUnderRouteStatus->route()) doInitializePrefix(prefix);
  handleInitialized();
  this->template followInterfaces<Family>(in.ipStatus);
}

template <class Family> Quarm::Found StatusManager<Family>::routeHas(IpGenPrefix const& prefix) const {
  typename Family::Route route;
  return in.connectedAndUnderRouteStatus->routeFind(Family::own(prefix), route);
}

template <class Family>
Kuv::Optional<AddrIntfSet::Intfs> StatusManager<Family>::buildRouteIntfSet(IpGenPrefix const& prefix) const {
  typename Family::Route route;
  if (in.connectedAndUnderRouteStatus->routeFind(Family::own(prefix), route) == Quarm::Found::unreadable) return {};
  return Intfs(route.intfId.begin(), route.intfId.end());
}

template class StatusManager<Ipv4>;
template class StatusManager<Ipv6>;

}  // namespace Arp
