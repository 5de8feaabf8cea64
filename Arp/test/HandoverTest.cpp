// Ids and namespaces move from one VRF to another, and the changes arrive in any order.
#include "Arp/test/Switch.h"

namespace Arp {
namespace {
String const mac2 = "02:00:00:00:00:02";

// The constructor gives each of the two VRFs one neighbour before an agent starts. Both have the
// same MAC address, so only VRF, address and interface tell the expected lines apart.
struct Handover : WithEitherEngine {
  Switch sw;
  Handover() {
    sw.vrfIs("blue");
    sw.port("default", "Ethernet1", "10.0.1.1/24");
    sw.port("blue", "Ethernet2", "10.0.2.1/24");
    sw.learn("default", "10.0.1.2", "Ethernet1", mac2);
    sw.learn("blue", "10.0.2.2", "Ethernet2", mac2);
  }
  static String learned(String const& neighbor) { return neighbor + " " + mac2 + " learned"; }
  String const inDefault = learned("default 10.0.1.2 Ethernet1"), inBlue = learned("blue 10.0.2.2 Ethernet2");
  Ptr<Vrf::VrfIdMap::NameToIdMap> names() {
    return sw.at<Vrf::VrfIdMap::NameToIdMapWrapper>(Cell::path("vrf/vrfNameStatus", 0))->nameToIdMapIs();
  }
  // Writes the id in both tables and the namespace first and the active state last, so that a VRF
  // which becomes active already has both.
  void vrfIs(VrfName const& vrf, NamespaceName const& ns, VrfId id) {  // unknown to the mirror until time passes
    sw.fibReadyIs(vrf, true);
    sw.vrfIds->vrfIs({id, vrf});
    names()->vrfNameToIdIs(vrf, id);
    sw.vrfs()->vrfIs(vrf)->networkNamespaceIs(ns);
    sw.vrfs()->vrf(vrf)->stateIs(Ip::active);
  }
};

TEST_P(Handover, AVrfWithTheFormerIdOfAnotherKeepsItsNeighboursWhenTheOtherIsRemoved) {
  sw.vrfIs("red");
  sw.port("red", "Ethernet3", "10.0.3.1/24");
  sw.learn("red", "10.0.3.2", "Ethernet3", mac2);
  auto const served = sw.at<InputStatus>("arp/input/status");
  auto const blueId = names()->vrfNameToId("blue"), redId = names()->vrfNameToId("red");
  for (U8 const mode : {3, 5}) {  // on a standby, and on the active supervisor
    SCOPED_TRACE(int(mode));
    sw.supervisor(3, mode);
    if (mode == 3) sw.start();
    for (VrfName const vrf : {"blue", "red"}) served->vrfIs(vrf);
    ASSERT_TRUE(sw.shows({inDefault, inBlue, learned("red 10.0.3.2 Ethernet3")}));
    // Red loses its name entry, and its id then leads to blue in both tables. Red is still active
    // at this point, but its neighbour must no longer be shown.
    names()->vrfNameToIdDel("red");
    sw.vrfIds->vrfIs({redId, "blue"});
    names()->vrfNameToIdIs("blue", redId);
    ASSERT_TRUE(sw.shows({inDefault, inBlue}));
    // A cleanup that went by red's former id would take blue's neighbour with it here.
    sw.vrfs()->vrf("red")->stateIs({});
    EXPECT_TRUE(sw.shows({inDefault, inBlue}));

    // Gives both VRFs their own ids back, so that the second mode starts from the same mapping as
    // the first.
    sw.vrfIds->vrfIs({redId, "red"});
    names()->vrfNameToIdIs("blue", blueId);
    names()->vrfNameToIdIs("red", redId);
    sw.vrfs()->vrf("red")->stateIs(Ip::active);
  }
}

TEST_P(Handover, ARenamedVrfKeepsItsNamespaceWhenTheOldNameGoes) {
  sw.start();
  ASSERT_TRUE(sw.shows({inDefault, inBlue}));
  vrfIs("green", "blue", 88);
  sw.vrfDel("blue");
  // The key is the name of the namespace, which green still uses, and not the name of the deleted
  // VRF.
  EXPECT_TRUE(sw.agent->allVrfDir()->intfStatusManagerRoot()->intfStatusManager("blue"));
  ASSERT_TRUE(sw.shows({inDefault, learned("green 10.0.2.2 Ethernet2")}));
}

TEST_P(Handover, NoVrfCanTakeTheIdOrTheNamespaceOfTheDefaultVrf) {
  sw.start();
  ASSERT_TRUE(sw.shows({inDefault, inBlue}));
  // Id 0 is that of the default VRF. The claim must change nothing that is shown, and blue's
  // removal must then leave the default VRF's neighbour alone.
  names()->vrfNameToIdIs("blue", 0);
  EXPECT_TRUE(sw.shows({inDefault, inBlue}));
  sw.vrfs()->vrf("blue")->stateIs({});
  ASSERT_TRUE(sw.shows({inDefault}));

  vrfIs("bad", "default", 88);
  sw.vrfDel("bad");
  // A port and a neighbour added after bad has gone show that the default namespace is still being
  // followed.
  sw.port("default", "Ethernet5", "10.0.5.1/24");
  sw.learn("default", "10.0.5.2", "Ethernet5", mac2);
  EXPECT_TRUE(sw.shows({inDefault, learned("default 10.0.5.2 Ethernet5")}));
}

TEST_P(Handover, AVrfMayBeRemovedWhileItIsCreated) {
  auto const served = sw.at<InputStatus>("arp/input/status");
  // Removes blue from within the notification that it is served, so the removal falls into its
  // creation. The check with vrfHas() skips notifications that come when blue is no longer in the
  // table.
  auto const watch = served->vrfChanged().watch([&](VrfName const& vrf) {
    if (vrf == "blue" && served->vrfHas(vrf)) sw.vrfs()->vrf(vrf)->stateIs({});
  });
  sw.start();
  ASSERT_TRUE(sw.eventually([&] { return sw.agent->isBuilt(); }));
  EXPECT_TRUE(sw.shows({inDefault}));
  EXPECT_FALSE(sw.agent->vrfRootSm()->vrfRootHas("blue") || sw.agent->fibReady()->vrfHas("blue"));
}

INSTANTIATE_TEST_SUITE_P(Engine, Handover, testing::Bool(), engineName);

}  // namespace
}  // namespace Arp
