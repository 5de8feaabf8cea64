// The interfaces of one VRF, for its managers, monitors and proxies.
//
// The switch keeps the IP configuration and status of all interfaces together, regardless of their VRFs. A view
// contains the interfaces of one VRF only. It refers to the switch's own entities, so its users always read the current
// state. Only the state machines in IpIntfViewSms.h add interfaces to a view and remove them.
#pragma once

#include "Model/ArpConfig.h"
#include "Model/Ip.h"

namespace Arp {

struct ArpIpConfig : Kuv::Entity {
  KUV_KEY(L3::VrfName, vrfName)
  KUV_MAP(Kovnet::IntfId, Kuv::Ptr<Ip::IpIntfConfig const>, ipIntfConfig, ->intfId())
};
struct ArpIpStatus : Kuv::Entity {
  KUV_KEY(L3::VrfName, vrfName)
  KUV_MAP(Kovnet::IntfId, Kuv::Ptr<Ip::IpIntfStatus const>, ipIntfStatus, ->intfId())
};
struct ArpIp6Status : Kuv::Entity {
  KUV_KEY(L3::VrfName, vrfName)
  KUV_MAP(Kovnet::IntfId, Kuv::Ptr<Ip6::IntfStatus const>, ip6IntfStatus, ->intfId())
};
struct ArpRouterAdvtStatus : Kuv::Entity {
  KUV_KEY(L3::VrfName, vrfName)
  KUV_MAP(Kovnet::IntfId, Kuv::Ptr<RouterAdvt::IntfStatus const>, intfStatus, ->intfId())
};

}  // namespace Arp
