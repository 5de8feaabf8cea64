// The differences between IPv4 and IPv6 when the switch announces its own addresses.
#pragma once

#include "Arp/view/IntfVrfSm.h"
#include "Model/ArpConfig.h"
#include "Neighbor/Packets.h"

namespace Arp {

struct GratuitousArp : Ip4Intf {
  using Status = Ip::Status;
  static auto const& intfs(Status const& all) { return all.ipIntfStatus_; }
  static constexpr auto intfsChanged = &Status::ipIntfStatusChanged;

  // The primary address first, then the secondary ones.
  template <class Use> static void forEachAddress(Intf const& intf, Use use) {
    if (ready(intf)) use(intf.activeAddrWithMask().addr());
    for (auto const& [secondary, active] : intf.activeSecondaryWithMask()) {
      if (active) use(secondary.addr());
    }
  }
  static bool ready(Intf const& intf) { return intf.activeAddrWithMask() != Kovnet::IpAddrWithMask(); }
  static bool has(Intf const& intf, Kovnet::IpGenAddr const& address) {
    auto const ip = address.v4Addr();
    if (ready(intf) && intf.activeAddrWithMask().addr() == ip) return true;
    for (auto const& [secondary, active] : intf.activeSecondaryWithMask().from({ip, 0})) {
      if (secondary.addr() != ip) break;
      if (active) return true;
    }
    return false;
  }
  // Calls watch(signal, handler) for each signal of the interface's addresses. The handlers call handle(address) for
  // each address that may have been added or removed.
  template <class Watch, class Handle> static void watchAddresses(Intf const& intf, Watch watch, Handle handle) {
    watch(&Intf::activeAddrWithMaskChanged, [&intf, handle](Kovnet::IpAddrWithMask const& old) {
      handle(old.addr());
      handle(intf.activeAddrWithMask().addr());
    });
    watch(&Intf::activeSecondaryWithMaskChanged,
          [handle](Kovnet::IpAddrWithMask const& secondary) { handle(secondary.addr()); });
  }

  // Some hosts learn from ARP requests, others from replies, so both are sent in turn.
  static constexpr U32 packets = 4;
  static Kovnet::Pkt::Ptr packet(Kovnet::EthAddr const& mac, Kovnet::IpGenAddr const& address, bool reply) {
    static Kovnet::EthAddr const broadcast("ff:ff:ff:ff:ff:ff");
    auto const ip = address.v4Addr();
    return makeArpPkt(broadcast, mac, mac, ip, reply ? mac : broadcast, ip,
                      reply ? Kovnet::ArpOpcode::reply : Kovnet::ArpOpcode::request);
  }

  using MacDir = ArpIntfToMacDir;
  static auto& macs(MacDir& macs) { return macs.intfToMac_; }
  static constexpr char ip[] = "ip", machine[] = "ArpGratuitousSm", intfMachine[] = "KuvManagedIpIntfStatus",
                        ethMachine[] = "EthIntfStatusSm";
};

struct GratuitousNd : Ip6Intf {
  using Status = Ip6::Status;
  static auto const& intfs(Status const& all) { return all.intf_; }
  static constexpr auto intfsChanged = &Status::intfChanged;

  template <class Use> static void forEachAddress(Intf const& intf, Use use) {
    for (auto const& [address, info] : intf.addr()) use(address.addr());
  }
  static bool ready(Intf const& intf) { return !intf.addr().empty(); }
  static bool has(Intf const& intf, Kovnet::IpGenAddr const& address) {
    auto const same = intf.addr().from({address.v6Addr(), 0});
    return !same.empty() && (*same.begin()).first.addr() == address.v6Addr();
  }
  template <class Watch, class Handle> static void watchAddresses(Intf const&, Watch watch, Handle handle) {
    watch(&Intf::addrChanged, [handle](Kovnet::Ip6AddrWithMask const& address) { handle(address.addr()); });
  }

  static constexpr U32 packets = 2;
  // Sets the router flag. Without it, a host would drop its default route through the switch.
  static Kovnet::Pkt::Ptr packet(Kovnet::EthAddr const& mac, Kovnet::IpGenAddr const& address, bool) {
    static Kovnet::EthAddr const allNodesMac("33:33:00:00:00:01");
    static Kovnet::Ip6Addr const allNodes("ff02::1");
    auto const ip = address.v6Addr();
    return makeIp6NaPkt(mac, allNodesMac, ip, allNodes, ip, mac, true, false, true);
  }

  using MacDir = Ip6ArpIntfToMacDir;
  static auto& macs(MacDir& macs) { return macs.ip6IntfToMac_; }
  static constexpr char ip[] = "ip6", machine[] = "NdGratuitousSm", intfMachine[] = "KuvManagedIp6IntfStatus",
                        ethMachine[] = "Ip6EthIntfStatusSm";
};

}  // namespace Arp
