/*
 * Turns configured capacities into interface records in All, places each record under the VRF of
 * its interface, and starts or stops the machinery that applies the limits. Control mostly travels
 * through All: the capacity handlers create records and set the runnable flag, the flag brings up
 * the watchers of interface status, and these create VRF records. ConfigSm watches for those and
 * pairs each with the context of the same VRF. Cleanup takes the same route backwards, so the
 * order of steps in the handlers matters.
 */
#include "Arp/capacity/ConfigSm.h"

namespace Arp::CacheCapacity {

// ---- Capacities

ArpIntfConfigSm::ArpIntfConfigSm(Inputs inputs) : in(std::move(inputs)) {
  watch(in.arpIntfConfig, &ArpIntfConfig::arpCacheCapacityChanged, &ArpIntfConfigSm::handleCapacities);
  watch(in.arpIntfConfig, &ArpIntfConfig::nbrCacheCapacityChanged, &ArpIntfConfigSm::handleCapacities);
  handleCapacities();
}

void ArpIntfConfigSm::handleCapacities() {
  auto const arp = in.arpIntfConfig->arpCacheCapacity(), nbr = in.arpIntfConfig->nbrCacheCapacity();
  TRACE(8, "for {} arp cache capacity is {}", in.intfId, arp);
  TRACE(8, "for {} nbr cache capacity is {}", in.intfId, nbr);
  // Tests whether a capacity is present, not its value, so a configured capacity of 0 is still a
  // limit. With only one family limited, the record stays and the other family's capacity is
  // stored as absent.
  if (!arp && !nbr) {
    TRACE(9, "unlimited capacities on {}", in.intfId);
    return cleanupIntfState();
  }
  auto const state = in.all->intfStateIs(in.intfId);
  state->arpCacheCapacityIs(arp);
  state->nbrCacheCapacityIs(nbr);
  // Set last, so that the machines started by the first limited interface find its capacities
  // already stored.
  in.all->runnableIs(true);
}

void ArpIntfConfigSm::cleanupIntfState() {
  in.all->intfStateDel(in.intfId);
  // All interfaces share this flag, so it drops only when the last limited one is gone.
  if (in.all->intfState().empty()) in.all->runnableIs(false);
}

// ---- The VRF of an interface

L3IntfStatusSm::L3IntfStatusSm(Inputs inputs) : in(std::move(inputs)) {
  watch(in.l3IntfStatus, &L3::Intf::Status::vrfIdChanged, &L3IntfStatusSm::handleVrf);
  handleVrf();
}

// Removes the interface from its old VRF before adding it to the new one, because both VRFs publish its status under
// the same key.
void L3IntfStatusSm::handleVrf() {
  cleanupVrfState();
  auto const vrfId = in.l3IntfStatus->vrfId();
  TRACE(8, "for {} with vrfId {}", in.intfState->intfId(), vrfId);
  auto const vrfState = in.all->vrfStateIs(vrfId);
  // The link back to the VRF lets cleanupVrfState find the old one after the status already shows
  // the new one.
  in.intfState->vrfState = vrfState.get();
  vrfState->intfStateIs(in.intfState);
}

void L3IntfStatusSm::cleanupVrfState() {
  if (!in.intfState->vrfState) return;
  // Clearing the link first makes a repeated call return at the check above. The local Ptr keeps
  // the object usable until the end, even when All drops it below.
  Ptr<VrfState> const vrfState(std::exchange(in.intfState->vrfState, nullptr));
  vrfState->intfStateDel(in.intfState->intfId());
  if (vrfState->needed()) return;
  TRACE(9, "removing vrf for vrfId {}", vrfState->vrfId());
  in.all->vrfStateDel(vrfState->vrfId());
}

L3IntfStatusDirSm::L3IntfStatusDirSm(Inputs inputs) : in(std::move(inputs)) {
  watch(in.l3IntfStatusDir, &L3::Intf::StatusDir::intfStatusChanged, &L3IntfStatusDirSm::handleIntf);
  // Either the status or the limit can appear or vanish last, so both collections lead to the same
  // handler.
  watch(in.all, &All::intfStateChanged, &L3IntfStatusDirSm::handleIntf);
  for (auto const& [intfId, state] : in.all->intfState()) handleIntf(intfId);
}

void L3IntfStatusDirSm::handleIntf(IntfId const& intfId) {
  auto const status = in.l3IntfStatusDir->intfStatus(intfId);
  auto const state = in.all->intfState(intfId);
  TRACE(8, "for {}", intfId);
  if (status && state) {
    l3IntfStatusSmIs(intfId, {state, status, in.all});
  } else {
    // The child's handleDestruction takes the interface out of its VRF.
    l3IntfStatusSmDel(intfId);
  }
}

// ---- The whole configuration

ConfigSm::ConfigSm(Inputs inputs) : in(std::move(inputs)) {
  TRACE(8, "");
  taskGroupIs({"CacheCapacity", 3, 2, Kovkit::TaskSchedulerRoot::findOrCreateScheduler()});
  netlinkHelper_.put(in.helperFactory->createNetlinkHelper());
  // EnforcementSm uses the number of published addresses as its count, so rows that are already
  // there must go before any limit starts.
  in.statusDir->arpIntfStatusDelAll();
  in.statusDir->nbrIntfStatusDelAll();
  watch(in.arpConfig, &Config::arpIntfConfigChanged, &ConfigSm::handleIntfConfig);
  watch(in.all, &All::runnableChanged, &ConfigSm::handleRunnable);
  watch(in.all, &All::vrfStateChanged, &ConfigSm::handleVrf);
  watch(in.all, &All::vrfCtxChanged, &ConfigSm::handleVrf);
  // Comes after the watches on All, because an existing limit can set runnable and create VRF
  // records right here, and the constructor doesn't call those handlers itself.
  for (auto const& [name, config] : in.arpConfig->arpIntfConfig()) handleIntfConfig(name);
}

void ConfigSm::handleIntfConfig(String const& name) {
  TRACE(8, "for {}", name);
  IntfId const intfId(name);
  if (intfId == IntfId()) return TRACE(1, "{} is no interface: its capacities are ignored", name);
  if (auto const config = in.arpConfig->arpIntfConfig(name)) {
    arpIntfConfigSmIs(intfId, {intfId, config, in.all});
  } else {
    arpIntfConfigSmDel(intfId);
  }
}

void ConfigSm::handleRunnable() {
  TRACE(8, "runnable is {}", in.all->runnable());
  if (in.all->runnable()) {
    // The codef must exist before the status watchers, whose VRF records lead to handleVrf, which
    // hands netlinkCodef() on. Teardown runs in reverse: the VRFs let go of the codef before it is
    // deleted.
    netlinkCodefIs({in.all, in.arpQuarm, taskGroup(), netlinkHelper()});
    quarmWaitConfigSmIs({taskGroup(), in.all->arpDispatcher(), in.all->nbrDispatcher(), in.arpQuarm});
    l3IntfStatusDirSmIs({in.l3IntfStatusDir, in.all});
  } else {
    l3IntfStatusDirSmDel();
    quarmWaitConfigSmDel();
    netlinkCodefDel();
  }
}

void ConfigSm::handleVrf(VrfId vrfId) {
  auto const state = in.all->vrfState(vrfId);
  auto const ctx = in.all->vrfCtx(vrfId);
  // If a limit is configured before handleVrfAdd, the record exists without a context and nothing
  // runs until the context arrives. Losing either one ends the enforcement in this VRF.
  if (state && ctx) {
    configVrfSmIs(vrfId, {{vrfId, in.arpQuarm, in.statusDir, in.all, netlinkCodef()}, state, ctx, in.helperFactory});
  } else {
    configVrfSmDel(vrfId);
  }
}

}  // namespace Arp::CacheCapacity
