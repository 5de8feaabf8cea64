// Data that several parts of the agent share.
//
// Each VRF registers the directory of its kernel devices here, and ArpKernelIntfSm sets the kernel's neighbour timers
// on these devices. The other members are used to restore saved neighbours after a restart, and to refresh all
// neighbours.
#pragma once

#include "Model/Interface.h"

namespace Arp {
using namespace Model;

struct CommonData : Kuv::Entity {
  KUV_CHILDREN(String, Interface::DeviceVrfIntfStatusDir, kernelVrfIntfStatusDir)  // by VRF name
  KUV_ATTRIBUTE(U32, triggerArpRefresh)  // each increment requests a refresh of all neighbours
  KUV_ATTRIBUTE(bool, validateArpState)  // true while saved neighbours are restored after a hitless reload
  KUV_ATTRIBUTE(bool, validateArpStateDone)
  KUV_MAP(String, U32, numArpsPendingRestore)  // by restore file; counts modulo 2^32
  U32 numArpsPendingRestoreInc(String const& file, U32 by) {
    numArpsPendingRestoreIs(file, numArpsPendingRestore(file) + by);
    return numArpsPendingRestore(file);
  }
  U32 numArpsPendingRestoreDec(String const& file, U32 by) { return numArpsPendingRestoreInc(file, -by); }
};

}  // namespace Arp
