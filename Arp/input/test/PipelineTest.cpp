// Tests the whole input pipeline: neighbours are written into the state database, and must reach the lookup helper and
// the watchers of their VRF's view.
#include <gtest/gtest.h>

#include <algorithm>

#include "Arp/input/test/Core.h"
#include "Kovnet/test/Net.h"

namespace {
using namespace Arp;
using namespace Arp::Input;

IntfId const none, ethernet1("Ethernet1"), ethernet2("Ethernet2");
IpGenAddr const address("10.0.0.9");
EthAddr const mac("02:00:00:00:00:01"), otherMac("02:00:00:00:00:02");

// Records which entries a watcher of a VRF's view sees as added, changed or deleted.
struct Viewer : Kuv::StateMachine {
  struct Inputs {
    Ptr<InputPerAfVrf const> view;
  } const in;
  explicit Viewer(Inputs inputs) : in(std::move(inputs)) {
    // A view can exchange its whole config object, so the viewer watches both the pointer to it
    // and the entries of the current object.
    watch(in.view, &InputPerAfVrf::configChanged, &Viewer::handleConfig);
    watch(in.view->config(), &ConfigPerAfVrf::afEntryChanged, &Viewer::handleEntry);
  }
  // Moves the entry watch from the old config to the new one and reports the contents of the new
  // one as "new". "all gone" follows only if the old config had entries. So a test that expects a
  // list without "all gone" also proves that no filled config was replaced.
  void handleConfig(Ptr<ConfigPerAfVrf const> const& old) {
    ASSERT_TRUE(in.view->config());
    unwatch(old);
    watch(in.view->config(), &ConfigPerAfVrf::afEntryChanged, &Viewer::handleEntry);
    for (auto const& [key, entry] : in.view->config()->afEntry()) events.push_back("new " + key.addr.stringValue());
    if (old->afEntry().empty()) return;
    events.push_back("all gone");
  }
  void handleEntry(InputConfigKey const& key, InputConfigEntry const& old) {
    auto const indexed = in.view->addressIntfs()->address(key.addr);  // updated before the watchers are notified
    EXPECT_EQ(indexed && indexed->intfsHas(key.intfId), in.view->config()->afEntryHas(key));
    // An old value equal to a default entry means that the key was not there before, so "new" and
    // "changed" can be told apart without keeping a copy of the entries.
    auto const what = !in.view->config()->afEntryHas(key) ? "gone " : old == InputConfigEntry() ? "new " : "changed ";
    events.push_back(what + key.addr.stringValue());
  }
  std::vector<String> events;
  // Empties the list, so each check sees only what has happened since the previous call.
  std::vector<String> take() { return std::exchange(events, {}); }
};
using Events = std::vector<String>;

// The hook for yielding belongs to the run queue that is found by the activity manager's clock,
// not to the fixture. So the destructor takes it out again, and no later test inherits it.
struct Pipeline : testing::Test, Core {
  Pipeline() {
    Kovkit::RunQueue::on(Kuv::activityManager().clock())->yieldInTest = [] { return true; };
  }
  ~Pipeline() override { Kovkit::RunQueue::on(Kuv::activityManager().clock())->yieldInTest = {}; }

  // What a test writes before this call is the initial state of the pipeline, and what it writes
  // afterwards is a change. The views of "red" and "blue" exist only from here on, so viewers and
  // at() have to come after it.
  void start() {
    create();
    settle();
    ASSERT_TRUE(ready->ready());
    for (auto const* vrf : {"red", "blue"}) root->makeVrf(vrf, vrf);
  }
  static void settle() { Kuv::activityManager().pass(1); }

