/*
 * Creates a named directory for the next-hop requests of VRFs.
 */
#include "Model/ArpNexthop.h"

namespace Arp {

Ptr<MonitoredNexthop::Input::VrfStatusDir> MonitoredNexthop::Input::vrfStatusDirFactory(String const& name) {
  return Pelmo::make<VrfStatusDir>(name);
}

}  // namespace Arp
