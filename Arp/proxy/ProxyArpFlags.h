// Watches the settings for proxy ARP, proxyArpEnabled and localProxyArpEnabled, on all interfaces in a VRF.
#pragma once

#include "Arp/view/IpIntfViews.h"
#include "Kuv/StateMachine.h"

namespace Arp {
using namespace Model;

class ProxyArpFlags : public Kuv::StateMachine {
 protected:
  void follow(Ptr<ArpIpConfig const> const& ipConfig);  // called at the end of the derived constructor
  // Called when the interface is added or removed, or one of its two settings changes.
  virtual void handleProxyArpEnabled(IntfId intfId) = 0;

 private:
  void followIntf(IntfId intfId, Ptr<Ip::IpIntfConfig const> const& config);
};

}  // namespace Arp
