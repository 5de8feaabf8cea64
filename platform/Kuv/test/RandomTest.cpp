// Tests state machines that change things, delete objects and throw exceptions at random: in handlers, constructors,
// loops and handleDestruction(). The program must survive this under the sanitizers, and no object may be left over.
#include <gtest/gtest.h>
#include <sys/eventfd.h>

#include <random>

#include "Kuv/Loop.h"
#include "Kuv/StateMachine.h"
#include "Pelmo/Descriptor.h"

namespace {
using Kuv::Ptr, Kuv::String;

int living = 0;
// Counts the objects that have one as a member. It can't be copied, so the count goes up and down
// exactly once for each.
struct Alive {
  Alive() { ++living; }
  Alive(Alive const&) = delete;
  ~Alive() { --living; }
};
// How many calls of act() are running inside each other: an action notifies machines, whose
// handlers call act() again.
int depth = 0;
std::mt19937 random(1);
// Gives 0 to n - 1, so upTo(4) == 0 is true about one time in four. n must not be 0.
unsigned upTo(unsigned n) { return random() % n; }

struct Thing : Kuv::Entity {
  Alive alive;
  KUV_KEY(int, id)
  KUV_ATTRIBUTE(int, number)
  KUV_MAP(int, String, text)
  KUV_SET(int, member)
  KUV_MAP(int, Ptr<Thing>, friends)
  KUV_CHILDREN(int, Thing, thing)
  KUV_CHILD(Thing, one)
};
std::vector<Ptr<Thing>> roots(4);
// Goes from a random root up to three steps down and stays where it is if there is no child. The
// result is null if the root is.
Ptr<Thing> anyThing() {
  auto thing = roots[upTo(roots.size())];
  for (int steps = upTo(4); thing && steps > 0; --steps) {
    auto const next = upTo(2) ? thing->thing(upTo(4)) : thing->one();
    if (next) thing = next;
  }
  return thing;
}
void act();

class Restless : public Kuv::StateMachine {
 public:
  struct Inputs {
    Ptr<Thing> thing;
    // A plain pointer to the machine that this one is a child of, or null directly below Machines.
    // It must match the real owner, as seeOwners() follows it.
    Restless const* owner;
    bool operator==(Inputs const&) const = default;
  } in;
  // May throw at its very end, when watches, an alarm, a descriptor and an inner machine may
  // already exist and must all be undone.
  explicit Restless(Inputs inputs) : in(std::move(inputs)) {
    watch(in.thing, &Thing::numberChanged, &Restless::handle);
    watch(in.thing, &Thing::textChanged, &Restless::handle);
    watch(in.thing, &Thing::memberChanged, [this](int) { handle(); });
    watch(in.thing, &Thing::thingChanged, &Restless::handle);
    watch(in.thing, &Thing::oneChanged, &Restless::handle);
    watch(&alarm_, &Kuv::Alarm::due, &Restless::handle);
    if (upTo(4) == 0) alarm_.timeMinIs(0);
    if (upTo(32) == 0) listen();
    // actOnMachines() uses keys 0 to 5, so it neither replaces nor deletes the inner machine with
    // key 7.
    if (depth < 5 && upTo(8) == 0) innerIs(7, {.thing = in.thing, .owner = this});
    if (upTo(4) == 0) act();
    seeOwners();
    if (upTo(8) == 0) throw std::runtime_error("a constructor");
  }
  KUV_CHILDREN(int, Restless, inner)
  KUV_CHILD(Restless, twin)

