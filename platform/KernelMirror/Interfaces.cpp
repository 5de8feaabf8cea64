/*
 * Translates one `Interface` value into the entities that describe it, and can be called again for
 * each change because it updates existing entities in place. The layer-3 status is made before the
 * address statuses, which are given a pointer to it. Removal therefore starts with the address
 * statuses and ends with the interface status.
 */
#include "KernelMirror/Interfaces.h"

namespace Mirror {

namespace {
// Gives the map these keys, all with the same value. Writes only what differs.
template <class K, class V> void keysAre(Kuv::Map<K, V>& map, std::set<K> const& keys, V const& value) {
  for (auto const& [key, old] : map.walk()) {
    if (!keys.contains(key)) map.del(key);
  }
  for (auto const& key : keys) map.set(key, value);
}
}  // namespace

// The leading `::` is needed because the struct `Mirror::Interface` hides the namespace of the
// same name.
Interfaces::Interfaces(Ptr<Statehub::EntityManager> const& database)
    : eth_(entityAt<::Interface::EthIntfStatusDir>(database, "interface/status/eth/intf")),
      all_(entityAt<::Interface::AllIntfStatusDir>(database, "interface/status/all")),
      local_(entityAt<::Interface::AllIntfStatusLocalDir>(database, Cell::path("interface/status/local", 0))),
      l3_(entityAt<L3::Intf::StatusDir>(database, "l3/intf/status")),
      config_(entityAt<Ip::Config>(database, "ip/config")),
      ip_(entityAt<Ip::Status>(database, "ip/status")),
      ip6_(entityAt<Ip6::Status>(database, "ip6/status")) {}

void Interfaces::is(Interface const& interface) {
  config_->ipIntfConfigIs(interface.intfId)->l3ConfigIs()->vrfIs(interface.vrf);
  statusIs(interface);
  auto const l3Status = l3StatusIs(interface);
  ipIs(interface, l3Status);
  ip6Is(interface, l3Status);
}

void Interfaces::del(IntfId id) {
  // Removes only the VRF: the other settings stay when a device is deleted.
  if (auto const config = config_->ipIntfConfig(id)) config->l3ConfigDel();
  ip6_->l3IntfDel(id);
  ip_->l3IntfDel(id);
  l3_->intfStatusDel(id);
  local_->intfStatusDel(id);
  all_->intfStatusDel(id);
  eth_->intfStatusDel(id);
}

// A new status is filled before it is published, so that watchers see it complete.
void Interfaces::statusIs(Interface const& interface) {
  auto const old = eth_->intfStatus(interface.intfId);
  auto const status = old ? old : Pelmo::make<::Interface::EthIntfStatus>();
  status->deviceNameIs(interface.deviceName);
  status->routedAddrIs(interface.mac);
  status->operStatusIs(interface.running ? ::Interface::OperStatus::up : ::Interface::OperStatus::down);
  // An old status is already in the three directories, so the setters above have done everything.
  if (old) return;
  eth_->intfStatusIs(interface.intfId, status);
  all_->intfStatusIs(status);
  local_->intfStatusIs(status);
}

Ptr<L3::Intf::Status> Interfaces::l3StatusIs(Interface const& interface) {
  // An existing status keeps its VRF. An interface that moves to another VRF must be removed with
  // `del` first, as `VrfMirror::nameIs` does.
  if (auto const status = l3_->intfStatus(interface.intfId)) return status;
  auto const status = Pelmo::make<L3::Intf::Status>();
  status->vrfIs(interface.vrf);
  status->vrfIdIs(interface.vrfId);
  l3_->intfStatusIs(interface.intfId, status);
  return status;
}

void Interfaces::ipIs(Interface const& interface, Ptr<L3::Intf::Status const> const& l3Status) {
  IpAddrWithMask active;
  std::set<IpAddrWithMask> secondary;
  for (auto const& address : interface.addresses) {
    if (address.af() != Kovnet::ipv4()) continue;
    IpAddrWithMask const own(address.addr().v4Addr(), address.len());
    active == IpAddrWithMask() ? void(active = own) : void(secondary.insert(own));
  }
  // Without an IPv4 address, a status from an earlier call is removed too.
  if (active == IpAddrWithMask()) return ip_->l3IntfDel(interface.intfId);
  auto const status = ip_->l3IntfIs(interface.intfId, l3Status);
  status->activeAddrWithMaskIs(active);
  keysAre(status->activeSecondaryWithMask_, secondary, true);
}

void Interfaces::ip6Is(Interface const& interface, Ptr<L3::Intf::Status const> const& l3Status) {
  Ip6AddrWithMask linkLocal;
  std::set<Ip6AddrWithMask> all;
  for (auto const& address : interface.addresses) {
    if (address.af() != Kovnet::ipv6()) continue;
    Ip6AddrWithMask const own(address.addr().v6Addr(), address.len());
    // The first link-local address is also kept in `all`, so it appears in both places.
    if (own.addr().isLinkLocal() && linkLocal == Ip6AddrWithMask()) linkLocal = own;
    all.insert(own);
  }
  if (all.empty()) return ip6_->l3IntfDel(interface.intfId);
  auto const status = ip6_->l3IntfIs(interface.intfId, l3Status);
  // If there is no link-local address, this writes the default value and so clears an old one.
  status->linkLocalAddrWithMaskIs(linkLocal);
  keysAre(status->addr_, all, {true});
}

}  // namespace Mirror
