// Passes neighbours to state machines, one at a time.
//
// The sender calls dispatchArpEntry. Watchers of `dispatch` read the neighbour from `arpEntry`.
//
// Each VRF has a dispatcher for refreshes, a DispatchQuarmArpEntry. When a writer adds or changes a configured entry of
// the type "dynamic", the neighbour manager passes the entry to this dispatcher. If the neighbour is in the neighbour
// table with the same MAC, the dispatcher forwards it, and the VRF's monitor restarts the neighbour's timeout.
#pragma once

#include "Model/ArpTable.h"

namespace Arp {

struct DispatchArpEntry : Kuv::Entity {
  Table::ArpEntry arpEntry;  // the latest
  KUV_ATTRIBUTE(U32, dispatch)
  virtual void dispatchArpEntry(Table::ArpEntry const& entry) {
    arpEntry = entry;
    dispatchInc();
  }
};

// Whether the table has this neighbour with the same MAC and the same isStatic. The source may differ.
inline bool inQuarm(Table::Status const& arpQuarm, Table::ArpEntry const& entry) {
  auto const stored = arpQuarm.of(entry.key.addr.af()).get(entry.key);
  return stored != Table::ArpEntry() && stored.ethAddr == entry.ethAddr && stored.isStatic == entry.isStatic;
}

struct DispatchQuarmArpEntry : DispatchArpEntry {
  struct Inputs {
    Ptr<Table::Status const> arpQuarm;
    bool operator==(Inputs const&) const = default;
  } const in;
  explicit DispatchQuarmArpEntry(Inputs inputs) : in(std::move(inputs)) {}
  void dispatchArpEntry(Table::ArpEntry const& entry) override {
    if (inQuarm(*in.arpQuarm, entry)) DispatchArpEntry::dispatchArpEntry(entry);
  }
};

}  // namespace Arp
