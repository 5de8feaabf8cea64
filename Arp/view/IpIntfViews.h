// The interfaces of one VRF, as its managers, monitors and proxies see them.
//
// The switch keeps the IP configuration and status of all interfaces together, blind to VRFs. A view has those of one
// VRF and no other. It holds the switch's own entities, so who looks through it always reads what is true now; the
// machines in IpIntfViewSms.h decide which interfaces stand in it, and nobody else writes it.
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
