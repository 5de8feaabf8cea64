// Runs a VRF's proxy ARP only while one of its interfaces is configured for it.
//
// Most VRFs have none. The forwarding tables that proxy ARP judges by are large and many, so they are mounted with the
// first such interface and given back after the last one. What cannot be mounted is tried again a little later.
#pragma once

#include "Arp/proxy/ProxyArpSm.h"
#include "Arp/view/VrfMounts.h"

namespace Arp {

class ProxyArpConfigReactor : public ProxyArpFlags {
 public:
  struct Inputs {
    ProxyArpSm::Inputs proxyArp;  // without the tables that are mounted here
    Ptr<Quarm::Fib::FecModeStatus const> fecModeStatus;
    Ptr<KuvSharedMem::EntityManager> shmemEm;
    bool operator==(Inputs const&) const = default;
  } const in;
  explicit ProxyArpConfigReactor(Inputs inputs);

  KUV_SET(IntfId, proxyArpIntf)
  KUV_SET(IntfId, localProxyArpIntf)
  KUV_CHILD(ProxyArpSm, proxyArpSm)

 private:
  void handleProxyArpEnabled(IntfId intfId) override;
  void handleIntfUpdate();
  void doEnable();
  void doDisable();
  void handleDestruction() override { doDisable(); }

  Ptr<RouteStatusMounts> routeStatusMounts_;
  Ptr<ForwardingStatusMounts> forwardingStatusMounts_;
  Kuv::Alarm tryAgain_;
};

}  // namespace Arp
