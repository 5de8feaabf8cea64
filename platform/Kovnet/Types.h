// Defines the types for addresses, prefixes, interfaces, namespaces and VRFs.
//
// They are plain values: they can be copied, compared, ordered, used as map keys, and stored in shared memory byte by
// byte. The default value means "absent". Each type can be converted to text and back. For an invalid text, fromText
// returns no value, and the constructor from a text makes the default value. NamespaceName and VrfName are exceptions:
// their constructors throw std::length_error if the text is too long.
//
// The bytes of an address are in network order, so that addresses are ordered like their bytes. IpGenAddr, IpGenPrefix
// and IpGenAddrWithMask contain an IPv4 or an IPv6 value. These prefixes have special meanings:
//
//   IpGenPrefix()               absent
//   0.0.0.0/255, ::/255         no route (isNullPrefix)
//   0.0.0.0/0, ::/0             the default route (isDefaultRoutePrefix), also Prefix() and Ip6Prefix()
#pragma once

#include "Kuv/Value.h"

namespace Kovnet {
using Kuv::Optional, Pelmo::String;
using U8 = std::uint8_t;
using U16 = std::uint16_t;
using U32 = std::uint32_t;
using U64 = std::uint64_t;

template <std::size_t size> struct Bytes {
  std::array<U8, size> b{};

  constexpr bool operator==(Bytes const& other) const { return (*this <=> other) == 0; }
  constexpr std::strong_ordering operator<=>(Bytes const& other) const {
    constexpr std::size_t last = size > 8 ? size - 8 : 0;
    if constexpr (last > 0) {
      if (auto const order = number(0, last) <=> other.number(0, last); order != 0) return order;
    }
    return number(last, size) <=> other.number(last, size);
  }
  constexpr bool isZero() const { return *this == Bytes(); }

 private:
  constexpr U64 number(std::size_t from, std::size_t to) const {
    U64 value = 0;
#pragma GCC unroll 8  // which makes it a single load
    for (std::size_t i = from; i < to; ++i) value = value << 8 | b[i];
    return value;
  }
};

struct AddressFamily {
  U8 value = 0;  // in another agent's table, it may be any number; only 1 and 2 are families
  constexpr auto operator<=>(AddressFamily const&) const = default;
  String stringValue() const;  // "ipv4", "ipv6", ""
  static Optional<AddressFamily> fromText(std::string_view text);
};
constexpr AddressFamily ipv4() { return {1}; }
constexpr AddressFamily ipv6() { return {2}; }

struct EthAddr : Bytes<6> {  // all zero: no MAC
  constexpr EthAddr() = default;
  constexpr explicit EthAddr(Bytes const& bytes) : Bytes(bytes) {}
  explicit EthAddr(std::string_view text) : EthAddr(fromText(text).value_or(EthAddr())) {}
  constexpr bool isGroup() const { return b[0] & 1; }  // broadcast or multicast
  String stringValue() const;                          // "02:00:00:00:00:09"
  static Optional<EthAddr> fromText(std::string_view text);
};

struct IpAddr : Bytes<4> {
  constexpr IpAddr() = default;
  constexpr explicit IpAddr(Bytes const& bytes) : Bytes(bytes) {}
  explicit IpAddr(std::string_view text) : IpAddr(fromText(text).value_or(IpAddr())) {}
  constexpr unsigned width() const { return 32; }
  constexpr bool isAny() const { return isZero(); }
  constexpr bool isLoopback() const { return b[0] == 127; }
  constexpr bool isUnicast() const { return b[0] > 0 && b[0] < 224; }
  String stringValue() const;
  static Optional<IpAddr> fromText(std::string_view text);
};

struct Ip6Addr : Bytes<16> {
  constexpr Ip6Addr() = default;
  constexpr explicit Ip6Addr(Bytes const& bytes) : Bytes(bytes) {}
  explicit Ip6Addr(std::string_view text) : Ip6Addr(fromText(text).value_or(Ip6Addr())) {}
  constexpr unsigned width() const { return 128; }
  constexpr bool isUnspecified() const { return isZero(); }
  constexpr bool isLoopback() const {
    return *this == Ip6Addr(Bytes{{0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 1}});
  }
  constexpr bool isUnicast() const { return b[0] != 0xff && !isUnspecified(); }
  constexpr bool isLinkLocal() const { return b[0] == 0xfe && (b[1] & 0xc0) == 0x80; }
  constexpr bool isLinkLocalUnicast2() const { return isLinkLocal(); }
  // In the address of a link-local next hop, bytes 2 to 5 contain the kernel's interface index. On the wire and in the
  // kernel, these bytes are zero.
  constexpr Ip6Addr plain() const {
    auto address = *this;
    if (isLinkLocal()) address.b[2] = address.b[3] = address.b[4] = address.b[5] = 0;
    return address;
  }
  constexpr Ip6Addr withIfIndex(U32 ifIndex) const {  // the opposite, only for link-local addresses
    auto address = *this;
    for (int i = 0; i < 4; ++i) address.b[2 + i] = U8(ifIndex >> (24 - 8 * i));
    return address;
  }
  String stringValue() const;
  static Optional<Ip6Addr> fromText(std::string_view text);
};
inline constexpr Ip6Addr ip6AddrAllNodes{Bytes<16>{{0xff, 2, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 1}}};

// An IPv4 or IPv6 address. 0.0.0.0 and :: are addresses, too; the default value is no address.
class IpGenAddr {
 public:
  constexpr IpGenAddr() = default;
  constexpr IpGenAddr(IpAddr address) : af_(ipv4()) {
    for (std::size_t i = 0; i < 4; ++i) bytes_.b[i] = address.b[i];
  }
  constexpr IpGenAddr(Ip6Addr const& address) : af_(ipv6()), bytes_(address) {}
  constexpr IpGenAddr(AddressFamily af, Bytes<16> const& bytes) : af_(af), bytes_(bytes) {
    if (af == ipv4()) *this = v4Addr();
    if (af == AddressFamily()) bytes_ = {};
  }
  explicit IpGenAddr(std::string_view text) : IpGenAddr(fromText(text).value_or(IpGenAddr())) {}
  constexpr auto operator<=>(IpGenAddr const&) const = default;

