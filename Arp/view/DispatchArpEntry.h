// One entry of the neighbour table at a time, for the machines that serve neighbours.
//
// The owner hands an entry over, and who watches `dispatch` reads it from `arpEntry`. A VRF's refresh dispatcher is of
// the second kind: its neighbour managers offer every learned neighbour that somebody has configured, and it passes on
// those that the neighbour table has with the same MAC, so that the VRF's monitor refreshes them.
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

// Whether the table has this neighbour, with this MAC and as static or not as it is here; its source may be another.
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
