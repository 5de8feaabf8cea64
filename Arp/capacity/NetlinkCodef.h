// Deletes neighbours beyond a capacity from the kernel.
//
// Who finds one too many puts its key here and goes on. A task works the keys off in slices, and asks of each whether
// it is still to go: it may have left the table, be configured or a next hop by now, or its interface be unlimited. A
// neighbour that was deleted waits in the retry queue, and is deleted again ten seconds later if it is still in the
// table; its key leaves both queues when it is gone or begins to count.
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
