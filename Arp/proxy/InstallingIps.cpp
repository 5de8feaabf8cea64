/*
 * Enters each probed address in two collections, and a timer task purges from ipToMac those that
 * recentInstallingIp lacks, then empties the latter and runs again while addresses remain.
 */
#include "Arp/proxy/InstallingIps.h"

namespace Arp {

InstallingIps::InstallingIps(Inputs inputs) : in(std::move(inputs)) {
  installingIpTaskIs({in.taskScheduler, 3, "installingIpTask"});
  watch(installingIpTask(), &Kovkit::TimerTask::taskRun, &InstallingIps::handleInstallingIpTaskRun);
}

void InstallingIps::probed(Ip6Addr const& addr, EthAddr mac) {
  recentInstallingIpIs(addr);
  ipToMacIs(addr, mac);
  installingIpTask()->scheduleTaskLowestDelay(initialInstallingIpDelay);
}

void InstallingIps::handleInstallingIpTaskRun() {
  auto const task = installingIpTask();
  auto const all = ipToMac();
  TRACE(8, "vrf {} purge processing starting at key {} with {} items remaining", in.vrfName, bookmark_, all.size());
  bool first = true;
  for (auto const& [addr, mac] : bookmark_ ? all.from(*bookmark_) : all) {
    // The first address of a turn is handled without asking, so each turn makes progress.
    if (!std::exchange(first, false) && task->taskShouldYield()) {
      bookmark_ = addr;
      return task->scheduleTask();
    }
    if (recentInstallingIpHas(addr)) {
      TRACE(6, "not purging vrf {} neighbor {} as it was recently added", in.vrfName, addr);
    } else {
      TRACE(6, "purging vrf {} neighbor {}", in.vrfName, addr);
      ipToMacDel(addr);
    }
  }
  bookmark_.reset();
  // Emptied only after a complete purge. Done at a yield, it would make the next turn purge
  // addresses that were just probed.
  recentInstallingIpDelAll();
  if (!ipToMac().empty()) task->scheduleTaskLowestDelay(initialInstallingIpDelay);
}

}  // namespace Arp
