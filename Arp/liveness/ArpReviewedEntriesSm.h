// Passes the neighbours that are already in the neighbour table to the state machines of a VRF.
//
// After a restart of the agent, the table still contains the neighbours of the last run, but new watchers are notified
// only of changes. So when both managers of the VRF have compared the table with the kernel, each of the VRF's entries
// is passed on as if it had just been added. This is repeated when one of the VRF's monitors is replaced.
//
// Managers that start before the VRF has its routes may take long to compare the table. In that case, the entries are
// passed on at once (waits is false), so that the neighbours age in the meantime.
#pragma once

#include "Arp/liveness/ArpMonitorSm.h"
#include "Arp/liveness/MonitorMacSm.h"
#include "Arp/view/ArpReviewed.h"

namespace Arp {

class ArpReviewedEntriesSm : public Kuv::StateMachine, private TableReader {
 public:
  struct Inputs {
    TableReader* vrf;  // passes an entry to all state machines that need it
    Ptr<ArpReviewedVrf const> arpReviewedVrf;
    bool waits;  // until the managers have compared the table
    Ptr<Table::Status const> arpQuarm;
    Ptr<Kuv::Clock const> clock;
    Ptr<ArpMonitor::ArpMonitorSm> arpMonitorSm;
    Ptr<MonitorMacSm> monitorMacSm;
    bool operator==(Inputs const&) const = default;
  } const in;
  explicit ArpReviewedEntriesSm(Inputs inputs);

 private:
  void handleReviewed();
  void handleArpGenEntryAdd(Table::ArpEntry const& entry) override { in.vrf->handleArpGenEntryAdd(entry); }
  void handleTableReviewed() override { in.arpMonitorSm->doTriggerArpRefresh(); }
  KUV_CHILD(TableReview, tableReview)
};

}  // namespace Arp
