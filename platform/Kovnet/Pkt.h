// Contains a whole Ethernet frame. A frame never changes, so all its users share one object.
#pragma once

#include <algorithm>
#include <span>

#include "Kovnet/Types.h"

namespace Kovnet {

class Pkt : public Pelmo::Node {
 public:
  using Ptr = Pelmo::Ptr<Pkt const>;

  // toOtherHost: the frame was received, but its destination is not the device's MAC.
  explicit Pkt(std::span<U8 const> frame, bool toOtherHost = false)
      : space_(before + frame.size()), toOtherHost_(toOtherHost) {
    std::copy(frame.begin(), frame.end(), space_.begin() + before);
  }
  std::span<U8 const> bytes() const { return std::span(space_).subspan(before); }
  bool toOtherHost() const { return toOtherHost_; }

 private:
  static constexpr std::size_t before = 2;  // aligns the data after the Ethernet header, which has 14 bytes
  std::vector<U8> space_;
  bool toOtherHost_;
};

}  // namespace Kovnet
