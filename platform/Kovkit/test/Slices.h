// While one lives, all long work is cut into slices of one item: whatever can happen between two slices then does.
#pragma once

#include "Kovkit/Run.h"

namespace Kovkit {

class SlicesOfOne {
 public:
  explicit SlicesOfOne(bool on = true) {
    if (on) queue_->yieldInTest = [] { return true; };
  }
  SlicesOfOne(SlicesOfOne const&) = delete;
  ~SlicesOfOne() { queue_->yieldInTest = nullptr; }

 private:
  Ptr<RunQueue> const queue_ = RunQueue::on(Kuv::activityManager().clock());
};

}  // namespace Kovkit
