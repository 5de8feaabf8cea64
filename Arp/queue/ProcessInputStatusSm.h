// Adds all configured neighbours of one interface to the kernel again, in slices.
//
// The manager puts their addresses on the backlog and schedules the task. The task passes them back to the manager, one
// by one, and the manager adds them. When the backlog is empty, the manager deletes this state machine.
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
