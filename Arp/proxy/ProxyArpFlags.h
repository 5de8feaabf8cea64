// Follows the two settings that make an interface answer for others: proxyArpEnabled and localProxyArpEnabled, of every
// interface of a VRF.
#pragma once

#include "Arp/view/IpIntfViews.h"
#include "Kuv/StateMachine.h"

namespace Arp {
using namespace Model;

class ProxyArpFlags : public Kuv::StateMachine {
 protected:
  void follow(Ptr<ArpIpConfig const> const& ipConfig);  // the last thing in the derived constructor
  // Its settings have changed, or it has come or gone.
  virtual void handleProxyArpEnabled(IntfId intfId) = 0;

 private:
  void followIntf(IntfId intfId, Ptr<Ip::IpIntfConfig const> const& config);
};

}  // namespace Arp