  constexpr AddressFamily af() const { return af_; }
  constexpr bool isV4() const { return af_ == ipv4(); }
  constexpr bool isV6() const { return af_ == ipv6(); }
  constexpr IpAddr v4Addr() const {  // 0.0.0.0 if it is not an IPv4 address
    return isV4() ? IpAddr(Bytes<4>{{bytes_.b[0], bytes_.b[1], bytes_.b[2], bytes_.b[3]}}) : IpAddr();
  }
  constexpr Ip6Addr v6Addr() const { return isV6() ? Ip6Addr(bytes_) : Ip6Addr(); }  // :: if it is not IPv6
  constexpr Bytes<16> const& bytes() const { return bytes_; }
  constexpr unsigned width() const { return isV4() ? 32 : isV6() ? 128 : 0; }

  constexpr bool isUnspecified() const { return width() > 0 && bytes_.isZero(); }
  constexpr bool isLoopback() const { return v4Addr().isLoopback() || v6Addr().isLoopback(); }
  constexpr bool isUnicast() const { return v4Addr().isUnicast() || v6Addr().isUnicast(); }
  constexpr bool isLinkLocal() const { return v6Addr().isLinkLocal(); }
  constexpr bool isV6LinkLocal() const { return isLinkLocal(); }
  String stringValue() const;
  static Optional<IpGenAddr> fromText(std::string_view text);

