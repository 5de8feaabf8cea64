// The few facts that all parts of the agent share.
//
// The agent and the VRF roots give each VRF a directory of its kernel devices here; the kernel settings follow it. The
// rest ties the refresh of neighbours to the restore of the neighbour cache after a restart.
#pragma once

#include "Model/Interface.h"

namespace Arp {
using namespace Model;

struct CommonData : Kuv::Entity {
  KUV_CHILDREN(String, Interface::DeviceVrfIntfStatusDir, kernelVrfIntfStatusDir)  // by VRF name
  KUV_ATTRIBUTE(U32, triggerArpRefresh)  // each increment asks for a refresh of all neighbours
  KUV_ATTRIBUTE(bool, validateArpState)  // the restored state is to be validated
  KUV_ATTRIBUTE(bool, validateArpStateDone)
  KUV_MAP(String, U32, numArpsPendingRestore)  // by restore file; counts modulo 2^32
  U32 numArpsPendingRestoreInc(String const& file, U32 by) {
    numArpsPendingRestoreIs(file, numArpsPendingRestore(file) + by);
    return numArpsPendingRestore(file);
  }
  U32 numArpsPendingRestoreDec(String const& file, U32 by) { return numArpsPendingRestoreInc(file, -by); }
};

}  // namespace Arp
