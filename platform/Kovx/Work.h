// Work in slices, and the keys by which it is filed.
#pragma once

#include <array>

#include "Kovx/Paths.h"

namespace Kovx {

// A run of a walk. Whoever works asks after each item whether it is over.
class Slice {
 public:
  explicit Slice(Kovkit::Task* task = nullptr) : task_(task) {}  // without a task it never is
  bool over() const {
    ++items_;
    return task_ && task_->taskShouldYield();
  }
  std::uint32_t items() const { return items_; }

 private:
  Kovkit::Task* task_;
  mutable std::uint32_t items_ = 0;
};

class Worker {  // has long work to do
 public:
  Worker() = default;
  Worker(Worker const&) = delete;
  virtual ~Worker() = default;
  virtual bool work(Slice const& slice) = 0;  // false: some is left
  virtual std::size_t left() const = 0;
  Ptr<Kovkit::Task> task;  // null: it works at once
};

// The keys from a path's beginning down to an entry; unused ones are null.
struct Keys : std::array<Ptr<Box const>, 4> {
  bool operator<(Keys const& other) const;
  Keys with(Ptr<Box const> key) const;  // and this one behind them
  std::array<void const*, 4> values() const;
  String text() const;  // "k1=red, k2=..."
};

}  // namespace Kovx
