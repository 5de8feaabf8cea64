#include "Arp/hostroute/RouteSummarySm.h"

namespace Arp {
using Quarm::Found;
using Routing::General::VrfRoutePrioStatus, Routing::General::VrfRoutePrioStatusAll;

RouteSummarySm::RouteSummarySm(Inputs inputs) : in(std::move(inputs)) {
  watch(summaryTaskIs({in.scheduler, 3, "AttachedRouteSummary"}), &Kovkit::Task::taskRun,
        [this] { changedVrfDrain(summaryTask(), [this](VrfId vrfId) { write(vrfId); }); });
  for (auto const& rows : {in.attachRouteStatus, in.attachRoute6Status}) {
    watch(rows, &Routing::AttachedRouteStatus::attachedRouteChanged,
          [this, rows = rows.get()](Routing::AttachedRouteKey const& key) { handleRoute(*rows, key); });
    for (auto const& [key, route] : rows->attachedRoute()) handleRoute(*rows, key);
  }
  auto const priorities = vrfRoutePrioStatusAllIs();
  watch(priorities, &VrfRoutePrioStatusAll::vrfRoutePrioStatusChanged,
        [this](VrfId const& vrfId, Ptr<VrfRoutePrioStatus> const& old) {
          unwatch(old);
          watch(vrfRoutePrioStatusAll()->vrfRoutePrioStatus(vrfId), &VrfRoutePrioStatus::priorityChanged,
                [this, vrfId] { handleVrf(vrfId); });
          handleVrf(vrfId);
        });
  vrfRoutePrioStatusSmIs({in.vrfPrioritizationConfigAll, in.vrfIdMap, priorities});
  watch(in.vrfIdMap, &Vrf::VrfIdMap::Status::vrfChanged, &RouteSummarySm::handleVrf);
  for (auto const& [vrfId, vrf] : in.vrfIdMap->vrf()) handleVrf(vrfId);
  for (auto const& [vrfId, summary] : in.allVrfRouteSummary->vrfRouteSummary()) handleVrf(vrfId);
}

void RouteSummarySm::handleRoute(Routing::AttachedRouteStatus const& rows, Routing::AttachedRouteKey const& key) {
  Routing::AttachedRoute route;
  auto const found = rows.attachedRouteFind(key, route);
  if (found == Found::unreadable) return;
  bool const counts = found == Found::yes && route.isHostRoute && !Kovnet::MgmtIntfId::isMgmtIntfId(key.intfId);
  if (counts ? !counted_.insert(key).second : !counted_.erase(key)) return;
  auto& all = counts_[key.vrfId];
  (key.addr.isV4() ? all.v4 : all.v6) += counts ? 1 : -1;
  handleVrf(key.vrfId);
}

void RouteSummarySm::handleVrf(VrfId const& vrfId) {
  changedVrfIs(vrfId);
  summaryTask()->scheduleTask();
}

void RouteSummarySm::write(VrfId vrfId) {
  auto& all = *in.allVrfRouteSummary;
  auto const [v4, v6] = counts_[vrfId];
  if (!v4 && !v6) counts_.erase(vrfId);
  Vrf::VrfIdMap::VrfEntry vrf;
  if (!v4 && !v6 && in.vrfIdMap->vrfFind(vrfId, vrf) == Found::no) {
    TRACE(6, "Arp route summary for vrfId {} is deleted", vrfId);
    all.vrfRouteSummaryDel(vrfId);
    return all.written(vrfId);
  }
  auto const known = vrfRoutePrioStatusAll()->vrfRoutePrioStatus(vrfId);
  auto const priority = known ? known->priority().priority() : Routing::routePriorityUnspecified;
  auto const summary = all.vrfRouteSummaryIs(vrfId);
  auto const tell = [&](auto& ofType, int attached, auto& ofLength, int host, std::uint32_t routes) {
    if (!routes) {
      ofType.del(attached);
      ofLength.del(host);
      return;
    }
    Routing::RouteSummary::PriorityCount count;
    count.counterInc(priority, routes);
    ofType.is(attached, {})->prioritiesCountIs(count);
    ofLength.is(host, {})->countIs(routes);
  };
  tell(summary->v4RouteCount_, 5, summary->v4MaskLen_, 32, v4);
  tell(summary->v6RouteCount_, 3, summary->v6MaskLen_, 128, v6);
  TRACE(6, "new counts for vrfId {} v4Attached {} v6Attached {}", vrfId, v4, v6);
  all.written(vrfId);
}

}  // namespace Arp
