// Publishes the kernel's interfaces, addresses, connected routes and neighbours, and the ids of VRFs, in the entities
// and tables that the neighbour agent reads. On a switch, other agents do this.
//
// It serves each VRF in "ip/vrf/status/local" whose namespace exists. Once a second, it checks whether VRFs were added
// or removed, and whether a namespace was deleted or replaced by another one with the same name. The affected VRFs are
// then added and removed in slices, so that the event loop can do other work in between.
#pragma once

#include "KernelMirror/VrfMirror.h"
#include "Kovkit/Task.h"

class KernelMirror : public Kuv::StateMachine {
 public:
  explicit KernelMirror(AgentBase::Services const& services, int receiveBuffer = 64 << 20);

 private:
  Mirror::VrfMirror::Inputs inputsFor(L3::VrfName const& name);
  void checkVrfs();
  void handleTaskRun();
  void serve(L3::VrfName const& name);
  Mirror::Shared shared_;
  Kuv::Ptr<Ip::AllVrfStatusLocal const> const vrfs_;
  KUV_CHILDREN(L3::VrfName, Mirror::VrfMirror, vrf)
  Kuv::Alarm nextCheck_;
  KUV_CHILD(Kovkit::Task, task)
  KOVKIT_BACKLOG(L3::VrfName, toServe)  // VRFs to be added, replaced or removed
};
