// Compares each state machine of the pipeline with a plain function of its inputs. The inputs change at random at every
// level, while the state machine works in the smallest slices. Now and then it ends in the middle of its work, and a
// new one continues with the outputs that it has left. When all work is done, the outputs must equal the result of the
// plain function.
#include <gtest/gtest.h>

#include <random>

#include "Arp/input/AddressIntfsSm.h"
#include "Arp/input/InputConfigSplitSm.h"
#include "Arp/input/Ip4WinnerSm.h"
#include "Arp/input/KuvDirToSourceRootSm.h"
#include "Arp/input/NeighborResolutionSm.h"
#include "Arp/input/SourceRootMergeSm.h"
#include "Arp/view/FibReadySm.h"
#include "Model/Virtual.h"

namespace {
using namespace Arp;
using namespace Arp::Input;

// Every random choice draws from this generator, which is seeded with the number of the round. So
// a failing round can be repeated, but an additional draw anywhere changes all that follows.
std::mt19937 chance;
// Returns 0 to n - 1, so n must not be 0. As a condition, upTo(3) holds in two of three cases and
// upTo(3) == 0 in one of three.
unsigned upTo(unsigned n) { return chance() % n; }
template <class T> T any(std::vector<T> const& of) { return of[upTo(of.size())]; }

IntfId anyIntf() { return any<IntfId>({IntfId(), IntfId("Ethernet1"), IntfId("Ethernet2")}); }
// The pools are kept small so that changes often meet the same VRF, address and interface.
String anyVrf() { return any<String>({"", "blue", "red"}); }
IpGenAddr anyV4() { return any<IpGenAddr>({IpGenAddr("10.0.0.1"), IpGenAddr("10.0.0.2")}); }
IpGenAddr anyV6() { return any<IpGenAddr>({IpGenAddr("fd00::1"), IpGenAddr("10.0.0.3"), IpGenAddr()}); }
// The source in the entry is drawn independently of the configuration that will hold it, which
// shows whether a state machine mixes up the two.
InputConfigEntry anyEntry(IpGenAddr const& addr) {
  return {.addr = addr,
          .intfId = anyIntf(),
          .ethAddr = any<EthAddr>({EthAddr(), EthAddr("02:00:00:00:00:01")}),
          .source = static_cast<U8>(upTo(3)),
          .type = static_cast<U8>(upTo(2))};
}

void change(InputConfigVrf& vrf) {
  auto const v4 = anyEntry(anyV4()), v6 = anyEntry(anyV6());
  if (upTo(3)) vrf.ipv4Is(v4);
  if (upTo(3)) vrf.ipv6Is(v6);
  // The key is drawn anew. With 2 addresses and 3 interfaces, it equals that of the entry drawn
  // above in one of 6 cases, so deleting a missing key is tried as well.
  if (upTo(2)) vrf.ipv4Del(anyEntry(anyV4()).key());
  if (upTo(2)) vrf.ipv6Del(anyEntry(anyV6()).key());
}
void change(InputConfig& config) {
  auto const vrf = anyVrf();
  if (upTo(4) == 0) config.vrfDel(vrf);  // the next line often creates it again
  if (upTo(4)) change(*config.vrfIs(vrf));
}
void change(ConfigPerAf& config) {
  auto const vrf = anyVrf();
  if (upTo(8) == 0) config.vrfDel(vrf);
  if (upTo(4)) config.vrfIs(vrf)->afEntryIs(anyEntry(anyV4()));
  // Looks the VRF up instead of creating it, because it may just have been deleted.
  if (auto const entries = config.vrf(vrf); entries && upTo(2)) entries->afEntryDel(anyEntry(anyV4()).key());
}

// A state machine with its inputs and outputs.
struct Case : Kuv::Entity {
  virtual void change() = 0;
  virtual void settle() {}  // makes the final inputs unambiguous
  // Called several times in a round with the same inputs and outputs, so each new state machine
  // finds what the previous one left.
  virtual Ptr<Kovx::Machine> start(Kovx::SmControl const& control) = 0;
  virtual std::vector<String> outputs() const = 0;
  // Must depend on the inputs alone, and list its strings in the same order as outputs().
  virtual std::vector<String> expected() const = 0;
};

struct SourceCase : Case {
  // The first directory is that of the other processes, the second the agent's own. The same name
  // can occur in both.
  Ptr<Kuv::Dir> const dirs[2] = {Pelmo::make<Kuv::Dir>(), Pelmo::make<Kuv::Dir>()};
  Ptr<SourceRoot> const output = Pelmo::make<SourceRoot>();

