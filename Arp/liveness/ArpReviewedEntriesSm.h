// After a restart the monitors learn whom the switch knows.
//
// The neighbour table still has the neighbours of the last run, and what does not change there is told to nobody. So
// once both managers of a VRF have compared the table with the kernel, the VRF is shown everybody who stands in it, as
// if they had just been added. It is shown them again when one of its monitors is a new one.
//
// Managers that begin before the VRF has its routes may be long in reviewing it. Their neighbours age meanwhile: they
// are shown at once.
#pragma once

#include "Arp/liveness/ArpMonitorSm.h"
#include "Arp/liveness/MonitorMacSm.h"
#include "Arp/view/ArpReviewed.h"

namespace Arp {

class ArpReviewedEntriesSm : public Kuv::StateMachine, private TableReader {
 public:
  struct Inputs {
    TableReader* vrf;  // hands an entry to all that follow the table
    Ptr<ArpReviewedVrf const> arpReviewedVrf;
    bool waits;  // for the review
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
