// Declares what the headers of this folder have in common. They describe the state that the agent shares with the rest
// of the switch: entities, the rows of shared tables, and the values in them.
//
// The comment above a type names its writers. "Clients" are other agents. "The file" is the configuration file of the
// program neighbour-agent, and "the mirror" is platform/KernelMirror, which publishes the state of the kernel. On a
// switch, other agents write what these two write.
//
// The folder also contains the state machines that maintain derived data: directories by name, device and VRF, route
// tries, and inverse indexes. Such a machine fills its output and begins to watch its inputs in its constructor. So
// when later watchers of the same inputs are notified of a change, the derived data is already up to date.
// (ArpIntfStatusManagerRoot is an exception: it fills its output in slices.)
//
// A lookup that finds nothing returns the default value. Stored rows and entries always contain an address, an id or a
// name, so they differ from the default value.
#pragma once

#include "Kovnet/Types.h"
#include "Kuv/Entity.h"
#include "Quarm/Quarm.h"

namespace Kuv {

// Parses a decimal number. Returns nothing if it is greater than `most`, or if the text contains anything else, such as
// a sign, a space or a leading zero.
Optional<std::uint64_t> digits(std::string_view text, std::uint64_t most);

// A number with a type of its own. Its text is the decimal number.
template <class Self, class N> struct Number {
  N value = 0;
  constexpr Number() = default;
  constexpr Number(N n) : value(n) {}
  static constexpr Self idToValue(N n) { return Self(n); }
  constexpr N id() const { return value; }
  constexpr auto operator<=>(Number const&) const = default;
  String stringValue() const { return std::to_string(value); }
  static Optional<Self> fromText(std::string_view text) {
    if (auto const number = digits(text, std::numeric_limits<N>::max())) return Self(static_cast<N>(*number));
    return {};
  }
};

}  // namespace Kuv

// An entity whose name is an argument of its constructor.
#define KUV_NAMED(Type)                                                                  \
  template <int = 0> explicit Type(Pelmo::String name = {}) : kuvKey(std::move(name)) {} \
  KUV_KEY(Pelmo::String, name)
#define KUV_NUMBER(Type, N)            \
  struct Type : Kuv::Number<Type, N> { \
    using Number::Number;              \
  }

namespace Model {  // the names that all namespaces of this folder use
using Kovnet::U8, Kovnet::U16, Kovnet::U32, Kovnet::U64;
using Pelmo::Ptr, Pelmo::String;

using Kovnet::AddressFamily, Kovnet::EthAddr, Kovnet::IntfId, Kovnet::NamespaceName;
using Kovnet::Ip6Addr, Kovnet::IpAddr, Kovnet::IpGenAddr;
using Kovnet::Ip6AddrWithMask, Kovnet::IpAddrWithMask, Kovnet::IpGenAddrWithMask;
using Kovnet::Ip6Prefix, Kovnet::IpGenPrefix, Kovnet::Prefix;
using L3::VrfName, Vrf::VrfIdMap::VrfId;
}  // namespace Model
