/*
 * Sorts interfaces into views per VRF. A change in the switch's collection reaches handleIntf(),
 * which keeps one IntfSm for each interface; this calls back sortIntf() whenever the interface's
 * VRF may have changed. sortIntf() compares the VRF found now with the one recorded in intfIdVrf,
 * and updates both the record and the views. Dropping a VRF uses the same path: drop() marks it,
 * and the sortIntf() call that takes out the last interface completes the deletion.
 */
#include "Arp/view/IpIntfViewSms.h"

#include "Brisktrace/Trace.h"

namespace Arp {
namespace {
template <class T> Pelmo::TraceScope const viewScope("Arp", T::machine);
template <class T> Pelmo::TraceScope const intfScope("Arp", T::intfMachine);
}  // namespace

// The inputs must be set before follow(), which calls handleVrf() at once and so reads in.intf and
// in.views.
template <class T> IpIntfViewSm<T>::IntfSm::IntfSm(Inputs inputs) : in(std::move(inputs)) { this->follow(in.intf); }

template <class T> void IpIntfViewSm<T>::IntfSm::inputsIs(Inputs next) {
  in = std::move(next);
  this->follow(in.intf);
}

template <class T> void IpIntfViewSm<T>::IntfSm::handleVrf() {
  auto const& traceScope = intfScope<T>;
  TRACE(8, T::vrfTrace, in.intf->intfId(), this->vrf());
  in.views->sortIntf(in.intf->intfId());
}

template <class T> void IpIntfViewSm<T>::handleIntfs() {
  for (auto const& [id, intf] : intfs().walk()) handleIntf(id);
}

template <class T> void IpIntfViewSm<T>::handleIntf(IntfId const& id) {
  if (auto const intf = intfs().get(id)) {
    intfSms().is(id, {.intf = intf, .views = this});
  } else {
    // Once its IntfSm is gone, nothing else would report this interface, so sortIntf() is called
    // directly. It finds no entity and takes the interface out of its view.
    intfSms().del(id);
    sortIntf(id);
  }
}

template <class T> void IpIntfViewSm<T>::sortIntf(IntfId const& id) {
  auto const& traceScope = viewScope<T>;
  auto const intf = intfs().get(id);
  auto const l3 = intf ? T::l3(*intf) : nullptr;
  auto const now = l3 ? l3->vrf() : VrfName(), old = intfIdVrf(id);
  if (intf && now.empty() && !isDropped(old)) return;

  if (auto const view = views().get(old); view && now != old) ((*view).*T::viewIntfs).del(id);
  // This also runs when the VRF is unchanged, so that the view refers to the new entity after a
  // replacement.
  if (!now.empty()) {
    TRACE(8, "adding {} to vrf {} ( old vrf {} )", id, now, old);
    intfIdVrfIs(id, now);
    ((*views().is(now, {})).*T::viewIntfs).set(id, intf);
  } else {
    TRACE(8, T::removedTrace, id, old);
    intfIdVrfDel(id);
  }
  // This must come before completeDrop(): for IPv6, isEmpty() also counts the router
  // advertisements, which are moved here.
  handleMove(id, old, now);
  if (now != old) completeDrop(old);
}

template <class T> L3::VrfName const& IpIntfViewSm<T>::noteRequest(VrfName const& vrf) {
  auto const& traceScope = viewScope<T>;
  TRACE(8, "vrf {}", vrf);
  askedForIs(vrf);
  return vrf;
}

template <class T> void IpIntfViewSm<T>::drop(VrfName const& vrf) {
  auto const& traceScope = viewScope<T>;
  askedForDel(vrf);
  if (!views().has(vrf)) return;
  if (!isEmpty(vrf)) {
    TRACE(8, "adding vrf {} to delList", vrf);
    // With askedFor cleared and delList set, isDropped() is true, so sortIntf() now removes the
    // interfaces that name no VRF. Those that still name this one stay until they leave it.
    delListIs(vrf);
    for (auto const& [id, intf] : ((*views().get(vrf)).*T::viewIntfs).walk())
      sortIntf(id);  // some may have lost their VRF
    return;
  }
  TRACE(8, "deleting vrf {}", vrf);
  viewsDel(vrf);
  delListDel(vrf);
}

template <class T> void IpIntfViewSm<T>::completeDrop(VrfName const& vrf) {
  if (isDropped(vrf) && isEmpty(vrf)) drop(vrf);
}

template <class T> bool IpIntfViewSm<T>::isEmpty(VrfName const& vrf) {
  auto const view = views().get(vrf);
  // A VRF without a view gives false, so completeDrop() does nothing for it.
  return view && ((*view).*T::viewIntfs).walk().empty();
}

// The templates' member functions are defined in this source file, so a further trait needs its
// own instantiation here, or linking fails.
template class IpIntfViewSm<IpIntfConfigTrait>;
template class IpIntfViewSm<IpIntfStatusTrait>;
template class IpIntfViewSm<Ip6IntfStatusTrait>;

IpIntfConfigSm::IpIntfConfigSm(Inputs inputs) : in(std::move(inputs)) {
  watch(in.intfConfig, &Ip::Config::ipIntfConfigChanged, &IpIntfConfigSm::handleIntf);
  handleIntfConfig();
}

IpIntfStatusSm::IpIntfStatusSm(Inputs inputs) : in(std::move(inputs)) {
  watch(in.ipStatus, &Ip::Status::ipIntfStatusChanged, &IpIntfStatusSm::handleIntf);
  handleIntfStatus();
}

Ip6IntfStatusSm::Ip6IntfStatusSm(Inputs inputs) : in(std::move(inputs)) {
  watch(in.ip6Status, &Ip6::Status::intfChanged, &Ip6IntfStatusSm::handleIntf);
  watch(in.routerAdvtStatus, &RouterAdvt::Status::intfStatusChanged,
        [this](IntfId const& intf) { handleIntfRAStatus(intf); });
  handleIntfStatus();
  handleIntfRAStatus();
}

void Ip6IntfStatusSm::handleIntfRAStatus() {
  for (auto const& [id, intf] : in.routerAdvtStatus->intfStatus()) handleIntfRAStatus(id);
}

void Ip6IntfStatusSm::handleIntfRAStatus(IntfId const& id) {
  TRACE(8, "on {}", id);
  auto const vrf = intfIdVrf(id);
  if (auto const intf = in.routerAdvtStatus->intfStatus(id)) {
    if (vrf.empty()) return;  // added later, together with its IPv6 status
    TRACE(8, "adding {} to vrf {}", id, vrf);
    return arpRAStatusIs(vrf)->intfStatusIs(intf);
  }
  TRACE(8, "deleting {} from vrf {}", id, vrf);
  if (auto const view = arpRAStatus(vrf)) view->intfStatusDel(id);
  completeDrop(vrf);
}

// This also files advertisements whose status arrived before the interface had a VRF: old is then
// empty and now is set.
void Ip6IntfStatusSm::updateIntfRAStatusVrf(IntfId const& id, VrfName const& old, VrfName const& now) {
  if (old == now) return;
  if (auto const view = arpRAStatus(old)) view->intfStatusDel(id);
  auto const intf = in.routerAdvtStatus->intfStatus(id);
  if (!intf || now.empty()) return;
  TRACE(8, "adding {} to vrf {} ( old vrf {} ) ", id, now, old);
  arpRAStatusIs(now)->intfStatusIs(intf);
}

bool Ip6IntfStatusSm::isEmpty(VrfName const& vrf) {
  auto const advertised = arpRAStatus(vrf);
  return IpIntfViewSm::isEmpty(vrf) && (!advertised || advertised->intfStatus().empty());
}

void Ip6IntfStatusSm::viewsDel(VrfName const& vrf) {
  arpIpStatusDel(vrf);
  arpRAStatusDel(vrf);
}

}  // namespace Arp
