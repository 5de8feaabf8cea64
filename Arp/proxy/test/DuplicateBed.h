// The inputs of the detector of duplicate addresses, without a kernel: three VRFs, whose hosts are all on Ethernet7.
#pragma once

#include "Arp/proxy/Ipv4DuplicateAddressDetectionSm.h"

namespace Ipv4Dad {

struct Bed {
  static constexpr U32 ifIndex = 7;
  Ptr<Ip::Status> const ip = Pelmo::make<Ip::Status>();
  Ptr<KernelNetInfo::ArpIntfStatus> const hosts = Pelmo::make<KernelNetInfo::ArpIntfStatus>();
  Ptr<Ip::AllVrfStatusLocal> const vrfs = Pelmo::make<Ip::AllVrfStatusLocal>();
  Ptr<Interface::AllIntfStatusDir> const intfs = Pelmo::make<Interface::AllIntfStatusDir>();
  Ptr<KernelNetInfo::NsIdMap> const nsIds = Pelmo::make<KernelNetInfo::NsIdMap>();
  Ptr<KernelNetInfo::NsIdReverseMap> const nsNames = Pelmo::make<KernelNetInfo::NsIdReverseMap>();
  Ptr<Arp::AllVrfDir> const dir = Pelmo::make<Arp::AllVrfDir>(
      {vrfs, intfs, Pelmo::make<Interface::AllIntfStatusLocalDir>(), hosts, nsIds, nsNames});
  std::map<VrfName, U32> const nsIdOf{{"default", 0}, {"blue", 1}, {"red", 2}};
  Ptr<Routing::Fhrp::VirtualRouterMacStatus> const virtualRouter = Pelmo::make<Routing::Fhrp::VirtualRouterMacStatus>();
  // Null until start() is called, so a test can prepare the inputs before a detector sees them.
  Ptr<Ipv4DuplicateAddressDetectionSm> detector;

  // The device has the same name and index in all three VRFs, so only the namespace id tells their
  // hosts apart. Id 0 goes with the default namespace, and the others are named after their VRF.
  // Both maps, from name to id and back, must agree with nsIdOf, which the tests use to enter
  // hosts.
  Bed() {
    auto const port = Pelmo::make<Interface::IntfStatus>();
    port->kuvKey = IntfId("Ethernet7");
    port->deviceNameIs("et7");
    intfs->intfStatusIs(port);
    for (auto const& [vrf, nsId] : nsIdOf) {
      auto const ns = nsId ? NamespaceName(vrf) : NamespaceName::defaultNamespace();
      vrfs->vrfIs(vrf)->networkNamespaceIs(ns);
      nsIds->nsMapIs({{ns}, nsId});
      nsNames->reverseMapIs(nsId, ns);
      auto const kernel = Pelmo::make<KernelNetInfo::Status>();
      kernel->interfaceIs({ifIndex, "et7", 0, 0, {}});
      dir->doVrfAdd(vrf, kernel, Pelmo::make<Interface::DeviceIntfStatusDir>());
    }
  }
  // Can be called again to replace the detector. The old one is released first, because a plain
  // assignment would build the new one while the old one still reacts to the same inputs. The
  // other inputs stay as they are, but the virtual addresses start empty.
  void start() {
    detector = nullptr;
    detector = Pelmo::make<Ipv4DuplicateAddressDetectionSm>(
        {ip, Pelmo::make<VirtualIp::VirtualIpStatus>(), virtualRouter, hosts, dir,
         Pelmo::make<Vrf::VrfIdMap::NameToIdMapWrapper>(), Pelmo::make<Arp::AllVrfFibs>(),
         Kovkit::TaskSchedulerRoot::findOrCreateScheduler()});
  }
};

}  // namespace Ipv4Dad
