// Reads the neighbour table for the dispatchers of one address family.
//
// New dispatchers get the existing neighbours from a walk over the table. One walk serves all dispatchers that are
// pending when it starts. Changed rows are put into a backlog, which another task, the interrupter, processes between
// the slices of the walk. So a change doesn't delay the manager that writes it, and several changes of a row are
// handled only once. A walker exists while its address family has a dispatcher.
#pragma once

#include <optional>

#include "Arp/capacity/Dispatcher.h"
#include "Arp/capacity/Family.h"
#include "Kovkit/Task.h"

namespace Arp::CacheCapacity {

// A walk over the table, with an interrupter task for the changes.
class WaitSmBase : public Kovkit::WalkSmBase {
 public:
  WaitSmBase(Ptr<Kovkit::TaskScheduler> const& scheduler, char const* walkTask, char const* interrupterTask);
  KUV_CHILD(Kovkit::Task, interrupterTask)

 protected:
  virtual void processInterrupterBacklog() = 0;
};

template <class Cache> class AfArpQuarmWaitSmBase : public WaitSmBase {
 public:
  struct Inputs {
    Ptr<Kovkit::TaskScheduler> scheduler;
    Ptr<DispatcherByAddressFamily> dispatcherByAf;
    Ptr<Table::Status const> arpQuarm;
    bool operator==(Inputs const&) const = default;
  } const in;
  explicit AfArpQuarmWaitSmBase(Inputs inputs);
  KOVKIT_BACKLOG(Table::ArpKey, interrupterBacklog)

 private:
  static inline constinit Pelmo::TraceScope const traceScope{"CacheCapacity", Cache::waitSm};
  void handleDestruction() override { abortWalk(); }
  void handleDispatcherByIntf(DispatcherKeyByIntf const& key);
  void addToInterruptBacklog(Table::ArpKey const& key);
  void processInterrupterBacklog() override;
  void processElemFromInterrupterBacklog(Table::ArpKey const& key);
  void handleArpEntryAddOrModify(Table::ArpEntry const& entry);
  void handleArpKeyDelete(Table::ArpKey const& key);

  bool untilNoMoreWork() const override { return true; }
  bool walkStartedNotification() override;
  Kovkit::WalkRet walk() override;
  void walkFinishedNotification() override;
  void traceEvent(TraceEvent) override {}

  DispatcherCache pending_, loading_;
  std::optional<Table::ArpKey> walkerBookmark_;
};
using ArpQuarmWaitSm = AfArpQuarmWaitSmBase<ArpCache>;
using NbrQuarmWaitSm = AfArpQuarmWaitSmBase<NbrCache>;

// Runs a walker for each address family that has dispatchers.
class QuarmWaitConfigSm : public Kuv::StateMachine {
 public:
  struct Inputs {
    Ptr<Kovkit::TaskScheduler> taskScheduler;
    Ptr<DispatcherByAddressFamily> arpDispatcherByAf, nbrDispatcherByAf;
    Ptr<Table::Status const> arpQuarm;
    bool operator==(Inputs const&) const = default;
  } const in;
  explicit QuarmWaitConfigSm(Inputs inputs);
  KUV_CHILD(ArpQuarmWaitSm, arpQuarmWaitSm)
  KUV_CHILD(NbrQuarmWaitSm, nbrQuarmWaitSm)

 private:
  template <class Walker> void follow(Kuv::Child<Walker>& walker, Ptr<DispatcherByAddressFamily> const& dispatchers);
};

}  // namespace Arp::CacheCapacity
