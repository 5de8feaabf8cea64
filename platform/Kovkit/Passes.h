// Processes several collections, one after the other, in the slices of a run or a task.
//
//   if (passes_.empty()) passes_.add(table->arpEntry(), [this](auto const& row) { ... });
//   if (!passes_.slice(*task())) return;  // not finished; the task is scheduled again
//
// Between two slices, each pass remembers the last item that it has processed. The collection may change or be deleted
// meanwhile.
#pragma once

#include <deque>
#include <functional>
#include <optional>

#include "Kovkit/Task.h"

namespace Kovkit {

class Passes {
 public:
  using ShouldYield = std::function<bool()>;  // called after each item

  template <class Walk, class Use> void add(Walk walk, Use use) {
    using At = std::optional<typename Walk::Iterator>;
    left_.push_back([walk, use, at = At()](ShouldYield const& shouldYield) mutable {
      at ? void(++*at) : void(at.emplace(walk.begin()));
      for (; !(*at == nullptr); ++*at) {
        use(**at);
        if (shouldYield()) return false;
      }
      return true;
    });
  }
  bool empty() const { return left_.empty(); }

  bool slice(ShouldYield const& shouldYield) {  // true: nothing is left
    for (; !left_.empty(); left_.pop_front()) {
      if (!left_.front()(shouldYield)) return false;
    }
    return true;
  }
  bool slice(Run const& run) {
    return slice([&] { return run.shouldYield(); });
  }
  bool slice(Task& task) {  // counts the items for the task, and schedules it again while something is left
    std::uint64_t done = 0;
    bool const ended = slice([&] { return ++done, task.taskShouldYield(); });
    task.taskWorkCountInc(done);
    if (!ended) task.scheduleTask();
    return ended;
  }

 private:
  std::deque<std::function<bool(ShouldYield const&)>> left_;
};

}  // namespace Kovkit
