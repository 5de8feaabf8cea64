// Defines the differences between the two neighbour caches of an interface: the ARP cache and the IPv6 neighbour cache.
#pragma once

#include "Arp/capacity/State.h"

namespace Arp::CacheCapacity {

// Passed as a template argument, as to IntfCacheSm, and never needs an object. statuses() returns
// a reference, so that callers add and delete rows in the published collection itself.
struct ArpCache {
  static constexpr AddressFamily af = Kovnet::ipv4();
  static auto& statuses(StatusDir& all) { return all.arpIntfStatus_; }
  static auto capacity(IntfState const& intf) { return intf.arpCacheCapacity(); }
  static constexpr auto capacityChanged = &IntfState::arpCacheCapacityChanged;
  // EnforcementSm keeps only a pointer to the label, which therefore needs static storage.
  static constexpr char label[] = "ARP", name[] = "arp", waitSm[] = "ArpQuarmWaitSm",
                        walkTask[] = "CacheCapacityArpQuarmWalk", interrupterTask[] = "CacheCapacityArpQuarmInterrrupt";
};

// Must offer the same member names as ArpCache. Its capacity and status are separate, so one
// family can be limited without the other.
struct NbrCache {
  static constexpr AddressFamily af = Kovnet::ipv6();
  static auto& statuses(StatusDir& all) { return all.nbrIntfStatus_; }
  static auto capacity(IntfState const& intf) { return intf.nbrCacheCapacity(); }
  static constexpr auto capacityChanged = &IntfState::nbrCacheCapacityChanged;
  static constexpr char label[] = "IPv6", name[] = "nbr", waitSm[] = "NbrQuarmWaitSm",
                        walkTask[] = "CacheCapacityNbrQuarmWalk", interrupterTask[] = "CacheCapacityNbrQuarmInterrupt";
};

}  // namespace Arp::CacheCapacity
