// Long work over one collection after the other, in slices of a run.
//
//   passes_.add(table->arpEntry(), [this](auto const& row) { ... });
//   if (!passes_.slice(run_)) return run_.timeMinIs(0);
//
// Between two slices a pass rests on the item that it had in hand, whatever becomes of the collection.
#pragma once

#include <deque>
#include <functional>
#include <optional>

#include "Kovkit/Run.h"

namespace Arp {

class Passes {
 public:
  template <class Walk, class Use> void add(Walk walk, Use use) {
    using At = std::optional<typename Walk::Iterator>;
    left_.push_back([walk, use, at = At()](Kovkit::Run const& run) mutable {
      at ? void(++*at) : void(at.emplace(walk.begin()));
      for (; !(*at == nullptr); ++*at) {
        use(**at);
        if (run.shouldYield()) return false;
      }
      return true;
    });
  }
  bool slice(Kovkit::Run const& run) {  // true: nothing is left
    for (; !left_.empty(); left_.pop_front()) {
      if (!left_.front()(run)) return false;
    }
    return true;
  }

 private:
  std::deque<std::function<bool(Kovkit::Run const&)>> left_;
};

}  // namespace Arp
