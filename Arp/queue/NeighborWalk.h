// Visits many neighbours, interface by interface, in slices.
//
// A backlog contains the interfaces that still have to be visited. The neighbours of each interface are in a
// collection, ordered by address. The walk remembers its place between two slices. Neighbours and interfaces can be
// removed at any time, even by the visit itself; the walk then continues behind them. After the last interface, it
// continues with the first one, until the backlog is empty.
//
// If the visit of a neighbour throws an exception, this is traced, and the walk continues with the next neighbour.
#pragma once

#include "Brisktrace/Trace.h"
#include "Kuv/Entity.h"

namespace Arp {

template <class Intf, class Addr> class NeighborWalk {
 public:
  // Where the next slice begins: the interface, and the address on it.
  Kuv::Optional<Intf> bookmark;
  Kuv::Optional<Addr> bookmark2;

  // Call this when an interface is put on the backlog again. If the walk is currently on this interface, it will visit
  // all neighbours there once more.
  void again(Intf const& intf) { again_ |= intf == bookmark; }

  // Runs one slice. neighborsOf(intf) returns the neighbours, ordered by address, and visit(intf, addr, neighbor)
  // handles one of them. The slice ends when timeOver(), which is called before each visit except the first, returns
  // true. Returns the number of interfaces that were started or continued.
  template <class NeighborsOf, class Visit, class TimeOver>
  std::uint32_t slice(Kuv::Set<Intf>& backlog, NeighborsOf neighborsOf, Visit visit, TimeOver timeOver) {
    std::uint32_t begun = 0;
    bool visited = false;
    while (auto const intf = next(backlog)) {
      auto from = std::exchange(bookmark2, {});
      if (intf != bookmark) from.reset();
      bookmark = intf;
      ++begun;
      auto const all = neighborsOf(*intf);
      for (auto const& [addr, neighbor] : from ? all.from(*from) : all) {
        if (visited && timeOver()) {
          bookmark2 = addr;
          return begun;
        }
        visited = true;
        try {
          visit(*intf, addr, neighbor);
        } catch (std::exception const& failure) {
          TRACE(0, "neighbor {} on {}: {}", addr, *intf, failure.what());
        }
      }
      if (!std::exchange(again_, false)) backlog.del(*intf);
    }
    reset();
    return begun;
  }
  void reset() {
    bookmark.reset();
    bookmark2.reset();
    again_ = false;
  }

 private:
  Kuv::Optional<Intf> next(Kuv::Set<Intf> const& backlog) const {
    auto const all = backlog.walk();
    if (bookmark) {
      for (auto const& intf : all.from(*bookmark)) return intf;
    }
    for (auto const& intf : all) return intf;
    return {};
  }
  bool again_ = false;
};

}  // namespace Arp
