// Logs each neighbour that is added to the neighbour table, changed or removed.
//
// A record contains the state after the change, with the VRF's name instead of its id. Neighbours that are in the table
// when this state machine starts aren't logged.
#pragma once

#include "AgentBase/Log.h"
#include "Kuv/StateMachine.h"
#include "Model/ArpTable.h"
#include "Model/Vrf.h"

namespace ArpEventMon {
using namespace Model;

class ArpEventMonSm : public Kuv::StateMachine {
 public:
  struct Inputs {
    Ptr<Arp::Table::Status const> arpQuarm;
    Ptr<Vrf::VrfIdMap::Status const> arpQuarmVrfIdMap;
    bool operator==(Inputs const&) const = default;
  } const in;
  explicit ArpEventMonSm(Inputs inputs);
  void handleArpEntry(Arp::Table::ArpKey const& key);
  void handleNeighborEntry(Arp::Table::ArpKey const& key);

 private:
  EventMon_Arp::ArpEvent eventOf(Arp::Table::ArpKey const& key, Arp::Table::ArpEntry const& entry) const;
  Ptr<EventMon_Arp::GenericEventMonHelper> const log_ = Pelmo::make<EventMon_Arp::GenericEventMonHelper>();
};

// The record for a row.
EventMon_Arp::ArpEvent eventOf(char const* changeType, Arp::Table::ArpKey const& key, Arp::Table::ArpEntry const& entry,
                               Vrf::VrfIdMap::Status const& vrfs);

}  // namespace ArpEventMon
