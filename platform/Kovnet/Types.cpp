#include "Kovnet/Types.h"

#include <arpa/inet.h>

#include <charconv>
#include <cstring>

namespace Kovnet {
namespace {

constexpr std::string_view kindWord[] = {"",           "Ethernet", "Vlan",          "PortChannel",
                                         "Management", "Internal", "DynamicTunnel", "Loopback"};

// Reads a number of at most `most` from the beginning of the text, and removes it there. Leading zeros are not allowed.
template <class N> Optional<N> takeNumber(std::string_view& text, N most) {
  N number{};
  auto const [end, error] = std::from_chars(text.data(), text.data() + text.size(), number);
  std::size_t const digits = end - text.data();
  if (error != std::errc() || number > most || (digits > 1 && text[0] == '0')) return {};
  text.remove_prefix(digits);
  return number;
}

template <class N> Optional<N> wholeNumber(std::string_view text, N most) {
  auto const number = takeNumber(text, most);
  return text.empty() ? number : std::nullopt;
}

template <class Address> String addressText(int family, Address const& address) {
  char text[INET6_ADDRSTRLEN];
  return inet_ntop(family, address.b.data(), text, sizeof text);
}

template <class Address> Optional<Address> addressFrom(int family, std::string_view text) {
  char copy[INET6_ADDRSTRLEN] = {};  // inet_pton needs a text that ends with 0
  if (text.size() >= sizeof copy || text.find('\0') != text.npos) return {};
  text.copy(copy, sizeof copy);
  Address address;
  if (inet_pton(family, copy, address.b.data()) != 1) return {};
  return address;
}

template <std::size_t size> Bytes<size> startOf(Bytes<size> bytes, unsigned len) {  // clears the bits after len
  for (std::size_t i = len / 8; i < size; ++i) bytes.b[i] &= i == len / 8 ? 0xff00 >> len % 8 : 0;
  return bytes;
}
IpAddr masked(IpAddr address, unsigned len) { return IpAddr(startOf(address, len)); }
Ip6Addr masked(Ip6Addr const& address, unsigned len) { return Ip6Addr(startOf(address, len)); }
IpGenAddr masked(IpGenAddr const& address, unsigned len) { return {address.af(), startOf(address.bytes(), len)}; }

template <std::size_t size> bool sameStart(Bytes<size> const& a, Bytes<size> const& b, unsigned len) {
  unsigned const whole = len / 8, rest = len % 8;
  return std::memcmp(a.b.data(), b.b.data(), whole) == 0 && (rest == 0 || (a.b[whole] ^ b.b[whole]) >> (8 - rest) == 0);
}
template <std::size_t size> Bytes<size> const& bytesOf(Bytes<size> const& address) { return address; }
Bytes<16> const& bytesOf(IpGenAddr const& address) { return address.bytes(); }

bool sameFamily(IpGenAddr const& a, IpGenAddr const& b) { return a.af() == b.af() && a.width() > 0; }
template <class Address> bool sameFamily(Address const&, Address const&) { return true; }

}  // namespace

String AddressFamily::stringValue() const {
  if (value == 0) return "";
  return *this == ipv4() ? "ipv4" : *this == ipv6() ? "ipv6" : std::to_string(value);
}

Optional<AddressFamily> AddressFamily::fromText(std::string_view text) {
  if (text.empty()) return AddressFamily();
  if (text == "ipv4") return ipv4();
  if (text == "ipv6") return ipv6();
  auto const number = wholeNumber<U8>(text, 255);
  if (!number || *number <= ipv6().value) return {};
  return AddressFamily{*number};
}

String EthAddr::stringValue() const {
  constexpr char digit[] = "0123456789abcdef";
  String text = "00:00:00:00:00:00";
  for (std::size_t i = 0; i < b.size(); ++i) {
    text[3 * i] = digit[b[i] >> 4];
    text[3 * i + 1] = digit[b[i] & 15];
  }
  return text;
}

Optional<EthAddr> EthAddr::fromText(std::string_view text) {
  EthAddr address;
  if (text.size() != 17) return {};
  for (std::size_t i = 0; i < address.b.size(); ++i) {
    auto const* const at = text.data() + 3 * i;
    if (std::from_chars(at, at + 2, address.b[i], 16).ptr != at + 2 || (i < 5 && at[2] != ':')) return {};
  }
  return address;
}

String IpAddr::stringValue() const { return addressText(AF_INET, *this); }
Optional<IpAddr> IpAddr::fromText(std::string_view text) { return addressFrom<IpAddr>(AF_INET, text); }

String Ip6Addr::stringValue() const { return addressText(AF_INET6, *this); }
Optional<Ip6Addr> Ip6Addr::fromText(std::string_view text) { return addressFrom<Ip6Addr>(AF_INET6, text); }

// An address of an unknown family is written like "7/a00:1::".
String IpGenAddr::stringValue() const {
  if (isV4()) return v4Addr().stringValue();
  if (isV6()) return v6Addr().stringValue();
  return af_ == AddressFamily() ? "" : af_.stringValue() + "/" + Ip6Addr(bytes_).stringValue();
}

Optional<IpGenAddr> IpGenAddr::fromText(std::string_view text) {
  if (text.empty()) return IpGenAddr();
  if (auto const address = IpAddr::fromText(text)) return *address;
  if (auto const address = Ip6Addr::fromText(text)) return *address;
  auto const slash = text.find('/');
  if (slash == text.npos) return {};
  auto const number = wholeNumber<U8>(text.substr(0, slash), 255);
  auto const bytes = Ip6Addr::fromText(text.substr(slash + 1));
  if (!number || *number <= ipv6().value || !bytes) return {};
  return IpGenAddr({*number}, *bytes);
}

template <class Address, bool isPrefix> WithLength<Address, isPrefix>::WithLength(Address const& address, U8 len)
    : addr_(address), len_(len) {
  if constexpr (isPrefix) {
    if (isNullPrefix()) len_ = noRoute;
    addr_ = masked(address, len_ == noRoute ? 0 : len_);
  }
}

template <class Address, bool isPrefix> bool WithLength<Address, isPrefix>::contains(Address const& address) const {
  if (!sameFamily(addr_, address)) return false;
  if (len_ > addr_.width()) return !isPrefix;
  return sameStart(bytesOf(address), bytesOf(addr_), len_);
}

template <class Address, bool isPrefix> String WithLength<Address, isPrefix>::stringValue() const {
  return *this == WithLength() && addr_.width() == 0 ? "" : addr_.stringValue() + "/" + std::to_string(len_);
}

template <class Address, bool isPrefix>
Optional<WithLength<Address, isPrefix>> WithLength<Address, isPrefix>::fromText(std::string_view text) {
  if (text.empty() && isGen) return WithLength();
  auto const slash = text.rfind('/');
  if (slash == text.npos) return {};
  auto const address = Address::fromText(text.substr(0, slash));
  auto const len = wholeNumber<U8>(text.substr(slash + 1), 255);
  if (!address || address->width() == 0 || !len) return {};
  if (*len > address->width() && *len != noRoute) return {};
  WithLength const value(*address, *len);
  return value.addr() == *address ? Optional<WithLength>(value)
                                  : std::nullopt;  // a prefix must not have bits after its length
}

template class WithLength<IpAddr, true>;
template class WithLength<Ip6Addr, true>;
template class WithLength<IpGenAddr, true>;
template class WithLength<IpAddr, false>;
template class WithLength<Ip6Addr, false>;
template class WithLength<IpGenAddr, false>;

void IntfId::handleInitialized(std::string_view name) { *this = stringToOxaIntf(name).value_or(IntfId()); }

String IntfId::stringValue() const {
  if (*this == IntfId()) return "";
  if (kind() == 0 || kind() >= std::size(kindWord)) return std::to_string(value_);
  U32 const subInterface = value_ & 0xFFFFFFF;
  String const name = String(kindWord[kind()]) + std::to_string(number());
  return subInterface == 0 ? name : name + "." + std::to_string(subInterface - 1);
}

Optional<IntfId> IntfId::fromText(std::string_view text) {
  if (text.empty()) return IntfId();
  if (auto const id = stringToOxaIntf(text)) return id;
  auto const number = wholeNumber<U64>(text, ~U64());
  if (!number || IntfId(*number).stringValue() != text) return {};
  return IntfId(*number);
}

Optional<IntfId> stringToOxaIntf(std::string_view name) {
  for (U64 kind = 1; kind < std::size(kindWord); ++kind) {
    if (!name.starts_with(kindWord[kind])) continue;
    auto rest = name.substr(kindWord[kind].size());
    auto const number = takeNumber<U32>(rest, 0xFFFFFFF);
    if (!number) return {};
    if (rest.empty()) return IntfId(kind << 56 | U64(*number) << 28);
    auto const subInterface = wholeNumber<U32>(rest.substr(1), 0xFFFFFFE);
    if (rest[0] != '.' || !subInterface) return {};
    return IntfId(kind << 56 | U64(*number) << 28 | (*subInterface + 1));
  }
  return {};
}

Optional<NamespaceName> NamespaceName::fromText(std::string_view text) {
  if (text.size() > maxLength) return {};
  return NamespaceName(String(text));
}

}  // namespace Kovnet

namespace Vrf::VrfIdMap {
Kuv::Optional<VrfId> VrfId::fromText(std::string_view text) {
  if (auto const number = Kovnet::wholeNumber<std::uint32_t>(text, ~std::uint32_t())) return VrfId(*number);
  return {};
}
}  // namespace Vrf::VrfIdMap