  void change() override {
    auto const& dir = dirs[upTo(2)];
    auto const name = any<String>({"a", "b", "c"});
    auto const config = boost::dynamic_pointer_cast<InputConfig>(dir->entityPtr(name));
    // Changes the source inside a configuration that stays in its directory. Up to 6
    // configurations share the sources 0 to 4, so collisions are frequent.
    if (config && upTo(2)) return config->sourceIs(static_cast<U8>(upTo(5)));
    if (upTo(3) == 0) return void(dir->entityPtrDel(name));
    // An entity of another type takes the name. It must count as no configuration, also when it
    // replaces one.
    if (upTo(4) == 0) return dir->entityPtrIs(name, Ptr<Kuv::Entity>(Pelmo::make<InputStatus>()));
    auto const made = Pelmo::make<InputConfig>();
    made->sourceIs(static_cast<U8>(upTo(5)));
    dir->entityPtrIs(name, Ptr<Kuv::Entity>(made));
  }
  template <class F> void eachConfig(F use) const {
    for (auto const& dir : dirs) {
      for (auto const& [name, entity] : dir->entityPtr()) {
        if (auto const config = boost::dynamic_pointer_cast<InputConfig>(entity)) use(config);
      }
    }
  }
  void settle() override {
    // If two configurations have the same source, the one that came last is published, which
    // expected() can't see from the inputs. So the first one found keeps its source and the others
    // get 0, which is not published: 2, 2, 3 becomes 2, 0, 3.
    std::set<ArpSource> taken;
    eachConfig([&](auto const& config) {
      if (!taken.insert(config->source()).second) config->sourceIs(0);
    });
  }
  Ptr<Kovx::Machine> start(Kovx::SmControl const& control) override {
    return Pelmo::make<KuvDirToSourceRootSm>({dirs[0], dirs[1], output, control});
  }
  std::vector<String> outputs() const override {
    std::vector<String> all;
    for (auto const& [source, config] : output->source())
      all.push_back(Kuv::format("{} {}", source, config.get() != nullptr));
    // The strings only say which sources are published. This checks that each configuration stands
    // under the source that it contains.
    for (auto const& [source, config] : output->source()) EXPECT_EQ(config->source(), source);
    return all;
  }
  std::vector<String> expected() const override {
    // The set gives the sources in ascending order and drops duplicates, such as several
    // configurations with source 0.
    std::set<ArpSource> sources;
    eachConfig([&](auto const& config) { sources.insert(config->source()); });
    std::vector<String> all;
    for (auto const source : sources) {
      if (source != ArpSource()) all.push_back(Kuv::format("{} {}", source, true));
    }
    return all;
  }
};

struct MergeCase : Case {
  Ptr<SourceRoot> const input = Pelmo::make<SourceRoot>();
  Ptr<ConfigPerAf> const v4 = Pelmo::make<ConfigPerAf>(), v6 = Pelmo::make<ConfigPerAf>();
  // Mirrors what `input` holds. A null pointer stands for a source that was removed or has not
  // been used yet.
  std::map<ArpSource, Ptr<InputConfig>> configs;

