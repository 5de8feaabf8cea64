// Machines that change, delete and throw at random from inside reactions, constructors, walks and ends. Nothing is
// expected but that it goes on and that nothing is left over: the sanitizers are the judge.
#include <gtest/gtest.h>

#include <random>

#include "Kuv/StateMachine.h"

namespace {
using Kuv::Ptr, Kuv::String;

int living = 0;
int depth = 0;
std::mt19937 random(1);
unsigned upTo(unsigned n) { return random() % n; }

struct Thing : Kuv::Entity {
  Thing() { ++living; }
  ~Thing() override { --living; }
  KUV_KEY(int, id)
  KUV_ATTRIBUTE(int, number)
  KUV_MAP(int, String, text)
  KUV_SET(int, member)
  KUV_MAP(int, Ptr<Thing>, friends)
  KUV_CHILDREN(int, Thing, thing)
  KUV_CHILD(Thing, one)
};
std::vector<Ptr<Thing>> roots(4);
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
    int kind = 0;
    bool operator==(Inputs const&) const = default;
  } in;
  explicit Restless(Inputs inputs) : in(std::move(inputs)) {
    ++living;
    watch(in.thing, &Thing::numberChanged, &Restless::handle);
    watch(in.thing, &Thing::textChanged, &Restless::handle);
    watch(in.thing, &Thing::memberChanged, [this](int) { handle(); });
    watch(in.thing, &Thing::thingChanged, &Restless::handle);
    watch(in.thing, &Thing::oneChanged, &Restless::handle);
    if (upTo(4) == 0) act();
    if (upTo(8) == 0) {
      --living;
      throw std::runtime_error("a constructor");
    }
  }
  ~Restless() override { --living; }
  KUV_CHILDREN(int, Restless, inner)
  KUV_CHILD(Restless, twin)

 private:
  void handleDestruction() override { act(); }
  void handle() {
    act();
    if (upTo(16) == 0) hasNotificationActiveIs(!hasNotificationActive());
    if (upTo(16) == 0) unwatch(in.thing);
    if (upTo(16) == 0) throw std::runtime_error("a reaction");
  }
};
struct Machines : Kuv::Entity {
  KUV_CHILDREN(int, Restless, machine)
  KUV_CHILD(Restless, single)
};
Ptr<Machines> machines;

template <class F> void everyOther(F walk) {
  if (upTo(2)) walk();
}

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
      for (auto const& [at, text] : thing->text()) act(), everyOther([&, &at = at] { thing->textDel(at); });
      return;
    case 13:
      for (auto const& [at, child] : thing->thing()) act(), child->numberIs(at);
      return;
    case 14:
      return thing->jsonIs(R"({"number": 7, "text": {"1": "json", "2": null}, "thing": {"3": {"member": [1, 2]}}})");
    default: return thing->thingIs(key, Pelmo::make<Thing>());
  }
}

void actOnMachines() {
  int const key = upTo(6);
  auto const some = machines->machine(upTo(6));
  switch (upTo(6)) {
    case 0: return void(machines->machineIs(key, {.thing = anyThing(), .kind = 0}));
    case 1: return void(machines->machineDel(key));
    case 2: return void(machines->singleIs({.thing = anyThing(), .kind = 1}));
    case 3: return void(machines->singleDel());
    case 4: return some ? void(some->innerIs(key, {.thing = anyThing(), .kind = 2})) : void();
    default: return some ? void(some->twinIs({.thing = anyThing(), .kind = 3})) : void();
  }
}

void act() {
  if (depth > 5 || !machines) return;
  ++depth;
  try {
    auto const thing = anyThing();
    if (upTo(50) == 0) {
      roots[upTo(roots.size())] = upTo(3) ? Pelmo::make<Thing>() : nullptr;
    } else if (upTo(4) == 0) {
      actOnMachines();
    } else if (thing) {
      actOn(thing);
    }
  } catch (std::runtime_error const&) {
  }
  --depth;
}

TEST(Runtime, GoesOnWhateverMachinesDoToEachOther) {
  random.seed(std::random_device()());
  auto const seed = random();
  random.seed(seed);
  SCOPED_TRACE(testing::Message() << "seed " << seed);
  Pelmo::TraceCapture quiet;
  for (int round = 0; round < 10; ++round) {
    machines = Pelmo::make<Machines>();
    for (int i = 0; i < 100000; ++i) {
      act();
      quiet.records.clear();
    }
    for (auto& root : roots) root = nullptr;
    machines = nullptr;
    ASSERT_EQ(living, 0);
  }
}
}  // namespace
