// Tests when watchers are notified, and when owned children are created, kept and ended.
#include <gtest/gtest.h>

#include <cstring>
#include <functional>

#include "Kuv/StateMachine.h"

namespace {
using Kuv::Ptr, Kuv::String, Pelmo::make;

std::vector<String> actions;  // the actions of a test's state machines, in order
void record(String what) { actions.push_back(std::move(what)); }
// Hands over the list and leaves it empty, so each check sees just what was recorded since the
// previous call.
std::vector<String> taken() { return std::exchange(actions, {}); }
using Actions = std::vector<String>;

// Empties the list before each test. State machines that die at the end of a test still record
// "gone ..." after its last taken(), and that must not reach the next test.
struct Entity : testing::Test {
  Entity() { taken(); }
};
struct StateMachine : Entity {};

struct Port : Kuv::Entity {
  // A child gets its key as its name: portIs("Ethernet1") makes a port whose name() is
  // "Ethernet1".
  KUV_KEY(String, name)
  KUV_ATTRIBUTE(int, speed)
  KUV_ATTRIBUTE(std::uint32_t, changes)
  KUV_SET(int, vlan)
};
enum class Mode : std::uint8_t { off, on, static_ };
// Serves both as the value of an attribute and as the key of a map, so its JSON form must work in
// both positions.
struct Place {
  int row = 0;
  String rack;
  KUV_VALUE(Place, row, rack)
};
struct Switch : Kuv::Entity {
  KUV_ATTRIBUTE(Mode, mode, Mode::on)
  KUV_ATTRIBUTE(String, title)
  KUV_ATTRIBUTE(std::optional<Place>, place)
  KUV_ATTRIBUTE(Ptr<Port>, uplink)
  KUV_MAP(Place, double, weight)
  KUV_MAP(String, Ptr<Port>, byLabel, ->name())
  KUV_CHILDREN(String, Port, port)
  KUV_CHILD(Port, console)
  KUV_PART(Port, fan)
};

TEST_F(Entity, HasOnlyItsDeclaredMembers) {
  auto const port = make<Port>();
  auto const before = port->json();
  // This set belongs to no entity, so filling it must leave the port's JSON as it was.
  Kuv::Set<int> seen;
  seen.set(7);
  EXPECT_EQ(port->json(), before);
}

TEST_F(Entity, NotifiesWatchersInsideTheSetterIfTheValueChanges) {
  auto const port = make<Port>();
  // The watcher is handed the old value and reads the new one from the port, which has already
  // changed by then.
  auto const one = port->speedChanged().watch([&](int old) { record(Kuv::format("{} to {}", old, port->speed())); });
  auto const two =
      port->vlanChanged().watch([&](int vlan) { record(Kuv::format("{} {}", vlan, port->vlanHas(vlan))); });
  port->speedIs(10);
  // The second speedIs(10) and vlanIs(5) change nothing, and 6 is not a member, so of the six
  // calls just three are recorded.
  port->speedIs(10);
  port->vlanIs(5);
  port->vlanIs(5);
  port->vlanDel(6);
  port->vlanDel(5);
  EXPECT_EQ(taken(), (Actions{"0 to 10", "5 true", "5 false"}));
  // The largest 32-bit value plus one wraps to 0, and changesInc() returns the value after the
  // increment.
  port->changesIs(~0U);
  EXPECT_EQ(port->changesInc(), 0U);
}

TEST_F(Entity, WatchersAreCalledForNestedChangesAndSeeTheCurrentValue) {
  auto const port = make<Port>();
  // speedIs(1) calls `first`, whose speedIs(2) runs a full round of its own: `second` records "1
  // to 2". Then the outer round goes on to `second` with its own old value 0, but the speed read
  // is already 2, hence "0 to 2".
  auto const first = port->speedChanged().watch([&] {
    if (port->speed() == 1) port->speedIs(2);
  });
  auto const second = port->speedChanged().watch([&](int old) { record(Kuv::format("{} to {}", old, port->speed())); });
  port->speedIs(1);
  EXPECT_EQ(taken(), (Actions{"1 to 2", "0 to 2"}));
}

TEST_F(Entity, SkipsDroppedWatchersAndCallsNewOnesFromTheNextChangeOn) {
  auto port = make<Port>();
  Kuv::Watch second, third;
  // Runs before `second` because it was added earlier. It drops `second` before its turn and adds
  // `third` in the middle of the round, so the change to 1 records nothing. At the change to 2
  // `third` is in place and is not set again.
  auto const first = port->speedChanged().watch([&] {
    second = {};
    if (port->speed() == 1) third = port->speedChanged().watch([] { record("third"); });
  });
  second = port->speedChanged().watch([] { record("second"); });
  port->speedIs(1);
  EXPECT_EQ(taken(), Actions{});
  port->speedIs(2);
  EXPECT_EQ(taken(), Actions{"third"});

  // Releases the last reference to the port while the port is notifying. The round must stop there
  // without touching the port again, and both watches outlive the entity they were taken from.
  auto const last = port->changesChanged().watch([&] { port = nullptr; });
  auto const never = port->changesChanged().watch([] { record("of an entity that has gone"); });
  port->changesIs(1);
  EXPECT_EQ(taken(), Actions{});
}

TEST_F(Entity, AWalkSurvivesEveryChange) {
  auto unit = make<Switch>();
  auto const fill = [&] {
    for (auto const* name : {"a", "b", "c", "d", "e"}) unit->portIs(name);
  };
  // Walks the ports in the order of their keys and runs `body` at each one. The result holds the
  // names reached, so it shows which changes the walk noticed.
  auto const visit = [&](auto body) {
    String visited;
    for (auto const& [name, port] : unit->port()) {
      visited += name;
      body(name);
    }
    return visited;
  };
  fill();
  EXPECT_EQ(visit([&](String const& name) { unit->portDel(name); }), "abcde");
  fill();
  // At "a" the walk deletes "b", which lies ahead and is skipped. The other ports delete
  // themselves, so "a" is still there when fill() runs again.
  EXPECT_EQ(visit([&](String const& name) { unit->portDel(name == "a" ? "b" : name); }), "acde");
  fill();
  EXPECT_EQ(visit([&](String const&) { unit->portDelAll(); }), "a");
  fill();
  // "f" sorts after the current port and is still reached. "_" sorts before "a", so the walk has
  // passed its place. Deleting "xa" and the like does nothing, as there are no such ports.
  EXPECT_EQ(visit([&](String const& name) {
              unit->portIs("f");
              unit->portIs("_");
              unit->portDel("x" + name);
            }),
            "abcdef");

  unit->portDel("c");
  // from() starts at the first key that is not less than its argument. "c" has just been deleted,
  // so that is "d", and nothing follows "g".
  EXPECT_EQ((*unit->port().from("c").begin()).first, "d");
  EXPECT_TRUE(unit->port().from("g").empty());
  // The entity goes away at the first step, "_", and the walk must end there instead of looking
  // for a next port.
  EXPECT_EQ(visit([&](String const&) { unit = nullptr; }), "_");

  unit = make<Switch>();
  unit->weightIs({1, "r"}, 1);
  for (auto const& [place, weight] : unit->weight()) {
    unit->weightIs(place, 2);
    EXPECT_EQ(weight, 1);  // the current entry doesn't change
  }
  EXPECT_EQ(unit->weight({1, "r"}), 2);
  // A key that is not in the map reads as 0 instead of being an error.
  EXPECT_EQ(unit->weight({7, ""}), 0);
}

TEST_F(Entity, JsonRestoresTheEntityAndErrorsNameThePlace) {
  auto const unit = make<Switch>();
  // The fan is there without having been made by a call, unlike the console, which consoleIs() has
  // to create.
  EXPECT_EQ(unit->fan()->path(), "/fan");
  // The title has a quote, a line break, a byte that is not valid UTF-8 and a brace. The place in
  // weightIs() below has similar characters in a map key. All must survive being written and read
  // back.
  unit->titleIs("a \"b\"\n\xff{");
  unit->modeIs(Mode::static_);
  unit->placeIs(Place{3, "007"});
  unit->weightIs({1, "r,{\"}"}, 0.1);
  unit->portIs("Ethernet1")->vlanIs(5);
  unit->consoleIs()->speedIs(-9600);
  auto const copy = make<Switch>();
  copy->jsonIs(unit->json());
  EXPECT_EQ(copy->json(), unit->json());
  EXPECT_EQ(copy->place(), unit->place());
  // The enumerator's trailing underscore, needed because `static` is a keyword, does not appear in
  // the JSON.
  EXPECT_NE(unit->json().find("\"mode\":\"static\""), String::npos);

  // Naming a port that doesn't exist creates it, and null removes a child. What the text leaves
  // out, such as the title, need not be given.
  unit->jsonIs(
      R"({"port": {"Ethernet1": {"vlan": [7, 5]}, "Ethernet2": {"speed": 1}}, "console": null, "place": {"row": 4}})");
  EXPECT_TRUE(unit->port("Ethernet1")->vlanHas(7));
  EXPECT_EQ(unit->port("Ethernet2")->name(), "Ethernet2");
  EXPECT_FALSE(unit->console());
  unit->jsonIs(R"({"port": {"Ethernet1": null}})");
  EXPECT_FALSE(unit->portHas("Ethernet1"));

  // Each refusal is the start of the expected message: the path to the bad place, then a colon.
  // Where the reason is left out, the test does not depend on its wording. 4294967296 is one more
  // than a 32-bit number can hold, and the last text ends too early, so its path is empty.
  struct {
    char const *change, *refusal;
  } const cases[] = {
      {R"({"port": {"Ethernet2": {"speed": "fast"}}})", "/port/Ethernet2/speed: "},
      {R"({"port": {"Ethernet2": {"sped": 1}}})", "/port/Ethernet2/sped: no such name"},
      {R"({"changes": 1})", "/changes: no such name"},
      {R"({"port": {"Ethernet2": {"changes": 4294967296}}})", "/port/Ethernet2/changes: "},
      {R"({"mode": "offf"})", "/mode: "},
      {R"({"uplink": "/port/Ethernet1"})", "/uplink: "},
      {R"({"place": {"column": 1}})", "/place/column: no such name"},
      {R"({"weight": {"here": 1}})", "/weight/here: "},
      {R"({"title": [)", ": "},
  };
  for (auto const& [change, refusal] : cases) {
    try {
      unit->jsonIs(change);
      // Reached only if the change was accepted. The loop still tries the remaining cases.
      ADD_FAILURE() << change;
    } catch (std::invalid_argument const& failure) {
      EXPECT_EQ(String(failure.what()).substr(0, strlen(refusal)), refusal);
    }
  }
}

TEST_F(Entity, MayBeDeletedWhileJsonFillsIt) {
  auto const unit = make<Switch>();
  // The speed comes before the vlans in the text, so the port is removed from its owner while
  // vlans are still to be filled in. That must neither crash nor bring the port back.
  auto const watch = unit->portIs("Ethernet1")->speedChanged().watch([&] { unit->portDel("Ethernet1"); });
  unit->jsonIs(R"({"port": {"Ethernet1": {"speed": 1, "vlan": [1, 2]}}})");
  EXPECT_FALSE(unit->port("Ethernet1"));
}

TEST_F(Entity, RejectsNullIfTheKeyComesFromTheValue) {
  auto const unit = make<Switch>();
  // The map takes the key from the port's name(), which a null pointer doesn't have.
  EXPECT_THROW(unit->byLabelIs(nullptr), std::invalid_argument);
  unit->byLabelIs(unit->portIs("Ethernet1"));
  EXPECT_EQ(unit->byLabel("Ethernet1"), unit->port("Ethernet1"));
  // The map just refers to the port. The path therefore names its owner's `port` collection and
  // not `byLabel`.
  EXPECT_EQ(Kuv::text(unit->byLabel("Ethernet1")), "/port/Ethernet1");
  // With the key given separately null is accepted, and the map ends up empty.
  unit->byLabelIs("Ethernet1", nullptr);
  EXPECT_TRUE(unit->byLabel().empty());
}

// --- state machines

struct Counter;
struct CounterInputs {  // not in Counter: Clang needs the default value before Counter is complete
  Ptr<Port const> port;
  String name;
  std::function<void(Counter&)> act = {};
  // Leaves out `act`, as two std::function objects cannot be compared. Inputs that differ just in
  // `act` therefore count as equal, and the owner keeps the machine it has, with the old `act`.
  bool operator==(CounterInputs const& other) const { return port == other.port && name == other.name; }
};
struct Counter : Kuv::StateMachine {
  using Inputs = CounterInputs;
  Inputs in;
  // The port may be null, as in the tests of ownership. "broken" throws after the watch has been
  // set, so a failed constructor has something to undo.
  explicit Counter(Inputs inputs) : in(std::move(inputs)) {
    watch(in.port, &Port::speedChanged, &Counter::handleSpeed);
    record("made " + in.name);
    if (in.name == "broken") throw std::runtime_error("as asked");
  }
  ~Counter() override { record("gone " + in.name); }
  // Runs when the machine is removed from its owner. The destructor's "gone" can come much later
  // if a test still holds a pointer.
  void handleDestruction() override { record("end " + in.name); }
  void handleSpeed() {
    record(in.name);
    if (in.act) in.act(*this);
  }
  KUV_CHILD(Counter, first)
  KUV_CHILD(Counter, second)
};
// Has inputsIs(), so its owner gives new inputs to the same object, whereas a Counter is replaced.
struct Follower : Kuv::StateMachine {
  struct Inputs {
    Ptr<Port const> port;
    bool operator==(Inputs const&) const = default;
  } in;
  explicit Follower(Inputs inputs) : in(std::move(inputs)) { follow(); }
  void inputsIs(Inputs next) {
    // Must come before `in` is replaced: afterwards the old port could no longer be named, and its
    // changes would go on calling the handler.
    unwatch(in.port);
    in = std::move(next);
    follow();
  }
  void follow() {
    watch(in.port, &Port::speedChanged, [this] { record(Kuv::format("speed {}", in.port->speed())); });
  }
};
struct Owner : Kuv::Entity {
  KUV_CHILD(Counter, counter)
  KUV_CHILD(Follower, follower)
  KUV_CHILDREN(int, Counter, counters)
};

TEST_F(StateMachine, MayDeleteItselfOrItsOwnerInItsHandler) {
  auto const port = make<Port>();
  auto owner = make<Owner>();
  // counterDel() ends the machine at once, but it is destroyed only after its handler has
  // returned. The running function is itself stored in the machine's inputs, so it must live that
  // long.
  owner->counterIs({port, "self", [&](Counter& self) {
                      owner->counterDel();
                      record(self.in.name + " goes on");
                    }});
  port->speedIs(1);
  EXPECT_EQ(taken(), (Actions{"made self", "self", "end self", "self goes on", "gone self"}));

  // Here the handler releases the last pointer to the owner. The owner stays usable until the
  // handler returns, so parent()->path() still gives "/", and "end child" follows after that. The
  // change to 3 finds nobody listening.
  owner->counterIs({port, "child", [&](Counter& self) {
                      owner = nullptr;
                      record(self.parent()->path());
                    }});
  port->speedIs(2);
  port->speedIs(3);
  EXPECT_EQ(taken(), (Actions{"made child", "child", "/", "end child", "gone child"}));
}

TEST_F(StateMachine, IsSilentWhileItOrItsOwnerIsOff) {
  auto const port = make<Port>();
  auto const owner = make<Owner>();
  auto const outer = owner->counterIs({nullptr, "outer"});
  auto const inner = outer->firstIs({port, "inner"});
  taken();
  // A change made while a machine is off is not reported later, so 1 and 2 leave no trace. Turning
  // off `outer` silences `inner` as well, although `inner` itself is on.
  inner->hasNotificationActiveIs(false);
  port->speedIs(1);
  inner->hasNotificationActiveIs(true);
  outer->hasNotificationActiveIs(false);
  port->speedIs(2);
  outer->hasNotificationActiveIs(true);
  EXPECT_EQ(taken(), Actions{});
  port->speedIs(3);
  EXPECT_EQ(taken(), Actions{"inner"});
  owner->counterDel();
  port->speedIs(4);
  // No "gone" is recorded yet because the test still holds pointers to both machines.
  EXPECT_EQ(taken(), (Actions{"end outer", "end inner"}));
}

TEST_F(StateMachine, AThrowingHandlerDoesNotAffectOthers) {
  auto const port = make<Port>();
  auto const owner = make<Owner>();
  Pelmo::TraceCapture trace;
  // The handler's exception doesn't reach speedIs(). It becomes a trace record that starts with
  // the machine's path, and "next" is still called.
  owner->counterIs({port, "thrower", [](Counter&) { REQUIRE(false, "speed {} refused", 1); }});
  owner->countersIs(1, {.port = port, .name = "next"});
  port->speedIs(1);
  EXPECT_EQ(taken(), (Actions{"made thrower", "made next", "thrower", "next"}));
  ASSERT_EQ(trace.records.size(), 1U);
  EXPECT_EQ(trace.records[0].text, "/counter: speed 1 refused");

  // Unlike a handler's exception, a constructor's reaches the caller. The owner keeps no entry,
  // and the watch set before the throw is gone too, so the change to 2 doesn't record "broken".
  EXPECT_THROW(owner->countersIs(2, {.port = port, .name = "broken"}), std::runtime_error);
  EXPECT_FALSE(owner->countersHas(2));
  taken();
  port->speedIs(2);
  EXPECT_EQ(taken(), (Actions{"thrower", "next"}));
}

TEST_F(StateMachine, IsKeptReplacedOrGivenNewInputs) {
  auto const port = make<Port>(), other = make<Port>();
  auto const owner = make<Owner>();
  auto const kept = owner->counterIs({port, "a"});
  EXPECT_EQ(owner->counterIs({port, "a"}), kept);
  // The watcher gets the old pointer, so replacing "a" shows as two changes: from "a" to null,
  // "out", then from null to "b", "in". The old machine ends before the new one is made.
  auto const watch = owner->counterChanged().watch([](Ptr<Counter> const& old) { record(old ? "out" : "in"); });
  owner->counterIs({port, "b"});
  EXPECT_EQ(taken(), (Actions{"made a", "end a", "out", "made b", "in"}));

  auto const follower = owner->followerIs({port});
  EXPECT_EQ(owner->followerIs({other}), follower);
  port->speedIs(1);
  // Counter "b" watches `port` too, and what it recorded is discarded here.
  taken();
  other->speedIs(2);
  EXPECT_EQ(taken(), Actions{"speed 2"});
}

TEST_F(StateMachine, EndsBeforeItsOwnerIsDestroyedLastDeclaredFirst) {
  auto owner = make<Owner>();
  owner->countersIs(1, {.port = nullptr, .name = "one"});
  auto const outer = owner->counterIs({nullptr, "outer"});
  outer->firstIs({nullptr, "first"});
  outer->secondIs({nullptr, "second"});
  taken();
  owner = nullptr;
  // `counters` is declared after `counter`, so "one" ends first. An owner ends before its
  // children, and they follow in reverse order. Only "one" is destroyed, as `outer` is still held
  // here and holds its own children.
  EXPECT_EQ(taken(), (Actions{"end one", "end outer", "end second", "end first", "gone one"}));
  EXPECT_EQ(outer->parent(), nullptr);
  // A machine created below one that has ended is made, but starts switched off.
  EXPECT_FALSE(outer->firstIs({nullptr, "late"})->hasNotificationActive());
  taken();
}
}  // namespace
