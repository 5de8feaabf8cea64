#include "Arp/hostroute/RouteSummarySm.h"

namespace Arp {
using Quarm::Found;
using Routing::General::VrfRoutePrioStatus, Routing::General::VrfRoutePrioStatusAll;

RouteSummarySm::RouteSummarySm(Inputs inputs) : in(std::move(inputs)) {
  watch(summaryTaskIs({in.scheduler, 3, "AttachedRouteSummary"}), &Kovkit::Task::taskRun,
        &RouteSummarySm::handleTaskRun);
  follow(in.attachRouteStatus);
  follow(in.attachRoute6Status);
  auto const priorities = vrfRoutePrioStatusAllIs();
  watch(priorities, &VrfRoutePrioStatusAll::vrfRoutePrioStatusChanged,
        [this](VrfId const& vrfId, Ptr<VrfRoutePrioStatus> const& old) {
          unwatch(old);
          watch(vrfRoutePrioStatusAll()->vrfRoutePrioStatus(vrfId), &VrfRoutePrioStatus::priorityChanged,
                [this, vrfId] { handleVrfChange(vrfId); });
          handleVrfChange(vrfId);
        });
  vrfRoutePrioStatusSmIs({in.vrfPrioritizationConfigAll, in.vrfIdMap, priorities});
  watch(in.vrfIdMap, &Vrf::VrfIdMap::Status::vrfChanged, &RouteSummarySm::handleVrfChange);
  watch(in.shmemEm, &KuvSharedMem::EntityManager::writeAgain, [this] {
    for (auto const& [vrfId, counts] : counts_) handleVrfChange(vrfId);
  });
  for (auto const& [vrfId, vrf] : in.vrfIdMap->vrf()) handleVrfChange(vrfId);
  for (auto const& [vrfId, summary] : in.allVrfRouteSummary->vrfRouteSummary()) handleVrfChange(vrfId);
}

// ---- the counted rows

void RouteSummarySm::follow(Ptr<Routing::AttachedRouteStatus const> const& rows) {
  watch(rows, &Routing::AttachedRouteStatus::attachedRouteChanged, [this, rows = rows.get()](Key const& key) {
    Route route{key, {}, {}};
    auto const found = rows->attachedRouteFind(key, route);
    if (found != Found::unreadable) handleRoute(route, found == Found::yes);
  });
  passes_.add(rows->attachedRoute(), [this](auto const& row) { handleRoute(row.second, true); });
}

void RouteSummarySm::handleRoute(Route const& route, bool there) {
  bool const counts = there && shouldUpdateSummary(route);
  if (counts && counted_.insert(route.key).second) incCountByVrf(route.key);
  if (!counts && counted_.erase(route.key)) decCountByVrf(route.key);
}

bool RouteSummarySm::shouldUpdateSummary(Route const& route) const {
  return route.isHostRoute && !Kovnet::MgmtIntfId::isMgmtIntfId(route.key.intfId);
}

std::uint32_t& RouteSummarySm::count(Key const& key) {
  handleVrfChange(key.vrfId);
  auto& counts = counts_[key.vrfId];
  return key.addr.isV4() ? counts.v4 : counts.v6;
}

// ---- the summaries

void RouteSummarySm::handleVrfChange(VrfId const& vrfId) {
  changedVrfIs(vrfId);
  summaryTask()->scheduleTask();
}

void RouteSummarySm::handleTaskRun() {
  if (passes_.slice(*summaryTask())) changedVrfDrain(summaryTask(), [this](VrfId vrfId) { write(vrfId); });
}

Routing::RoutePriority RouteSummarySm::getRoutePriority(VrfId vrfId) const {
  auto const known = vrfRoutePrioStatusAll()->vrfRoutePrioStatus(vrfId);
  return known ? known->priority().priority() : Routing::routePriorityUnspecified;
}

void RouteSummarySm::write(VrfId vrfId) {
  auto const [v4, v6] = counts_[vrfId];
  if (maybeDelVrfSummary(vrfId)) return;
  auto const summary = in.allVrfRouteSummary->vrfRouteSummaryIs(vrfId);
  auto const writeCount = [&](auto& ofType, int attached, auto& ofLength, int host, std::uint32_t routes) {
    if (!routes) {
      ofType.del(attached);
      ofLength.del(host);
      return;
    }
    Routing::RouteSummary::PriorityCount count;
    count.counterInc(getRoutePriority(vrfId), routes);
    ofType.is(attached, {})->prioritiesCountIs(count);
    ofLength.is(host, {})->countIs(routes);
  };
  writeCount(summary->v4RouteCount_, 5, summary->v4MaskLen_, 32, v4);
  writeCount(summary->v6RouteCount_, 3, summary->v6MaskLen_, 128, v6);
  TRACE(6, "new counts for vrfId {} v4Attached {} v6Attached {}", vrfId, v4, v6);
  in.allVrfRouteSummary->written(vrfId);
}

bool RouteSummarySm::maybeDelVrfSummary(VrfId vrfId) {
  if (counts_[vrfId] != Counts()) return false;
  counts_.erase(vrfId);
  Vrf::VrfIdMap::VrfEntry vrf;
  if (in.vrfIdMap->vrfFind(vrfId, vrf) != Found::no) return false;
  TRACE(6, "Arp route summary for vrfId {} is deleted", vrfId);
  in.allVrfRouteSummary->vrfRouteSummaryDel(vrfId);
  in.allVrfRouteSummary->written(vrfId);
  return true;
}

}  // namespace Arp
