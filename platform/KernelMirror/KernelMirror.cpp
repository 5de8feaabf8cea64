#include "KernelMirror/KernelMirror.h"

KernelMirror::KernelMirror(AgentBase::Services const& services, int receiveBuffer)
    : shared_(services, receiveBuffer),
      vrfs_(Mirror::entityAt<Ip::AllVrfStatusLocal>(services.stateDatabase, Cell::path("ip/vrf/status/local", 0))),
      nextCheck_(Kuv::activityManager().clock()) {
  taskIs({Kovkit::TaskSchedulerRoot::findOrCreateScheduler(), 0, "kernelMirror"});
  watch(task(), &Kovkit::Task::taskRun, &KernelMirror::handleTaskRun);
  watch(&nextCheck_, &Kuv::Alarm::due, &KernelMirror::checkVrfs);
  checkVrfs();
}

// Returns the inputs for a VRF's mirror. If the VRF has no namespace, nsInode is 0, and the VRF gets no mirror.
Mirror::VrfMirror::Inputs KernelMirror::inputsFor(L3::VrfName const& name) {
  auto const status = vrfs_->vrf(name);
  auto const ns = status ? status->networkNamespace() : Kovnet::NamespaceName();
  return {&shared_, name, ns, Kovnet::namespaceId(ns.c_str())};
}

void KernelMirror::checkVrfs() {
  nextCheck_.timeMinIs(Kuv::System::currentTime() + 1);
  for (auto const& [name, mirror] : vrf()) {
    if (!mirror->serves(inputsFor(name))) toServeIs(name);
  }
  for (auto const& [name, status] : vrfs_->vrf()) {
    if (!vrfHas(name) && inputsFor(name).nsInode) toServeIs(name);
  }
  if (toServeSize()) task()->scheduleTask();
}

void KernelMirror::handleTaskRun() {
  toServeDrain(task(), [this](auto const& name) { serve(name); });
}

void KernelMirror::serve(L3::VrfName const& name) {
  auto const inputs = inputsFor(name);
  if (auto const old = vrf(name); old && !old->serves(inputs)) {
    if (!old->leave()) return void(toServeIs(name));
    vrfDel(name);
  }
  if (!inputs.nsInode) return;
  try {
    vrfIs(name, inputs);
  } catch (std::exception const& failure) {  // a new namespace has its name a moment before it can be used
    TRACE(1, "vrf {} in {}: {}", name, inputs.ns, failure.what());
  }
}
