/*
 * Starts, retries and ends the parts of one VRF. The constructor and inputsIs set up what works
 * without a namespace id. handleReadiness then opens the netlink socket, starts the monitored next
 * hops and, depending on the FIB, goes on to doStartFibReadyDependentSms or the standby managers.
 * An exception caught by startFeature sets an alarm, which runs handleReadiness again with the
 * stored id and mirror_. handleArpEntry passes table changes to those monitors that exist. At the
 * end, features go first, then the managers, then the VRF's entries in shared objects.
 */
#include "Arp/vrf/Root.h"

#include "Arp/view/Toggles.h"

namespace Arp {

// The clock is taken from in, because inputs has already been moved into the base class when
// tryAgain_ is initialized.
VrfRoot::VrfRoot(Inputs inputs) : VrfManagers(std::move(inputs)), tryAgain_(in.shared.clock) {
  TRACE(8, "initializing root for vrf {}", in.vrf.vrfName);
  // Dereferencing the id relies on handleReadiness, which stores it before it starts the first
  // feature that could fail and set this alarm.
  watch(&tryAgain_, &Kuv::Alarm::due, [this] { handleReadiness(*nsId(), mirror_); });
  handleShared();
}

void VrfRoot::inputsIs(Inputs inputs) {
  // This comes first, because handleShared reads the new objects from in.
  VrfManagers::inputsIs(std::move(inputs));
  handleShared();
}

// ---- Start, in this order

// Called when the root is created, and whenever an object that all VRFs share is replaced.
void VrfRoot::handleShared() {
  auto const& shared = in.shared;
  auto const& mounts = *shared.mounts;
  if (toggleArpFibRefactorEnabled()) beginConnectedRoutes();
  // The socket is handed over before it is open. handleReadiness opens it once the namespace has
  // an id.
  arpRefreshIs({.netNs = in.vrf.ns,
                .netlinkSocket = netlinkSocket(),
                .deviceIntfStatusDir = devices(),
                .ipStatus = mounts.ipStatus(),
                .ip6Status = mounts.ip6Status(),
                .arpVirtualSubnets = mounts.virtualSubnetStatus()});
  // The result isn't used. The call is made so that vrfStatusIs runs for a VRF other than the
  // default one.
  mnhVrfStatus();
}

void VrfRoot::beginConnectedRoutes() {
  auto const routes = perVrfMounts->connectedAndUnderRouteStatus();
  auto const routes6 = perVrfMounts->connectedAndUnderRouteStatus6();
  auto const& shared = in.shared;
  auto const vrfId = in.vrf.vrfId;
  // The order follows the dependencies: the builders write into the tries, and the trie context
  // takes the builders' output states. Only then are the shared objects told.
  connTrieIs({"connTrie", Kovnet::ipv4()});
  connTrie6Is({"connTrie6", Kovnet::ipv6()});
  connTrieBuilderIs({routes, connTrie()});
  connTrieBuilder6Is({routes6, connTrie6()});
  trieContextIs({in.vrf.vrfName, connTrieBuilder()->outputState(), connTrieBuilder6()->outputState()});
  shared.connTrieReadyStatus->triesPerVrfIs(trieContext());
  shared.attachedRouteManager->routeStatusPerVrfIs(vrfId, routes);
  shared.attachedRouteIp6Manager->routeStatusPerVrfIs(vrfId, routes6);
  shared.attachedRouteManager->vrfTrieSetIs(vrfId, connTrie());  // last, because it makes the VRF known there
  shared.attachedRouteIp6Manager->vrfTrieSetIs(vrfId, connTrie6());
}

Ptr<MonitoredNexthop::Status> VrfRoot::mnhVrfStatus() const {
  auto const& mounts = *in.shared.mounts;
  // The default VRF has a status object of its own. The others are kept by name, not by id, in one
  // directory.
  if (in.vrf.vrfId == VrfId(0)) return mounts.monitoredNexthopStatus();
  return mounts.monitoredNexthopVrfStatus()->vrfStatusIs(in.vrf.vrfName);
}

void VrfRoot::handleReadiness(U32 id, bool mirror) {
  nsIdIs(id);
  // Once true, this stays true, so a later call with false can still create the standby managers.
  mirror_ |= mirror;
  // The socket is opened first, because startCapacity returns without effect while the descriptor
  // is negative.
  startFeature("netlink socket", [&] { netlinkSocket()->open(in.vrf.ns); });
  startFeature("monitored next hops", [&] {
    // monitoredNexthopSmIs may replace the state machine together with its ribNexthopSm. So the
    // old watch is dropped before the call and set again on the object that belongs to the result.
    if (monitoredNexthopSm()) unwatch(monitoredNexthopSm()->ribNexthopSm());
    watch(monitoredNexthopSmIs(monitoredNexthopInputs())->ribNexthopSm(),
          &MonitoredNexthopAgent::RibNexthopSm::reviewedOnceChanged, &VrfRoot::startCapacity);
  });
  // The review may already be complete, for instance when this function runs again. No change
  // would be reported then, so the watch alone isn't enough.
  startCapacity();

  auto const fib = in.shared.fibReady->vrf(in.vrf.vrfName);
  if (!fib) return TRACE(8, "vrf {} not yet created", in.vrf.vrfName);
  // If shouldWait() is true and the FIB isn't ready, a root with mirror_ set gets the standby
  // managers, and one without it just waits. In both cases the socket and the next hops have been
  // started above.
  if (!in.shared.fibReady->shouldWait() || fib->ready()) return doStartFibReadyDependentSms(id);
  if (mirror_) return startFeature("standby managers", [&] { initArpStandbyManager(id); });
  TRACE(3, "wait for fib ready for vrf {}", in.vrf.vrfName);
}

// The capacity limits don't count next hops. So they start only when the next hops that the routing agent requests are
// known. By then the namespace may be gone.
void VrfRoot::startCapacity() {
  if (!monitoredNexthopSm() || !monitoredNexthopSm()->ribNexthopSm()->reviewedOnce()) return;
  if (netlinkSocket()->fd() < 0) return;
  startFeature("cache capacity", [&] {
    in.shared.cacheCapacitySm->handleVrfAdd(in.vrf.vrfId, {netlinkSocket(), devices(), mnhVrfStatus()});
  });
}

MonitoredNexthopAgent::MonitoredNexthopSm::Inputs VrfRoot::monitoredNexthopInputs() {
  // These names are bound by position, so the order of the fields in the VRF's struct matters
  // here.
  auto const& [vrfName, ns, vrfId] = in.vrf;
  auto const& shared = in.shared;
  auto const& mounts = *shared.mounts;
  return {.vrfName = vrfName,
          .vrfId = vrfId,
          .nhStatus = mnhVrfStatus(),
          .inputPerAfVrfIp4 = shared.inputRoot->inputPerAfIp4()->vrf(vrfName),
          .inputPerAfVrfIp6 = shared.inputRoot->inputPerAfIp6()->vrf(vrfName),
          .arpQuarm = mounts.arpQuarm(),
          .deviceIntfStatusDir = devices(),
          .netlinkSocket = netlinkSocket(),
          .callerV4 = shared.callers->getKernelNetlinkCallerV4(ns),
          .callerV6 = shared.callers->getKernelNetlinkCallerV6(ns),
          .arpRefresh = arpRefresh(),
          .timerWheel = shared.timerWheel,
          .nhRibInput = shared.ribInputVrfDir->vrfStatusIs(vrfName),
          .ribNextHopRequest = mounts.ribNextHopRequest(),
          .ribNextHopResponseSet = mounts.ribNextHopResponse()->vrfIs(vrfName)};
}

void VrfRoot::doStartFibReadyDependentSms(U32 id) {
  TRACE(8, "in vrf {} with nsId {}", in.vrf.vrfName, id);
  auto const& mounts = *in.shared.mounts;
  // The dispatcher is set up before the ARP monitor, which receives it as an input.
  refreshDispatcherIs({mounts.arpQuarm()});
  startFeature("ARP monitor", [&] {
    arpMonitorSmIs({.netNs = in.vrf.ns,
                    .vrfName = in.vrf.vrfName,
                    .vrfId = in.vrf.vrfId,
                    .arpConfig = mounts.arpConfig(),
                    .routerAdvtStatus = in.shared.ip6IntfStatusSm->createArpRAStatus(in.vrf.vrfName),
                    .ipStatus = mounts.ipStatus(),
                    .ip6Status = mounts.ip6Status(),
                    .arpCommonData = in.shared.arpCommonData,
                    .timerWheel = in.shared.timerWheel,
                    .arpInputStatusVrf = in.shared.inputRoot->in.arpInputStatus->vrf(in.vrf.vrfName),
                    .arpRefreshRateLimit = in.shared.arpRefreshRateLimit,
                    .refreshDispatcher = refreshDispatcher(),
                    .arpRefresh = arpRefresh(),
                    .neighborDel = neighborDel()});
  });
  startFeature("MAC monitor", [&] {
    monitorMacSmIs({.vrfName = in.vrf.vrfName,
                    .vrfId = in.vrf.vrfId,
                    .arpConfig = mounts.arpConfig(),
                    .bridgingStatus = mounts.bridgingStatus(),
                    .allIntfStatusDir = mounts.intfStatusAll(),
                    .clock = in.shared.clock,
                    .arpQuarm = mounts.arpQuarm(),
                    .neighborDel = neighborDel()});
  });
  initArpManager(id);
  // With the toggle on, vrfFib isn't required, because beginConnectedRoutes has built the tries
  // instead.
  if (!toggleArpFibRefactorEnabled() && !vrfFib()) return;  // the retry starts the rest, too
  startFeature("proxies", [&] { proxiesIs(proxyInputs(id)); });
  // A monitor is null here if its start threw an exception above. The state machine below takes
  // both as inputs.
  if (!arpMonitorSm() || !monitorMacSm()) return;  // the retry starts the rest, too
  arpReviewedEntriesSmIs({.vrf = this,
                          .arpReviewedVrf = in.shared.arpReviewedStatus->vrfIs(in.vrf.vrfId),
                          .waits = toggleArpFibRefactorEnabled(),
                          .arpQuarm = mounts.arpQuarm(),
                          .clock = in.shared.clock,
                          .arpMonitorSm = arpMonitorSm(),
                          .monitorMacSm = monitorMacSm()});
}

KernelNeighborDel VrfRoot::neighborDel() {
  auto& callers = *in.shared.callers;
  return {.netlinkSocket = netlinkSocket(),
          .kernelNetlinkCallerV4 = callers.getKernelNetlinkCallerV4(in.vrf.ns),
          .kernelNetlinkCallerV6 = callers.getKernelNetlinkCallerV6(in.vrf.ns),
          .deviceIntfStatusDir = devices()};
}

void VrfRoot::handleFailure(char const* name, std::exception const& failure) {
  TRACE(0, "vrf {}: {} cannot start: {}", in.vrf.vrfName, name, failure.what());
  // An alarm that is already set isn't moved, so several failures in one pass share one retry, and
  // later ones can't postpone it.
  if (tryAgain_.timeMin() == Kuv::never) tryAgain_.timeMinIs(Kuv::System::currentTime() + untilTriedAgain);
}

// ---- Changes of the VRF's neighbours

void VrfRoot::handleArpEntry(Table::ArpKey const& key) {
  Table::ArpEntry entry;
  // The row is read again, so what counts is its present state and not the kind of change that led
  // here.
  auto const found = in.shared.mounts->arpQuarm()->of(key.addr.af()).find(key, entry);
  // An unreadable row is neither present nor absent. Treating it as removed would make the
  // monitors drop a neighbour that may still exist.
  if (found == Quarm::Found::unreadable) return;
  bool const isAdd = found == Quarm::Found::yes;
  if (monitoredNexthopSm()) monitoredNexthopSm()->handleArpOrNeighEntry(key, isAdd);
  if (isAdd) return handleArpGenEntryAdd(entry);
  if (arpMonitorSm()) arpMonitorSm()->handleArpGenEntryDel(key);
  if (monitorMacSm()) monitorMacSm()->handleArpGenEntryDel(key);
}

// Informs just the two monitors. The next-hop state machine is told by handleArpEntry, for
// additions and removals alike.
void VrfRoot::handleArpGenEntryAdd(Table::ArpEntry const& entry) {
  if (arpMonitorSm()) arpMonitorSm()->handleArpGenEntryAdd(entry);
  if (monitorMacSm()) monitorMacSm()->handleArpGenEntryAdd(entry);
}

// ---- End, in this order

void VrfRoot::handleNamespaceGone() {
  TRACE(8, "wait for nsIdMap to be ready for vrf {} ns {}", in.vrf.vrfName, in.vrf.ns);
  // A pending retry would start features again with the id that the namespace has just lost.
  tryAgain_.timeMinIs(Kuv::never);
  proxiesDel();
  // The capacity limits were given the socket, so they end before it is closed. The negative
  // descriptor then keeps startCapacity from adding them again if the next-hop review completes
  // later.
  in.shared.cacheCapacitySm->handleVrfDel(in.vrf.vrfId);
  netlinkSocket()->close();
}

// The VRF's neighbours are removed from the neighbour table next. Running features would react to that: they would
// update counts, and request next hops again.
void VrfRoot::handleLeaving() {
  // The managers aren't ended here, because VrfFollower::withdrawIfDead still removes the VRF's
  // rows through them.
  endFeatures();
  netlinkSocket()->close();
}

// Runs in handleLeaving and again in handleDestruction, so each step must accept that its part has
// already ended. arpReviewedEntriesSm goes before the two monitors that it holds as inputs.
void VrfRoot::endFeatures() {
  in.shared.cacheCapacitySm->handleVrfDel(in.vrf.vrfId);
  proxiesDel();
  monitoredNexthopSmDel();
  arpReviewedEntriesSmDel();
  monitorMacSmDel();
  arpMonitorSmDel();
}

void VrfRoot::handleDestruction() {
  TRACE(8, "cleaning up root for vrf {}", in.vrf.vrfName);
  endFeatures();
  endManagers();
  in.shared.vrfMasksForVirtualIp->release(in.vrf.vrfName);
  in.shared.connTrieReadyStatus->triesPerVrfDel(in.vrf.vrfName);
  auto const vrfId = in.vrf.vrfId;
  // This reverses the order of beginConnectedRoutes: the trie set, which makes the VRF known to
  // the manager, goes before the routes. The calls are also made if the toggle was off and nothing
  // was registered.
  in.shared.attachedRouteManager->vrfTrieSetDel(vrfId);
  in.shared.attachedRouteManager->routeStatusPerVrfDel(vrfId);
  in.shared.attachedRouteIp6Manager->vrfTrieSetDel(vrfId);
  in.shared.attachedRouteIp6Manager->routeStatusPerVrfDel(vrfId);
  in.shared.vrfFibs->vrfFibDel(vrfId);
  netlinkSocket()->close();
  // The next VRF with this id starts with empty sets.
  in.shared.dynamicNeighborsPerVrf->vrfPrefixSetDel(vrfId);
  in.shared.staticNeighborsPerVrf->vrfPrefixSetDel(vrfId);
  in.shared.dynamicLinkLocalsPerVrf->linkLocalsPerVrfDel(vrfId);
  in.shared.staticLinkLocalsPerVrf->linkLocalsPerVrfDel(vrfId);
  // If the flags stayed set, a new VRF with this id would count as reviewed before its own review.
  for (auto const af : {Kovnet::ipv4(), Kovnet::ipv6()})
    in.shared.arpReviewedStatus->vrfIs(vrfId)->reviewedIs(af, false);
  VrfManagers::handleDestruction();
}

}  // namespace Arp