 private:
  AddressFamily af_;
  Bytes<16> bytes_;
};

// An address with a prefix length. In a prefix, all bits after this length are zero; an address with mask keeps them.
template <class Address, bool isPrefix> class WithLength {
 public:
  static constexpr U8 noRoute = 255;

  constexpr WithLength() = default;
  WithLength(Address const& address, U8 len);
  explicit WithLength(std::string_view text) : WithLength(fromText(text).value_or(WithLength())) {}
  constexpr auto operator<=>(WithLength const&) const = default;

  constexpr Address const& addr() const { return addr_; }
  constexpr U8 len() const { return len_; }
  // An address with mask contains all addresses of its family if its length is 0 or exceeds the family's width.
  bool contains(Address const& address) const;
  String stringValue() const;  // "10.0.1.0/24"
  static Optional<WithLength> fromText(std::string_view text);

  constexpr bool isNullPrefix() const requires isPrefix { return len_ > addr_.width(); }
  constexpr bool isDefaultRoutePrefix() const requires isPrefix { return len_ == 0 && addr_.width() > 0; }
  constexpr bool isHost() const requires isPrefix { return len_ == addr_.width() && len_ > 0; }
  // The prefix that is one bit shorter. For the default route, this is the null prefix.
  WithLength parent() const requires isPrefix {
    return len_ == 0 ? WithLength(addr_, noRoute) : WithLength(addr_, len_ - 1);
  }

  // Only in IpGenPrefix and IpGenAddrWithMask.
  static constexpr bool isGen = std::is_same_v<Address, IpGenAddr>;
  template <class Family>
  requires isGen WithLength(WithLength<Family, isPrefix> const& other) : WithLength(other.addr(), other.len()) {}
  explicit WithLength(IpGenAddr const& host) requires(isGen&& isPrefix) : WithLength(host, host.width()) {}
  constexpr IpGenAddr const& ipGenAddr() const requires isGen { return addr_; }
  constexpr AddressFamily af() const requires isGen { return addr_.af(); }
  // The null prefix if this prefix belongs to the other family.
  WithLength<IpAddr, true> v4Prefix() const requires(isGen&& isPrefix) {
    return {addr_.v4Addr(), addr_.isV4() ? len_ : noRoute};
  }
  WithLength<Ip6Addr, true> v6Prefix() const requires(isGen&& isPrefix) {
    return {addr_.v6Addr(), addr_.isV6() ? len_ : noRoute};
  }

 private:
  Address addr_;
  U8 len_ = 0;
};
using Prefix = WithLength<IpAddr, true>;
using Ip6Prefix = WithLength<Ip6Addr, true>;
using IpGenPrefix = WithLength<IpGenAddr, true>;
using IpGenPrefixBase = IpGenPrefix;
using IpAddrWithMask = WithLength<IpAddr, false>;
using Ip6AddrWithMask = WithLength<Ip6Addr, false>;
using IpGenAddrWithMask = WithLength<IpGenAddr, false>;
extern template class WithLength<IpAddr, true>;
extern template class WithLength<Ip6Addr, true>;
extern template class WithLength<IpGenAddr, true>;
extern template class WithLength<IpAddr, false>;
extern template class WithLength<Ip6Addr, false>;
extern template class WithLength<IpGenAddr, false>;

// Identifies an interface, such as "Ethernet1" or "Ethernet1.100". The value consists of the kind (8 bits), the number
// of the interface (28 bits), and the number of the sub-interface plus one (28 bits; 0 if there is none). So an
// interface has the same id in all processes and in datagrams.
class IntfId {
 public:
  constexpr IntfId() = default;
  constexpr explicit IntfId(U64 value) : value_(value) {}
  explicit IntfId(std::string_view text) : IntfId(fromText(text).value_or(IntfId())) {}
  constexpr auto operator<=>(IntfId const&) const = default;
  void handleInitialized(std::string_view name);

  constexpr U64 value() const { return value_; }
  constexpr U8 kind() const { return value_ >> 56; }
  constexpr U32 number() const { return value_ >> 28 & 0xFFFFFFF; }
  String stringValue() const;  // an id without a name, which a datagram may contain, is written as a number
  static Optional<IntfId> fromText(std::string_view text);

 private:
  U64 value_ = 0xFFFFFFFF;
};
Optional<IntfId> stringToOxaIntf(std::string_view name);

struct EthIntfId {
  static constexpr bool isEthIntfId(IntfId id) { return id.kind() == 1; }
};
struct VlanIntfId {
  static constexpr bool isVlanIntfId(IntfId id) { return id.kind() == 2; }
  static constexpr U16 vlanId(IntfId id) { return id.number(); }  // also the VLAN's fid in the bridging table
};
struct PortChannelIntfId {
  static constexpr bool isPortChannelIntfId(IntfId id) { return id.kind() == 3; }
};
struct MgmtIntfId {
  static constexpr bool isMgmtIntfId(IntfId id) { return id.kind() == 4; }
};
struct InternalIntfId {
  static constexpr bool isInternalIntfId(IntfId id) { return id.kind() == 5; }
};
struct DynamicTunnelIntfId {
  static constexpr bool isDynamicTunnelIntfId(IntfId id) { return id.kind() == 6; }
};

enum class ArpOpcode : U16 { request = 1, reply = 2 };

// The name of a network namespace, as in `ip netns`. "default" is the namespace in which the process was started.
struct NamespaceName : Kuv::Name<150> {
  using Name::Name;
  static NamespaceName defaultNamespace() { return "default"; }
  static Optional<NamespaceName> fromText(std::string_view text);
};

}  // namespace Kovnet

namespace L3 {
using VrfName = Kuv::Name<100>;  // "default", "blue"; empty: none
}

namespace Vrf::VrfIdMap {
struct VrfId {
  std::uint32_t value = 0xFFFFFF;  // no VRF; 0 is the default VRF
  constexpr VrfId() = default;
  constexpr VrfId(std::uint32_t value) : value(value) {}
  constexpr auto operator<=>(VrfId const&) const = default;
  Pelmo::String stringValue() const { return std::to_string(value); }
  static Kuv::Optional<VrfId> fromText(std::string_view text);
};
}  // namespace Vrf::VrfIdMap