  void change() override {
    ArpSource const source = static_cast<U8>(1 + upTo(3));
    auto& config = configs[source];
    // Filled before it is filed, so the state machine meets a configuration that already has
    // contents. It may replace another one directly, without a removal in between, and entries
    // that only the old one had must then disappear.
    if (!config || upTo(8) == 0) {  // another writer takes the source over
      config = Pelmo::make<InputConfig>();
      ::change(*config);
      return input->sourceIs(source, config);
    }
    if (upTo(8) == 0) {
      input->sourceDel(source);
      return config.reset();
    }
    ::change(*config);
  }
  Ptr<Kovx::Machine> start(Kovx::SmControl const& control) override {
    return Pelmo::make<SourceRootMergeSm>({input, v4, v6, control});
  }
  std::vector<String> outputs() const override { return {v4->json(), v6->json()}; }
  std::vector<String> expected() const override {
    Ptr<ConfigPerAf> const all[] = {Pelmo::make<ConfigPerAf>(), Pelmo::make<ConfigPerAf>()};
    auto const offer = [&](String const& vrf, InputConfigEntry const& entry) {
      // The index is 0 for an IPv4 address and 1 for all others, including the empty one. The
      // address decides, not the table in which the entry was found.
      auto const place = all[!entry.addr.isV4()]->vrfIs(vrf);
      // As greater sources come first, a later entry must have a smaller type to replace an
      // earlier one. A permanent entry from source 2 replaces a dynamic one from source 3, but not
      // a permanent one.
      if (!place->afEntryHas(entry.key()) || entry.type < place->afEntry(entry.key()).type) place->afEntryIs(entry);
    };
    for (auto source = configs.rbegin(); source != configs.rend(); ++source) {  // the greater ones first
      if (!source->second) continue;
      for (auto const& [name, vrf] : source->second->vrf()) {
        for (auto const& [key, entry] : vrf->ipv4()) offer(name, entry);
        for (auto const& [key, entry] : vrf->ipv6()) offer(name, entry);
      }
    }
    return {all[0]->json(), all[1]->json()};
  }
};

struct WinnerCase : Case {
  Ptr<ConfigPerAf> const input = Pelmo::make<ConfigPerAf>(), output = Pelmo::make<ConfigPerAf>();
  // Checks after every write that no address is in the output both with and without an interface.
  Kuv::Watch vrfWatch;
  std::vector<Kuv::Watch> entryWatches;

  WinnerCase() {
    // A VRF that is deleted and created again is a new object and needs a new watch. After a
    // deletion the lookup gives null, and there is nothing to watch.
    vrfWatch = output->vrfChanged().watch([this](String const& name) {
      auto const vrf = output->vrf(name).get();
      if (vrf)
        entryWatches.push_back(
            vrf->afEntryChanged().watch([vrf](InputConfigKey const& key) { check(*vrf, key.addr); }));
    });
  }
  static void check(ConfigPerAfVrf const& vrf, IpGenAddr const& addr) {
    unsigned with = 0;
    // Counts the entries of this address that have an interface. They may be several, as long as
    // there is none without an interface.
    for (auto const& [key, entry] : vrf.afEntry()) with += key.addr == addr && !key.isEmpty();
    EXPECT_FALSE(with && vrf.hasIpIntfId(addr, IntfId())) << vrf.json();
  }
  void change() override { ::change(*input); }
  Ptr<Kovx::Machine> start(Kovx::SmControl const& control) override {
    return Pelmo::make<Ip4WinnerSm>({input, output, control});
  }
  std::vector<String> outputs() const override { return {output->json()}; }
  std::vector<String> expected() const override {
    auto const all = Pelmo::make<ConfigPerAf>();
    // The smaller type goes first, then the greater source. On a tie, the entry without an
    // interface wins, so of two entries that block each other's place exactly one is left.
    auto const before = [](InputConfigEntry const& a, InputConfigEntry const& b) {
      if (a.type != b.type) return a.type < b.type;
      return a.source > b.source || (a.source == b.source && a.key().isEmpty());
    };
    for (auto const& [name, vrf] : std::as_const(*input).vrf()) {
      for (auto const& [key, entry] : vrf->afEntry()) {
        bool blocked = false;
        for (auto const& [otherKey, other] : vrf->afEntry()) {
          // Only an entry with an interface and one without can block each other. Take one type,
          // with source 2 on Ethernet1, source 1 without an interface and source 0 on Ethernet2.
          // Ethernet1 blocks the entry without an interface, which still blocks Ethernet2, so only
          // Ethernet1 remains.
          blocked |= otherKey.addr == key.addr && otherKey.isEmpty() != key.isEmpty() && before(other, entry);
        }
        if (!blocked) all->vrfIs(name)->afEntryIs(entry);
      }
    }
    return {all->json()};
  }
};

struct IndexCase : Case {
  Ptr<ConfigPerAf> const input = Pelmo::make<ConfigPerAf>();
  Ptr<AddressIntfsPerAf> const output = Pelmo::make<AddressIntfsPerAf>();
  void change() override { ::change(*input); }
  Ptr<Kovx::Machine> start(Kovx::SmControl const& control) override {
    return Pelmo::make<AddressIntfsSm>({input, output, control});
  }
  std::vector<String> outputs() const override { return {output->json()}; }
  std::vector<String> expected() const override {
    auto const all = Pelmo::make<AddressIntfsPerAf>();
    for (auto const& [name, vrf] : input->vrf()) {
      // Only the keys matter here. An entry without an interface adds the empty interface to its
      // address, and a VRF without entries doesn't appear at all.
      for (auto const& [key, entry] : vrf->afEntry()) all->vrfIs(name)->addressIs(key.addr)->intfsIs(key.intfId);
    }
    return {all->json()};
  }
};

struct SplitCase : Case {
  Ptr<InputConfig> const input = Pelmo::make<InputConfig>();
  Ptr<ConfigPerAf> const v4 = Pelmo::make<ConfigPerAf>(), v6 = Pelmo::make<ConfigPerAf>();
  void change() override { ::change(*input); }
  Ptr<Kovx::Machine> start(Kovx::SmControl const& control) override {
    return Pelmo::make<InputConfigSplitSm>({input, v4, v6, control});
  }
  std::vector<String> outputs() const override { return {v4->json(), v6->json()}; }
  std::vector<String> expected() const override {
    auto const all4 = Pelmo::make<ConfigPerAf>(), all6 = Pelmo::make<ConfigPerAf>();
    for (auto const& [name, vrf] : input->vrf()) {
      // Here the table decides, not the address as in MergeCase: an IPv4 address in the second
      // table goes to the second output.
      for (auto const& [key, entry] : vrf->ipv4()) all4->vrfIs(name)->afEntryIs(entry);
      for (auto const& [key, entry] : vrf->ipv6()) all6->vrfIs(name)->afEntryIs(entry);
    }
    return {all4->json(), all6->json()};
  }
};

struct ResolutionCase : Case {
  using Config = Lib::NeighborResolution::Config::SourceRoot;
  Ptr<Config> const config = Pelmo::make<Config>();
  Ptr<L3::Intf::StatusDir> const intfs = Pelmo::make<L3::Intf::StatusDir>();
  Ptr<InputConfig> const output = Pelmo::make<InputConfig>();

