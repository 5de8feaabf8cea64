// Feeds the dispatchers of a family from the neighbour table.
//
// New dispatchers are loaded by a walk over the table; one walk serves all that waited when it began. What changes is
// put into a backlog, and an interrupter task works it off between the slices of the walk: so a change costs its writer
// nothing, and one that comes twice is looked at once. A walker is there while its family has a dispatcher.
#pragma once

#include <optional>

#include "Arp/capacity/Dispatcher.h"
#include "Arp/capacity/Family.h"
#include "Kovkit/Task.h"

namespace Arp::CacheCapacity {

// A table walk with an interrupter.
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

// Has a walker for each family that needs one.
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
