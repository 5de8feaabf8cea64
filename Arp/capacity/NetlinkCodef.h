// Deletes neighbours beyond a capacity from the kernel.
//
// EnforcementSm adds them to a backlog, which a task processes in slices. The task skips a neighbour that doesn't have
// to be deleted any more: it may have left the neighbour table, it may be configured or a next hop by now, or its
// interface may no longer have a limit. Deleted neighbours wait in the retry queue. At most ten seconds later, those
// that are still in the neighbour table are deleted again. A neighbour leaves both queues when it is removed from the
// table, or when it is counted.
#pragma once

#include "Arp/capacity/Helpers.h"
#include "Kovkit/Task.h"

namespace Arp::CacheCapacity {

class NetlinkCodef;

class NetlinkRetrySm : public Kuv::StateMachine {
 public:
  struct Inputs {
    Ptr<Kovkit::TaskScheduler> taskScheduler;
    NetlinkCodef* netlinkCodef;
    bool operator==(Inputs const&) const = default;
  } const in;
  explicit NetlinkRetrySm(Inputs inputs);
  void backlogAdd(Table::ArpKey const& key);
  KUV_ATTRIBUTE(Kuv::Seconds, interval, 10)
  KOVKIT_BACKLOG(Table::ArpKey, backlog)
  KUV_CHILD(Kovkit::TimerTask, task)

 private:
  static inline constinit Pelmo::TraceScope const traceScope{"CacheCapacity", "CacheCapacity::NetlinkRetrySm"};
  void handleTaskRun();
};

class NetlinkCodef : public Kuv::StateMachine {
 public:
  struct Inputs {
    Ptr<All const> all;
    Ptr<Table::Status const> arpQuarm;
    Ptr<Kovkit::TaskScheduler> taskScheduler;
    Ptr<NetlinkHelperBase> netlinkHelper;
    bool operator==(Inputs const&) const = default;
  } const in;
  explicit NetlinkCodef(Inputs inputs);
  void backlogAdd(Table::ArpKey const& key);
  void backlogRem(Table::ArpKey const& key);
  KOVKIT_BACKLOG(Table::ArpKey, backlog)
  KUV_CHILD(NetlinkRetrySm, netlinkRetrySm)
  KUV_CHILD(Kovkit::Task, backlogTask)

 private:
  static inline constinit Pelmo::TraceScope const traceScope{"CacheCapacity", "CacheCapacity::NetlinkCodef"};
  void backlogProcessElem(Table::ArpKey const& key);
  char const* whyIgnored(Table::ArpKey const& key) const;
};

}  // namespace Arp::CacheCapacity
