// Sends the probes of a VRF: single ARP requests or neighbour solicitations for an address on an interface.
//
// The neighbour's answer goes to the kernel, not to the agent. A probe's source address is the one that the neighbour
// knows: the switch's address in the neighbour's subnet. In a virtual subnet, ARP requests also contain the virtual
// MAC. If the neighbour's MAC is known, the probe can be sent to this MAC only. Otherwise it is broadcast.
//
// The socket is opened for the first probe, and closed when the VRF's namespace is deleted. A probe that can't be sent
// is traced and dropped, because its sender repeats probes on its own schedule.
#pragma once

#include "Arp/kernel/NetlinkSocket.h"
#include "Kovnet/Pam.h"
#include "Kuv/StateMachine.h"
#include "Model/ArpConfig.h"
#include "Model/Interface.h"

namespace Arp {

class ArpRefresh : public Kuv::StateMachine {
 public:
  struct Inputs {
    NamespaceName netNs;
    Ptr<NetlinkSocket const> netlinkSocket;  // open while the namespace exists
    Ptr<Interface::DeviceIntfStatusDir const> deviceIntfStatusDir;
    Ptr<Ip::Status const> ipStatus;
    Ptr<Ip6::Status const> ip6Status;
    Ptr<ArpVirtualSubnetStatusDir const> arpVirtualSubnets;
    bool operator==(Inputs const&) const = default;
  } const in;
  explicit ArpRefresh(Inputs inputs);

  bool sendArpGenRefresh(IpGenAddr const& addr, IntfId intf, EthAddr const& mac = {});  // true: it was sent
  KUV_ATTRIBUTE(U32, arpRefreshesSent)  // broadcast probes for next hops, counted by their sender

 private:
  Kovnet::Pkt::Ptr requestFor(IpAddr addr, IntfId intf, EthAddr const& mac, EthAddr const& own) const;
  Kovnet::Pkt::Ptr solicitationFor(Ip6Addr const& addr, IntfId intf, EthAddr const& mac, EthAddr const& own) const;
  bool open();

  Ptr<Kovnet::RawTxPam> const rawTxPam_ = Pelmo::make<Kovnet::RawTxPam>("RawTxPam");
};

}  // namespace Arp
