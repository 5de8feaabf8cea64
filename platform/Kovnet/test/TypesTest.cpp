/*
 * Checks the value types for addresses, prefixes, interface ids and names: their text forms,
 * comparison, containment and numeric layout. Most tests are tables of valid and refused input, or
 * compare all pairs of a list. Special values such as the empty text and the prefix length 255
 * appear throughout, because they must stay distinct from ordinary ones.
 */
#include <gtest/gtest.h>

#include "Kovnet/Types.h"

namespace Kovnet {
namespace {

template <class T>
void expectTexts(std::initializer_list<char const*> texts, std::initializer_list<char const*> refused) {
  for (String const text : texts) {
    auto const value = T::fromText(text);
    ASSERT_TRUE(value) << text;
    EXPECT_EQ(value->stringValue(), text);
    EXPECT_EQ(Kuv::fromText<T>(Kuv::text(*value)), *value) << text;
  }
  for (std::string_view const text : refused) EXPECT_FALSE(T::fromText(text)) << text;
}

TEST(Types, TextAndValueConvertBothWays) {
  expectTexts<AddressFamily>({"", "ipv4", "ipv6", "7"}, {"ip", "1", "ipv4 ", "256"});
  expectTexts<EthAddr>({"00:00:00:00:00:00", "02:00:00:00:0a:ff"},
                       {"", "2:0:0:0:0:9", "02:00:00:00:00:09 ", "02-00-00-00-00-09", "02:00:00:00:00:0g"});
  expectTexts<IpAddr>(
      {"0.0.0.0", "10.0.1.2", "255.255.255.255"},
      {"", "10.0.1", "10.0.01.2", "10.0.1.256", "10.0.1.2 ", "::1", "10.0.1.2.3.4.5.6.7.8.9.10.11.12.13.14.15.16.17"});
  expectTexts<Ip6Addr>({"::", "fe80::1", "2001:db8::a:0:0:9", "::ffff:10.0.1.2"},
                       {"", "10.0.1.2", "fe80::1%eth0", "fe80:::1", " ::"});
  expectTexts<IpGenAddr>({"", "0.0.0.0", "::", "10.0.1.2", "fe80::1", "7/a00:1::"}, {"eth0", "1/::", "10.0.1.2/24"});
  expectTexts<Prefix>(
      {"0.0.0.0/0", "0.0.0.0/255", "10.0.1.0/24", "10.0.1.1/32"},
      {"", "10.0.1.0", "10.0.1.1/24", "10.0.1.0/33", "10.0.1.0/024", "10.0.1.0/24 ", "10.0.1.0/256", "::/0"});
  expectTexts<Ip6Prefix>({"::/0", "::/255", "2001:db8::/33"}, {"", "::/129", "2001:db8::1/64"});
  expectTexts<IpGenPrefix>({"", "0.0.0.0/0", "::/0", "0.0.0.0/255", "::/255", "10.0.0.0/8", "2001:db8::/32"},
                           {"/0", "/", "10.0.0.0/"});
  expectTexts<IpAddrWithMask>({"0.0.0.0/0", "10.0.1.1/24"}, {"", "10.0.1.1/33"});
  expectTexts<Ip6AddrWithMask>({"::/0", "2001:db8::1/64"}, {"", "2001:db8::1/129"});
  expectTexts<IpGenAddrWithMask>({"", "10.0.1.1/24", "2001:db8::1/64"}, {"10.0.1.1"});
  // Numbers go up to 2^28 - 1 = 268435455, but a number after the dot is stored plus one, so there
  // the same number is already too large. 4294967295 is refused because it is the value of the
  // empty id, whose text is "".
  expectTexts<IntfId>({"", "Ethernet1", "Ethernet1.100", "Ethernet0.0", "Vlan4094", "PortChannel268435455",
                       "Management1", "Internal7", "DynamicTunnel3", "Loopback0", "18446744073709551615", "17"},
                      {"eth0", "Ethernet", "Ethernet01", "Ethernet1.", "Ethernet1.01", "Ethernet1 ",
                       "Ethernet268435456", "Ethernet1.268435455", "ethernet1", "4294967295", "017"});
  // The temporary string lives until the end of the whole statement, so the pointer in the list
  // stays valid during the call.
  expectTexts<NamespaceName>({"", "default", "blue"}, {String(151, 'x').c_str()});
  expectTexts<L3::VrfName>({"", "default"}, {String(101, 'x').c_str()});
  expectTexts<Vrf::VrfIdMap::VrfId>({"0", "16777215"}, {"", "blue", "4294967296"});

  // The view has 10 characters: the address, a zero byte and an x. Parsing must not stop at the
  // zero byte.
  EXPECT_FALSE(IpAddr::fromText(std::string_view("10.0.1.2\0x", 10)));
  // Bad text gives the default address here, whereas a name that is too long throws.
  EXPECT_EQ(IpAddr("10.0.1"), IpAddr());
  EXPECT_THROW(NamespaceName(String(151, 'x')), std::length_error);
}

TEST(Types, SpecialPrefixesAreNeverEqual) {
  // No family, then both default routes, then the null prefixes of both families. Each may equal
  // only itself.
  IpGenPrefix const all[] = {
      {}, Prefix(), Ip6Prefix(), Prefix(IpAddr(), Prefix::noRoute), Ip6Prefix(Ip6Addr(), Ip6Prefix::noRoute)};
  for (auto const& a : all) {
    for (auto const& b : all) EXPECT_EQ(a == b, &a == &b) << a.stringValue() << " and " << b.stringValue();
    // Converting to one family and back keeps the prefix only if it was of that family.
    EXPECT_EQ(IpGenPrefix(a.v4Prefix()) == a, a.af() == ipv4());
    EXPECT_EQ(IpGenPrefix(a.v6Prefix()) == a, a.af() == ipv6());
    EXPECT_EQ(a.isNullPrefix(), a.len() == 255);
    EXPECT_EQ(a.isDefaultRoutePrefix(), a.af() != AddressFamily() && a.len() == 0);
    EXPECT_FALSE(a.isHost());
  }
  EXPECT_TRUE(IpGenPrefix("10.0.0.0/8").v6Prefix().isNullPrefix());
  EXPECT_TRUE(IpGenPrefix("10.0.0.1/32").isHost());
  EXPECT_FALSE(IpGenPrefix("2001:db8::/32").isHost());
  EXPECT_EQ(IpGenPrefix(IpAddr("10.0.0.1")).stringValue(), "10.0.0.1/32");
}

TEST(Types, ParentsOfAPrefixEndWithTheNullPrefix) {
  auto prefix = IpGenPrefix("10.0.1.1/32");
  EXPECT_EQ(prefix.parent().stringValue(), "10.0.1.0/31");
  int steps = 0;
  for (; !prefix.isNullPrefix(); prefix = prefix.parent()) ++steps;
  // 32 steps lead from /32 to /0, and one more from /0 to the null prefix with length 255.
  EXPECT_EQ(steps, 33);
  EXPECT_EQ(prefix.stringValue(), "0.0.0.0/255");
}

TEST(Types, PrefixesAndMasksContainTheAddressesThatMatchUpToTheirLength) {
  struct Case {
    int len;
    char const* address;
    bool prefix, mask;
  } const cases[] = {
      {0, "200.0.0.1", true, true},   {1, "127.0.0.1", true, true},   {1, "128.0.0.1", false, false},
      {23, "10.0.0.255", true, true}, {23, "10.0.2.0", false, false}, {32, "10.0.1.1", true, true},
      {32, "10.0.1.0", false, false}, {33, "10.0.1.1", false, true},  {255, "10.0.1.1", false, true},
      {0, "::", false, false},        {8, "a00::", false, false},     {0, "", false, false},
  };
  for (auto const& [len, address, inPrefix, inMask] : cases) {
    IpGenAddr const a(address), own("10.0.1.1");
    EXPECT_EQ(IpGenPrefix(own, len).contains(a), inPrefix) << len << " " << address;
    EXPECT_EQ(IpGenAddrWithMask(own, len).contains(a), inMask) << len << " " << address;
  }
  EXPECT_FALSE(IpGenPrefix().contains(IpGenAddr()));
  // Bit 33 is the top bit of the third group: 0 in 7fff, 1 in 8000.
  EXPECT_TRUE(Ip6Prefix("2001:db8::/33").contains(Ip6Addr("2001:db8:7fff::1")));
  EXPECT_FALSE(Ip6Prefix("2001:db8::/33").contains(Ip6Addr("2001:db8:8000::1")));
}

TEST(Types, AddressesAreOrderedByFamilyAndThenByBytes) {
  char const* const ordered[] = {"",   "0.0.0.0", "9.255.0.0", "10.0.0.2",  "10.0.1.1", "200.0.0.0",
                                 "::", "::1",     "1::",       "1:0:0:1::", "fe80::"};
  for (std::size_t i = 0; i < std::size(ordered); ++i) {
    for (std::size_t j = 0; j < std::size(ordered); ++j) {
      EXPECT_EQ(IpGenAddr(ordered[i]) <=> IpGenAddr(ordered[j]), i <=> j) << ordered[i] << " and " << ordered[j];
    }
  }
  // The address decides first; the length counts only between equal addresses.
  EXPECT_LT(IpAddrWithMask("10.0.0.1/32"), IpAddrWithMask("10.0.0.2/8"));
  EXPECT_LT(IpAddrWithMask("10.0.0.1/8"), IpAddrWithMask("10.0.0.1/9"));
}

TEST(Types, AnInterfaceIdContainsTheKindAndTheNumbers) {
  // The kind starts at bit 56 and the number at bit 28. The number after the dot is stored plus
  // one, 100 as 101, so that zero can mean that there is none.
  EXPECT_EQ(IntfId("Ethernet1.100").value(), 1ULL << 56 | 1ULL << 28 | 101);  // shared with other processes
  EXPECT_EQ(IntfId("Ethernet1").value(), 1ULL << 56 | 1ULL << 28);
  EXPECT_EQ(IntfId().value(), 0xFFFFFFFF);
  EXPECT_EQ(VlanIntfId::vlanId(IntfId("Vlan4094")), 4094);
  EXPECT_TRUE(MgmtIntfId::isMgmtIntfId(IntfId("Management1")));
  EXPECT_FALSE(EthIntfId::isEthIntfId(IntfId()));

  IntfId id("Ethernet1");
  // fromText() accepts "17", but here it resets the id to the default instead of leaving
  // Ethernet1.
  id.handleInitialized("17");  // the text of an id, but not an interface's name
  EXPECT_EQ(id, IntfId());
}

TEST(Types, RecognisesLinkLocalAddresses) {
  // Only link-local addresses lose the 5 in their third group.
  EXPECT_EQ(Ip6Addr("fe80:0:5::1").plain(), Ip6Addr("fe80::1"));
  EXPECT_EQ(Ip6Addr("2001:db8:5::1").plain(), Ip6Addr("2001:db8:5::1"));
  // Link-local addresses are fe80::/10, so febf is the last first group and fec0 lies outside.
  EXPECT_TRUE(IpGenAddr("febf::1").isV6LinkLocal());
  EXPECT_FALSE(IpGenAddr("fec0::1").isLinkLocal());
  EXPECT_FALSE(IpGenAddr("169.254.0.1").isLinkLocal());
}

}  // namespace
}  // namespace Kovnet
