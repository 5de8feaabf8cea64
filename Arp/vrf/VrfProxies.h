// The state machines that answer for other hosts in a VRF (Arp/proxy/).
//
// They are created when the VRF doesn't have to wait for its routes any more. They end with the VRF or its namespace,
// because their sockets are in that namespace. When an object that all VRFs share is replaced, only the state machines
// that use it restart.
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
  KUV_CHILD(ProxyArpSm, proxyArpSm)  // instead of the reactor, if the VRF's routes are mounted anyway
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
