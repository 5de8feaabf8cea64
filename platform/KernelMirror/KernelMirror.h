// The kernel mirror plays the agents that tell a switch of its interfaces, addresses, VRFs, connected routes and kernel
// neighbours: it writes what the kernel knows of them into the entities and tables that the neighbour agent reads.
//
// It serves every VRF of "ip/vrf/status/local" whose namespace exists. Once a second it looks which VRFs have come or
// gone, and whether a namespace's name now means another one, or none. What there is to do then is done in slices: some
// VRFs begin, or a part of one goes, and the loop's other work comes in between.
#pragma once

#include "KernelMirror/VrfMirror.h"
#include "Kovkit/Task.h"

class KernelMirror : public Kuv::StateMachine {
 public:
  explicit KernelMirror(AgentBase::Services const& services, int receiveBuffer = 64 << 20);

 private:
  Mirror::VrfMirror::Inputs wanted(L3::VrfName const& name);
  void look();
  void handleTaskRun();
  void serve(L3::VrfName const& name);
  Mirror::Shared shared_;
  Kuv::Ptr<Ip::AllVrfStatusLocal const> const vrfs_;
  KUV_CHILDREN(L3::VrfName, Mirror::VrfMirror, vrf)
  Kuv::Alarm second_;
  KUV_CHILD(Kovkit::Task, task)
  KOVKIT_BACKLOG(L3::VrfName, toServe)  // VRFs that are not served as they should be
};
