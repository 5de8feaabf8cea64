// The state that the agent shares with the rest of the switch.
//
// The headers of this folder declare what other agents tell this one and what it tells them: entities, the rows of
// shared tables, and the values in them. Above each stands who writes it ("file" is the configuration
// that the host loads, "mirror" its view of the kernel, "clients" are other agents). With them stand the machines that
// keep derived data in step: directories by name, by device and by VRF, route tries, inverse indexes. Such a machine
// fills its output in its constructor and subscribes there, so in any other reaction what is derived already agrees
// with what it is derived from.
//
// What is absent reads as the default value; so a stored row or entry always has an address, an id or a name.
#pragma once

#include "Kovnet/Types.h"
#include "Kuv/Entity.h"
#include "Quarm/Quarm.h"

namespace Kuv {

Optional<std::uint64_t> digits(std::string_view text, std::uint64_t most);  // exactly those of a number up to most

// A number with a type of its own; its text is its digits.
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

// An entity that is given its name when it is made; the name is for dumps.
#define KUV_NAMED(Type)                                                                  \
  template <int = 0> explicit Type(Pelmo::String name = {}) : kuvKey(std::move(name)) {} \
  KUV_KEY(Pelmo::String, name)
#define KUV_NUMBER(Type, N)            \
  struct Type : Kuv::Number<Type, N> { \
    using Number::Number;              \
  }

namespace Model {  // what every namespace of this folder begins with
using Kovnet::U8, Kovnet::U16, Kovnet::U32, Kovnet::U64;
using Pelmo::Ptr, Pelmo::String;

using Kovnet::AddressFamily, Kovnet::EthAddr, Kovnet::IntfId, Kovnet::NamespaceName;
using Kovnet::Ip6Addr, Kovnet::IpAddr, Kovnet::IpGenAddr;
using Kovnet::Ip6AddrWithMask, Kovnet::IpAddrWithMask, Kovnet::IpGenAddrWithMask;
using Kovnet::Ip6Prefix, Kovnet::IpGenPrefix, Kovnet::Prefix;
using L3::VrfName, Vrf::VrfIdMap::VrfId;
}  // namespace Model
