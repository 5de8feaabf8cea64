// Each interface is in the view of its VRF, in whatever order the switch's state changes.
#include <gtest/gtest.h>

#include <random>

#include "Arp/view/IpIntfViewSms.h"

namespace Arp {
namespace {
using Kovnet::IntfId, L3::VrfName, Kuv::Ptr, Kuv::String;
using Shown = std::map<IntfId, void const*>;  // the interfaces in a view, with their entities

// Compares entities by address, not by content, so a view that still holds a replaced interface is
// noticed.
template <class Walk> Shown shown(Walk const& walk) {
  Shown all;
  for (auto const& [id, intf] : walk) all[id] = intf.get();
  return all;
}

// Each state machine, with its collection of interfaces. For IPv6, request() and drop() also handle the second view
// of a VRF.
struct ConfigReactor {
  Ptr<Ip::Config> const intfs = Pelmo::make<Ip::Config>();
  Ptr<IpIntfConfigSm> const sm = Pelmo::make<IpIntfConfigSm>({.intfConfig = intfs});

  void intfIs(IntfId id) { intfs->ipIntfConfigIs(id); }
  void intfReplace(IntfId id) { intfs->ipIntfConfigIs(id, Pelmo::make<Ip::IpIntfConfig>()); }
  void intfDel(IntfId id) { intfs->ipIntfConfigDel(id); }
  auto intf(IntfId id) const { return intfs->ipIntfConfig(id); }
  // The new entity has its VRF before it is attached, so the state machine sees the move as a
  // single change of entity. vrfIs() below covers the other way, a change within the entity.
  void l3Replace(IntfId id, VrfName const& vrf) {
    auto const l3 = Pelmo::make<L3::Intf::Config>();
    l3->vrfIs(vrf);
    intf(id)->l3Config_.put(l3);
  }
  void l3Del(IntfId id) { intf(id)->l3ConfigDel(); }
  auto l3(IntfId id) const { return intf(id)->l3Config(); }

  auto request(VrfName const& vrf) { return sm->createArpIpConfig(vrf); }
  void drop(VrfName const& vrf) { sm->delArpIpConfig(vrf); }
  auto view(VrfName const& vrf) const { return sm->arpIpConfig(vrf); }
  static Shown in(ArpIpConfig const& view) { return shown(view.ipIntfConfig()); }
};

template <class Status> struct StatusReactor {
  Ptr<Status> const intfs = Pelmo::make<Status>();
  // Keeps the entities writable for the tests. Entries stay here when an interface is deleted,
  // replaced or loses its L3 status.
  std::map<IntfId, Ptr<L3::Intf::Status>> l3s;

  void l3Replace(IntfId id, VrfName const& vrf) {
    l3s[id] = Pelmo::make<L3::Intf::Status>();
    l3s[id]->vrfIs(vrf);
    this->intf(id)->l3StatusIs(l3s[id]);
  }
  void l3Del(IntfId id) { this->intf(id)->l3StatusIs({}); }
  // The interface decides whether there is a status, since the map may still hold one from before.
  auto l3(IntfId id) const { return this->intf(id)->l3Status() ? l3s.at(id) : nullptr; }
  auto intf(IntfId id) const {
    if constexpr (std::is_same_v<Status, Ip::Status>) {
      return intfs->ipIntfStatus(id);
    } else {
      return intfs->intf(id);
    }
  }
};

struct Ip4Reactor : StatusReactor<Ip::Status> {
  Ptr<IpIntfStatusSm> const sm = Pelmo::make<IpIntfStatusSm>({.ipStatus = intfs});

  void intfIs(IntfId id) { intfs->ipIntfStatusIs(id); }
  void intfReplace(IntfId id) { intfs->ipIntfStatusIs(id, Pelmo::make<Ip::IpIntfStatus>()); }
  void intfDel(IntfId id) { intfs->ipIntfStatusDel(id); }

  auto request(VrfName const& vrf) { return sm->createArpIpStatus(vrf); }
  void drop(VrfName const& vrf) { sm->delArpIpStatus(vrf); }
  auto view(VrfName const& vrf) const { return sm->arpIpStatus(vrf); }
  static Shown in(ArpIpStatus const& view) { return shown(view.ipIntfStatus()); }
};

struct Ip6Reactor : StatusReactor<Ip6::Status> {
  Ptr<RouterAdvt::Status> const advertised = Pelmo::make<RouterAdvt::Status>();
  Ptr<Ip6IntfStatusSm> const sm = Pelmo::make<Ip6IntfStatusSm>({.ip6Status = intfs, .routerAdvtStatus = advertised});

