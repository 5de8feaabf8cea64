// Which probes for IPv6 addresses are answered, and how long the neighbours stay that they create.
#include <gtest/gtest.h>

#include <algorithm>

#include "Arp/proxy/test/Bed.h"
#include "Kovkit/test/Slices.h"

namespace Arp {
namespace {
struct DadProxy : testing::Test, DadProxyBed {};

TEST_F(DadProxy, AnswersProbesOnlyIfAnotherHostHasTheAddress) {
  EXPECT_FALSE(taken(first));
  EXPECT_EQ(input->ipv6({wanted, vlan10}).ethAddr, first);
  EXPECT_GE(input->ipv6({wanted, vlan10}).quickRefreshTime.value, 5u)
      << "a host does not answer while it still probes its address";
  EXPECT_FALSE(taken(first));
  ASSERT_TRUE(taken(second));
  auto const answer =
      makeIp6NaPkt(bridgeMac, second, wanted, Kovnet::ip6AddrAllNodes, wanted, bridgeMac, true, false, true);
  EXPECT_TRUE(std::ranges::equal(pam->sent[0]->bytes(), answer->bytes()));
  EXPECT_TRUE(taken(second, wanted, vlan20));  // until the kernel knows the address, it counts on all interfaces

  // From here on the kernel knows the address on vlan10, so a probe on vlan20 is no longer
  // answered, while the entry in input stays.
  learned(wanted, first);
  pass(20);
  EXPECT_EQ(input->ipv6().size(), 1u);
  EXPECT_TRUE(taken(second));
  EXPECT_FALSE(taken(first));
  EXPECT_FALSE(taken(second, wanted, vlan20)) << "on another interface, this is a different address";
  pass(20);

  lost(wanted);
  EXPECT_EQ(input->ipv6().size(), 0u);
  EXPECT_FALSE(taken(first));
  EXPECT_EQ(input->ipv6().size(), 1u) << "the address is entered again when the host returns";
  // Without a MAC the owner can't be told from another host, so even the first host gets an
  // answer.
  learned(wanted, {});
  EXPECT_TRUE(taken(first)) << "the owner's MAC is unknown";
}

// The directory is filled in slices, and there may be many neighbours when the agent starts.
TEST_F(DadProxy, DefendsAddressesWhileTheDirectoryIsFilled) {
  learned(wanted, first);
  // The new directory takes one entry at a time, and no turn runs before the probe. The responder
  // must give the right answer even if the directory isn't complete yet.
  Kovkit::SlicesOfOne const slices{true};
  auto const filling = Pelmo::make<KernelNetInfo::ArpIntfStatusManagerRoot>({kernel});
  auto inputs = responder->in;
  inputs.kernel.neighborDir = filling->neighborDirIs(7);
  responder = Pelmo::make<Ipv6DadProxyResponderSm>(inputs);
  EXPECT_TRUE(taken(second));
}

TEST_F(DadProxy, TheSwitchKeepsItsOwnAddresses) {
  virtualIps->virtualIpIs({"blue", IpGenAddr("2001:db8::5")});
  virtualIps->virtualIpIs({"red", IpGenAddr("2001:db8::6")});
  // The second probe is sent only if the first one gets no answer. When all goes well, two
  // addresses and two hosts make the four ignored probes that are counted below.
  for (auto const* own : {"2001:db8::1", "2001:db8::5"})
    EXPECT_FALSE(taken(first, Ip6Addr(own)) || taken(second, Ip6Addr(own)));
  EXPECT_EQ(input->ipv6().size(), 0u);
  EXPECT_EQ(responder->numIntfIgnored(vlan10), 4u);
  EXPECT_FALSE(taken(first, Ip6Addr("2001:db8::6")));
  EXPECT_EQ(input->ipv6().size(), 1u);
}

TEST_F(DadProxy, AnAddressThatTheKernelNeverLearnsIsDefendedForOneToTwoPeriods) {
  auto const queue = Kovkit::RunQueue::on(Kuv::activityManager().clock());
  for (bool const interrupted : {false, true}) {
    // In the second run the queue is told to yield at each opportunity, so the clean-up has to get
    // by with interrupted turns.
    if (interrupted) queue->yieldInTest = [] { return true; };
    constexpr unsigned addresses = 12;
    for (U32 n = 0; n < addresses; ++n) {
      EXPECT_FALSE(taken(first, numbered(n)));
      pass(0.7);
    }
    for (U32 n = 0; n < addresses; ++n) {  // age: seconds since the probe
      // The last address has an age of 0.7 and the first one 0.7 * 12 = 8.4. Number 5 is 4.9
      // seconds old and must still be defended, while number 4, at 5.6, may be gone already. After
      // another 10.1 seconds none may be left.
      auto const age = 0.7 * (addresses - n);
      bool const defended = responder->installingIps()->ipToMacHas(numbered(n));
      EXPECT_TRUE(defended || age > 4.9) << age;
      EXPECT_EQ(input->ipv6Has({numbered(n), vlan10}), defended) << age;
    }
    pass(10.1);
    EXPECT_EQ(responder->installingIps()->ipToMac().size() + input->ipv6().size(), 0u);
  }
  queue->yieldInTest = {};
}

TEST_F(DadProxy, AFloodOfProbesCreatesFewNeighboursAndOnlyForSeconds) {
  U32 const known = 1000, probed = 100000;
  for (U32 n = 0; n < probed; ++n) {
    taken(first, numbered(n));
    if (n < known) learned(numbered(n), first);
  }
  // Neighbours that the kernel has learned don't count towards the limit of 4096 for the others:
  // 1000 + 4096 = 5096 are entered, and the remaining 94904 probes are ignored.
  EXPECT_EQ(input->ipv6().size(), known + 4096);
  EXPECT_EQ(responder->numIntfIgnored(vlan10), probed - known - 4096);
  pass(10.1);
  EXPECT_EQ(input->ipv6().size(), known);
}

// The neighbours that the proxy has entered are removed in slices. Between two slices, the configuration and the kernel
// can change, and the proxy can be replaced.
TEST(ConfiguredDadProxy, RemovesItsNeighboursUnlessANewOneTakesThemOver) {
  ConfiguredDadProxyBed bed;
  Kovkit::SlicesOfOne const slices;
  constexpr U32 neighbors = 10;
  auto const known = [&] { return bed.input->ipv6().size(); };
  auto const runTurns = [](int turns) {
    while (turns-- > 0) Kuv::activityManager().turn(0);
  };
  bed.enter(neighbors);
  bed.enabledIs(false);
  runTurns(4);
  // The removal must be caught halfway, with some neighbours gone and some left. The exact number
  // isn't fixed, so the later checks are relative to it.
  auto const left = known();
  EXPECT_TRUE(left > 0 && left < neighbors) << left;

  bed.enabledIs(true);
  bed.lost(DadProxyBed::numbered(neighbors - 1));
  runTurns(2);
  bed.start();
  // One neighbour is lost before the proxy is replaced and one after it. Both must go, although
  // the earlier removal was broken off when the proxy was enabled again.
  bed.lost(DadProxyBed::numbered(neighbors - 2));
  runTurns(2 * neighbors);
  EXPECT_EQ(known(), left - 2) << "the neighbours that the kernel has must stay";
  bed.lost(DadProxyBed::numbered(neighbors - 3));
  EXPECT_EQ(known(), left - 3);

  bed.enabledIs(false);
  runTurns(1);
  bed.proxies = {};  // the proxy is replaced during the removal
  bed.start();
  runTurns(2 * neighbors);
  EXPECT_EQ(known(), 0u);
}

}  // namespace
}  // namespace Arp
