// Collects the inputs of a VRF's proxies.
#include "Arp/vrf/Root.h"

namespace Arp {

namespace {
// A template because the ARP and ND inputs are different types that share these member names. The
// caller adds what differs.
template <class Responder> Responder responder(VrfRoot::Inputs const& in) {  // the part common to all proxies
  Responder responder;
  responder.deviceIntfStatusDir = in.shared.allVrfDir->deviceIntfStatusDir(in.vrf.ns);
  responder.config.source = 93;
  responder.vrfName = in.vrf.vrfName;
  responder.netNsName = in.vrf.ns;
  responder.inputConfigVrf = in.shared.inputRoot->in.proxyInputConfig->vrf(in.vrf.vrfName);
  responder.taskScheduler = in.shared.inputRoot->taskGroup();
  return responder;
}
}  // namespace

// The id selects only the neighbour directory for ND; the ARP part doesn't depend on it.
VrfProxies::Inputs VrfRoot::proxyInputs(U32 id) {
  auto const& vrfName = in.vrf.vrfName;
  auto const& mounts = *in.shared.mounts;
  // Without a FIB of the VRF, the trie of connected routes stands in, so connTrie() must exist
  // then. The empty routeStatus that goes with it makes VrfProxies::start() choose the reactor
  // instead of ProxyArpSm.
  auto const fib = vrfFib() ? vrfFib()->of<Prefix>() : FibOf<Prefix>{connTrie()->trie(), {}, {}};

  auto arp = responder<ProxyArpResponderSm::Inputs>(in);
  arp.view = {.ipConfig = in.shared.ipIntfConfigSm->createArpIpConfig(vrfName),
              .ipStatus = in.shared.ipIntfStatusSm->createArpIpStatus(vrfName),
              .virtualIpStatus = mounts.virtualIpStatus(),
              .masksForVirtualIp = in.shared.vrfMasksForVirtualIp->masksForVirtualIpIs(vrfName),
              .virtualIpAsReceiveRoute = mounts.virtualIpAsReceiveRoute(),
              .trie = fib.trie,
              .routeStatus = fib.routeStatus,
              .forwardingStatus = fib.forwardingStatus};
  auto nd = responder<ResponderInputs<NdFamily>>(in);
  nd.config.isNd = true;
  // In `.arp`, the inner braces form the proxyArp part, which start() hands to ProxyArpSm alone.
  // The FEC mode and the shared memory beside it reach only the reactor.
  return {
      .arp = {{mounts.virtualMacStatus(), std::move(arp)}, in.shared.fecModeStatus, in.shared.shmemEm},
      .nd = {.responder = std::move(nd),
             .own = {in.shared.ip6IntfStatusSm->createArpIp6Status(vrfName), mounts.virtualIp6Status()},
             .kernel = {in.shared.allVrfDir->arpIntfStatusManagerRoot()->neighborDirIs(id), mounts.kniArpIntfStatus()},
             .arpConfig = mounts.arpConfig(),
             .bridgingConfig = mounts.bridgingConfig()}};
}

}  // namespace Arp
