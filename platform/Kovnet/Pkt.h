// A whole Ethernet frame. It never changes, so it is shared as long as somebody needs it.
#pragma once

#include <algorithm>
#include <span>

#include "Kovnet/Types.h"

namespace Kovnet {

class Pkt : public Pelmo::Node {
 public:
  using Ptr = Pelmo::Ptr<Pkt const>;

  // toOtherHost: received, but sent to a MAC that is not the device's.
  explicit Pkt(std::span<U8 const> frame, bool toOtherHost = false)
      : space_(before + frame.size()), toOtherHost_(toOtherHost) {
    std::copy(frame.begin(), frame.end(), space_.begin() + before);
  }
  std::span<U8 const> bytes() const { return std::span(space_).subspan(before); }
  bool toOtherHost() const { return toOtherHost_; }

 private:
  static constexpr std::size_t before = 2;  // so that what follows the Ethernet header of 14 bytes is aligned
  std::vector<U8> space_;
  bool toOtherHost_;
};

}  // namespace Kovnet
