// Sets how many neighbours the kernel keeps.
//
// The hardware status contains the number of neighbours that fit into the hardware, and the rate at which packets for
// unknown neighbours can arrive. The kernel's limits for each address family are calculated from these. gc_thresh3 is
// the largest number that the kernel keeps: the hardware's number, plus room for multicast and other extra entries,
// plus the unresolved neighbours that a burst of packets can create. Above gc_thresh2, the kernel starts to remove
// entries. incomplete_thresh1 and incomplete_thresh2 are limits for unresolved neighbours; a standard Linux kernel
// doesn't have these settings. For IPv6, the limits of the route cache are set, too, in the namespace of every VRF.
#pragma once

#include "Kuv/StateMachine.h"
#include "Model/ArpConfig.h"
#include "Model/Ip.h"
#include "Model/KernelNetInfo.h"

namespace ArpKernel {
using namespace Model;

struct ArpTableSizeConst {
  U8 dosRateFactor = 4;
  U16 thresh2ExtraEntries = 1000;
  U16 mcastExtraEntries = 1000;
  float routeThreshFactor = 3.8F;
  U8 routeSizeFactor = 4;
  U16 defaultHwDosRate = 10000;  // when the hardware reports none
  U32 maxHwDosRate = 50000;
  U16 forcedGcFreeEntries = 1000;
  KUV_VALUE(ArpTableSizeConst, dosRateFactor, thresh2ExtraEntries, mcastExtraEntries, routeThreshFactor,
            routeSizeFactor, defaultHwDosRate, maxHwDosRate, forcedGcFreeEntries)
};

class ArpTableSizeSm : public Kuv::StateMachine {
 public:
  struct Inputs {
    Ptr<Arp::Hardware::Status const> arpHardwareStatus;
    ArpTableSizeConst arpTableSizeConst;
    Ptr<Ip::AllVrfStatusLocal const> allVrfStatusLocal;
    Ptr<KernelNetInfo::NsIdMap const> kniNsIdMap;  // a namespace may be created after its VRF
    bool operator==(Inputs const&) const = default;
  } const in;
  explicit ArpTableSizeSm(Inputs inputs);

  KUV_ATTRIBUTE(U32, configuredArpTableSize)  // the last gc_thresh3 of each address family
  KUV_ATTRIBUTE(U32, configuredIp6NeighborTableSize)
  KUV_ATTRIBUTE(U32, routeThresh)
  KUV_ATTRIBUTE(U32, routeMax)

  void handleArpTableSize();
  void handleArpDosRate();
  void handleIp6NeighborTableSize();
  void handleIp6NeighborDosRate();
  void handleNetworkNamespace(VrfName const& vrfName) const;  // sets the limits of the VRF's route cache
  void handleVrfAll() const;

 private:
  static inline constinit Pelmo::TraceScope const traceScope{"ArpKernel", "ArpTableSizeSm"};
  struct Thresholds {
    U32 gc2, gc3, incomplete1, incomplete2;
  };
  Thresholds thresholds(U32 tableSize, U32 dosRate) const;
  static void write(char const* family, Thresholds const& thresholds);
  void limitRoutesIn(NamespaceName const& ns) const;
  void handleVrf(VrfName const& vrfName, Ptr<Ip::VrfStatusLocal> const& old);
};

}  // namespace ArpKernel
