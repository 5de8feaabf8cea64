#include "Arp/vrf/Root.h"

#include <sys/socket.h>

#include <cstring>

namespace Arp {

VrfRoot::VrfRoot(Inputs inputs) : VrfManagers(inputs.vrf), in(std::move(inputs)) {
  TRACE(8, "initializing root for vrf {}", vrf.vrfName);
  connTrieIs({"connTrie", Kovnet::ipv4()});
  connTrieBuilderIs({perVrfMounts->connectedAndUnderRouteStatus(), connTrie()});
  connTrie6Is({"connTrie6", Kovnet::ipv6()});
  connTrieBuilder6Is({perVrfMounts->connectedAndUnderRouteStatus6(), connTrie6()});
  trieContextIs({vrf.vrfName, connTrieBuilder()->outputState(), connTrieBuilder6()->outputState()});
  in.connTrieReadyStatus->triesPerVrfIs(trieContext());
}

void VrfRoot::handleDestruction() {
  TRACE(8, "cleaning up root for vrf {}", vrf.vrfName);
  in.connTrieReadyStatus->triesPerVrfDel(vrf.vrfName);
  if (!shared_.mounts) return;
  // Whoever gets the VRF's id next begins with empty sets.
  shared_.dynamicNeighborsPerVrf->vrfPrefixSetDel(vrf.vrfId);
  shared_.staticNeighborsPerVrf->vrfPrefixSetDel(vrf.vrfId);
  shared_.dynamicLinkLocalsPerVrf->linkLocalsPerVrfDel(vrf.vrfId);
  shared_.staticLinkLocalsPerVrf->linkLocalsPerVrfDel(vrf.vrfId);
}

void VrfRoot::handleReadiness(U32 id, bool mirror) {
  nsIdIs(id);
  auto const fib = shared_.fibReady->vrf(vrf.vrfName);
  if (!fib) return TRACE(8, "vrf {} not yet created", vrf.vrfName);
  if (!shared_.fibReady->shouldWait() || fib->ready()) return doStartFibReadyDependentSms(id);
  if (mirror) return initArpStandbyManager(id);
  TRACE(3, "wait for fib ready for vrf {}", vrf.vrfName);
}

void VrfRoot::doStartFibReadyDependentSms(U32 id) {
  TRACE(8, "in vrf {} with nsId {}", vrf.vrfName, id);
  refreshDispatcherIs({shared_.mounts->arpQuarm()});
  initArpManager(id);
}

void VrfRoot::initArpManager(U32 id) {
  if (trieContext()->v4Ready()) {
    auto inputs = statusManagerInputs<Ipv4>(id);
    inputs.connectedAndUnderRouteStatus = perVrfMounts->connectedAndUnderRouteStatus();
    inputs.ipStatus = shared_.ipIntfStatusSm->createArpIpStatus(vrf.vrfName);
    arpStatusStandbyManagerDel();
    arpStatusManagerIs(std::move(inputs));
  }
  if (trieContext()->v6Ready()) {
    auto inputs = statusManagerInputs<Ipv6>(id);
    inputs.connectedAndUnderRouteStatus = perVrfMounts->connectedAndUnderRouteStatus6();
    inputs.ipStatus = shared_.ip6IntfStatusSm->createArpIp6Status(vrf.vrfName);
    arpIp6StatusStandbyManagerDel();
    arpIp6StatusManagerIs(std::move(inputs));
  }
}

template <class Family> typename StatusManager<Family>::Inputs VrfRoot::statusManagerInputs(U32 id) {
  constexpr bool v4 = Family::af == Kovnet::ipv4();
  if (!netlinkSocket_) openNetlinkSocket();
  auto const& mounts = *shared_.mounts;
  auto const& input = *shared_.inputRoot;
  return {.manager = managerInputs(Family::af, id),
          .active = {.netlinkSocket = netlinkSocket(),
                     .kernelNetlinkCaller = v4 ? shared_.callers->getKernelNetlinkCallerV4(vrf.ns)
                                               : shared_.callers->getKernelNetlinkCallerV6(vrf.ns),
                     .hostInjectConfig = v4 ? mounts.host4InjectConfig() : mounts.host6InjectConfig(),
                     .arpManagerConfig = mounts.arpConfig()->arpManagerConfig(),
                     .refreshDispatcher = refreshDispatcher(),
                     .scheduler = shared_.taskScheduler,
                     .clock = shared_.clock,
                     .inputStatusVrf = mounts.arpInputStatus()->vrf(vrf.vrfName),
                     .inputPerAfVrf = (v4 ? input.inputPerAfIp4() : input.inputPerAfIp6())->vrf(vrf.vrfName),
                     .fibReadyVrf = shared_.fibReady->vrf(vrf.vrfName),
                     .reconcileSm = shared_.reconcileSm,
                     .vrfIdMap = mounts.vrfIdMap(),
                     .arpReviewedVrf = in.arpReviewedVrf},
          .sets = {.dynamicNeighborsPerPrefix = shared_.dynamicNeighborsPerVrf->vrfPrefixSetIs(vrf.vrfId),
                   .staticNeighborsPerPrefix = shared_.staticNeighborsPerVrf->vrfPrefixSetIs(vrf.vrfId),
                   .dynamicLinkLocalsPerIntf = shared_.dynamicLinkLocalsPerVrf->linkLocalsPerVrfIs(vrf.vrfId),
                   .staticLinkLocalsPerIntf = shared_.staticLinkLocalsPerVrf->linkLocalsPerVrfIs(vrf.vrfId)},
          .connectedAndUnderRouteStatus = {},
          .trie = v4 ? connTrie() : connTrie6(),
          .ipStatus = {}};
}

// Not before the managers start: a namespace that is made again under its name has another kernel behind it.
void VrfRoot::openNetlinkSocket() {
  Kovnet::netlinkHandle handle{};
  if (Kovnet::createNetlinkSocket(handle, 0, vrf.ns.c_str(), SOCK_DGRAM, true, 0) < 0)
    throw Kuv::Errno(errno, "createNetlinkSocket in " + vrf.ns);
  netlinkSocket_ = Kovnet::Descriptor(handle.fd);
  TRACE(2, "netlink socket {} for vrf {}", netlinkSocket(), vrf.vrfName);
}

}  // namespace Arp
