// VRFs are added, changed and removed while the agent runs.
#include <algorithm>

#include "Arp/test/Switch.h"
#include "Kovkit/test/Slices.h"

namespace Arp {
namespace {
String const mac2 = "02:00:00:00:00:02", mac7 = "02:00:00:00:00:07";

// Blue has Ethernet2, with a learned and a configured neighbour of each address family. Red has the same on Ethernet3.
struct Vrfs : WithEitherEngine {
  Switch sw;
  Vrfs() {
    // Red is set up first with the same addresses as blue, so the two VRFs differ only in their
    // device and namespace.
    for (VrfName const& vrf : {VrfName("red"), VrfName("blue")}) {
      sw.vrfIs(vrf);
      fill(vrf);
    }
  }
  static String device(VrfName const& vrf) { return vrf == "red" ? "Ethernet3" : "Ethernet2"; }
  void fill(VrfName const& vrf) {
    auto const port = device(vrf);
    sw.port(vrf, port, "10.0.2.1/24 2001:db8::1/64");
    sw.learn(vrf, "10.0.2.2", port, mac2);
    sw.learn(vrf, "2001:db8::2", port, mac2);
    sw.configure(port, "10.0.2.7", mac7);
    // This link-local address lies outside both prefixes of the port, unlike the other three
    // neighbours.
    sw.configure(port, "fe80::7", mac7);
  }
  static Lines learned(VrfName const& vrf) {
    auto const start = String(vrf) + " ", port = " " + device(vrf) + " ";
    return {start + "10.0.2.2" + port + mac2 + " learned", start + "2001:db8::2" + port + mac2 + " learned"};
  }
  static Lines all(VrfName const& vrf) {
    auto lines = learned(vrf);
    auto const start = String(vrf) + " ", port = " " + device(vrf) + " ";
    lines.push_back(start + "10.0.2.7" + port + mac7 + " static");
    lines.push_back(start + "fe80::7" + port + mac7 + " static");
    return lines;
  }
  static Lines both(Lines lines, Lines const& more) {
    lines.insert(lines.end(), more.begin(), more.end());
    return lines;
  }
  // Red's four lines are part of each expectation, so every check of blue also checks that red is
  // untouched. With an empty argument, blue must show nothing.
  bool shows(Lines const& blue) { return sw.shows(both(all("red"), blue)); }
  // Deletes blue's namespace. True if the kernel then removes it, with the cable to the host. It doesn't as long as a
  // process keeps the namespace open.
  bool deletesNamespaceOfBlue() {
    sw.namespaces.erase("blue");
    // The kernel deletes both ends of a cable together, so the end on the host's side tells
    // whether the namespace is really gone.
    return sw.eventually([&] { return sw.in("hosts").ip("-br link show").find("toEthernet2") == String::npos; });
  }
  // Null until the agent has created its VrfRootSm, and while that has no root for blue, so tests
  // can poll it from the start.
  Ptr<VrfRoot> blue() { return sw.agent->vrfRootSm() ? sw.agent->vrfRootSm()->vrfRoot("blue") : nullptr; }
  Ptr<Vrf::VrfIdMap::NameToIdMap> names() {
    return sw.at<Vrf::VrfIdMap::NameToIdMapWrapper>(Cell::path("vrf/vrfNameStatus", 0))->nameToIdMapIs();
  }
  // Initialized from sw, so it must stay declared after it.
  Ptr<KernelNetInfo::NsIdMap> const namespaces = sw.mounted<KernelNetInfo::NsIdMap>("kni/global/nsMap");
};

// Goes through all 24 orders of the four parts. Each round adds the parts one by one, checks the
// result, and takes all of them away again.
TEST_P(Vrfs, AVrfStartsWhenAllItsPartsExistInAnyOrder) {
  // The id, the namespace entry and the status are fetched while they still exist, so that each
  // part can be put back as it was.
  auto const vrfId = names()->vrfNameToId("blue");
  auto const ns = namespaces->nsMap({"blue"});
  auto const status = sw.vrfs()->vrf("blue");
  struct Part {
    char const* name;
    std::function<void(bool there)> is;
  };
  std::vector<Part> parts{
      {"state", [&](bool there) { status->stateIs(there ? Ip::active : decltype(status->state())()); }},
      {"VRF id",
       [&](bool there) { there ? names()->vrfNameToIdIs("blue", vrfId) : void(names()->vrfNameToIdDel("blue")); }},
      {"namespace id", [&](bool there) { there ? void(namespaces->nsMapIs(ns)) : void(namespaces->nsMapDel(ns.key)); }},
      {"routes", [&](bool there) { sw.fibReadyIs("blue", there); }}};
  // The agent starts without any part, so the first order begins in the same state as the later
  // ones.
  for (auto const& part : parts) part.is(false);
  sw.start();
  ASSERT_TRUE(shows({}));

  std::vector<int> order{0, 1, 2, 3};
  do {
    std::set<String> there;
    String text;
    for (int const i : order) {
      // Checks the outcome of the previous step before the next part arrives: blue may have no
      // root as long as its VRF id is unknown.
      EXPECT_FALSE(blue() && !there.count("VRF id")) << text;
      parts[i].is(true);
      there.insert(parts[i].name);
      text += String(parts[i].name) + ", ";
      SCOPED_TRACE(text);
      sw.pass(0.1);
      // Here i is the third part. Without the FIB's routes, the order "namespace id, state, VRF
      // id" shows the learned neighbours, but "state, VRF id, namespace id" shows none yet.
      if (there.size() == 3 && !there.count("routes")) {
        // With the FIB's routes, the managers don't wait. Otherwise the kernel's neighbours are mirrored in the
        // meantime, except when the namespace id was the last part.
        ASSERT_TRUE(shows(byFib ? all("blue") : i == 2 ? Lines() : learned("blue")));
      }
    }
    SCOPED_TRACE(text);
    ASSERT_TRUE(shows(all("blue")));
    EXPECT_TRUE(byFib ? blue()->arpManager() && blue()->arpIp6Manager()
                      : blue()->arpStatusManager() && blue()->arpIp6StatusManager());
    // The agent is active here, so the managers that only mirror the kernel must be gone once the
    // real ones run.
    EXPECT_FALSE(blue()->arpStatusStandbyManager() || blue()->arpIp6StatusStandbyManager());
    for (auto const& part : parts) part.is(false);
    ASSERT_TRUE(shows({}));
    // Configured neighbours can stay in the kernel when the VRF stops. Left there, they could be
    // mirrored in the next round, where only learned ones are expected.
    sw.in("blue").ip("neigh del 10.0.2.7 dev Ethernet2");
    sw.in("blue").ip("neigh del fe80::7 dev Ethernet2");
  } while (std::next_permutation(order.begin(), order.end()));
}

// Removes blue at three moments: while it waits for its routes, while its neighbours are being
// compared with the kernel's, and when all is done. Each round ends by adding it again for the
// next.
TEST_P(Vrfs, ARemovedVrfLeavesNothingBehindAndCanBeAddedAgain) {
  // Counts the address families of all VRFs whose restart isn't finished, so a VRF that restarts
  // with both families counts as 2.
  auto const pending = [&] {
    auto const& tracker = *sw.agent->reconcileSm();
    return tracker.restartingVrfV4().size() + tracker.restartingVrfV6().size();
  };
  sw.fibReadyIs("blue", false);
  sw.start();
  enum { waiting, inReview, settled };
  for (int const when : {waiting, inReview, settled}) {
    SCOPED_TRACE(when);
    // The routes are withheld only in the first round. There, without the FIB's routes, just the
    // learned neighbours are mirrored.
    ASSERT_TRUE(shows(when == waiting && !byFib ? learned("blue") : all("blue")));
    if (when == inReview) {
      auto const status = sw.vrfs()->vrf("blue");
      status->stateIs({});
      ASSERT_TRUE(shows({}));
      status->stateIs(Ip::active);
      // Turns the event loop without letting time pass, and stops as soon as the restart is
      // registered, so that the removal below hits the unfinished review.
      for (int turn = 0; !pending() && turn < 1000; ++turn) Kuv::activityManager().turn(0);
      EXPECT_EQ(pending(), 2u);
    }
    sw.vrfDel("blue");
    ASSERT_TRUE(shows({}));
    // A removed VRF never finishes its review. If it stayed in the tracker, the agent would go on
    // waiting for it.
    EXPECT_TRUE(sw.eventually([&] { return pending() == 0; }));
    auto const& mounts = *sw.agent->mounts();
    EXPECT_FALSE(mounts.monitoredNexthopVrfStatus()->vrfStatusHas("blue"));
    EXPECT_FALSE(mounts.ribNextHopResponse()->vrfHas("blue"));
    // This succeeds only if the agent has closed whatever it had open in the namespace.
    ASSERT_TRUE(deletesNamespaceOfBlue());
    sw.vrfIs("blue");
    // The devices and the kernel's neighbours went with the old namespace, so they have to be made
    // again.
    fill("blue");
  }
  ASSERT_TRUE(shows(all("blue")));
  // Blue's lines are expected to leave in each round, so only lines that begin with "red" count.
  EXPECT_EQ(std::count_if(sw.left.begin(), sw.left.end(), [](auto const& line) { return line.find("red") == 0; }), 0);
}

TEST_P(Vrfs, InstalledNeighboursAreKnownUntilTheirVrfIsRemoved) {
  // True if at least one of the two is there. Expecting false therefore requires that both are
  // gone.
  auto const installed = [&] { return sw.inKernel("blue", "10.0.2.7", mac7) || sw.inKernel("blue", "fe80::7", mac7); };
  sw.start();
  ASSERT_TRUE(shows(all("blue")));
  auto const port = device("blue");
  sw.vrfs()->vrf("blue")->stateIs({});
  ASSERT_TRUE(shows({}));
  // The configuration goes while the VRF is stopped, so nothing removes the neighbours from the
  // kernel at this point. The agent must still recognize them as its own when the VRF is active
  // again.
  for (auto const* addr : {"10.0.2.7", "fe80::7"}) sw.unconfigure(port, addr);
  EXPECT_TRUE(installed());
  sw.vrfs()->vrf("blue")->stateIs(Ip::active);
  ASSERT_TRUE(shows(learned("blue")));
  EXPECT_FALSE(installed());

  for (auto const* addr : {"10.0.2.7", "fe80::7"}) sw.configure(port, addr, mac7);
  // The first round removes the VRF straight from the active state, the second after it has
  // stopped in the state "deleting". The cleanup must work either way.
  for (auto const last : {Ip::active, Ip::deleting}) {  // the VRF is removed, its namespace stays
    SCOPED_TRACE(last);
    ASSERT_TRUE(shows(all("blue")));
    sw.vrfs()->vrf("blue")->stateIs(last);
    ASSERT_TRUE(shows(last == Ip::active ? all("blue") : Lines()));
    sw.vrfDel("blue");
    ASSERT_TRUE(shows({}));
    EXPECT_TRUE(sw.eventually([&] { return !installed(); }));
    // The cleanup takes only what the agent installed; a neighbour that the kernel learned stays.
    EXPECT_TRUE(sw.inKernel("blue", "10.0.2.2", mac2));
    sw.vrfIs("blue");
  }
}

// The installed neighbours are removed in slices. Between two slices, the VRF may be added again, or another VRF may
// get its id and its namespace.
TEST_P(Vrfs, AVrfThatIsAddedDuringTheCleanupHasAllItsNeighbours) {
  // Small slices let the test stop the cleanup halfway, below with 5 of 11 neighbours left.
  Kovkit::SlicesOfOne const slices;
  auto const port = device("blue");
  auto lines = all("blue");
  for (int i = 10; i < 20; ++i) {
    auto const addr = "10.0.2." + std::to_string(i);
    sw.configure(port, addr, mac7);
    lines.push_back("blue " + addr + " " + port + " " + mac7 + " static");
  }
  // Counts the IPv4 entries that the agent has recorded as input for the port. It is 0 if the VRF
  // or the interface has no record.
  auto const installed = [&] {
    auto const vrf = sw.at<InputStatus>("arp/input/status")->vrf("blue");
    auto const intf = vrf ? vrf->ipv4(IntfId(port)) : nullptr;
    return intf ? intf->entry().size() : 0;
  };
  auto const turnsUntil = [](auto holds) {  // no time passes, so nothing else happens
    // The condition is evaluated once more after the loop, so running out of turns gives false.
    for (int turn = 0; turn < 10000 && !holds(); ++turn) Kuv::activityManager().turn(0);
    return holds();
  };
  sw.start();
  ASSERT_TRUE(shows(lines));
  EXPECT_EQ(installed(), 11u);
  sw.vrfDel("blue");
  ASSERT_TRUE(turnsUntil([&] { return installed() == 5; }));
  // The kernel must have as many permanent neighbours as the record, one per line, so both shrink
  // in step.
  auto const inKernel = sw.in("blue").ip("-4 neigh show nud permanent");
  EXPECT_EQ(std::count(inKernel.begin(), inKernel.end(), '\n'), 5) << inKernel;
  // At this point six neighbours are already gone and five are still installed. The new VRF must
  // end up with all of them.
  sw.vrfIs("blue");
  ASSERT_TRUE(shows(lines));

  // Read before the removal, because the root that holds the id goes away with the VRF.
  auto const vrfId = blue()->in.vrf.vrfId;
  sw.vrfDel("blue");
  sw.vrfs()->vrfIs("green")->networkNamespaceIs("blue");
  sw.vrfs()->vrf("green")->stateIs(Ip::active);
  sw.vrfIds->vrfIs({vrfId, "green"});
  // Green gets the id before blue loses it, so for a moment both names have the same one.
  names()->vrfNameToIdIs("green", vrfId);
  names()->vrfNameToIdDel("blue");
  // Stops in the first turn in which green has a root, so the next check sees the kernel as green
  // finds it.
  ASSERT_TRUE(turnsUntil([&] { return sw.agent->vrfRootSm()->vrfRootHas("green"); }));
  EXPECT_EQ(sw.in("blue").ip("neigh show nud permanent"), "");
  // Replaces the four letters of "blue". The rest stays the same because neighbours are configured
  // by port, and green has taken over the namespace with that port.
  for (auto& line : lines) line.replace(0, 4, "green");
  EXPECT_TRUE(shows(lines));
}

TEST_P(Vrfs, AVrfWithAnotherIdOrNamespaceStartsAgain) {
  sw.start();
  ASSERT_TRUE(shows(all("blue")));

  ASSERT_TRUE(deletesNamespaceOfBlue());
  // The socket belonged to the deleted namespace and must not be used for the new one.
  EXPECT_EQ(blue()->netlinkSocket()->fd(), -1);
  sw.namespaceIs("blue");
  fill("blue");
  // The same lines were shown before the namespace went, so the kernel is asked first whether the
  // agent has installed its neighbours in the new one.
  ASSERT_TRUE(sw.eventually([&] { return sw.inKernel("blue", "10.0.2.7", mac7 + " PERMANENT"); }));
  ASSERT_TRUE(shows(all("blue")));

  sw.vrfIds->vrfIs({77, "blue"});
  names()->vrfNameToIdIs("blue", 77);
  ASSERT_TRUE(shows(all("blue")));
  // The shown lines don't contain the id, so only this tells that the root has started again with
  // the new one.
  EXPECT_EQ(blue()->in.vrf.vrfId, VrfId(77));

  sw.namespaceIs("green");
  sw.port("green", "Ethernet4", "10.0.4.1/24");
  sw.learn("green", "10.0.4.2", "Ethernet4", mac2);
  sw.vrfs()->vrf("blue")->networkNamespaceIs("green");
  // Blue now shows what was learned in green's namespace. Its configured neighbours are missing
  // because Ethernet2 isn't there.
  ASSERT_TRUE(shows({"blue 10.0.4.2 Ethernet4 " + mac2 + " learned"}));
}

TEST_P(Vrfs, NeighboursStayWhenTheRoutesAreNoLongerReady) {
  sw.start();
  ASSERT_TRUE(shows(all("blue")));
  // The pair is compared as objects: a manager that was replaced in the meantime would differ,
  // even if the neighbours look the same.
  auto const managers = [&] { return std::pair(blue()->manager(Kovnet::ipv4()), blue()->manager(Kovnet::ipv6())); };
  auto const before = managers();
  for (bool const ready : {false, true}) {
    sw.fibReadyIs("blue", ready);
    ASSERT_TRUE(sw.eventually([&] { return sw.agent->fibReady()->vrf("blue")->ready() == ready; }));
    sw.pass(60);
  }
  EXPECT_EQ(managers(), before);
  EXPECT_EQ(sw.left, Lines());
}

TEST_P(Vrfs, TheDumpDoesNotGrowWithRemovedVrfsAndPorts) {
  auto const addAndRemovePort = [&, &own = sw.in("default")] {
    own.ip("link add Ethernet5 type veth peer name other5");
    // A veth device has a carrier only when both of its ends are up.
    for (auto const* end : {"Ethernet5", "other5"}) own.ip("link set " + String(end) + " up");
    own.ip("address add 10.0.5.1/24 dev Ethernet5");
    sw.learn("default", "10.0.5.2", "Ethernet5", mac2);
    // Red and blue have eight neighbours, the new VRF adds the ninth and this port the tenth.
    ASSERT_TRUE(sw.eventually([&] { return sw.shown().size() == 10; }));
    own.ip("link del Ethernet5");
    ASSERT_TRUE(sw.eventually([&] { return sw.shown().size() == 9; }));
  };
  sw.start();
  std::vector<std::ptrdiff_t> lines;
  for (VrfName const vrf : {"green", "white", "black"}) {
    sw.vrfIs(vrf);
    sw.port(vrf, "Ethernet4", "10.0.4.1/24 2001:db8:4::1/64");
    sw.learn(vrf, "10.0.4.2", "Ethernet4", mac2);
    ASSERT_TRUE(sw.eventually([&] { return sw.shown().size() == 9; }));
    addAndRemovePort();
    sw.vrfDel(vrf);
    ASSERT_TRUE(shows(all("blue")));
    sw.namespaces.erase(vrf);
    // The next round creates a cable with the same name, so this one has to be gone first.
    ASSERT_TRUE(sw.eventually([&] { return sw.in("hosts").ip("-br link show").find("toEthernet4") == String::npos; }));
    sw.at<Ip::Config>("ip/config")->ipIntfConfig(IntfId("Ethernet4"))->l3ConfigDel();
    ::Agent::agentCommandRequestDirSm()->run("dumpState", "");
    sw.pass(60);
    auto const dump = ::Agent::agentCommandRequestDirSm()->run("dumpState", "");
    EXPECT_EQ(dump.find(vrf), String::npos);
    lines.push_back(std::count(dump.begin(), dump.end(), '\n'));
  }
  // The first round may add lines that stay for good, but the two after it may not add more.
  EXPECT_EQ(lines.back(), lines.front());
}

TEST_P(Vrfs, BadNamesDoNotAffectOtherVrfs) {
  names()->vrfNameToIdIs(String(101, 'x'), 9);
  U32 vrfId = 20;
  // These VRFs exist only as status entries with unusable or unprepared namespaces, and get the
  // ids 21 to 24 in the map's order.
  for (auto const& [vrf, ns] : std::map<VrfName, NamespaceName>{
           {"above", "../x"}, {"below", "a/b"}, {"without an id", "nothing"}, {"not named yet", ""}}) {
    sw.vrfs()->vrfIs(vrf)->networkNamespaceIs(ns);
    sw.vrfs()->vrf(vrf)->stateIs(Ip::active);
    names()->vrfNameToIdIs(vrf, ++vrfId);
  }
  namespaces->nsMapIs({{"nothing"}, 0});
  sw.start();
  ASSERT_TRUE(shows(all("blue")));
  EXPECT_FALSE(sw.agent->vrfRootSm()->vrfRootHas("not named yet"));
  sw.vrfs()->vrf("not named yet")->networkNamespaceIs("green");
  EXPECT_TRUE(sw.eventually([&] { return sw.agent->vrfRootSm()->vrfRootHas("not named yet"); }));
}

TEST_P(Vrfs, FailedStartsAreRetriedAndDoNotAffectTheRestOfTheVrf) {
  struct Failing : Agent {
    bool fails = true;
    Ptr<KernelNetlinkCallerBase> getKernelNetlinkCallerV4(NamespaceName const& ns) override {
      // Only IPv4 is affected, in each namespace except red's, so blue and the default VRF both
      // fail.
      if (fails && ns != "red") throw std::runtime_error("no caller");
      return Agent::getKernelNetlinkCallerV4(ns);
    }
  };
  struct FailingRoots : VrfRootSm {
    using VrfRootSm::VrfRootSm;
    int failures = 0;
    void handleVrfCreate(VrfName const& vrfName) override {
      // Only blue is counted. Its first two attempts throw, the third goes through.
      if (vrfName == "blue" && failures++ < 2) throw std::runtime_error("no root");
      VrfRootSm::handleVrfCreate(vrfName);
    }
  };
  sw.fibReadyIs("blue", false);
  auto const agent = Pelmo::make<Failing>();
  sw.start(agent);
  ASSERT_TRUE(sw.eventually([&] { return agent->vrfRootSm(); }));
  // A copy, because the original goes away with the VrfRootSm that is replaced below.
  auto const inputs = agent->vrfRootSm()->in;
  agent->vrfRootSmDel();
  agent->vrfRootSm_.put(Pelmo::make<FailingRoots>(inputs));
  // The replacement doesn't know the default VRF's root, which the agent created earlier.
  agent->vrfRootSm()->defaultVrfRootIs(agent->root());
  if (!byFib) {
    ASSERT_TRUE(shows(learned("blue")));
  }
  sw.fibReadyIs("blue", true);
  // The IPv6 manager must start although the one for IPv4 in the same VRF keeps failing.
  ASSERT_TRUE(sw.eventually([&] { return blue() && (blue()->arpIp6StatusManager() || blue()->arpIp6Manager()); }));
  EXPECT_FALSE(blue()->arpStatusManager() || blue()->arpManager());
  agent->fails = false;
  sw.pass(10);
  EXPECT_TRUE(shows(all("blue")));
  // The default VRF failed in the same way as blue and must have recovered too.
  EXPECT_TRUE(sw.agent->root()->arpStatusManager() || sw.agent->root()->arpManager());
  EXPECT_EQ(sw.left, Lines());
}

// Runs each test twice, once with each engine.
INSTANTIATE_TEST_SUITE_P(Engine, Vrfs, testing::Bool(), engineName);

}  // namespace
}  // namespace Arp
