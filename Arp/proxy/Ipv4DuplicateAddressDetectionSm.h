// Tells the operator when a host uses one of the switch's IPv4 addresses.
//
// The switch's own addresses are filed by VRF, and the kernel's neighbours are the hosts. Whichever comes later is
// looked up among the others:
//
//   an interface gets an address    a host there has it     INTF_DUPLICATE_ADDRESS_WITH_HOST
//   a host comes or gets a MAC      its VRF has the address, on any interface     ARP_DUPLICATE_ADDRESS_WITH_INTF
//
// Each finding is a line in the system log, and nothing is repaired. Routers that share a virtual address answer with
// one MAC: who has that, on an interface with such an address, is no duplicate.
//
// Virtual addresses stand on no interface of their own. A host with one would be where the address's route leads
// without a gateway, so each of these interfaces is looked at. No switch asks for it as yet: ignoreVirtualIp is set.
//
// At the start all addresses are filed and looked up first. Then a walk shows the kernel's table, which may hold very
// many neighbours, in slices. What is not known yet when it is asked for, a namespace or a device, is not asked for
// again.
#pragma once

#include "Arp/proxy/OwnAddresses.h"
#include "Arp/view/AllVrfDir.h"
#include "Arp/view/IntfVrfSm.h"
#include "Arp/view/VrfFib.h"
#include "Kovkit/Task.h"

namespace Ipv4Dad {

class Ipv4DuplicateAddressDetectionSm;

// The walk over the neighbours that the kernel has when the detector starts.
class ProcessKniArpStatusCodef : public Kovkit::WalkSmBase {
 public:
  struct Inputs {
    Ipv4DuplicateAddressDetectionSm* parent;
    Ptr<KernelNetInfo::ArpIntfStatus const> kniArpStatus;
    Ptr<Kovkit::TaskScheduler> scheduler;
    bool operator==(Inputs const&) const = default;
  } const in;
  explicit ProcessKniArpStatusCodef(Inputs inputs);

 private:
  bool walkStartedNotification() override;
  Kovkit::WalkRet walk() override;
  void walkFinishedNotification() override {}
  void traceEvent(TraceEvent) override {}
  std::optional<KernelNetInfo::ArpEntryKey> bookmark_;
};

class Ipv4DuplicateAddressDetectionSm : public Kuv::StateMachine {
 public:
  struct Inputs {
    Ptr<Ip::Status const> ipStatus;
    Ptr<VirtualIp::VirtualIpStatus const> virtualIpStatus;
    Ptr<Routing::Fhrp::VirtualRouterMacStatus const> virtualRouterMacStatus;
    Ptr<KernelNetInfo::ArpIntfStatus const> kniArpStatus;
    Ptr<Arp::AllVrfDir const> allVrfDir;
    Ptr<Vrf::VrfIdMap::NameToIdMapWrapper const> vrfNameToIdMapWrapper;
    Ptr<Arp::AllVrfFibs const> vrfFibs;
    Ptr<Kovkit::TaskScheduler> scheduler;
    bool ignoreVirtualIp = true;
    bool operator==(Inputs const&) const = default;
  } const in;
  explicit Ipv4DuplicateAddressDetectionSm(Inputs inputs);

  // Keeps an interface's primary and secondary addresses filed, under the VRF that it is in.
  class IpIntfStatusSm : public Arp::IntfVrfSm<Arp::Ip4Intf> {
   public:
    struct Inputs {
      Ptr<Ip::IpIntfStatus const> status;
      Ipv4DuplicateAddressDetectionSm* detector;
      bool operator==(Inputs const&) const = default;
    } in;
    explicit IpIntfStatusSm(Inputs inputs) { inputsIs(std::move(inputs)); }
    void inputsIs(Inputs inputs);  // another status: what it has in common with the old one stays as it is

   private:
    void handleDestruction() override { withdraw(); }
    void handleVrf() override;
    void handleAddr(IpAddrWithMask const& addr);
    bool has(IpAddrWithMask const& addr) const;
    void withdraw();

    VrfName filedIn_;
    KUV_SET(IpAddrWithMask, filed)
  };

  // Keeps a virtual address filed for each interface that carries it.
  class VirtualIpSm : public Kuv::StateMachine {
   public:
    struct Inputs {
      Ptr<VirtualIp::VirtualIpIntfStatus const> status;
      Ipv4DuplicateAddressDetectionSm* detector;
      bool operator==(Inputs const&) const = default;
    } const in;
    explicit VirtualIpSm(Inputs inputs);

   private:
    void handleDestruction() override;
    void handleIntf(IntfId const& intfId);
  };

  // Has a host this address? intfId: where it would be; usingVirtualAddr: it may have the virtual router's MAC.
  void checkAgainstArp(IntfId intfId, VrfName const& vrfName, IpAddr ipAddr, IntfId configuredIntfId,
                       bool usingVirtualAddr);
  // Has a host this virtual address, which intfId carries?
  void doProcessVirtualIp(IpAddr ipAddr, VrfName const& vrfName, IntfId intfId);
  // Is this neighbour's address one of its VRF's?
  void handleArpEntry(KernelNetInfo::ArpEntryKey const& key);
  bool usesVirtualAddr(IntfId intfId) const;

  KUV_PART(AllVrfIpPairToIntfIdMap, primaryOrSecondaryAddrToIntfId)
  KUV_PART(AllVrfIpPairToIntfIdMap, virtualIpAddrToIntfId)
  KUV_CHILDREN(IntfId, IpIntfStatusSm, ipIntfStatus)
  KUV_CHILDREN(VirtualIp::VrfIpWithMaskPair, VirtualIpSm, virtualIp)
  KUV_CHILD(ProcessKniArpStatusCodef, kniArpStatusCodef)
  KUV_ATTRIBUTE(U32, numDuplicateIpLoggings)

 private:
  void handleIntf(IntfId const& intfId);
  void handleVirtualIp(VirtualIp::VrfIpWithMaskPair const& address);
  bool isVirtualRouter(EthAddr const& mac) const { return mac == in.virtualRouterMacStatus->virtualRouterMac(); }
};

}  // namespace Ipv4Dad
