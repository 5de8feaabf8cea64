// A long look at neighbours, interface by interface, in slices.
//
// A backlog holds the interfaces still to be visited, each of which has its neighbours in a collection by address. The
// walk keeps its place between two slices. What is in its way may be removed at any moment, also by the visit itself:
// it goes on behind. After the last interface it goes round to those before its first one, until the backlog is empty.
//
// A visit that throws costs that neighbour its visit, and nobody else anything.
#pragma once

#include "Brisktrace/Trace.h"
#include "Kuv/Entity.h"

namespace Arp {

template <class Intf, class Addr> class NeighborWalk {
 public:
  // Where the next slice begins. The address counts inside that interface only.
  Kuv::Optional<Intf> bookmark;
  Kuv::Optional<Addr> bookmark2;

  // An interface of the backlog is to be visited from its first neighbour on, also when the walk is in it.
  void again(Intf const& intf) { again_ |= intf == bookmark; }

  // neighborsOf(intf) gives a walk over them by address; visit(intf, addr, neighbor) handles one; timeOver() is asked
  // after each. Gives the number of interfaces begun.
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
