/*
 * Turns each change in the ARP and neighbour tables into an event for the log. A notification
 * carries only the key, so the handler reads the entry again, and eventOf combines both with the
 * name of the VRF.
 */
#include "Arp/vrf/ArpEventMonSm.h"

namespace ArpEventMon {

ArpEventMonSm::ArpEventMonSm(Inputs inputs) : in(std::move(inputs)) {
  watch(in.arpQuarm, &Arp::Table::Status::arpEntryChanged, &ArpEventMonSm::handleArpEntry);
  watch(in.arpQuarm, &Arp::Table::Status::neighborEntryChanged, &ArpEventMonSm::handleNeighborEntry);
}

void ArpEventMonSm::handleArpEntry(Arp::Table::ArpKey const& key) {
  log_->logArp(eventOf(key, in.arpQuarm->arpEntry(key)));
}

void ArpEventMonSm::handleNeighborEntry(Arp::Table::ArpKey const& key) {
  log_->logNeighbor(eventOf(key, in.arpQuarm->neighborEntry(key)));
}

EventMon_Arp::ArpEvent ArpEventMonSm::eventOf(Arp::Table::ArpKey const& key, Arp::Table::ArpEntry const& entry) const {
  // A missing entry reads as a default one, which counts as removed. Anything else is "added",
  // including a change to an existing entry.
  auto const* const changeType = entry == Arp::Table::ArpEntry() ? "removed" : "added";
  return ArpEventMon::eventOf(changeType, key, entry, *in.arpQuarmVrfIdMap);
}

EventMon_Arp::ArpEvent eventOf(char const* changeType, Arp::Table::ArpKey const& key, Arp::Table::ArpEntry const& entry,
                               Vrf::VrfIdMap::Status const& vrfs) {
  // The kind of event follows the family of the address, not the table that it came from.
  EventMon_Arp::ArpEvent event("", key.addr.isV4() ? "arp" : "neighbor");
  event.changeType = changeType;
  event.ipGenAddr = key.addr;
  event.intfId = key.intfId;
  event.vrfName = vrfs.vrf(key.vrfId).vrfName;
  event.ethAddr = entry.ethAddr;
  event.isStatic = entry.isStatic;
  return event;
}

}  // namespace ArpEventMon
