// Logs a warning when a host uses one of the switch's IPv4 addresses. It changes nothing else.
//
// The hosts are the kernel's neighbours. The switch's own addresses are kept in a map by VRF and address
// (OwnAddresses.h). There are two checks, with a log message for each:
//
//   an interface gets an address         Is the address used by a host on this interface?
//                                        INTF_DUPLICATE_ADDRESS_WITH_HOST
//   a host appears or gets another MAC   Does any interface in its VRF have its address?
//                                        ARP_DUPLICATE_ADDRESS_WITH_INTF
//
// Routers that share a virtual address all answer with the virtual router's MAC. A host with this MAC is not a
// duplicate if its interface has such an address.
//
// A host with a virtual address can be on another interface than the address itself. So the detector checks all
// interfaces to which the address's route leads without a gateway. This part isn't used yet: ignoreVirtualIp is always
// true.
//
// When the detector starts, it first files and checks all addresses of the switch. Then it checks the kernel's
// neighbours in slices, because there can be very many. If the namespace or device that a check needs isn't known yet,
// the check is skipped, and isn't repeated.
#pragma once

#include "Arp/proxy/OwnAddresses.h"
#include "Arp/view/AllVrfDir.h"
#include "Arp/view/IntfVrfSm.h"
#include "Arp/view/VrfFib.h"
#include "Kovkit/Task.h"

namespace Ipv4Dad {

class Ipv4DuplicateAddressDetectionSm;

// Checks the neighbours that the kernel already has when the detector starts.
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

  // Keeps an interface's primary and secondary addresses filed under the interface's VRF.
  class IpIntfStatusSm : public Arp::IntfVrfSm<Arp::Ip4Intf> {
   public:
    struct Inputs {
      Ptr<Ip::IpIntfStatus const> status;
      Ipv4DuplicateAddressDetectionSm* detector;
      bool operator==(Inputs const&) const = default;
    } in;
    explicit IpIntfStatusSm(Inputs inputs) { inputsIs(std::move(inputs)); }
    void inputsIs(Inputs inputs);  // addresses that the new status has, too, stay filed and aren't checked again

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

  // Logs a warning if a host on intfId uses this address of configuredIntfId. If usingVirtualAddr is set, the host may
  // have the virtual router's MAC.
  void checkAgainstArp(IntfId intfId, VrfName const& vrfName, IpAddr ipAddr, IntfId configuredIntfId,
                       bool usingVirtualAddr);
  // Calls checkAgainstArp for a virtual address of intfId, on each interface to which the address's route leads.
  void doProcessVirtualIp(IpAddr ipAddr, VrfName const& vrfName, IntfId intfId);
  // Logs a warning if the switch has this neighbour's address in the same VRF.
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
