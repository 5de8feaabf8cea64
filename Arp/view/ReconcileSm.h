// Holds the reconcile of the host routes back until every VRF knows its neighbours again.
//
// After a restart the published host routes are those of the agent's last run. They are right until the VRFs have
// reviewed the kernel's neighbours; then the ones without a neighbour must go. A reconcile before the last VRF has
// finished would take the routes of neighbours that are there. So each neighbour manager says when its first review
// starts and when it ends, and when none of either family is pending any more, the reconcile tasks are scheduled, in
// the order given.
//
// Only the active supervisor reviews: in any other run mode a start or an end says nothing.
#pragma once

#include "Arp/view/AgentRunMode.h"
#include "Kovkit/Task.h"
#include "Kovnet/Types.h"

namespace Arp {

class ReconcileSm : public Kuv::StateMachine {
  using VrfId = Vrf::VrfIdMap::VrfId;

 public:
  struct Inputs {
    Kuv::Ptr<AgentRunMode const> agentRunMode;
    std::vector<Kuv::Ptr<Kovkit::Task>> reconcileTasks;
    bool operator==(Inputs const&) const = default;
  } in;
  explicit ReconcileSm(Inputs inputs) : in(std::move(inputs)) {}
  void inputsIs(Inputs inputs);  // the VRFs go on with their reviews; other tasks are asked for a reconcile

  void startVrfReconcile(VrfId vrfId, Kovnet::AddressFamily af);
  void endVrfReconcile(VrfId vrfId, Kovnet::AddressFamily af);
  void reconcileAttachedRoutes();

  KUV_MAP(VrfId, bool, restartingVrfV4)  // whose review has not ended
  KUV_MAP(VrfId, bool, restartingVrfV6)

 private:
  Kuv::Map<VrfId, bool>* restarting(Kovnet::AddressFamily af);

  // Heard also while the machine is switched off.
  Kuv::Watch const v4_ = restartingVrfV4Changed().watch([this] { reconcileAttachedRoutes(); });
  Kuv::Watch const v6_ = restartingVrfV6Changed().watch([this] { reconcileAttachedRoutes(); });
};

}  // namespace Arp
