// The kernel mirror plays the agents that tell a switch of its interfaces, addresses, VRFs, connected routes and kernel
// neighbours: it writes what the kernel knows of them into the entities and tables that the neighbour agent reads.
//
// It serves every VRF of "ip/vrf/status/local" whose namespace exists, the ones that are there from the beginning
// before its constructor returns. Once a second it looks whether a VRF's namespace name now means another namespace, or
// none.
#pragma once

#include "KernelMirror/VrfMirror.h"

class KernelMirror : public Kuv::StateMachine {
 public:
  explicit KernelMirror(AgentBase::Services const& services, int receiveBuffer = 16 << 20);

 private:
  void look();
  void serve(L3::VrfName const& name, Kovnet::NamespaceName const& ns);
  Mirror::Shared shared_;
  Kuv::Ptr<Ip::AllVrfStatusLocal const> const vrfs_;
  KUV_CHILDREN(L3::VrfName, Mirror::VrfMirror, vrf)
  Kuv::Alarm second_;
};
