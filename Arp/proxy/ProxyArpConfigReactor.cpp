#include "Arp/proxy/ProxyArpConfigReactor.h"

namespace Arp {

ProxyArpConfigReactor::ProxyArpConfigReactor(Inputs inputs)
    : in(std::move(inputs)), tryAgain_(Kuv::activityManager().clock()) {
  watch(&tryAgain_, &Kuv::Alarm::due, &ProxyArpConfigReactor::handleIntfUpdate);
  follow(in.proxyArp.responder.view.ipConfig);
}

void ProxyArpConfigReactor::handleProxyArpEnabled(IntfId intfId) {
  auto const config = in.proxyArp.responder.view.ipConfig->ipIntfConfig(intfId);
  config && config->proxyArpEnabled() ? proxyArpIntfIs(intfId) : void(proxyArpIntfDel(intfId));
  config && config->localProxyArpEnabled() ? localProxyArpIntfIs(intfId) : void(localProxyArpIntfDel(intfId));
  handleIntfUpdate();
}

void ProxyArpConfigReactor::handleIntfUpdate() {
  proxyArpIntf().empty() && localProxyArpIntf().empty() ? doDisable() : doEnable();
}

// Reads the FEC mode only here. If it changes later, the mounted tables stay.
void ProxyArpConfigReactor::doEnable() {
  if (proxyArpSm()) return;
  auto inputs = in.proxyArp;
  auto const& vrfName = inputs.responder.vrfName;
  routeStatusMounts_ = RouteStatusMounts::makePerVrfMounts(in.shmemEm, vrfName);
  auto const fecMode = in.fecModeStatus->fecMode();
  if (fecMode == 1) forwardingStatusMounts_ = ForwardingStatusMounts::makePerVrfMounts(in.shmemEm, vrfName);
  if (fecMode == 2) forwardingStatusMounts_ = ForwardingStatusMounts::makeUnifiedMounts(in.shmemEm);
  inputs.responder.view.routeStatus = routeStatusMounts_->routeStatus();
  if (forwardingStatusMounts_) inputs.responder.view.forwardingStatus = forwardingStatusMounts_->forwardingStatus();
  if (inputs.responder.view.routeStatus && (!forwardingStatusMounts_ || inputs.responder.view.forwardingStatus)) {
    proxyArpSmIs(std::move(inputs));
    return;
  }
  TRACE(0, "vrf {}: proxy ARP cannot start: its tables cannot be mounted", vrfName);
  tryAgain_.timeMinIs(Kuv::System::currentTime() + untilTriedAgain);
}

void ProxyArpConfigReactor::doDisable() {
  tryAgain_.timeMinIs(Kuv::never);
  proxyArpSmDel();
  routeStatusMounts_.reset();
  forwardingStatusMounts_.reset();
}

}  // namespace Arp
