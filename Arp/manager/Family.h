// What differs between IPv4 and IPv6 for a neighbour manager. Everything else is written once.
#pragma once

#include "Arp/view/IpIntfViews.h"
#include "Model/Fib.h"

namespace Arp {

// Ipv4 and Ipv6 have the same member names, so shared code can use either one. A member added here
// is needed in Ipv6 too.
struct Ipv4 {
  static constexpr AddressFamily af = Kovnet::ipv4();
  using Routes = Quarm::Fib::ConnectedAndUnderRouteStatus;
  using Route = Quarm::Fib::ConnectedAndUnderRoute;
  using IntfStatuses = ArpIpStatus;  // of the VRF's interfaces with addresses of this family
  using IntfStatus = Ip::IpIntfStatus;
  // The argument's type selects the overload, for one VRF or for all. The result refers into the
  // argument, which therefore has to outlive it.
  static auto const& intfs(IntfStatuses const& all) { return all.ipIntfStatus_; }
  static constexpr auto intfsChanged = &IntfStatuses::ipIntfStatusChanged;
  using AllIntfStatuses = Ip::Status;  // of all VRFs
  static auto const& intfs(AllIntfStatuses const& all) { return all.ipIntfStatus_; }
  static constexpr auto allIntfsChanged = &AllIntfStatuses::ipIntfStatusChanged;
  static Prefix own(IpGenPrefix const& prefix) { return prefix.v4Prefix(); }
  // Stands for the absence of a route. attachedPrefix returns this IPv4 value for IPv6 link-local
  // neighbours too, so its family says nothing about the neighbour's.
  static IpGenPrefix noRoute() { return Prefix({}, Prefix::noRoute); }
  static constexpr char manager[] = "ArpStatusManager", standbyManager[] = "ArpStatusStandbyManager";
};

struct Ipv6 {
  static constexpr AddressFamily af = Kovnet::ipv6();
  using Routes = Quarm::Fib6::ConnectedAndUnderRouteStatus;
  using Route = Quarm::Fib6::ConnectedAndUnderRoute;
  using IntfStatuses = ArpIp6Status;
  using IntfStatus = Ip6::IntfStatus;
  static auto const& intfs(IntfStatuses const& all) { return all.ip6IntfStatus_; }
  static constexpr auto intfsChanged = &IntfStatuses::ip6IntfStatusChanged;
  using AllIntfStatuses = Ip6::Status;
  // The member is called intf_ here, unlike in the other three overloads, and callers don't have
  // to know that.
  static auto const& intfs(AllIntfStatuses const& all) { return all.intf_; }
  static constexpr auto allIntfsChanged = &AllIntfStatuses::intfChanged;
  // Check the family before converting, as handleConnectedAndUnderRoute does when it ignores
  // prefixes of another family.
  static Ip6Prefix own(IpGenPrefix const& prefix) { return prefix.v6Prefix(); }
  static IpGenPrefix noRoute() { return Ip6Prefix({}, Ip6Prefix::noRoute); }
  static constexpr char manager[] = "ArpIp6StatusManager", standbyManager[] = "ArpIp6StatusStandbyManager";
};

}  // namespace Arp
