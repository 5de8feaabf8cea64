// Announces the switch's own addresses to the hosts on its links, with gratuitous ARP for IPv4 and unsolicited
// neighbour advertisements for IPv6.
//
// Hosts keep the switch's MAC in their neighbour tables. In two cases, this MAC may be missing or wrong:
//
//   a management interface has a new address   ManagedIntfSm announces it as soon as the kernel has the interface's
//                                              device. When the device changes, all addresses of the interface are
//                                              announced again
//   an interface has a new MAC                 EthIntfStatusSm notices it. All addresses of the interface are announced
//                                              when the kernel has the new MAC. The interface stays in changingIntfs
//                                              for a minute, because a device that comes up gets its IPv6 addresses one
//                                              by one, seconds later
//
// gratCodef contains the announcements in progress, one entry for each VRF, address and interface. Once a second, the
// next packet of each entry is sent. The device and the MAC are looked up only then, so that no outdated MAC is ever
// announced. If a packet can't be sent, it is tried again. If the address has been removed, the entry is dropped.
//
// The MAC that was last announced on an interface is stored in "arp/intfToMac" (IPv6: "arp/ip6IntfToMac"), which
// outlives the agent. So a restarted agent announces only what has changed in the meantime. If an interface has no
// record, the switch's own bridge MAC counts as announced.
#pragma once

#include <map>
#include <set>

#include "Arp/announce/Families.h"
#include "Arp/view/AllVrfDir.h"
#include "Kovkit/Passes.h"
#include "Kovnet/Pam.h"
#include "Model/Virtual.h"

namespace Arp {
using namespace Model;

struct VrfIpPair {
  VrfName vrfName;
  IpGenAddr ip;
  KUV_VALUE(VrfIpPair, vrfName, ip)
};

struct GratCodefKey {
  VrfIpPair address;
  IntfId intfId;  // several interfaces may have fe80::1
  KUV_VALUE(GratCodefKey, address, intfId)
};

struct GratCodefEntry {
  U32 txRemaining = 0;
  bool sendReply = false;  // whether the next packet is a reply; IPv4 only
  KUV_VALUE(GratCodefEntry, txRemaining, sendReply)
};

template <class Family> class GratuitousSm : public Kuv::StateMachine {
 public:
  using Intf = typename Family::Intf;
  struct Inputs {
    Ptr<typename Family::Status const> ipStatus;
    Ptr<AllVrfDir const> allVrfDir;
    Ptr<Kuv::Clock const> clock;
    Ptr<Interface::EthIntfStatusDir const> allEthIntfStatusDir;
    Ptr<typename Family::MacDir> arpIntfToMacDir;
    Ptr<Bridging::Config const> bridgingConfig;
    bool operator==(Inputs const&) const = default;
  } const in;
  explicit GratuitousSm(Inputs inputs);

  // Announces the addresses of a management interface, and drops the announcements of removed ones.
  class ManagedIntfSm : public IntfVrfSm<Family> {
   public:
    struct Inputs {
      Ptr<Intf const> status;
      GratuitousSm* machine;
      bool operator==(Inputs const&) const = default;
    } const in;
    explicit ManagedIntfSm(Inputs inputs);

   private:
    static inline constinit Pelmo::TraceScope const traceScope{"Arp", Family::intfMachine};
    void handleDestruction() override { withdraw(); }
    void handleVrf() override;
    void handleNamespace();
    void handleKernelInterface();
    void handleAddr(IpGenAddr const& address);
    void withdraw();

    VrfName announcedIn_;
    Ptr<KernelNetInfo::Status const> kernel_;            // of the VRF's namespace
    Ptr<Interface::DeviceIntfStatusDir const> devices_;  // the same
    KernelNetInfo::Interface device_;                    // the device for which the addresses were last announced
  };

  // Watches an interface's MAC.
  class EthIntfStatusSm : public Kuv::StateMachine {
   public:
    struct Inputs {
      Ptr<Interface::EthIntfStatus const> ethIntfStatus;
      GratuitousSm* machine;
      bool operator==(Inputs const&) const = default;
    } const in;
    explicit EthIntfStatusSm(Inputs inputs);

   private:
    static inline constinit Pelmo::TraceScope const traceScope{"Arp", Family::ethMachine};
    void handleRoutedAddr();
  };

  bool macChanged(IntfId const& intfId) const;  // since it was last announced
  void updateIntfToMac(IntfId const& intfId);   // stores the MAC that has been announced
  void announce(GratCodefKey const& key, bool reply);
  void handleMac(IntfId const& intfId);  // called when the interface has another MAC
  void startTimer();

  KUV_CHILDREN(IntfId, ManagedIntfSm, managedIntfSm)
  KUV_CHILDREN(IntfId, EthIntfStatusSm, ethIntfStatusSm)
  KUV_MAP(IntfId, U32, changingIntfs)  // until when its addresses are announced, in whole seconds
  KUV_ATTRIBUTE(Kuv::Seconds, changingIntfsQuanta, 60)
  KUV_MAP(GratCodefKey, GratCodefEntry, gratCodef)
  KUV_ATTRIBUTE(U32, txDrops)
  KUV_ATTRIBUTE(U32, txErrors)

 private:
  static inline constinit Pelmo::TraceScope const traceScope{"Arp", Family::machine};
  void handleIntf(IntfId const& intfId);
  void handleEthIntfStatus(IntfId const& intfId);
  void handleTime();
  bool announceNewMac(IntfId const& intfId, U32 deadline);
  void send(GratCodefKey const& key, GratCodefEntry entry);
  String obsolete(GratCodefKey const& key) const;  // why it isn't announced any more; empty: it still is
  bool kernelHas(VrfName const& vrf, IntfId const& intfId, EthAddr const& mac) const;
  bool transmit(GratCodefKey const& key, bool reply);
  VrfName vrfOf(IntfId const& intfId) const;

  Kovkit::Run run_;
  std::map<IntfId, std::set<VrfIpPair>> handled_;  // addresses of changingIntfs that need no further announcement
  Kovkit::Passes pass_;                            // over gratCodef
  Ptr<Kovnet::RawTxPam> const rawTxPam_ = Pelmo::make<Kovnet::RawTxPam>("Gratuitous");
};

using ArpGratuitousSm = GratuitousSm<GratuitousArp>;
using NdGratuitousSm = GratuitousSm<GratuitousNd>;
using EthIntfStatusSm = ArpGratuitousSm::EthIntfStatusSm;
using Ip6EthIntfStatusSm = NdGratuitousSm::EthIntfStatusSm;
using ArpGratCodefEntry = GratCodefEntry;
using NdGratCodefEntry = GratCodefEntry;

}  // namespace Arp
