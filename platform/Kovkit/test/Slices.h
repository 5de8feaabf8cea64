// Cuts all long work into slices of one item, for as long as the object exists. So a test covers everything that can
// happen between two slices.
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
