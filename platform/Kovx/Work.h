// Slices of work, and the keys of the entries that are processed.
#pragma once

#include <array>

#include "Kovx/Paths.h"

namespace Kovx {

// One slice of work. Call over() after each item, and stop when it returns true.
class Slice {
 public:
  explicit Slice(Kovkit::Task* task = nullptr) : task_(task) {}  // without a task, it is never over
  bool over() const {
    ++items_;
    return task_ && task_->taskShouldYield();
  }
  std::uint32_t items() const { return items_; }

 private:
  Kovkit::Task* task_;
  mutable std::uint32_t items_ = 0;
};

class Worker {  // does long work in slices
 public:
  Worker() = default;
  Worker(Worker const&) = delete;
  virtual ~Worker() = default;
  virtual bool work(Slice const& slice) = 0;  // one slice; false: work is left
  virtual std::size_t left() const = 0;
  Ptr<Kovkit::Task> task;  // null: the whole work is done at once
};

// The keys on a path, from its beginning to an entry. Unused ones are null.
struct Keys : std::array<Ptr<Box const>, 4> {
  bool operator<(Keys const& other) const;
  Keys with(Ptr<Box const> key) const;  // appends this key
  std::array<void const*, 4> values() const;
  String text() const;  // "k1=red, k2=..."
};

}  // namespace Kovx