 private:
  void listen() {
    // The counter starts at 1 and isn't read, so the descriptor stays readable and handle() can be
    // called in turn after turn.
    ready_ = Pelmo::Descriptor(eventfd(1, EFD_CLOEXEC));
    watch(fdIs({"ready"}), &Kuv::FileDescriptor::readable, &Restless::handle);
    fd()->descriptorIs(ready_.get());
  }
  void seeOwners() const {  // pointers to owners must be valid in constructors, handlers and handleDestruction()
    // Reads a member of every owner up to the top, so that the sanitizers report a pointer to one
    // that is gone. Adding to `seen` gives the reading an effect.
    for (auto const* owner = in.owner; owner; owner = owner->in.owner) seen += owner->hasNotificationActive();
  }
  void handleDestruction() override {
    act();
    seeOwners();
    // Takes the descriptor out of the loop while `ready_` still holds it.
    if (fd()) fd()->descriptorIs(-1);
  }
  // act() may remove this very machine or its owner. The lines after it use members on purpose, as
  // the machine must last until its handler returns.
  void handle() {
    act();
    seeOwners();
    if (upTo(4) == 0) alarm_.timeMinIs(0);
    if (upTo(16) == 0) hasNotificationActiveIs(!hasNotificationActive());
    if (upTo(16) == 0) unwatch(in.thing);
    if (upTo(16) == 0) throw std::runtime_error("a reaction");
  }
  static inline unsigned seen = 0;
  Alive alive_;
  // Declared before `fd`, so it is destroyed after it.
  Pelmo::Descriptor ready_;
  KUV_CHILD(Kuv::FileDescriptor, fd)
  Kuv::Alarm alarm_{Kuv::activityManager().clock()};
};

// Gets new inputs instead of being replaced. Has a Watch of its own, in addition to watch().
class Follower : public Kuv::StateMachine {
 public:
  struct Inputs {
    Ptr<Thing> thing;
    bool operator==(Inputs const&) const = default;
  } in;
  explicit Follower(Inputs inputs) : in(std::move(inputs)) { follow(); }
  void inputsIs(Inputs next) {
    // Needs the old thing, so it comes before `in` is replaced.
    unwatch(in.thing);
    in = std::move(next);
    follow();
  }

