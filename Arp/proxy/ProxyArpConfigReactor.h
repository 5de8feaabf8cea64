// Runs proxy ARP in a VRF while at least one interface there is configured for it.
//
// Most VRFs have no such interface. Proxy ARP needs the VRF's routes and forwarding entries, which are large tables. So
// they are mounted when the first interface is configured, and released after the last one. A failed mount is retried a
// few seconds later.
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