  void change() override {
    // Neighbours and interface status come and go independently, so either can exist without the
    // other. The empty interface is drawn, too.
    auto const intf = anyIntf();
    if (upTo(6) == 0) config->interfaceDel(intf);
    if (upTo(6) == 0) intfs->intfStatusDel(intf);
    if (upTo(3) == 0) intfs->intfStatusIs(intf)->vrfIs(anyVrf());
    if (upTo(3) == 0) return;
    auto const interface = config->interfaceIs(intf);
    // anyEntry() is used only for its random Ethernet address.
    interface->v4NeighborIs(anyV4(), anyEntry({}).ethAddr);
    interface->v6NeighborIs(anyV6(), anyEntry({}).ethAddr);
    // The address is drawn again, so this removes the neighbour just written in one of two cases,
    // and for the other table in one of three.
    interface->v4NeighborDel(anyV4());
    interface->v6NeighborDel(anyV6());
  }
  Ptr<Kovx::Machine> start(Kovx::SmControl const& control) override {
    return Pelmo::make<NeighborResolution::NeighborResolutionSm>({config, intfs, output, control});
  }
  std::vector<String> outputs() const override { return {output->json()}; }
  std::vector<String> expected() const override {
    auto const all = Pelmo::make<InputConfig>();
    for (auto const& [intf, interface] : config->interface()) {
      auto const status = intfs->intfStatus(intf);
      // Neighbours of an interface without status must have no entries, even if they had some
      // before.
      if (!status) continue;
      auto const entry = [&](IpGenAddr const& addr, EthAddr const& mac) {
        return InputConfigEntry{.addr = addr, .intfId = intf, .ethAddr = mac, .source = 190, .type = 0};
      };
      for (auto const& [addr, mac] : interface->v4Neighbor()) all->vrfIs(status->vrf())->ipv4Is(entry(addr, mac));
      for (auto const& [addr, mac] : interface->v6Neighbor()) all->vrfIs(status->vrf())->ipv6Is(entry(addr, mac));
    }
    return {all->json()};
  }
};

struct FibCase : Case {
  Ptr<Kuv::Dir> const input = Pelmo::make<Kuv::Dir>();
  Ptr<FibReadyStatus> const output = Pelmo::make<FibReadyStatus>();
  void change() override {
    auto const name = anyVrf();
    auto const known = boost::dynamic_pointer_cast<TormelReady::FibReady>(input->entityPtr(name));
    // Changes the flag inside the entity, so the directory itself reports no change.
    if (known && upTo(2)) return known->vrfReadyIs(upTo(2));
    if (upTo(3) == 0) return void(input->entityPtrDel(name));
    if (upTo(4) == 0) return input->entityPtrIs(name, Ptr<Kuv::Entity>(Pelmo::make<InputConfig>()));
    auto const made = Pelmo::make<TormelReady::FibReady>();
    made->vrfReadyIs(upTo(2));
    input->entityPtrIs(name, Ptr<Kuv::Entity>(made));
  }
  Ptr<Kovx::Machine> start(Kovx::SmControl const& control) override {
    return Pelmo::make<FibReadySm>({input, output, control});
  }
  std::vector<String> outputs() const override { return {output->json()}; }
  std::vector<String> expected() const override {
    auto const all = Pelmo::make<FibReadyStatus>();
    for (auto const& [name, entity] : input->entityPtr()) {
      auto const flag = boost::dynamic_pointer_cast<TormelReady::FibReady>(entity);
      // The output only says which VRFs are ready. A flag that is false, an entity of another type
      // and a missing name all give the same result: no VRF.
      if (flag && flag->vrfReady()) all->vrfIs(name);
    }
    return {all->json()};
  }
};

struct Kind {
  char const* name;
  // A function instead of an object, because each round needs a new case with empty inputs and
  // outputs.
  Ptr<Case> (*make)();
};
template <class T> Ptr<Case> make() { return Pelmo::make<T>(); }
class Machines : public testing::TestWithParam<Kind> {};
INSTANTIATE_TEST_SUITE_P(All, Machines,
                         testing::Values(Kind{"Source", make<SourceCase>}, Kind{"Merge", make<MergeCase>},
                                         Kind{"Winner", make<WinnerCase>}, Kind{"Index", make<IndexCase>},
                                         Kind{"Split", make<SplitCase>}, Kind{"Resolution", make<ResolutionCase>},
                                         Kind{"FibReady", make<FibCase>}),
                         [](auto const& info) { return info.param.name; });

TEST_P(Machines, EqualAPlainFunctionOfTheirInputs) {
  auto& loop = Kuv::activityManager();
  auto const queue = Kovkit::RunQueue::on(loop.clock());
  // Asks the state machines to yield at every opportunity, so that input changes fall between
  // their smallest steps.
  queue->yieldInTest = [] { return true; };
  for (unsigned seed = 1; seed <= 400; ++seed) {
    SCOPED_TRACE(seed);
    chance.seed(seed);
    auto const test = GetParam().make();
    // Odd seeds run asynchronously and even ones synchronously, 200 rounds each.
    Kovx::SmControl const control{.mode = static_cast<std::uint8_t>(seed % 2 ? Kovx::asynchronous : Kovx::synchronous)};
    // Makes 0 to 19 changes before the start, so the state machine must also process inputs that
    // already exist.
    for (unsigned i = upTo(20); i > 0; --i) test->change();
    auto machine = test->start(control);
    for (unsigned i = 0; i < 200; ++i) {
      if (upTo(2)) test->change();
      // A single turn need not finish the work, so changes can arrive while earlier ones are still
      // waiting.
      loop.turn(0);
      if (upTo(40) == 0) {  // the inputs also change while there is no state machine
        // The old state machine must be gone before the next one starts, since both write to the
        // same outputs. At one chance in 40, this happens about 5 times in the 200 steps.
        machine.reset();
        if (upTo(2)) test->change();
        machine = test->start(control);
      }
    }
    test->settle();
    // The inputs no longer change, so the work must come to an end. The limit turns a state
    // machine that never becomes idle into a failure instead of an endless loop.
    for (unsigned i = 0; i < 1000 && !machine->idle(); ++i) loop.turn(0);
    ASSERT_TRUE(machine->idle());
    ASSERT_EQ(test->outputs(), test->expected());
  }
  // The queue belongs to the loop, which outlives this test, so the hook is removed again.
  queue->yieldInTest = {};
}

}  // namespace
