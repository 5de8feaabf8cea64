// Tells the hosts beside the switch its own addresses, unasked: gratuitous ARP for IPv4, unsolicited advertisements for
// IPv6.
//
// Hosts keep the switch's MAC in their neighbour tables. Two things make that wrong or missing:
//
//   an address is new on a management interface   ManagedIntfSm: its addresses are announced as soon as the kernel has
//                                                 its device, and again whenever that changes
//   an interface has another MAC                  EthIntfStatusSm: all its addresses are announced, once the kernel has
//                                                 the new MAC. For a minute it stands in changingIntfs: a device that
//                                                 comes up gets its IPv6 addresses one by one, seconds later
//
// What is to be announced is in gratCodef, one entry for each VRF, address and interface. Once a second a pass sends
// each entry's next packet; device and MAC are looked up then, so nobody is ever told a MAC that is not true any more.
// A packet that did not go out is tried again. An entry whose address has gone is dropped.
//
// Which MAC was announced last on an interface outlives the agent ("arp/intfToMac"): the next one announces only what
// has changed meanwhile. No record stands for the switch's own bridge MAC.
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
  IntfId intfId;  // fe80::1 may stand on several
  KUV_VALUE(GratCodefKey, address, intfId)
};

struct GratCodefEntry {
  U32 txRemaining = 0;
  bool sendReply = false;  // the next packet; IPv4 only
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

  // Announces a management interface's addresses, and withdraws what it no longer has.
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
    KernelNetInfo::Interface device_;                    // as its addresses were announced last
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

  bool macChanged(IntfId const& intfId) const;  // since it was announced last
  void updateIntfToMac(IntfId const& intfId);   // it has been announced now
  void announce(GratCodefKey const& key, bool reply);
  void handleMac(IntfId const& intfId);  // the interface has another MAC
  void startTimer();

  KUV_CHILDREN(IntfId, ManagedIntfSm, managedIntfSm)
  KUV_CHILDREN(IntfId, EthIntfStatusSm, ethIntfStatusSm)
  KUV_MAP(IntfId, U32, changingIntfs)  // until when, in whole seconds, its addresses are announced
  KUV_ATTRIBUTE(Kuv::Seconds, changingIntfsQuanta, 60)
  KUV_MAP(GratCodefKey, GratCodefEntry, gratCodef)
  KUV_ATTRIBUTE(U32, txDrops)
  KUV_ATTRIBUTE(U32, txErrors)

 private:
  static inline constinit Pelmo::TraceScope const traceScope{"Arp", Family::machine};
  void handleIntf(IntfId const& intfId);
  void handleEthIntfStatus(IntfId const& intfId);
  void handleTime();
  bool mustWait(IntfId const& intfId, U32 deadline);
  void send(GratCodefKey const& key, GratCodefEntry entry);
  String obsolete(GratCodefKey const& key) const;  // why it is not to be announced any more; empty: it is
  bool kernelHas(VrfName const& vrf, IntfId const& intfId, EthAddr const& mac) const;
  bool transmit(GratCodefKey const& key, bool reply);
  VrfName vrfOf(IntfId const& intfId) const;

  Kovkit::Run run_;
  std::map<IntfId, std::set<VrfIpPair>> told_;  // the addresses of changingIntfs that have been announced
  Kovkit::Passes pass_;                         // over gratCodef
  Ptr<Kovnet::RawTxPam> const rawTxPam_ = Pelmo::make<Kovnet::RawTxPam>("Gratuitous");
};

using ArpGratuitousSm = GratuitousSm<GratuitousArp>;
using NdGratuitousSm = GratuitousSm<GratuitousNd>;
using EthIntfStatusSm = ArpGratuitousSm::EthIntfStatusSm;
using Ip6EthIntfStatusSm = NdGratuitousSm::EthIntfStatusSm;
using ArpGratCodefEntry = GratCodefEntry;
using NdGratCodefEntry = GratCodefEntry;

}  // namespace Arp
