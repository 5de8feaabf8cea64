// Stores the aging neighbours of an interface.
//
// There may be 100,000 of them. Each tick of the timer visits all of them. So do the kernel's answers to a query, in an
// order of their own. To make this fast, the entries are in one vector, in which each keeps its place until it is
// deleted. A hash map leads from an address to its place. Entries are changed in place, without notifying anyone.
#pragma once

#include <unordered_map>

#include "Arp/liveness/Aging.h"

namespace ArpMonitor {

class AgingEntries : public Kuv::Member {
 public:
  using Place = U32;  // from 0 to end()
  std::size_t size() const { return places_.size(); }
  Place end() const { return Place(entries_.size()); }
  ArpGenEntryStatus* at(Place place) { return isFree(entries_[place]) ? nullptr : &entries_[place]; }
  ArpGenEntryStatus* find(IpGenAddr const& addr) {
    auto const found = places_.find(addr);
    return found == places_.end() ? nullptr : &entries_[found->second];
  }
  ArpGenEntryStatus& add(IpGenAddr const& addr);  // only for an address that has no entry
  void del(IpGenAddr const& addr);
  template <class Use> void each(AddressFamily af, Use use) {  // the default value: both families
    for (auto& entry : entries_) {
      if (!isFree(entry) && (af == AddressFamily() || af == entry.ipGenAddr.af())) use(entry);
    }
  }

 private:
  struct Hash {
    std::size_t operator()(IpGenAddr const& addr) const;
  };
  static bool isFree(ArpGenEntryStatus const& entry) { return entry.ipGenAddr == IpGenAddr(); }
  Kuv::Tree tree() const override;
  void treeIs(Kuv::Tree const&) override { throw std::invalid_argument("the aging of neighbours is not to be set"); }

  std::vector<ArpGenEntryStatus> entries_;
  std::vector<Place> free_;
  std::unordered_map<IpGenAddr, Place, Hash> places_;
};

}  // namespace ArpMonitor
