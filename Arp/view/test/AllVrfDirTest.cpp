// The namespace of a VRF and the VRF of a namespace can be found, and nothing is left of a removed VRF.
#include <gtest/gtest.h>

#include <cstdlib>
#include <new>

#include "Arp/view/AllVrfDir.h"
#include "Arp/view/FibReady.h"
#include "Arp/view/IpIntfViewSms.h"
#include "Arp/view/TrieReadyStatus.h"

namespace {
std::size_t allocations = 0;  // not freed yet
}
// Counts a block only if malloc() succeeded. The throwing form below calls this one, so each block
// is counted once, whichever form asked for it.
void* operator new(std::size_t size, std::nothrow_t const&) noexcept {
  void* const place = std::malloc(size);
  if (place) ++allocations;
  return place;
}
void* operator new(std::size_t size) {
  if (void* const place = operator new(size, std::nothrow)) return place;
  throw std::bad_alloc();
}
void operator delete(void* place) noexcept {
  // Deleting null is legal and frees nothing. Counting it would make the number too low, or wrap
  // it around at zero.
  if (place) --allocations;
  std::free(place);
}
// The compiler may select the sized form, so it has to lead to the same count.
void operator delete(void* place, std::size_t) noexcept { operator delete(place); }

namespace Arp {
namespace {
using Kovnet::IntfId, Kovnet::NamespaceName, L3::VrfName, Kuv::Ptr, Kuv::String, Pelmo::make;

// The directory under test, with the two inputs that the tests change. They are declared before it
// because its initialiser uses them. Its other inputs stay empty.
struct Switch {
  Ptr<Ip::AllVrfStatusLocal> const vrfs = make<Ip::AllVrfStatusLocal>();
  Ptr<Interface::AllIntfStatusDir> const intfs = make<Interface::AllIntfStatusDir>();
  Ptr<AllVrfDir> const dir = make<AllVrfDir>({
      .allVrfStatusLocal = vrfs,
      .allIntfStatusDir = intfs,
      .allIntfStatusLocalDir = make<Interface::AllIntfStatusLocalDir>(),
      .kniArpStatus = make<KernelNetInfo::ArpIntfStatus>(),
      .nsIdMap = make<KernelNetInfo::NsIdMap>(),
      .nsIdReverseMap = make<KernelNetInfo::NsIdReverseMap>(),
  });

