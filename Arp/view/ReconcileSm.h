// Starts the reconciliation of the host routes after a restart, as soon as every VRF has reviewed its neighbours.
//
// After a restart, the published host routes are those of the agent's last run, and those without a neighbour must be
// removed (Arp/hostroute/RouteReconcile.cpp). This takes a pass over the host routes of all VRFs, and is only possible
// for VRFs that have reviewed the kernel's neighbours. So each neighbour manager reports when its first review starts
// and when it ends. When no review of either address family is pending any more, this state machine schedules the
// reconcile tasks, in the given order.
//
// Only the active supervisor does reviews. In any other run mode, the reports are ignored.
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
  void inputsIs(Inputs inputs);  // pending reviews stay pending; new tasks are scheduled after them

  void startVrfReconcile(VrfId vrfId, Kovnet::AddressFamily af);
  void endVrfReconcile(VrfId vrfId, Kovnet::AddressFamily af);
  void reconcileAttachedRoutes();

  KUV_MAP(VrfId, bool, restartingVrfV4)  // VRFs whose review hasn't ended
  KUV_MAP(VrfId, bool, restartingVrfV6)

 private:
  Kuv::Map<VrfId, bool>* restarting(Kovnet::AddressFamily af);

  // Unlike watch(), these also work while the state machine is switched off.
  Kuv::Watch const v4_ = restartingVrfV4Changed().watch([this] { reconcileAttachedRoutes(); });
  Kuv::Watch const v6_ = restartingVrfV6Changed().watch([this] { reconcileAttachedRoutes(); });
};

}  // namespace Arp
