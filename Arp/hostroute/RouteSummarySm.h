// Publishes how many host routes each VRF has, for each family, under the priority that the VRF's routes have.
//
// Counted are the rows that are to be used as host routes, but for those on management interfaces. The count is always
// that of the tables: it begins with what stands there, and follows every row. A VRF's summary is written once for all
// that has changed in a turn. It is there while the VRF is, or routes of it.
#pragma once

#include "Kovkit/Task.h"
#include "Model/Routing.h"

namespace Arp {

class RouteSummarySm : public Kuv::StateMachine {
  template <class T> using Ptr = Kuv::Ptr<T>;
  using VrfId = Vrf::VrfIdMap::VrfId;

 public:
  struct Inputs {
    Ptr<Routing::AttachedRouteStatus const> attachRouteStatus, attachRoute6Status;
    Ptr<Kovkit::TaskScheduler> scheduler;
    Ptr<Vrf::VrfIdMap::Status const> vrfIdMap;
    Ptr<Routing::RouteSummary::AllVrfRouteSummary> allVrfRouteSummary;
    Ptr<Routing::VrfPrioritizationConfigAll const> vrfPrioritizationConfigAll;
    bool operator==(Inputs const&) const = default;
  } const in;
  explicit RouteSummarySm(Inputs inputs);

  KUV_CHILD(Kovkit::Task, summaryTask)
  KOVKIT_BACKLOG(VrfId, changedVrf)
  KUV_CHILD(Routing::General::VrfRoutePrioStatusAll, vrfRoutePrioStatusAll)
  KUV_CHILD(Routing::General::VrfRoutePrioStatusSm, vrfRoutePrioStatusSm)

 private:
  void handleRoute(Routing::AttachedRouteStatus const& rows, Routing::AttachedRouteKey const& key);
  void handleVrf(VrfId const& vrfId);
  void write(VrfId vrfId);

  struct Counts {
    std::uint32_t v4 = 0, v6 = 0;
  };
  std::map<VrfId, Counts> counts_;
  std::set<Routing::AttachedRouteKey> counted_;
};

}  // namespace Arp