  // Adds a VRF whose kernel has the interface "et7" with this index.
  void add(VrfName const& vrf, unsigned ifIndex = 7) {
    auto const kernel = make<KernelNetInfo::Status>();
    // The device name links this interface to a port of the switch, and the index tells the
    // kernels of different VRFs apart.
    kernel->interfaceIs({ifIndex, "et7", 0, 0, {}});
    dir->doVrfAdd(vrf, kernel, make<Interface::DeviceIntfStatusDir>());
  }
};

// Adds five VRFs and looks each up in both directions, then removes all but "red", which must stay
// as it was.
TEST(AllVrfDir, FindsNamespacesAndDevices) {
  Switch s;
  auto const port = make<Interface::IntfStatus>();
  port->kuvKey = IntfId("Ethernet7");
  // Ethernet7 is found in a kernel by this device name, which each VRF added below has too.
  port->deviceNameIs("et7");
  s.intfs->intfStatusIs(port);
  s.vrfs->vrfIs("red")->networkNamespaceIs("ns-red");
  s.vrfs->vrfIs("blue")->networkNamespaceIs("ns-blue");
  // This VRF has an entry but no namespace yet, while "missing" below has no entry at all. Both
  // must give an empty namespace.
  s.vrfs->vrfIs("unready");

  // Runs at each change, also during the removals at the end. Both directions must already agree
  // when the notice arrives. If the VRF has no namespace, looking up the empty name must not find
  // a VRF.
  auto const watch = s.dir->vrfToNsChanged().watch([&](VrfName const& vrf) {
    auto const ns = s.dir->vrfToNs(vrf);
    EXPECT_EQ(s.dir->nsToVrf(ns), ns.empty() ? VrfName() : vrf);
  });
  struct {
    char const *vrf, *ns;
  } const cases[] = {{"default", "default"}, {"red", "ns-red"}, {"blue", "ns-blue"}, {"unready", ""}, {"missing", ""}};
  // The indexes run from 11 to 15, so "red" has 12 and "blue" 13. A lookup that reached another
  // VRF's kernel would return the wrong number.
  for (unsigned ifIndex = 11; auto const& [vrf, ns] : cases) {
    SCOPED_TRACE(vrf);
    s.add(vrf, ifIndex);
    EXPECT_EQ(s.dir->vrfToNs(vrf), ns);
    // An empty namespace belongs to nobody, even after "unready" was added with one.
    EXPECT_EQ(s.dir->nsToVrf(ns), *ns ? vrf : "");
    EXPECT_EQ(s.dir->kniStatus(ns) != nullptr, *ns != 0);
    if (auto const devices = s.dir->deviceIntfStatusDir(ns)) {
      EXPECT_EQ(devices->intfStatusAndDeviceName(IntfId("Ethernet7")).ifIndex, ifIndex);
    }
    ++ifIndex;
  }

  // Held across the removals, so that the last check can tell the same manager from one that was
  // deleted and made again.
  auto const red = s.dir->intfStatusManagerRoot()->intfStatusManager("ns-red");
  // The two VRFs without a namespace go first: removing them must not disturb those that have one.
  for (auto const* vrf : {"missing", "unready", "blue", "default"}) s.dir->doVrfDel(vrf);
  EXPECT_EQ(s.dir->vrfToNs().size(), 1u);
  EXPECT_EQ(s.dir->nsToVrf("ns-red"), "red");
  EXPECT_EQ(s.dir->intfStatusManagerRoot()->intfStatusManager().size(), 1u);
  EXPECT_EQ(s.dir->intfStatusManagerRoot()->intfStatusManager("ns-red"), red);
}

TEST(TrieContext, FollowsItsBuilders) {
  auto const rows = make<Quarm::Fib::ConnectedAndUnderRouteStatus>();
  for (std::uint32_t i = 0; i < 10000; ++i) {
    Kovnet::IpAddr const addr(Kovnet::Bytes<4>{{10, std::uint8_t(i >> 8), std::uint8_t(i), 0}});
    rows->routeIs({Kovnet::Prefix(addr, 24), {IntfId("Ethernet1")}});
  }
  auto const trie = make<Routing::TrieGen>({.name = "connTrie", .af = Kovnet::ipv4()});
  // The rows exist before the builder does, so it has to pick them up itself rather than wait for
  // changes. The trie is searched straight afterwards.
  auto const builder = make<Routing::ConnectedAndUnderRouteTrieBuilder>({.status = rows, .trie = trie});
  std::size_t found = 0;
  // As no two prefixes overlap, the longest match of each must be that prefix itself.
  for (auto const& [prefix, row] : rows->route()) found += trie->longestMatch(prefix) == Kovnet::IpGenPrefix(prefix);
  EXPECT_EQ(found, 10000u);

  // The IPv6 state is made by hand so that the test can switch it, while the IPv4 state comes from
  // the real builder.
  auto const state6 = make<Routing::BuilderState>();
  auto const tries = make<TrieReadyStatus>();
  String events;
  auto const added = tries->triesPerVrfChanged().watch([&](VrfName const& vrf) { events += vrf; });
  auto const context =
      make<TrieContext>({.vrfName = "red", .outputState4 = builder->outputState(), .outputState6 = state6});
  tries->triesPerVrfIs(context);
  EXPECT_EQ(events, "red");
  // The builder was ready before the context existed, so there is no change to react to: the
  // constructor must read the state itself.
  EXPECT_TRUE(tries->triesPerVrf("red")->v4Ready());

  auto const changed = context->v6ReadyChanged().watch([&] { events += context->v6Ready() ? " up" : " down"; });
  // Four writes give three events, because the second "true" changes nothing.
  for (bool const ready : {true, true, false, true}) state6->readyIs(ready);
  EXPECT_EQ(events, "red up down up");
}

// Compares the number of live blocks before and after a whole round of adding and removing VRFs,
// with each kind of per-VRF object included.
TEST(AllVrfDir, NothingIsLeftOfRemovedVrfs) {
  Switch s;
  auto const configs = make<Ip::Config>();
  auto const views = make<IpIntfConfigSm>({.intfConfig = configs});
  auto const views4 = make<IpIntfStatusSm>({.ipStatus = make<Ip::Status>()});
  auto const views6 =
      make<Ip6IntfStatusSm>({.ip6Status = make<Ip6::Status>(), .routerAdvtStatus = make<RouterAdvt::Status>()});
  auto const ready = make<FibReady>();
  auto const tries = make<TrieReadyStatus>();
  auto const addAndRemoveVrfs = [&](String const& names) {
    for (int i = 0; i < 100; ++i) {
      auto const name = names + std::to_string(i);
      IntfId const port("Ethernet" + std::to_string(i));
      s.vrfs->vrfIs(name)->networkNamespaceIs(name);
      s.add(name);
      // The interface gets its VRF before the view is requested, so the view also has an entry to
      // release later.
      configs->ipIntfConfigIs(port)->l3ConfigIs()->vrfIs(name);
      views->createArpIpConfig(name);
      views4->createArpIpStatus(name);
      views6->createArpIp6Status(name);
      views6->createArpRAStatus(name);
      ready->vrfIs(name)->readyIs(true);
      // With null builder states, neither address family is ready, and there is nothing to watch.
      tries->triesPerVrfIs(make<TrieContext>({.vrfName = name, .outputState4 = {}, .outputState6 = {}}));
    }
    // A second loop, so that all 100 VRFs exist together before the first is removed.
    for (int i = 0; i < 100; ++i) {
      auto const name = names + std::to_string(i);
      // The interface is still in the VRF here, so the view can only go when the interface is
      // deleted a few lines below.
      views->delArpIpConfig(name);
      views4->delArpIpStatus(name);
      views6->delArpIp6Status(name);
      views6->delArpRAStatus(name);
      configs->ipIntfConfigDel(IntfId("Ethernet" + std::to_string(i)));
      ready->vrfDel(name);
      tries->triesPerVrfDel(name);
      s.dir->doVrfDel(name);
      s.vrfs->vrfDel(name);
    }
  };
  // The first round is not measured: it lets containers and other lasting state grow to their
  // normal size.
  addAndRemoveVrfs("red");
  auto const before = allocations;
  // New names of the same length, so that anything kept per name shows up: one block left for each
  // VRF would raise the count by 100.
  addAndRemoveVrfs("tan");
  EXPECT_EQ(allocations, before);
}

}  // namespace
}  // namespace Arp
