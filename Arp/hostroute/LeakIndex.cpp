#include "Arp/hostroute/LeakIndex.h"

namespace Arp {
using Routing::ConnectedRouteLeakLocalStatus;

void LeakIndex::Prefixes::set(VrfId vrfId, IpGenPrefix const& prefix, bool there) {
  there ? void(all_.insert(entry(vrfId, prefix))) : void(all_.erase(entry(vrfId, prefix)));
}

std::vector<Kovnet::IpGenPrefix> LeakIndex::Prefixes::of(VrfId vrfId) const {
  std::vector<IpGenPrefix> found;
  for (auto at = all_.lower_bound({vrfId, -255, {}}); at != all_.end() && std::get<VrfId>(*at) == vrfId; ++at)
    found.push_back(std::get<IpGenPrefix>(*at));
  return found;
}

std::vector<Kovnet::IpGenPrefix> LeakIndex::Prefixes::covering(VrfId vrfId, IpGenAddr const& addr) const {
  std::vector<IpGenPrefix> found;
  for (auto at = all_.lower_bound({vrfId, -255, {}}); at != all_.end() && std::get<VrfId>(*at) == vrfId;) {
    int const len = -std::get<int>(*at);
    IpGenPrefix const prefix(addr, len);
    if (has(vrfId, prefix)) found.push_back(prefix);
    at = all_.lower_bound({vrfId, 1 - len, {}});
  }
  return found;
}

LeakIndex::LeakIndex(Inputs inputs) : in(std::move(inputs)) {
  auto const sources = connRouteLeakLocalStatusIs();
  watch(sources, &ConnectedRouteLeakLocalStatus::routeLeakedFromVrfChanged,
        [this](Routing::SourceVrfPrefix const& key) {
          from_.set(key.vrfId, key.prefix, connRouteLeakLocalStatus()->routeLeakedFromVrfHas(key));
        });
  connRouteLeakSrcVrfSmIs({in.connRouteLeakStatus, sources});
  watch(in.connRouteLeakStatus, &Routing::ConnectedRouteLeakStatus::routeLeakedToVrfChanged, &LeakIndex::handleLeak);
  for (auto const& [key, leak] : in.connRouteLeakStatus->routeLeakedToVrf()) handleLeak(key);
}

void LeakIndex::handleLeak(Routing::DestVrfPrefix const& key) {
  auto const& [vrfId, prefix] = key;
  if (prefix.isNullPrefix() || prefix.af() != in.af)
    return TRACE(1, "ignoring the leak of {} into vrfId {}: not a valid {} prefix", prefix, vrfId, in.af);
  Routing::RouteLeakedToVrf leak;
  auto const found = in.connRouteLeakStatus->routeLeakedToVrfFind(key, leak);
  if (found != Quarm::Found::unreadable) into_.set(vrfId, prefix, found == Quarm::Found::yes);
}

bool LeakIndex::has(VrfId destination, IpGenPrefix const& prefix) const { return into_.has(destination, prefix); }
std::vector<Kovnet::IpGenPrefix> LeakIndex::into(VrfId destination) const { return into_.of(destination); }
std::vector<Kovnet::IpGenPrefix> LeakIndex::into(VrfId destination, IpGenAddr const& addr) const {
  return into_.covering(destination, addr);
}

std::vector<Vrf::VrfIdMap::VrfId> LeakIndex::destinations(VrfId source, IpGenAddr const& addr) const {
  std::vector<VrfId> found;
  for (auto const& prefix : from_.covering(source, addr)) {
    auto const leaked = connRouteLeakLocalStatus()->routeLeakedFromVrf({source, prefix});
    for (auto const vrfId : leaked->destVrfId()) found.push_back(vrfId);
  }
  return found;
}

}  // namespace Arp
