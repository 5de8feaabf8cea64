// What a VRF runs to answer for other hosts (Arp/proxy/).
//
// It is made when the VRF has its managers, and ends when the VRF or its namespace goes, since its sockets are in
// there. When something that all VRFs share is another one, only who reads that starts anew.
#pragma once

#include "Arp/proxy/ProxyArpConfigReactor.h"
#include "Arp/proxy/ProxyNdSm.h"

namespace Arp {

class VrfProxies : public Kuv::StateMachine {
 public:
  struct Inputs {
    ProxyArpConfigReactor::Inputs arp;
    ProxyNdSm::Inputs nd;
    bool operator==(Inputs const&) const = default;
  } in;
  explicit VrfProxies(Inputs inputs) : in(std::move(inputs)) { start(); }
  void inputsIs(Inputs inputs) {
    in = std::move(inputs);
    start();
  }
  KUV_CHILD(ProxyArpConfigReactor, proxyArpConfigReactor)
  KUV_CHILD(ProxyArpSm, proxyArpSm)  // in its place, where the tables are there anyway
  KUV_CHILD(ProxyNdSm, proxyNdSm)

 private:
  void start() {
    if (in.arp.proxyArp.responder.view.routeStatus) {
      proxyArpSmIs(in.arp.proxyArp);
    } else {
      proxyArpConfigReactorIs(in.arp);
    }
    proxyNdSmIs(in.nd);
  }
};

}  // namespace Arp