 private:
  void follow() {
    // One handler touches its member after act() and the other before it. The first would show a
    // machine that was freed while its handler ran.
    watch(in.thing, &Thing::numberChanged, [this] { act(), ++changes_; });
    // Assigning drops the previous watch. Without a thing an empty Watch takes its place, as there
    // is nothing to call thingChanged() on.
    own_ = in.thing ? in.thing->thingChanged().watch([this] { ++changes_, act(); }) : Kuv::Watch();
    act();
    // Thrown from the constructor or from inputsIs(). In the second case the machine already
    // exists and has taken the new inputs.
    if (upTo(8) == 0) throw std::runtime_error("new inputs");
  }
  Alive alive_;
  unsigned changes_ = 0;
  Kuv::Watch own_;
};

struct Machines : Kuv::Entity {
  KUV_CHILDREN(int, Restless, machine)
  KUV_CHILD(Restless, single)
  KUV_CHILDREN(int, Follower, follower)
};
Ptr<Machines> machines;

// Keeps some entities alive, even after they have been removed from their owners.
std::vector<Ptr<Kuv::Entity>> held(8);
void hold(Ptr<Kuv::Entity> entity) {
  auto& place = held[upTo(held.size())];
  // Even an entity that has lost its owner must still have a path.
  EXPECT_FALSE(place && place->path().empty());
  // The previous entity leaves with the parameter, after the new one is in place. Its end may run
  // handlers that call hold() again.
  place.swap(entity);
}

template <class F> void sometimes(F action) {
  if (upTo(2)) action();
}

// The small ranges are deliberate: keys 0 to 3 and numbers 0 to 2 often hit an entry that exists
// or a value that is already set.
void actOn(Ptr<Thing> const& thing) {
  int const key = upTo(4);
  switch (upTo(16)) {
    case 0: return thing->numberIs(upTo(3));
    case 1: return thing->textIs(key, String(upTo(30), 'x'));
    case 2: return void(thing->textDel(key));
    case 3: return thing->memberIs(key);
    case 4: return void(thing->memberDel(key));
    case 5: return thing->friendsIs(key, upTo(4) ? Kuv::Ptr<Thing>() : Pelmo::make<Thing>());
    case 6: return void(thing->thingIs(key));
    case 7: return void(thing->thingDel(key));
    case 8: return void(thing->oneIs());
    case 9: return void(thing->oneDel());
    case 10: return thing->textDelAll();
    case 11: return thing->thingDelAll();
    case 12:
      // act() may change or empty the map during the walk, and textDel() gets a reference to the
      // key of the entry it deletes.
      for (auto const& [at, text] : thing->text()) act(), sometimes([&, &at = at] { thing->textDel(at); });
      return;
    case 13:
      // act() may have removed the child from its owner, but the walk's current entry still keeps
      // it usable.
      for (auto const& [at, child] : thing->thing()) act(), child->numberIs(at);
      return;
    case 14:
      return thing->jsonIs(R"({"number": 7, "text": {"1": "json", "2": null}, "thing": {"3": {"member": [1, 2]}}})");
    default: return thing->thingIs(key, Pelmo::make<Thing>());
  }
}

void actOnMachines() {
  auto const all = machines;  // `machines` may be replaced meanwhile
  int const key = upTo(6);
  // Chosen independently of `key`; null if there is no such machine. Holding it here keeps it
  // alive if the action removes it.
  auto const some = all->machine(upTo(6));
  switch (upTo(10)) {
    case 0: return hold(all->machineIs(key, {.thing = anyThing(), .owner = nullptr}));
    case 1: return void(all->machineDel(key));
    case 2: return void(all->singleIs({.thing = anyThing(), .owner = nullptr}));
    case 3: return hold(all->singleDel());
    // Hands over a finished machine, whereas machineIs() with inputs lets the owner make one.
    case 4: return all->machineIs(key, Pelmo::make<Restless>({.thing = anyThing(), .owner = nullptr}));
    case 5: return void(all->followerIs(key, {.thing = anyThing()}));
    case 6: return void(all->followerDel(key));
    case 7: return some ? void(some->innerDel(key)) : void();
    case 8: return some ? void(some->innerIs(key, {.thing = anyThing(), .owner = some.get()})) : void();
    default: return some ? hold(some->twinIs({.thing = anyThing(), .owner = some.get()})) : void();
  }
}

// Finds a new owner for an entity that was removed from its old one. Handlers must not call this, because a call inside
// another one could create a circle of owners.
void moveSomething(Ptr<Thing> const& to) {
  auto const thing = boost::dynamic_pointer_cast<Thing>(held[upTo(held.size())]);
  // Climbs to the top of the tree that `to` is in. If the held thing is that top, putting it below
  // `to` would make it its own owner.
  Kuv::Entity const* top = to.get();
  while (top->parent()) top = top->parent();
  if (!thing || thing == top) return;
  upTo(2) ? to->thingIs(upTo(4), thing) : to->one_.put(thing);
}

void act() {
  // Limits the nesting to six levels. Without machines nothing is done, so handlers that run after
  // `machines` was cleared add no new objects.
  if (depth > 5 || !machines) return;
  ++depth;
  try {
    // Keeps the thing alive for the whole action, even if a handler removes it from its owner.
    auto const thing = anyThing();
    if (upTo(50) == 0) {
      roots[upTo(roots.size())] = upTo(3) ? Pelmo::make<Thing>() : nullptr;
    } else if (upTo(2000) == 0) {
      machines = Pelmo::make<Machines>();
    } else if (upTo(4) == 0) {
      actOnMachines();
    } else if (thing && depth == 1 && upTo(8) == 0) {
      // At depth 1 no other act() is running, so no other move can be half done.
      moveSomething(thing);
    } else if (thing) {
      if (upTo(8) == 0) hold(thing);
      actOn(thing);
    }
  } catch (std::exception const&) {
  }
  // Reached after an exception too, as it is caught above. Otherwise the depth would creep up
  // until act() did nothing.
  --depth;
}

TEST(Runtime, SurvivesRandomActionsOfStateMachines) {
  // Each run takes a new seed, and a failure prints it. To repeat a run, give `seed` that value.
  random.seed(std::random_device()());
  auto const seed = random();
  random.seed(seed);
  SCOPED_TRACE(testing::Message() << "seed " << seed);
  Pelmo::TraceCapture quiet;
  for (int round = 0; round < 10; ++round) {
    machines = Pelmo::make<Machines>();
    for (int i = 0; i < 100000; ++i) {
      act();
      // Alarms and descriptors call their handlers only in a turn, so turns are mixed in with the
      // direct actions.
      if (i % 16 == 0) Kuv::activityManager().turn(0);
      // The exceptions thrown by handlers leave trace records, which would pile up over 100000
      // steps.
      quiet.records.clear();
    }
    for (auto& root : roots) root = nullptr;
    machines = nullptr;
    // Held entities may have outlived their owners, so they must be released as well before the
    // count can reach 0. Anything left then is kept by a circle of pointers or was not released.
    for (auto& entity : held) entity = nullptr;
    ASSERT_EQ(living, 0);
  }
}
}  // namespace
