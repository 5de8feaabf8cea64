// Publishes the number of host routes of each VRF and address family, under the priority of the VRF's routes.
//
// It counts the rows that are used as host routes (isHostRoute), except those on management interfaces. A first pass
// over the tables counts the existing rows; changes of rows are counted immediately. The summaries are not written
// before this pass has ended, because those of the last agent are right until then. All changes of a VRF in one turn of
// the event loop cause a single write. A VRF has a summary for as long as it exists or has host routes.
//
// The agent only runs this state machine when the neighbour managers use the FIB's own routes.
#pragma once

#include "Kovkit/Passes.h"
#include "Model/Routing.h"
#include "Quarm/SharedMem.h"

namespace Arp {

class RouteSummarySm : public Kuv::StateMachine {
  template <class T> using Ptr = Kuv::Ptr<T>;
  using VrfId = Vrf::VrfIdMap::VrfId;
  using Route = Routing::AttachedRoute;
  using Key = Routing::AttachedRouteKey;

 public:
  struct Inputs {
    Ptr<Routing::AttachedRouteStatus const> attachRouteStatus, attachRoute6Status;
    Ptr<Kovkit::TaskScheduler> scheduler;
    Ptr<Vrf::VrfIdMap::Status const> vrfIdMap;
    Ptr<Routing::RouteSummary::AllVrfRouteSummary> allVrfRouteSummary;
    Ptr<Routing::VrfPrioritizationConfigAll const> vrfPrioritizationConfigAll;
    Ptr<KuvSharedMem::EntityManager const> shmemEm;  // signals when refused rows can be written again
    bool operator==(Inputs const&) const = default;
  } const in;
  explicit RouteSummarySm(Inputs inputs);

  bool shouldUpdateSummary(Route const& route) const;
  Routing::RoutePriority getRoutePriority(VrfId vrfId) const;

  KUV_CHILD(Kovkit::Task, summaryTask)
  KOVKIT_BACKLOG(VrfId, changedVrf)
  KUV_CHILD(Routing::General::VrfRoutePrioStatusAll, vrfRoutePrioStatusAll)
  KUV_CHILD(Routing::General::VrfRoutePrioStatusSm, vrfRoutePrioStatusSm)

 private:
  struct Counts {
    std::uint32_t v4 = 0, v6 = 0;
    bool operator==(Counts const&) const = default;
  };
  void follow(Ptr<Routing::AttachedRouteStatus const> const& rows);
  void handleRoute(Route const& route, bool there);
  void incCountByVrf(Key const& key) { ++count(key); }
  void decCountByVrf(Key const& key) { --count(key); }
  std::uint32_t& count(Key const& key);
  void handleVrfChange(VrfId const& vrfId);
  void handleTaskRun();
  void write(VrfId vrfId);
  bool maybeDelVrfSummary(VrfId vrfId);

  Kovkit::Passes passes_;
  std::set<Key> counted_;
  std::map<VrfId, Counts> counts_;
};

}  // namespace Arp
