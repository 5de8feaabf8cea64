// The capacity rule, for one interface and family.
//
// Learned neighbours of the interface count; their addresses stand in the published status, whose size is the count.
// Neighbours that the table holds when the rule begins all count, also beyond the capacity. Later ones count while
// there is room; the others are handed over to be deleted from the kernel. Syslog is told when the count reaches the
// capacity, and when there is room again.
//
// Configured neighbours, next hops that other agents watch and, if so configured, IPv6 link-local ones neither count
// nor go.
#pragma once

#include "Arp/capacity/NetlinkCodef.h"

namespace Arp::CacheCapacity {

// Tells syslog, and keeps the figures that the dump shows.
struct LogHelper : Kuv::Entity {
  struct Inputs {
    char const* arpOrIpv6;
    IntfId intfId;
    bool operator==(Inputs const&) const = default;
  } const in;
  explicit LogHelper(Inputs inputs) : in(std::move(inputs)) {}
  void logReached(U32 capacity);
  void logNormal(U32 capacity);
  KUV_ATTRIBUTE(U32, reached)  // messages
  KUV_ATTRIBUTE(U32, normal)
  KUV_ATTRIBUTE(U32, isStatic)  // rows that do not count, and why
  KUV_ATTRIBUTE(U32, isNexthop)
  KUV_ATTRIBUTE(U32, isLinkLocal)
  KUV_ATTRIBUTE(U32, isAlready)  // rows that did already
};

class EnforcementSm : public Kuv::StateMachine {
 public:
  struct Inputs {
    Ptr<Status> status;
    Ptr<NexthopHelperBase const> nexthopHelper;
    char const* arpOrIpv6;
    Ptr<NetlinkCodef> netlinkCodef;
    Ptr<DispatcherBase const> dispatcher;
    bool operator==(Inputs const&) const = default;
  } const in;
  explicit EnforcementSm(Inputs inputs);
  KUV_CHILD(LogHelper, logHelper)

  void handleArpEntryAdd(Table::ArpEntry const& entry);
  void handleArpEntryDel(Table::ArpKey const& key);
  void handleNexthopAdd(Table::ArpKey const& key) { handleArpEntryDel(key); }
  void handleNexthopDel(Table::ArpEntry const& entry) { handleArpEntryAdd(entry); }  // judged like a new one

 private:
  static inline constinit Pelmo::TraceScope const traceScope{"CacheCapacity", "CacheCapacity::EnforcementSm"};
  void handleCapacity();
  void handleDispatcherState();
  std::int64_t count() const { return in.status->cacheEntry().size(); }
  std::int64_t penultimate_;  // one more, and the capacity is reached
};

}  // namespace Arp::CacheCapacity
