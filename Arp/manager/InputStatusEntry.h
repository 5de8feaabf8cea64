// A configured neighbour becomes one that the kernel is to hold: it enters the input status of an interface.
//
// The entry's own interface does not count, since an IPv4 neighbour may be configured without one. A learned neighbour
// may have to be refreshed at once; that stays marked beside it until it is done.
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
