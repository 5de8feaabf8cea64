#include "Arp/vrf/VrfProxies.h"

namespace Arp {

template <class Responder> Responder VrfProxies::responder() const {
  Responder responder;
  responder.deviceIntfStatusDir = in.shared.allVrfDir->deviceIntfStatusDir(in.vrf.ns);
  responder.config.source = 93;
  responder.vrfName = in.vrf.vrfName;
  responder.netNsName = in.vrf.ns;
  responder.inputConfigVrf = in.shared.mounts->proxyInputConfig()->vrf(in.vrf.vrfName);
  responder.taskScheduler = in.shared.inputRoot->taskGroup();
  return responder;
}

void VrfProxies::start() {
  auto const& vrfName = in.vrf.vrfName;
  auto const& shared = in.shared;
  auto const& mounts = *shared.mounts;

  auto arp = responder<ProxyArpResponderSm::Inputs>();
  arp.view = {.ipConfig = shared.ipIntfConfigSm->createArpIpConfig(vrfName),
              .ipStatus = shared.ipIntfStatusSm->createArpIpStatus(vrfName),
              .virtualIpStatus = mounts.virtualIpStatus(),
              .masksForVirtualIp = shared.vrfMasksForVirtualIp->masksForVirtualIpIs(vrfName),
              .virtualIpAsReceiveRoute = mounts.virtualIpAsReceiveRoute(),
              .trie = in.fib.trie,
              .routeStatus = in.fib.routeStatus,
              .forwardingStatus = in.fib.forwardingStatus};
  ProxyArpSm::Inputs proxyArp{mounts.virtualMacStatus(), std::move(arp)};
  if (in.fib.routeStatus) {
    proxyArpSmIs(std::move(proxyArp));
  } else {
    proxyArpConfigReactorIs({std::move(proxyArp), shared.fecModeStatus, shared.shmemEm});
  }

  auto nd = responder<ResponderInputs<NdFamily>>();
  nd.config.isNd = true;
  proxyNdSmIs(
      {.responder = std::move(nd),
       .own = {shared.ip6IntfStatusSm->createArpIp6Status(vrfName), mounts.virtualIp6Status()},
       .kernel = {shared.allVrfDir->arpIntfStatusManagerRoot()->neighborDirIs(in.nsId), mounts.kniArpIntfStatus()},
       .arpConfig = mounts.arpConfig(),
       .bridgingConfig = mounts.bridgingConfig()});
}

}  // namespace Arp
