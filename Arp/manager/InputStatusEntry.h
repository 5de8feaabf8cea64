// Writes a configured neighbour to the input status of an interface, so that it is added to the kernel.
//
// The entry gets the interface of the input status, because an IPv4 neighbour can be configured without one. If a
// learned neighbour has to be refreshed immediately, immediateRefreshStatus records whether that has been done.
#pragma once

#include "Model/ArpTable.h"

namespace Arp {

inline void inputStatusEntryIs(InputStatusIntf* intfStatus, InputConfigEntry const& entry) {
  bool const dynamic = entry.type == ArpType::dynamic();
  auto status = entry;
  status.intfId = intfStatus->intfId();
  if (!dynamic) {
    status.quickRefreshTime = QuickRefreshTime::none();
    status.refreshData = 0;
  }
  intfStatus->entryIs(status);

  if (!dynamic || entry.quickRefreshTime != QuickRefreshTime::immediate()) {
    intfStatus->immediateRefreshStatusDel(entry.addr);
  } else if (!intfStatus->immediateRefreshStatusHas(entry.addr)) {
    intfStatus->immediateRefreshStatusIs(entry.addr, QuickRefreshStatus::invalid());
  }
}

}  // namespace Arp
