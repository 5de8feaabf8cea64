// Applies the capacity limit of one interface and address family.
//
// The published status lists the addresses of the counted neighbours, so its size is the count. Learned neighbours that
// are in the table when the limit starts to apply are all counted, even beyond the capacity. Later ones are counted
// only while there is room; the others are passed to NetlinkCodef, which deletes them from the kernel. A message is
// written to syslog when the count reaches the capacity, and when there is room again.
//
// Configured neighbours and requested next hops are neither counted nor deleted. The configuration can exclude IPv6
// link-local neighbours as well.
#pragma once

#include "Arp/capacity/NetlinkCodef.h"

namespace Arp::CacheCapacity {

// Writes messages to syslog, and keeps the counters for the state dump.
struct LogHelper : Kuv::Entity {
  struct Inputs {
    char const* arpOrIpv6;
    IntfId intfId;
    bool operator==(Inputs const&) const = default;
  } const in;
  explicit LogHelper(Inputs inputs) : in(std::move(inputs)) {}
  void logReached(U32 capacity);
  void logNormal(U32 capacity);
  KUV_ATTRIBUTE(U32, reached)  // number of messages
  KUV_ATTRIBUTE(U32, normal)
  KUV_ATTRIBUTE(U32, isStatic)  // rows that aren't counted, by reason
  KUV_ATTRIBUTE(U32, isNexthop)
  KUV_ATTRIBUTE(U32, isLinkLocal)
  KUV_ATTRIBUTE(U32, isAlready)  // rows that were already counted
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
  void handleNexthopDel(Table::ArpEntry const& entry) { handleArpEntryAdd(entry); }  // handled like a new neighbour

 private:
  static inline constinit Pelmo::TraceScope const traceScope{"CacheCapacity", "CacheCapacity::EnforcementSm"};
  void handleCapacity();
  void handleDispatcherState();
  std::int64_t count() const { return in.status->cacheEntry().size(); }
  std::int64_t penultimate_;  // capacity - 1: one more neighbour reaches the capacity
};

}  // namespace Arp::CacheCapacity