  void intfIs(IntfId id) { intfs->intfIs(id); }
  void intfReplace(IntfId id) { intfs->intfIs(id, Pelmo::make<Ip6::IntfStatus>()); }
  void intfDel(IntfId id) { intfs->intfDel(id); }

  // Both views are requested and dropped together, but only the one for addresses is returned. The
  // shared tests compare that one, and look up the other by VRF.
  auto request(VrfName const& vrf) {
    sm->createArpRAStatus(vrf);
    return sm->createArpIp6Status(vrf);
  }
  void drop(VrfName const& vrf) {
    sm->delArpIp6Status(vrf);
    sm->delArpRAStatus(vrf);
  }
  auto view(VrfName const& vrf) const { return sm->arpIpStatus(vrf); }
  static Shown in(ArpIp6Status const& view) { return shown(view.ip6IntfStatus()); }
};

// Changes the VRF in place. An interface without an L3 entity first gets one with an empty VRF, so
// the name arrives as a later change. The interface itself must exist.
template <class Reactor> void vrfIs(Reactor& r, IntfId id, VrfName const& vrf) {
  if (!r.l3(id)) r.l3Replace(id, "");
  r.l3(id)->vrfIs(vrf);
}

template <class Reactor> struct IpIntfViews : testing::Test {
  // Guards the code that uses "advertised", which only the IPv6 reactor has; the other reactors
  // would not compile with it.
  static constexpr bool advertises = std::is_same_v<Reactor, Ip6Reactor>;
};
using Reactors = testing::Types<ConfigReactor, Ip4Reactor, Ip6Reactor>;
TYPED_TEST_SUITE(IpIntfViews, Reactors);

VrfName const vrfs[] = {"red", "blue", "green"};

// Makes random changes and keeps a simple model of the result beside them. After each of the 500
// steps, all views are compared with the model. The seed and step in a failure message are enough
// to repeat it.
TYPED_TEST(IpIntfViews, EachInterfaceIsInTheViewOfItsLatestVrf) {
  for (unsigned seed = 1; seed <= 20; ++seed) {
    SCOPED_TRACE(seed);
    TypeParam r;
    std::mt19937 random(seed);
    // The engine's numbers are fixed by the C++ standard, unlike those of its distributions, so a
    // seed gives the same numbers with every library.
    auto const any = [&](unsigned n) { return random() % n; };
    // The view each interface should be in: that of the last VRF it named, even if it names none
    // now.
    std::map<IntfId, VrfName> expected;
    // Holds the views that were requested and not dropped since, to check that they stay the same
    // objects.
    std::map<VrfName, decltype(r.request(""))> requested;

    for (int step = 0; step < 500; ++step) {
      IntfId const id(Kuv::format("Ethernet{}", any(4)));
      VrfName const vrf = vrfs[any(3)];
      bool const there = r.intf(id) != nullptr;
      std::set<VrfName> dropped;
      for (auto const& name : vrfs) {
        // Read before the step, because the step itself may complete a pending deletion and take
        // the name off the list.
        if (r.sm->delListHas(name) && !requested.contains(name)) dropped.insert(name);
      }
      switch (any(12)) {
        case 0: r.intfDel(id), expected.erase(id); break;
        // The replacement has no L3 entity yet, so it is in no view until it names a VRF.
        case 1: r.intfReplace(id), expected.erase(id); break;
        case 2:
          if (there) r.l3Replace(id, vrf), expected[id] = vrf;
          break;
        case 3:
          // The model keeps its entry here and in the next case: an interface that merely loses
          // its VRF stays in the view, unless that view is dropped.
          if (there) r.l3Del(id);
          break;
        case 4:
          if (there) vrfIs(r, id, "");
          break;
        case 5: requested[vrf] = r.request(vrf); break;
        // The name also counts as dropped in this very step, since it was not on the list when the
        // step began.
        case 6: requested.erase(vrf), r.drop(vrf), dropped.insert(vrf); break;
        case 7:
          if constexpr (TestFixture::advertises) r.advertised->intfStatusIs(id, Pelmo::make<RouterAdvt::IntfStatus>());
          break;
        case 8:
          if constexpr (TestFixture::advertises) r.advertised->intfStatusDel(id);
          break;
        // The numbers 9 to 11 lead here, a quarter of all steps, so that interfaces keep coming
        // back after deletions.
        default:
          r.intfIs(id);
          vrfIs(r, id, vrf);
          expected[id] = vrf;
      }
      // For example, Ethernet1 was in "red" and its VRF was cleared, so the model still says
      // "red". Once "red" is dropped, the entry goes. If the interface still names "red", it stays
      // and keeps the view alive.
      std::erase_if(expected, [&](auto const& each) {  // interfaces without a VRF don't keep a dropped view
        auto const l3 = r.l3(each.first);
        return dropped.contains(each.second) && !requested.contains(each.second) && (!l3 || l3->vrf().empty());
      });
      for (auto const& name : vrfs) {
        Shown intfs, advertised;
        for (auto const& [intf, where] : expected) {
          if (where == name) intfs[intf] = r.intf(intf).get();
        }
        auto const view = r.view(name);
        // A missing view counts as an empty one. An interface that names a VRF must be shown even
        // if nobody requested the view.
        ASSERT_EQ(view ? r.in(*view) : Shown(), intfs) << name << " at step " << step;
        if (requested.contains(name)) {
          ASSERT_EQ(r.view(name), requested[name]) << name << " at step " << step;
        }
        if constexpr (TestFixture::advertises) {
          // The second view has the advertisement status of just those interfaces that are in the
          // VRF's IPv6 view, whichever of the two came first.
          for (auto const& [intf, entity] : intfs) {
            if (auto const status = r.advertised->intfStatus(intf)) advertised[intf] = status.get();
          }
          auto const routerAdvtView = r.sm->arpRAStatus(name);
          ASSERT_EQ(routerAdvtView ? shown(routerAdvtView->intfStatus()) : Shown(), advertised)
              << name << " at step " << step;
        }
      }
    }
  }
}

// The two interfaces leave in different ways, one to another VRF and one to none. The view has to
// outlast the first and go with the second.
TYPED_TEST(IpIntfViews, ADroppedViewIsDeletedWhenItsLastInterfaceLeavesTheVrf) {
  TypeParam r;
  IntfId const one("Ethernet1"), two("Ethernet2");
  for (auto const id : {one, two}) {
    r.intfIs(id);
    vrfIs(r, id, "red");
  }
  r.drop("red");
  vrfIs(r, one, "blue");
  EXPECT_TRUE(r.view("red"));
  vrfIs(r, two, "");
  EXPECT_FALSE(r.view("red"));
}

// Covers the four combinations of a request before and after the drop. Without an earlier request,
// the view exists only because of the interface.
TYPED_TEST(IpIntfViews, ADroppedViewIsDeletedWithItsLastInterfaceUnlessItIsRequestedAgain) {
  TypeParam r;
  IntfId const id("Ethernet7");
  // Added once for all rounds: it stays while the interface of the same name comes and goes.
  if constexpr (TestFixture::advertises) r.advertised->intfStatusIs(id);
  for (bool const requestedBefore : {true, false}) {
    for (bool const requestedAgain : {true, false}) {
      SCOPED_TRACE(Kuv::format("requested before {}, again {}", requestedBefore, requestedAgain));
      if (requestedBefore) r.request("red");
      r.intfIs(id);
      vrfIs(r, id, "red");
      r.drop("red");
      // Null if there is no new request, which is also what the lookup must return once the
      // interface is gone.
      auto const view = requestedAgain ? r.request("red") : nullptr;
      r.intfDel(id);
      // A new request after the drop cancels the deletion, so the view survives without interfaces
      // and is still the object that was returned.
      EXPECT_EQ(r.view("red"), view);
      if constexpr (TestFixture::advertises) {
        EXPECT_EQ(r.sm->arpRAStatus("red") != nullptr, requestedAgain);
      }
      // The interface returns as a new entity. It must appear in the view that was kept, or bring
      // about a new one.
      r.intfIs(id);
      vrfIs(r, id, "red");
      EXPECT_EQ(r.in(*r.view("red")), (Shown{{id, r.intf(id).get()}}));
      EXPECT_TRUE(!view || r.view("red") == view);

      // Leaves no interface and no request behind for the next round.
      r.intfDel(id);
      r.drop("red");
    }
  }
}

}  // namespace
}  // namespace Arp
