#include "Arp/view/ReconcileSm.h"

namespace Arp {

void ReconcileSm::inputsIs(Inputs inputs) {
  bool const otherTasks = inputs.reconcileTasks != in.reconcileTasks;
  in = std::move(inputs);
  if (otherTasks) reconcileAttachedRoutes();
}

Kuv::Map<Vrf::VrfIdMap::VrfId, bool>* ReconcileSm::restarting(Kovnet::AddressFamily af) {
  if (af == Kovnet::ipv4()) return &restartingVrfV4_;
  if (af == Kovnet::ipv6()) return &restartingVrfV6_;
  return nullptr;
}

void ReconcileSm::startVrfReconcile(VrfId vrfId, Kovnet::AddressFamily af) {
  TRACE(8, "{} vrfId {} in mode {}", af, vrfId, in.agentRunMode->mode());
  if (!in.agentRunMode->isActive()) return;
  if (auto* const vrfs = restarting(af)) vrfs->set(vrfId, true);
}

void ReconcileSm::endVrfReconcile(VrfId vrfId, Kovnet::AddressFamily af) {
  TRACE(8, "{} vrfId {} in mode {}", af, vrfId, in.agentRunMode->mode());
  if (!in.agentRunMode->isActive()) return;
  if (auto* const vrfs = restarting(af)) vrfs->del(vrfId);
}

void ReconcileSm::reconcileAttachedRoutes() {
  auto const v4 = restartingVrfV4().size(), v6 = restartingVrfV6().size();
  TRACE(8, "{} pending ipv4 vrfs and {} pending ipv6 vrfs", v4, v6);
  if (v4 || v6) return;
  for (auto const& task : in.reconcileTasks) task->scheduleTask();
}

}  // namespace Arp
