// The differences between IPv4 and IPv6 for the neighbour managers. All other code is written once, as a template.
#pragma once

#include "Arp/view/IpIntfViews.h"
#include "Arp/view/MasksForVirtualIp.h"
#include "Model/Fib.h"

namespace Arp {

// A template takes this struct or Ipv6 as its parameter and uses the same member names with
// either. A member that is added to one is needed in the other too.
struct Ipv4 {
  static constexpr AddressFamily af = Kovnet::ipv4();
  using Routes = Quarm::Fib::ConnectedAndUnderRouteStatus;
  using Route = Quarm::Fib::ConnectedAndUnderRoute;
  using IntfStatuses = ArpIpStatus;  // of the VRF's interfaces with addresses of this family
  using IntfStatus = Ip::IpIntfStatus;
  // Returns a reference to the collection itself, so that templates can go through it without a
  // copy. The overload for all VRFs is chosen by the argument's type.
  static auto const& intfs(IntfStatuses const& all) { return all.ipIntfStatus_; }
  // A pointer to the member that reports changes of the collection above. The two must name the
  // same collection, or watchers would read something else than what changed.
  static constexpr auto intfsChanged = &IntfStatuses::ipIntfStatusChanged;
  using AllIntfStatuses = Ip::Status;  // of all VRFs
  static auto const& intfs(AllIntfStatuses const& all) { return all.ipIntfStatus_; }
  static constexpr auto allIntfsChanged = &AllIntfStatuses::ipIntfStatusChanged;
  using OwnPrefix = Prefix;
  static Prefix own(IpGenPrefix const& prefix) { return prefix.v4Prefix(); }
  // Built from the family's own prefix type, so the result still belongs to the family although it
  // stands for no route.
  static IpGenPrefix noRoute() { return Prefix({}, Prefix::noRoute); }
  using VirtualIps = MasksForVirtualIp;  // of the VRF
  static constexpr char manager[] = "ArpStatusManager", standbyManager[] = "ArpStatusStandbyManager";
  static constexpr char adjacencyManager[] = "ArpManager";
};

// Has the same members as Ipv4, but not always the same scope: VirtualIps covers a single VRF
// there and all VRFs here, so shared code can't treat the two alike.
struct Ipv6 {
  static constexpr AddressFamily af = Kovnet::ipv6();
  using Routes = Quarm::Fib6::ConnectedAndUnderRouteStatus;
  using Route = Quarm::Fib6::ConnectedAndUnderRoute;
  using IntfStatuses = ArpIp6Status;
  using IntfStatus = Ip6::IntfStatus;
  static auto const& intfs(IntfStatuses const& all) { return all.ip6IntfStatus_; }
  static constexpr auto intfsChanged = &IntfStatuses::ip6IntfStatusChanged;
  using AllIntfStatuses = Ip6::Status;
  // This collection has a different name than its IPv4 counterpart, which the overload hides from
  // the templates.
  static auto const& intfs(AllIntfStatuses const& all) { return all.intf_; }
  static constexpr auto allIntfsChanged = &AllIntfStatuses::intfChanged;
  using OwnPrefix = Ip6Prefix;
  static Ip6Prefix own(IpGenPrefix const& prefix) { return prefix.v6Prefix(); }
  static IpGenPrefix noRoute() { return Ip6Prefix({}, Ip6Prefix::noRoute); }
  using VirtualIps = VirtualIp::VirtualIp6Status;  // of all VRFs
  static constexpr char manager[] = "ArpIp6StatusManager", standbyManager[] = "ArpIp6StatusStandbyManager";
  static constexpr char adjacencyManager[] = "ArpIp6Manager";
};

}  // namespace Arp
