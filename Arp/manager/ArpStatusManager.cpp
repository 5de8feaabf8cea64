#include "Arp/manager/ArpStatusManager.h"

#include "Arp/manager/ArpStatusManagerWrapper.h"

namespace Arp {

ArpStatusManagerBase::ArpStatusManagerBase(ManagerInputs manager, ActiveManagerInputs inputs, AddressFamily af,
                                           char const* name, NeighborSets sets, Ptr<Routing::TrieGen const> trie)
    : ArpActiveManager(std::move(manager), std::move(inputs), af, name,
                       Pelmo::make<ArpStatusManagerWrapper<ArpStatusManagerBase>>(this)),
      sets_(std::move(sets)),
      trie_(std::move(trie)) {
  watch(active.fibReadyVrf, &FibReadyVrf::readyChanged, &ArpStatusManagerBase::handleFibReadyVrf);
  watch(trie_, &Routing::TrieGen::changedRouteChanged, &ArpStatusManagerBase::handleConnectedAndUnderRoute);
  watch(active.inputPerAfVrf, &Input::InputPerAfVrf::configChanged, &ArpStatusManagerBase::handleInputConfig);
  followInputConfig();
  forgetPredecessor();
}

// The sets are filled anew, from what kernel, configuration and routes say now.
void ArpStatusManagerBase::forgetPredecessor() {
  for (auto const& set : {sets_.dynamicNeighborsPerPrefix, sets_.staticNeighborsPerPrefix}) {
    for (auto const& [prefix, addrs] : set->prefixesPerVrf()) {
      if (prefix.af() == managerAf()) set->prefixesPerVrfDel(prefix);
    }
  }
  for (auto const& set : {sets_.dynamicLinkLocalsPerIntf, sets_.staticLinkLocalsPerIntf}) {
    if (set) set->linkLocalsPerIntfDelAll();
  }
  active.arpReviewedVrf->reviewedIs(managerAf(), false);
}

void ArpStatusManagerBase::handleInitialized() {
  TRACE(8, "vrf {} nsId {} vrfId {}", vrfName(), common.nsId, common.vrfId);
  if (active.reconcileSm) active.reconcileSm->startVrfReconcile(common.vrfId, managerAf());

  for (auto const& [addr, intfId] : permanentStatus()) settleLater(addr);  // those of a manager before
  handleInputConfigEntryAll();
  handleFibReadyVrf();
}

template <class Family> StatusManager<Family>::StatusManager(Inputs inputs)
    : ArpStatusManagerBase(inputs.manager, inputs.active, Family::af, Family::manager, inputs.sets, inputs.trie),
      in(std::move(inputs)) {
  doInitializePrefix(decltype(Family::own({}))());
  for (auto const& [prefix, route] : in.connectedAndUnderRouteStatus->route()) doInitializePrefix(prefix);
  handleInitialized();
  watch(in.ipStatus, Family::intfsChanged, &StatusManager::handleIpIntf);
  for (auto const& [intfId, status] : Family::intfs(*in.ipStatus).walk()) followAddresses(intfId);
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

template <class Family> bool StatusManager<Family>::ipIntfHas(IntfId intfId) const {
  return Family::intfs(*in.ipStatus).has(intfId);
}

template <class Family>
void StatusManager<Family>::handleIpIntf(IntfId const& intfId, Ptr<typename Family::IntfStatus const> const& old) {
  unwatch(old);
  followAddresses(intfId);
  if (ipIntfHas(intfId)) handleIntf(intfId);
}

// An address that an interface has got may have brought it new neighbours.
template <class Family> void StatusManager<Family>::followAddresses(IntfId intfId) {
  auto const status = Family::intfs(*in.ipStatus).get(intfId);
  if constexpr (Family::af == Kovnet::ipv4()) {
    watch(status, &Ip::IpIntfStatus::activeAddrWithMaskChanged, [this, intfId, status = status.get()] {
      if (!status->activeAddrWithMask().addr().isAny()) handleIntf(intfId);
    });
    watch(status, &Ip::IpIntfStatus::activeSecondaryWithMaskChanged,
          [this, intfId, status = status.get()](auto const& addr) {
            if (status->activeSecondaryWithMaskHas(addr)) handleIntf(intfId);
          });
  } else {
    handleIp6IntfStatus(intfId);
    watch(status, &Ip6::IntfStatus::addrChanged, [this, intfId, status = status.get()](auto const& addr) {
      if (status->addrHas(addr)) handleIntf(intfId);
    });
  }
}

template class StatusManager<Ipv4>;
template class StatusManager<Ipv6>;

}  // namespace Arp
