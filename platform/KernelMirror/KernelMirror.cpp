#include "KernelMirror/KernelMirror.h"

KernelMirror::KernelMirror(AgentBase::Services const& services, int receiveBuffer)
    : shared_(services, receiveBuffer),
      vrfs_(Mirror::entityAt<Ip::AllVrfStatusLocal>(services.stateDatabase, Cell::path("ip/vrf/status/local", 0))),
      second_(Kuv::activityManager().clock()) {
  watch(&second_, &Kuv::Alarm::due, &KernelMirror::look);
  look();
}

void KernelMirror::look() {
  second_.timeMinIs(Kuv::System::currentTime() + 1);
  for (auto const& [name, mirror] : vrf()) {
    if (!vrfs_->vrfHas(name)) vrfDel(name);
  }
  for (auto const& [name, status] : vrfs_->vrf()) serve(name, status->networkNamespace());
}

void KernelMirror::serve(L3::VrfName const& name, Kovnet::NamespaceName const& ns) {
  auto const inode = Kovnet::namespaceId(ns.c_str());
  if (!inode) return void(vrfDel(name));
  try {
    vrfIs(name, {&shared_, name, ns, inode})->readable();  // also makes up for a pass that failed
  } catch (std::exception const& failure) {                // a namespace needs a moment between its name and its life
    TRACE(1, "vrf {} in {}: {}", name, ns, failure.what());
  }
}
