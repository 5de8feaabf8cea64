// The probes of a VRF: one ARP request or neighbour solicitation for an address on an interface.
//
// Who wants to know whether a neighbour is there sends it a probe; the answer reaches the kernel. The probe's sender is
// the address of the switch that the neighbour knows: for IPv4 the one in whose subnet it lies, of a virtual subnet
// with the virtual MAC. A neighbour with a known MAC can be asked alone; without one everybody on the link hears it.
//
// The socket opens with the first probe and closes when the VRF's namespace goes. A probe that cannot be sent is traced
// and lost: its sender tries again on a schedule of its own.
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
    Ptr<NetlinkSocket const> netlinkSocket;  // open while the namespace is there
    Ptr<Interface::DeviceIntfStatusDir const> deviceIntfStatusDir;
    Ptr<Ip::Status const> ipStatus;
    Ptr<Ip6::Status const> ip6Status;
    Ptr<ArpVirtualSubnetStatusDir const> arpVirtualSubnets;
    bool operator==(Inputs const&) const = default;
  } const in;
  explicit ArpRefresh(Inputs inputs);

  bool sendArpGenRefresh(IpGenAddr const& addr, IntfId intf, EthAddr const& mac = {});  // true: it went out
  KUV_ATTRIBUTE(U32, arpRefreshesSent)  // as those count who ask for broadcast probes

 private:
  Kovnet::Pkt::Ptr requestFor(IpAddr addr, IntfId intf, EthAddr const& mac, EthAddr const& own) const;
  Kovnet::Pkt::Ptr solicitationFor(Ip6Addr const& addr, IntfId intf, EthAddr const& mac, EthAddr const& own) const;
  bool open();

  Ptr<Kovnet::RawTxPam> const rawTxPam_ = Pelmo::make<Kovnet::RawTxPam>("RawTxPam");
};

}  // namespace Arp
