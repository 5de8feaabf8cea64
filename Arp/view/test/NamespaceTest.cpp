// The interfaces of real namespaces are in the views of their VRFs.
#include <gtest/gtest.h>

#include "Arp/view/IpIntfViewSms.h"
#include "KernelMirror/KernelMirror.h"
#include "Kovnet/test/Net.h"

namespace Arp {
namespace {
using Kuv::Ptr, Kuv::String;

Kovnet::IntfId const ethernet7("Ethernet7");

struct Reactors {
  // The views take their inputs from the state database, which the kernel mirror is given too.
  // Only the router advertisement status is a new object outside it.
  explicit Reactors(Ptr<Statehub::EntityManager> const& database)
      : config(Pelmo::make<IpIntfConfigSm>({.intfConfig = Mirror::entityAt<Ip::Config>(database, "ip/config")})),
        ip(Pelmo::make<IpIntfStatusSm>({.ipStatus = Mirror::entityAt<Ip::Status>(database, "ip/status")})),
        ip6(Pelmo::make<Ip6IntfStatusSm>({.ip6Status = Mirror::entityAt<Ip6::Status>(database, "ip6/status"),
                                          .routerAdvtStatus = Pelmo::make<RouterAdvt::Status>()})) {}
  Ptr<IpIntfConfigSm> const config;
  Ptr<IpIntfStatusSm> const ip;
  Ptr<Ip6IntfStatusSm> const ip6;
};

// Records how Ethernet7 is added to the views of a VRF ("+ip") and removed from them ("-ip").
struct Watchers {
  Watchers(Reactors const& reactors, L3::VrfName const& vrf)
      : config(reactors.config->createArpIpConfig(vrf)),
        ip(reactors.ip->createArpIpStatus(vrf)),
        ip6(reactors.ip6->createArpIp6Status(vrf)) {}
  // Waits until the recorded text is at least as long as the expected one, then compares the words
  // of both. Taking the text with std::exchange leaves `changes` empty, so a call covers only what
  // happened since the previous one. The expected text ends in a space because record() adds one
  // after each word: "-ip -ip6 " has 9 characters, like the record of these two changes.
  bool changesAre(String const& all) {  // in any order
    auto const isComplete = Net::eventually([&] {
      Kuv::activityManager().pass(1);
      return changes.size() >= all.size();
    });
    std::multiset<String> const expected = words(all), actual = words(std::exchange(changes, {}));
    EXPECT_EQ(actual, expected);
    return isComplete && actual == expected;
  }
  // A multiset keeps repeated words, so a change that is reported twice makes the comparison fail.
  static std::multiset<String> words(String const& text) {
    std::istringstream in(text);
    return {std::istream_iterator<String>(in), {}};
  }
  // The sign comes from asking the view during the notification: "+" if the interface is in it at
  // that moment.
  void record(bool there, char const* view) { changes += (there ? "+" : "-") + String(view) + " "; }

  Ptr<ArpIpConfig> const config;
  Ptr<ArpIpStatus> const ip;
  Ptr<ArpIp6Status> const ip6;
  // Has to be declared before `watches`: members are destroyed in reverse order, so the watches
  // end before the string that they append to.
  String changes;
  Kuv::Watch const watches[3] = {
      config->ipIntfConfigChanged().watch([this] { record(config->ipIntfConfigHas(ethernet7), "config"); }),
      ip->ipIntfStatusChanged().watch([this] { record(ip->ipIntfStatusHas(ethernet7), "ip"); }),
      ip6->ip6IntfStatusChanged().watch([this] { record(ip6->ip6IntfStatusHas(ethernet7), "ip6"); })};
};

TEST(IpIntfViewSms, FollowADeviceFromVrfToVrf) {
  auto const services = AgentBase::Services::current() = AgentBase::Services::fresh("/run/views");
  Net::Namespace const red("red"), blue("blue"), host("host");
  for (auto const* name : {"red", "blue"}) {
    Mirror::entityAt<Ip::AllVrfStatusLocal>(services.stateDatabase, "cell/0/ip/vrf/status/local")
        ->vrfIs(name)
        ->networkNamespaceIs(name);
  }
  auto const mirror = Pelmo::make<KernelMirror>(services);
  Reactors const reactors(services.stateDatabase);
  // Both exist before the device does, so that its arrival is seen as a change.
  Watchers inRed(reactors, "red"), inBlue(reactors, "blue");

  Net::cable({red, "Ethernet7", "10.0.7.1/24 2001:db8:7::1/64"}, {host, "eth0"});
  EXPECT_TRUE(inRed.changesAre("+config +ip +ip6 "));

  // Linux takes a device down and drops its addresses when it moves to another namespace, so the
  // test sets it up again in blue.
  red.ip("link set Ethernet7 netns blue");
  EXPECT_TRUE(inRed.changesAre("-config -ip -ip6 "));
  // With addrgenmode none the kernel adds no link-local address, so the address below is the only
  // one that can bring the IPv6 status.
  blue.ip("link set Ethernet7 addrgenmode none up");
  blue.ip("address add 10.0.7.1/24 dev Ethernet7");
  blue.ip("address add 2001:db8:7::1/64 dev Ethernet7 nodad");
  EXPECT_TRUE(inBlue.changesAre("+config +ip +ip6 "));

  // The flush removes the addresses of both families but keeps the device, so its config has to
  // stay in the view.
  blue.ip("address flush dev Ethernet7");
  EXPECT_TRUE(inBlue.changesAre("-ip -ip6 "));
  EXPECT_TRUE(inBlue.config->ipIntfConfigHas(ethernet7));
  EXPECT_EQ(inRed.changes, "");
  AgentBase::Services::current() = {};
}

}  // namespace
}  // namespace Arp
