#include "Arp/liveness/ArpRefresh.h"

#include "Neighbor/Packets.h"

namespace Arp {

namespace {
constexpr EthAddr everybody(Kovnet::Bytes<6>{{0xff, 0xff, 0xff, 0xff, 0xff, 0xff}});

IpAddr sourceFor(Ip::IpIntfStatus const& status, IpAddr addr) {
  auto const primary = status.activeAddrWithMask();
  if (primary.contains(addr)) return primary.addr();
  for (auto const& [secondary, active] : status.activeSecondaryWithMask()) {
    if (secondary.contains(addr)) return secondary.addr();
  }
  return primary.addr();
}
}  // namespace

ArpRefresh::ArpRefresh(Inputs inputs) : in(std::move(inputs)) {
  rawTxPam_->ethProtocolIs(0x0806);
  rawTxPam_->netNsIs(in.netNs);
  watch(in.netlinkSocket, &NetlinkSocket::fdChanged, [this] { rawTxPam_->enabledIs(false); });
}

bool ArpRefresh::open() try {
  if (in.netlinkSocket->fd() < 0) return false;
  rawTxPam_->enabledIs(true);
  return true;
} catch (Kuv::Errno const& failure) {
  TRACE(0, "no probes in namespace {}: {}", in.netNs, failure.what());
  return false;
}

bool ArpRefresh::sendArpGenRefresh(IpGenAddr const& addr, IntfId intf, EthAddr const& mac) {
  TRACE_DEBUG(8, "{}, {}", addr, intf);
  auto const device = in.deviceIntfStatusDir->intfStatusAndDeviceName(intf);
  auto const* const status = dynamic_cast<Interface::EthIntfStatus const*>(device.intfStatus.get());
  if (!CHECK(status, "unable to obtain interface status for {}", intf)) return false;
  auto const own = status->routedAddr();
  auto const frame =
      addr.isV4() ? requestFor(addr.v4Addr(), intf, mac, own) : solicitationFor(addr.v6Addr(), intf, mac, own);
  if (!frame || !open()) return false;
  bool const sent = rawTxPam_->txPkt(frame, device.ifIndex);
  TRACE_DEBUG(6, "packet {}sent for {}, {}", sent ? "" : "not ", addr, intf);
  return sent;
}

Kovnet::Pkt::Ptr ArpRefresh::requestFor(IpAddr addr, IntfId intf, EthAddr const& mac, EthAddr const& own) const {
  auto const status = in.ipStatus->ipIntfStatus(intf);
  if (!CHECK(status, "unable to obtain ip interface status for {}", intf)) return {};
  auto source = sourceFor(*status, addr);
  auto sender = own;
  if (auto const subnets = in.arpVirtualSubnets->virtualSubnetIntfStatus(intf)) {
    for (auto const& [subnet, virtualStatus] : subnets->virtualSubnet()) {
      if (!subnet.contains(addr)) continue;
      source = virtualStatus.ipAddr;
      sender = in.arpVirtualSubnets->virtualMac();
      break;
    }
  }
  return makeArpPkt(mac.isZero() ? everybody : mac, own, sender, source, mac, addr, Kovnet::ArpOpcode::request);
}

Kovnet::Pkt::Ptr ArpRefresh::solicitationFor(Ip6Addr const& addr, IntfId intf, EthAddr const& mac,
                                             EthAddr const& own) const {
  auto const status = in.ip6Status->intf(intf);
  if (!CHECK(status, "unable to obtain ipv6 interface status for {}", intf)) return {};
  return makeIp6NsPkt(own, mac.isZero() ? everybody : mac, status->sourceAddressForDestination(addr), addr, addr, mac);
}

}  // namespace Arp
