// Publishes how many host routes each VRF has, for each family, under the priority that the VRF's routes have.
//
// Counted are the rows that are to be used as host routes, but for those on management interfaces. The count is always
// that of the tables: it begins with a pass over what stands there, and follows every row. A VRF's summary is written
// once for all that has changed in a turn, and not before that pass has ended: until then the last agent's is right.
// It is there while the VRF is, or routes of it.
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
    Ptr<KuvSharedMem::EntityManager const> shmemEm;  // says when refused rows are taken again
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