  // The source is set before the config is filed, so the pipeline first sees the writer with its
  // source. The returned config stays in use by the pipeline: later changes through it are changes
  // by this writer. Filing under a name that is taken replaces the writer of that name.
  Ptr<InputConfig> writer(String const& name, U8 source) {
    auto const config = Pelmo::make<InputConfig>();
    config->sourceIs(source);
    writers->entityPtrIs(name, Ptr<Kuv::Entity>(config));
    return config;
  }
  // The entries of the address with their sources, by interface: "-:3 Ethernet1:190". Also checks that the address map
  // and the lookup helper agree with them.
  String at(String const& vrf, IpGenAddr const& addr = address) const {
    // Entries come in the order of the config's keys, in which the one without an interface
    // precedes those with one: "-:3 Ethernet1:3". An address without entries gives an empty
    // string.
    String all;
    auto const views = addr.isV4() ? root->inputPerAfIp4() : root->inputPerAfIp6();
    auto const view = views->vrf(vrf);
    auto const indexed = view->addressIntfs()->address(addr);
    std::size_t entries = 0;
    for (auto const& [key, entry] : view->config()->afEntry()) {
      if (key.addr != addr) continue;
      ++entries;
      EXPECT_TRUE(indexed && indexed->intfsHas(key.intfId));
      EXPECT_EQ(root->configLookupHelper()->fromVrfConfigKey(vrf, key), entry);
      all += (all.empty() ? "" : " ") + (key.isEmpty() ? "-" : key.intfId.stringValue()) + ":" +
             entry.source.stringValue();
    }
    // The loop has shown that each entry is in the address map. Equal counts show the reverse,
    // that the map has no interface left over from a deleted entry.
    EXPECT_EQ(indexed ? indexed->intfs().size() : 0, entries);
    return all;
  }
};

// All entries share one MAC address. The source given here is a field of the entry and is
// independent of the source of the writer that files it, which some tests use to tell the two
// apart.
InputConfigEntry entry(U8 source, IntfId intf = none, IpGenAddr const& addr = address, ArpType type = 0) {
  return {.addr = addr, .intfId = intf, .ethAddr = mac, .source = source, .type = type};
}

TEST_F(Pipeline, NeighboursMoveWithTheirInterface) {
  intfs->intfStatusIs(ethernet1)->vrfIs("red");
  neighbors->interfaceIs(ethernet1)->v4NeighborIs(address, mac);
  start();
  // Neighbours that are learned on an interface appear with source 190, which the other tests rely
  // on as well.
  EXPECT_EQ(root->configLookupHelper()->fromVrfIpIntfId("red", address, ethernet1), entry(190, ethernet1));

  intfs->intfStatus(ethernet1)->vrfIs("blue");
  settle();
  EXPECT_EQ(at("red") + "/" + at("blue"), "/Ethernet1:190");
  // Only the interface's status is deleted here. Its neighbour stays in the input, so it must come
  // back by itself when the status is made again below.
  intfs->intfStatusDel(ethernet1);
  settle();
  EXPECT_EQ(at("red") + "/" + at("blue"), "/");
  intfs->intfStatusIs(ethernet1)->vrfIs("red");
  settle();
  EXPECT_EQ(at("red") + "/" + at("blue"), "Ethernet1:190/");

  auto const viewer = Pelmo::make<Viewer>({root->inputPerAfIp4()->vrf("red")});
  // Only the MAC address differs, so the watcher must see one change and not a deletion followed
  // by an addition.
  neighbors->interface(ethernet1)->v4NeighborIs(address, otherMac);
  settle();
  EXPECT_EQ(viewer->take(), Events{"changed 10.0.0.9"});
}

TEST_F(Pipeline, IgnoresWritersWithoutASource) {
  start();
  auto const viewer = Pelmo::make<Viewer>({root->inputPerAfIp4()->vrf("red")});
  auto const config = writer("w", 50);
  config->vrfIs("red")->ipv4Is(entry(50));
  settle();
  EXPECT_EQ(at("red"), "-:50");
  // With source 0 the writer's entry must vanish although it is still in the writer's config.
  // Setting the source to 50 again must restore it without another write of the entry.
  config->sourceIs(0);
  settle();
  EXPECT_EQ(at("red"), "");
  config->sourceIs(50);
  settle();
  EXPECT_EQ(at("red"), "-:50");
  writers->entityPtrDel("w");
  settle();
  EXPECT_EQ(at("red"), "");

  // Drops the events of the steps above, so that the last check concerns the short-lived writer
  // alone.
  viewer->take();
  writer("short", 51)->vrfIs("red")->ipv4Is(entry(51));
  // The writer comes and goes without a settle() in between, so watchers must never hear of it.
  writers->entityPtrDel("short");
  settle();
  EXPECT_EQ(viewer->take(), Events{});
}

// While any writer configures a neighbour, the neighbour never leaves the output, whatever happens to the writers.
TEST_F(Pipeline, KeepsNeighboursThatAreStillConfigured) {
  IpGenAddr const removed("10.0.0.1"), stays("10.0.0.2"), added("10.0.0.3");
  start();
  auto const fill = [&](Ptr<InputConfig> const& config, std::vector<IpGenAddr> const& addrs) {
    // The entries carry source 50 whatever the source of their writer is. So the same address
    // filled into two configs gives equal entries.
    for (auto const& addr : addrs) config->vrfIs("red")->ipv4Is(entry(50, none, addr));
  };
  auto const config = writer("w", 50);
  fill(config, {removed, stays});
  settle();
  auto const viewer = Pelmo::make<Viewer>({root->inputPerAfIp4()->vrf("red")});
  config->sourceIs(60);
  settle();
  EXPECT_EQ(viewer->take(), Events{}) << "a writer's new source does not change its neighbours";

  auto const other = Pelmo::make<InputConfig>();
  other->sourceIs(60);
  fill(other, {stays, added});
  // The name stays and the object behind it changes. The address in both configs has equal entries
  // and must cause no event; only the difference between the two is reported.
  writers->entityPtrIs("w", Ptr<Kuv::Entity>(other));
  settle();
  auto events = viewer->take();
  // The order in which the two addresses are reported is not part of this test.
  std::sort(events.begin(), events.end());
  EXPECT_EQ(events, (Events{"gone 10.0.0.1", "new 10.0.0.3"})) << "another configuration has replaced the writer's";
  other->vrf("red")->ipv4Del({added, none});
  settle();
  EXPECT_EQ(viewer->take(), Events{"gone 10.0.0.3"});

  // The new writer's source 70 exceeds the 60 of the first one. The entry is replaced in place, so
  // there is a single "changed" and no moment without the neighbour.
  writer("better", 70)->vrfIs("red")->ipv4Is(entry(70, none, stays));
  settle();
  EXPECT_EQ(viewer->take(), Events{"changed 10.0.0.2"}) << "another writer with precedence has changed the neighbour";
}

TEST_F(Pipeline, KeepsThePreferredEntriesOfAnAddress) {
  struct Entry {
    char type;  // permanent or dynamic
    U8 source;
    IntfId intf;
  };
  // In IPv4, entries with and without an interface compete for the address; in IPv6 each interface
  // keeps its own entry. In the last row, the permanent Ethernet1:3 beats -:5, which in turn beats
  // Ethernet2:5 of the same source. Ethernet2 stays hidden although its blocker is hidden too.
  // Without the winner, -:5 appears and still blocks Ethernet2.
  struct {
    char const* what;
    std::vector<Entry> entries;       // the winner first
    char const *v4, *v6, *v4Without;  // the expected entries; the same without the winner
  } const table[] = {
      {"permanent before dynamic", {{'p', 3, none}, {'d', 9, none}}, "-:3", "-:3", "-:9"},
      {"then the greater source", {{'d', 9, none}, {'d', 3, none}}, "-:9", "-:9", "-:3"},
      {"no interface before one of the same source",
       {{'p', 3, none}, {'p', 3, ethernet1}},
       "-:3",
       "-:3 Ethernet1:3",
       "Ethernet1:3"},
      {"an interface that is preferred",
       {{'p', 3, ethernet1}, {'d', 9, none}},
       "Ethernet1:3",
       "-:9 Ethernet1:3",
       "-:9"},
      {"several interfaces",
       {{'p', 3, ethernet1}, {'d', 9, ethernet2}},
       "Ethernet1:3 Ethernet2:9",
       "Ethernet1:3 Ethernet2:9",
       "Ethernet2:9"},
      {"blocked, and blocking",
       {{'p', 3, ethernet1}, {'d', 5, none}, {'d', 5, ethernet2}},
       "Ethernet1:3",
       "-:5 Ethernet1:3 Ethernet2:5",
       "-:5"},
  };
  start();
  IpGenAddr const v6("fd00::9");
  for (auto const& row : table) {
    SCOPED_TRACE(row.what);
    // There is one writer per source, named for example "writer3", and it is used again by later
    // rows. Two entries of the same source in a row therefore come from the same config.
    auto const write = [&](Entry const& e, bool there) {
      auto const name = "writer" + std::to_string(e.source);
      auto config = boost::dynamic_pointer_cast<InputConfig>(writers->entityPtr(name));
      auto const vrf = (config ? config : writer(name, e.source))->vrfIs("red");
      // The comparison gives type 0 for a permanent entry and 1 for a dynamic one.
      auto const v4Entry = entry(e.source, e.intf, address, e.type == 'd'),
                 v6Entry = entry(e.source, e.intf, v6, e.type == 'd');
      // Both branches of the conditional must have the same type, so the result of the deletion is
      // cast to void.
      there ? vrf->ipv4Is(v4Entry) : void(vrf->ipv4Del(v4Entry.key()));
      there ? vrf->ipv6Is(v6Entry) : void(vrf->ipv6Del(v6Entry.key()));
    };
    for (auto const& e : row.entries) write(e, true);
    settle();
    EXPECT_EQ(at("red"), row.v4);
    EXPECT_EQ(at("red", v6), row.v6);
    // Nobody writes the remaining entries again, so the pipeline itself has to bring forward those
    // that the winner had hidden.
    write(row.entries[0], false);
    settle();
    EXPECT_EQ(at("red"), row.v4Without);
    // This deletes the winner a second time, which must do no harm. Afterwards the writers still
    // exist but are empty, so the next row starts from nothing.
    for (auto const& e : row.entries) write(e, false);
    settle();
    EXPECT_EQ(at("red") + at("red", v6), "");
  }
}

TEST_F(Pipeline, ASourcePassesFromWriterToWriter) {
  IpGenAddr const a("10.0.0.1"), b("10.0.0.2"), c("10.0.0.3");
  start();
  writer("m", 50)->vrfIs("red")->ipv4Is(entry(50, none, a));
  // The names sort before and behind "m", so the handover must work whichever of the two writers
  // is visited first.
  for (auto const* name : {"a", "z"}) {  // before and behind the old one
    settle();
    // The old writer goes and its successor claims the same source before the next settle(), so
    // the pipeline meets both changes together. One of the two names does not exist in each round,
    // and deleting it has no effect.
    for (auto const* old : {"m", "a"}) writers->entityPtrDel(old);
    writer(name, 50)->vrfIs("red")->ipv4Is(entry(50, none, a));
    settle();
    EXPECT_EQ(at("red", a), "-:50") << name;
  }

  auto const second = writer("b", 60), third = writer("c", 70);
  second->vrfIs("red")->ipv4Is(entry(60, none, b));
  third->vrfIs("red")->ipv4Is(entry(70, none, c));
  settle();
  // Source 70 is given up by one writer and taken by another within the same settle(). The output
  // still shows 60 and 70, because these are the sources inside the entries, which nobody has
  // changed.
  third->sourceIs(80);
  second->sourceIs(70);
  settle();
  EXPECT_EQ(at("red", a) + " " + at("red", b) + " " + at("red", c), "-:50 -:60 -:70");

  intfs->intfStatusIs(ethernet1)->vrfIs("red");
  neighbors->interfaceIs(ethernet1)->v4NeighborIs(address, mac);
  settle();
  // The capture has to exist before the writer does, since it is to record the message that the
  // writer causes.
  Pelmo::TraceCapture const traces;
  // Source 190 is already that of the interfaces' neighbours. The clash must be traced with the
  // names of both sides, and the interface's neighbour must be there once the writer has gone.
  writer("foreign", 190);
  settle();
  auto const hides = [](auto const& record) {
    return record.level == 1 && record.text.find("foreign") != String::npos &&
           record.text.find("neighborResolution") != String::npos;
  };
  EXPECT_TRUE(std::any_of(traces.records.begin(), traces.records.end(), hides));
  writers->entityPtrDel("foreign");
  settle();
  EXPECT_EQ(at("red"), "Ethernet1:190");
}

TEST_F(Pipeline, ARestartChangesOnlyWhatIsDifferent) {
  IpGenAddr const stays("10.0.0.1"), removed("10.0.0.2"), added("10.0.0.3");
  intfs->intfStatusIs(ethernet1)->vrfIs("red");
  auto const intf = neighbors->interfaceIs(ethernet1);
  intf->v4NeighborIs(stays, mac);
  intf->v4NeighborIs(removed, mac);
  start();
  // Ends the pipeline but keeps its inputs and the resolution output. The neighbours are then
  // changed while nobody is listening, so the next pipeline has to find the difference by
  // comparison.
  root.reset();
  intf->v4NeighborDel(removed);
  intf->v4NeighborIs(added, mac);

  std::vector<String> events;
  create();
  auto const vrf = resolution->vrf("red");
  // The VRF object is still the one that the first pipeline filled, so its watcher sees exactly
  // what the second one corrects. The unchanged address must not show up, and all corrections must
  // come before the pipeline is ready.
  auto const watch = vrf->ipv4Changed().watch([&](InputConfigKey const& key) {
    EXPECT_FALSE(ready->ready());
    events.push_back((vrf->ipv4Has(key) ? "new " : "gone ") + key.addr.stringValue());
  });
  settle();
  EXPECT_TRUE(ready->ready());
  EXPECT_EQ(events, (Events{"gone 10.0.0.2", "new 10.0.0.3"}));
  EXPECT_EQ(resolution->vrf("red"), vrf);
}

TEST_F(Pipeline, ContainsAllExistingEntriesWhenItIsReady) {
  for (bool const empty : {true, false}) {
    if (!empty) {
      intfs->intfStatusIs(ethernet1)->vrfIs("red");
      neighbors->interfaceIs(ethernet1)->v4NeighborIs(address, mac);
      writer("w", 50)->vrfIs("red")->ipv4Is(entry(50, none, IpGenAddr("10.0.0.1")));
    }
    create();
    unsigned readyChanges = 0;
    // The checks run inside the notification, at the very moment of becoming ready. Any entry that
    // arrived later would be missing from the view that is made here.
    auto const watch = ready->readyChanged().watch([&] {
      ++readyChanges;
      EXPECT_TRUE(root->inputPerAfIp4()->vrf().empty());
      root->makeVrf("red", "red");
      EXPECT_EQ(at("red") + at("red", IpGenAddr("10.0.0.1")), empty ? "" : "Ethernet1:190-:50");
    });
    settle();
    // Also proves that the callback has run, without which its checks would pass unseen.
    EXPECT_EQ(readyChanges, 1u);
  }
}

TEST_F(Pipeline, AVrfIsServedBeforeItHasNeighbours) {
  start();
  EXPECT_EQ(root->configLookupHelper()->fromVrfIpIntfId("red", address, none), InputConfigEntry());
  auto const viewer = Pelmo::make<Viewer>({root->inputPerAfIp4()->vrf("red")});
  auto const config = writer("w", 50);
  config->vrfIs("red")->ipv4Is(entry(50));
  settle();
  // The viewer gives the same single event whether the entry is added to the empty config or
  // arrives with a new config that replaces it.
  EXPECT_EQ(viewer->take(), Events{"new 10.0.0.9"});
  config->vrfDel("red");
  settle();
  EXPECT_EQ(viewer->take(), Events{"gone 10.0.0.9"});
  EXPECT_TRUE(viewer->in.view->config()->afEntry().empty());

  // Making a VRF twice must keep its view, and cleaning up an unknown VRF must not disturb the
  // others.
  root->makeVrf("red", "red");
  root->cleanupVrf("green");
  EXPECT_EQ(root->inputPerAfIp4()->vrf("red"), viewer->in.view);
  EXPECT_TRUE(proxy->vrfHas("red") && status->vrfHas("red"));
  root->cleanupVrf("red");
  EXPECT_FALSE(proxy->vrfHas("red") || root->inputPerAfIp6()->vrfHas("red"));
  EXPECT_TRUE(status->vrfHas("red"));  // still lists what is installed in its kernel
  // Removal has two steps: cleanupVrf() takes away the views and the proxy's VRF, and forgetVrf()
  // drops the status once it returns true.
  EXPECT_TRUE(root->forgetVrf("red", *Pelmo::make<Kovkit::Task>({root->taskGroup(), 3, "forgets"})));
  EXPECT_FALSE(status->vrfHas("red"));
}

TEST_F(Pipeline, DeletesTheInstalledNeighboursOfARemovedVrf) {
  Net::Namespace const red("red"), host("host");
  Net::cable({red, "et1", "10.0.0.1/24"}, {host, "eth0"});
  red.ip("neigh add 10.0.0.9 lladdr 02:00:00:00:00:01 dev et1");  // permanent
  red.ip("neigh add 10.0.0.8 lladdr 02:00:00:00:00:02 dev et1 nud reachable");
  auto const device = Pelmo::make<Interface::IntfStatus>();
  device->kuvKey = ethernet1;
  device->deviceNameIs("et1");
  // Connects Ethernet1 with the device et1, on which the kernel's neighbours were added above.
  devices->intfStatusIs(device);
  start();
  auto const installed = status->vrf("red")->afIntfIs(Kovnet::ipv4(), ethernet1);
  // The status now lists both neighbours as installed, the first as permanent and the second as
  // dynamic. Only the permanent one must disappear from the kernel.
  installed->entryIs({address, ethernet1, mac, 190, ArpType()});
  installed->entryIs({IpGenAddr("10.0.0.8"), ethernet1, otherMac, 190, ArpType::dynamic()});
  root->cleanupVrf("red");
  auto const task = Pelmo::make<Kovkit::Task>({root->taskGroup(), 3, "forgets"});
  // Forgetting may need several attempts, so it is repeated until it reports that it has finished.
  EXPECT_TRUE(Net::eventually([&] { return root->forgetVrf("red", *task); }));
  EXPECT_EQ(red.ip("neigh show 10.0.0.9"), "");
  EXPECT_NE(red.ip("neigh show 10.0.0.8"), "");
}

TEST_F(Pipeline, ABadWriterDoesNotAffectTheOthers) {
  IpGenAddr const other("10.0.0.1"), third("10.0.0.2");
  Pelmo::TraceCapture const traces;
  auto const traced = [&](String const& text) {
    auto const has = [&](auto const& record) { return record.level == 1 && record.text.find(text) != String::npos; };
    return std::any_of(traces.records.begin(), traces.records.end(), has);
  };
  writer("good", 50)->vrfIs("red")->ipv4Is(entry(50));
  writer("replaced", 51)->vrfIs("red")->ipv4Is(entry(51, none, other));
  writer("familyless", 52)->vrfIs("red")->ipv4Is(entry(52, none, IpGenAddr()));
  // The key names one address and the entry another. If it were accepted by its content, source 54
  // would beat the 51 expected for that address below; if by its key, the third address would not
  // be empty.
  writer("misfiled", 54)->vrfIs("red")->ipv4Is({third, none}, entry(54, none, other));
  writer("long", 53)->vrfIs(String(300, 'x'))->ipv4Is(entry(53));
  writers->entityPtrIs("foreign", Ptr<Kuv::Entity>(Pelmo::make<InputStatus>()));
  start();
  EXPECT_TRUE(traced("300 bytes"));
  EXPECT_TRUE(traced("has filed"));
  EXPECT_TRUE(traced("Arp::InputConfig"));
  EXPECT_EQ(at("red") + " " + at("red", other) + at("red", third), "-:50 -:51");

  // An entity of another type under the writer's name counts as the writer's end, so its neighbour
  // must go.
  writers->entityPtrIs("replaced", Ptr<Kuv::Entity>(Pelmo::make<InputStatus>()));
  settle();
  EXPECT_EQ(at("red") + " " + at("red", other), "-:50 ");
}

TEST_F(Pipeline, ANewPipelineContinuesWhereverTheLastOneEnded) {
  intfs->intfStatusIs(ethernet1)->vrfIs("red");
  auto const intf = neighbors->interfaceIs(ethernet1);
  writer("w", 50)->vrfIs("red")->ipv4Is(entry(50, none, IpGenAddr("10.0.0.1")));
  // Each round stops a new pipeline one turn later than the round before, from 0 to 59 turns, so
  // the cut falls at many different points of its start.
  for (unsigned turns = 0; turns < 60; ++turns) {
    intf->v4NeighborDelAll();
    // An address that differs in each round guarantees that there is something to add and
    // something stale to delete.
    intf->v4NeighborIs(IpGenAddr("10.0.1." + std::to_string(turns)), mac);
    intf->v4NeighborIs(address, mac);
    create();
    for (unsigned i = 0; i < turns; ++i) Kuv::activityManager().turn(0);
    root.reset();
    auto const left = resolution->json();
    // No pipeline exists now, so nothing that it left in the event loop may still write to the
    // output.
    settle();
    ASSERT_EQ(resolution->json(), left);
  }
  start();
  EXPECT_EQ(at("red") + " " + at("red", IpGenAddr("10.0.0.1")), "Ethernet1:190 -:50");
  EXPECT_EQ(resolution->vrf("red")->ipv4().size(), 2u);
}

}  // namespace
