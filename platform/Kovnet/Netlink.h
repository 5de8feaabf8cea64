// Reads the kernel's messages about links, addresses and neighbours.
//
// A message consists of a header, which depends on its type, and attributes. Nothing is read beyond the end of the
// message. An attribute that is missing or has an unexpected size is read as the default value.
#pragma once

#include <libmnl/libmnl.h>
#include <sys/socket.h>

#include <cstring>

#include "Kovnet/Types.h"

namespace Kovnet {

// Whether the buffer contains a whole message. libmnl's own check treats a length of more than 2 GB as negative.
inline bool isMessage(nlmsghdr const* message, int left) {
  return left >= int(sizeof *message) && message->nlmsg_len >= sizeof *message && message->nlmsg_len <= U32(left);
}

// The message must be at least as long as this header.
template <class Header> Header const& headerOf(nlmsghdr const* message) {
  return *static_cast<Header const*>(mnl_nlmsg_get_payload(message));
}

template <U16 last> struct Attributes {
  nlattr const* all[last + 1] = {};

  Attributes(nlmsghdr const* message, std::size_t header) {
    auto const keep = [](nlattr const* attribute, void* all) {
      if (auto const type = mnl_attr_get_type(attribute); type <= last)
        static_cast<nlattr const**>(all)[type] = attribute;
      return MNL_CB_OK;
    };
    mnl_attr_parse(message, header, keep, all);
  }
  template <class Value> Value get(U16 type) const {
    Value value{};
    if (all[type] && mnl_attr_get_payload_len(all[type]) == sizeof value) {
      std::memcpy(static_cast<void*>(&value), mnl_attr_get_payload(all[type]), sizeof value);
    }
    return value;
  }
  IpGenAddr address(int family, U16 type) const {
    return family == AF_INET ? IpGenAddr(get<IpAddr>(type)) : IpGenAddr(get<Ip6Addr>(type));
  }
};

}  // namespace Kovnet
