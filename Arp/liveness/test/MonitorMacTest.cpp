// Tests that neighbours behind a bridge are deleted when their MAC or port is gone. Here, the SVI is a cable called
// "Vlan10", and the tests write the bridging table.
#include "Arp/test/Switch.h"

namespace Arp {
namespace {

// Learns neighbours on the SVI, then removes their MACs from the bridging table or takes ports
// down, and watches the agent's neighbour table. A neighbour depends on a port through its MAC:
// the bridging table leads from the MAC to the port, whose link state is set in the namespace
// "default". shows() waits for an expected set of addresses, while stays() makes sure that nothing
// leaves. learn() restores the full set between steps, and sw.left must be cleared before stays()
// if earlier steps deleted anything.
struct BehindPorts : WithEitherEngine {
  Switch sw;
  Ptr<Config> const config = sw.at<Config>("arp/config");
  Ptr<Quarm::Bridging::Status> const bridging = sw.mounted<Quarm::Bridging::Status>("bridging/status");
  static constexpr char macA[] = "02:00:00:00:00:0a", macB[] = "02:00:00:00:00:0b";

  BehindPorts() {
    sw.vrfIs("blue");
    sw.port("blue", "Vlan10", "10.0.10.1/24 2001:db8::1/64");
    sw.port("default", "Ethernet5", "");
    sw.port("default", "Ethernet6", "");
    config->monitorMacIs(true);
    sw.start();
    sw.pass(5);
    learn();
  }
  // Learns two addresses with one MAC behind Ethernet5, and one address with another MAC behind Ethernet6.
  void learn() {
    sw.learn("blue", "10.0.10.2", "Vlan10", macA);
    sw.learn("blue", "2001:db8::2", "Vlan10", macA);
    sw.learn("blue", "10.0.10.3", "Vlan10", macB);
    hostIs(macA, "Ethernet5");
    hostIs(macB, "Ethernet6");
    ASSERT_TRUE(shows({"10.0.10.2", "2001:db8::2", "10.0.10.3"}));
  }
  static ::Bridging::HostKey key(char const* mac) { return {10, EthAddr(mac)}; }
  void hostIs(char const* mac, char const* port) { bridging->hostIs({key(mac), IntfId(port)}); }
  void hostDel(char const* mac) { bridging->hostDel(key(mac)); }
  void portIs(char const* port, char const* state) { sw.in("default").ip(Kuv::format("link set {} {}", port, state)); }
  bool shows(std::set<String> const& addrs) {
    // Declared outside the lambda, so that a failure can print what the last attempt saw.
    std::set<String> now;
    bool const so = sw.eventually([&] {
      now.clear();
      for (auto const* rows : {&sw.table->arpEntry_, &sw.table->neighborEntry_})
        for (auto const& [key, entry] : rows->walk()) now.insert(key.addr.stringValue());
      return now == addrs;
    });
    EXPECT_TRUE(so) << testing::PrintToString(now);
    return so;
  }
  bool stays(std::set<String> const& addrs) {
    // shows() alone would succeed at once, before a wrong deletion had time to happen. The list of
    // those that left also reveals a neighbour that went and came back.
    sw.pass(5);
    return sw.left.empty() && shows(addrs);
  }
};
std::set<String> const all{"10.0.10.2", "2001:db8::2", "10.0.10.3"};

TEST_P(BehindPorts, NeighboursAreDeletedWithTheirMacOrPort) {
  // One MAC has an IPv4 and an IPv6 address here, and both must go.
  hostDel(macA);
  ASSERT_TRUE(shows({"10.0.10.3"}));
  EXPECT_FALSE(sw.inKernel("blue", "10.0.10.2", macA));

  learn();
  portIs("Ethernet6", "down");
  ASSERT_TRUE(shows({"10.0.10.2", "2001:db8::2"}));
  portIs("Ethernet6", "up");

  // Gives the agent time to see that the port is up, before neighbours are learned behind it
  // again.
  sw.pass(1);
  learn();
  // After this move, all three addresses are behind Ethernet6. Losing Ethernet5 must therefore
  // change nothing, and losing Ethernet6 must empty the table.
  hostIs(macA, "Ethernet6");
  portIs("Ethernet5", "down");
  sw.left.clear();
  ASSERT_TRUE(stays(all));
  portIs("Ethernet6", "down");
  ASSERT_TRUE(shows({}));
}

TEST_P(BehindPorts, NeighboursStayIfThePortIsBackAtOnceOrTheyAreConfigured) {
  auto const port = boost::static_pointer_cast<Interface::IntfStatus>(
      sw.agent->mounts()->intfStatusAll()->intfStatus(IntfId("Ethernet5")));
  port->operStatusIs(Interface::OperStatus::down);
  // No time passes between the two changes, so the port is up again before the agent goes on.
  port->operStatusIs(Interface::OperStatus::up);
  ASSERT_TRUE(stays(all));
  sw.configure("Vlan10", "10.0.10.2", macA);
  // Waits until the kernel has the configured entry, so that the port does not go down while the
  // neighbour still counts as learned.
  ASSERT_TRUE(sw.eventually([&] { return sw.inKernel("blue", "10.0.10.2", "PERMANENT"); }));
  sw.pass(1);
  portIs("Ethernet5", "down");
  EXPECT_TRUE(shows({"10.0.10.2", "10.0.10.3"}));
}

TEST_P(BehindPorts, OnlySvisWithTheSettingAreMonitored) {
  using enum Ip::TristateBool;
  // An entry whose name is not an interface stays in the configuration during all cases and must
  // not disturb them.
  config->arpIntfConfigIs("no interface");
  struct Case {
    bool global;
    Ip::TristateBool own;
    bool followed;
  };
  // The interface's own setting wins, and the global one applies only if it is unset. The agent
  // keeps running, so each case also tests the change from the one before.
  for (auto const& [global, own, followed] : {Case{false, unset, false},
                                              {true, unset, true},
                                              {true, false_, false},
                                              {false, true_, true},
                                              {false, unset, false},
                                              {false, true_, true},
                                              {true, unset, true}}) {
    SCOPED_TRACE(Kuv::format("{} {}", global, own));
    config->monitorMacIs(global);
    // Here, "unset" means that the interface has no configuration at all.
    if (own == unset) config->arpIntfConfigDel("Vlan10");
    if (own != unset) config->arpIntfConfigIs("Vlan10")->monitorMacIs(own);
    sw.pass(1);
    sw.left.clear();
    hostDel(macB);
    EXPECT_TRUE(followed ? shows({"10.0.10.2", "2001:db8::2"}) : stays(all));
    // Puts macB back for the next case, even if its neighbour never left.
    learn();
  }
}

INSTANTIATE_TEST_SUITE_P(Engine, BehindPorts, testing::Bool(), engineName);

}  // namespace
}  // namespace Arp
