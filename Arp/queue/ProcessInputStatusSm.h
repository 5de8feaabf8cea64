// An interface whose configured neighbours are all to be looked at again.
//
// The manager puts their addresses into the backlog and schedules the task, which hands them back one by one and yields
// when it should. When nothing is left the manager is asked to delete this machine.
#pragma once

#include "Arp/queue/ManagerWrapperBase.h"
#include "Kovkit/Task.h"

namespace Arp {

class ProcessInputStatusSm : public Kuv::StateMachine {
 public:
  struct Inputs {
    ManagerWrapperBase* mgr;
    IntfId intfId;
    Ptr<Kovkit::TaskScheduler> scheduler;
    bool operator==(Inputs const&) const = default;
  } const in;
  explicit ProcessInputStatusSm(Inputs inputs);

  KOVKIT_BACKLOG(IpGenAddr, backlog)
  KUV_CHILD(Kovkit::Task, task)

 private:
  void handleTaskRun();
  void backlogProcessElem(IpGenAddr const& addr);
};

}  // namespace Arp
