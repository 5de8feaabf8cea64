// Tests how entities are read from the JSON of a configuration file, and dumped again.
#include <gtest/gtest.h>

#include "Model/ArpConfig.h"
#include "Model/ArpFile.h"
#include "Model/ArpTable.h"

namespace {
using namespace Model;

// Returns the second entity, which was read from the dump of the first. The callers' checks
// therefore cover both reading and dumping: a value lost on either way is missing in the result.
template <class T> Ptr<T> loaded(std::string_view json) {
  auto const entity = Pelmo::make<T>();
  entity->jsonIs(json);
  auto const copy = Pelmo::make<T>();
  copy->jsonIs(entity->json());
  EXPECT_EQ(copy->json(), entity->json());
  return copy;
}

TEST(Configuration, IsReadFromJsonAndDumpedAsItWasRead) {
  auto const vrfs =
      loaded<Ip::AllVrfStatusLocal>(R"({"vrf": {"blue": {"networkNamespace": "ns1", "state": "active"}}})");
  // The name is not among the values in the JSON; it comes from the key of the map.
  EXPECT_EQ(vrfs->vrf("blue")->vrfName(), "blue");
  EXPECT_EQ(vrfs->vrf("blue")->networkNamespace(), "ns1");
  EXPECT_EQ(vrfs->vrf("blue")->state(), Ip::active);

  auto const config = loaded<Arp::Config>(
      R"({"globalArpTimeout": 600, "arpIntfConfig": {"Ethernet1": {"timeoutV4": 60, "monitorMac": "true",
          "arpCacheCapacity": {"capacity": 9}, "proxyNdPrefix": ["2001:db8::/64"]}}})");
  EXPECT_EQ(config->globalArpTimeout(), 600u);
  EXPECT_EQ(config->globalNdCacheExpire(), 14400u) << "a setting that is not in the file keeps its default";
  // The JSON doesn't mention this child either, yet it exists and has its defaults.
  EXPECT_EQ(config->arpManagerConfig()->kernelRetryTimeout(), 5);
  auto const intf = config->arpIntfConfig("Ethernet1");
  EXPECT_EQ(intf->timeoutV4(), 60u);
  EXPECT_EQ(intf->monitorMac(), Ip::TristateBool::true_);
  EXPECT_EQ(intf->arpCacheCapacity().value().capacity, 9u);
  // An optional setting that is absent stays empty, while its IPv4 counterpart above has a value.
  EXPECT_FALSE(intf->nbrCacheCapacity());
  EXPECT_TRUE(intf->checkProxyNdEnabled());

  auto const neighbours = loaded<Arp::Lib::NeighborResolution::Config::SourceRoot>(
      R"({"interface": {"Ethernet1": {"v4Neighbor": {"10.0.1.9": "02:00:00:00:00:09"}}}})");
  // The interface and the address are names of JSON objects, and are parsed into typed keys.
  EXPECT_EQ(neighbours->interface(IntfId("Ethernet1"))->v4Neighbor(IpGenAddr("10.0.1.9")),
            EthAddr("02:00:00:00:00:09"));

  auto const ip =
      loaded<Ip::Config>(R"({"ipIntfConfig": {"Ethernet1": {"proxyArpEnabled": true, "l3Config": {"vrf": "blue"}}}})");
  EXPECT_TRUE(ip->ipIntfConfig(IntfId("Ethernet1"))->proxyArpEnabled());
  EXPECT_EQ(ip->ipIntfConfig(IntfId("Ethernet1"))->l3Config()->vrf(), "blue");

  auto const input = Pelmo::make<Arp::InputConfig>();
  input->sourceIs(50);
  // A key of several fields has to survive as the name of a JSON object.
  Arp::InputConfigKey const key{IpGenAddr("2001:db8::9"), IntfId("Ethernet1")};
  input->vrfIs("blue")->afEntryDynamicIs(key, EthAddr("02:00:00:00:00:09"), 50, Arp::QuickRefreshTime::immediate());
  auto const copy = loaded<Arp::InputConfig>(input->json());
  EXPECT_EQ(copy->source(), 50);
  // The entry was written through the call for either address family. It is found in the IPv6
  // collection because the key's address is IPv6.
  EXPECT_EQ(copy->vrf("blue")->ipv6(key), input->vrf("blue")->afEntry(key));
  EXPECT_EQ(copy->vrf("blue")->ipv6(key).type, Arp::ArpType::dynamic());
}

TEST(Configuration, RefusesNumbersThatDoNotFit) {
  auto const input = Pelmo::make<Arp::InputConfig>();
  // 256 is one more than eight bits hold, and -1 is below zero. The quoted texts have a leading
  // zero, no digits and a trailing space, and 1.5 has a fraction.
  for (auto const* source : {"256", "-1", "\"07\"", "\"\"", "\"5 \"", "1.5"}) {
    EXPECT_THROW(input->jsonIs(R"({"source": )" + String(source) + "}"), std::invalid_argument) << source;
  }
  // A refused text leaves the attribute at its old value.
  EXPECT_EQ(input->source(), 0);
}

TEST(FileConfig, ReplacesARequestOnlyIfItsValuesDiffer) {
  auto const config = Pelmo::make<Arp::File::Config>();
  // Starts with a mode other than the one set below, so that the check of `seen` proves that the
  // watch ran.
  auto seen = Arp::File::Mode::fileLog;
  auto const watch = config->fileEntryChanged().watch([&](String const& name) {
    // The new entry must be in the collection, with its mode set, by the time the notice comes.
    if (auto const entry = config->fileEntry(name)) seen = entry->fileMode();
  });
  // Holding `first` keeps the old request alive, so a new one can't get the same address and pass
  // for it in the comparisons below.
  auto const first = config->fileEntryIs("/a", Arp::File::Mode::fileRestore, 30);
  EXPECT_EQ(seen, Arp::File::Mode::fileRestore);
  EXPECT_EQ(config->fileEntryIs("/a", Arp::File::Mode::fileRestore, 30), first);
  EXPECT_NE(config->fileEntryIs("/a", Arp::File::Mode::fileRestore, 31), first);
}
}  // namespace
