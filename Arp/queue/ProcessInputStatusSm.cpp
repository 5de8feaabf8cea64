/*
 * Drains one interface's addresses over one or more task runs, handing each to the manager, and
 * has the manager delete this state machine in the run that leaves nothing.
 */
#include "Arp/queue/ProcessInputStatusSm.h"

namespace Arp {

ProcessInputStatusSm::ProcessInputStatusSm(Inputs inputs) : in(std::move(inputs)) {
  watch(taskIs({in.scheduler, 3, "entryIntfStatusTask"}), &Kovkit::Task::taskRun, &ProcessInputStatusSm::handleTaskRun);
}

void ProcessInputStatusSm::handleTaskRun() {
  if (!task()->taskCurrentlyRunning()) return;
  auto const progress = backlogDrain(task(), [this](IpGenAddr const& addr) { backlogProcessElem(addr); });
  TRACE(8, "vrf {} on {} {}", in.mgr->vrfName(), in.intfId, progress);
  if (progress.left) return;
  TRACE(6, "vrf {} on {} finished processing backlog", in.mgr->vrfName(), in.intfId);
  // This has to come last: the manager gives up this state machine here, so no member may be used
  // afterwards.
  in.mgr->processInputStatusSmDel(in.intfId);
}

void ProcessInputStatusSm::backlogProcessElem(IpGenAddr const& addr) {
  TRACE(8, "vrf {} neighbor {} on {}", in.mgr->vrfName(), addr, in.intfId);
  in.mgr->handleGenEntryInputStatus(addr, in.intfId);
}

}  // namespace Arp
