#include "Model/Ip.h"

// The collections of interfaces and VRFs have different names for IPv4 and IPv6.
namespace {
using namespace Model;

auto& interfaces(Ip::Status& status) { return status.ipIntfStatus_; }
auto& interfaces(Ip6::Status& status) { return status.intf_; }
auto& interfaces(Ip::VrfIpIntfStatus& vrf) { return vrf.ipIntfStatus_; }
auto& interfaces(Ip6::VrfIp6IntfStatus& vrf) { return vrf.ip6IntfStatus_; }
auto& vrfs(Ip::Status& status) { return status.vrfIpIntfStatus_; }
auto& vrfs(Ip6::Status& status) { return status.vrfIp6IntfStatus_; }

template <class Status, class Intf> void fileUnder(VrfName const& vrfName, Status& status, Ptr<Intf> const& intf) {
  auto const old = std::exchange(intf->filed, vrfName);
  if (auto const vrf = vrfs(status).get(old)) {
    interfaces(*vrf).del(intf->intfId());
    if (interfaces(*vrf).walk().empty()) vrfs(status).del(old);
  }
  if (!vrfName.empty()) interfaces(*vrfs(status).is(vrfName, {})).set(intf->intfId(), intf);
}

template <class Intf, class Status>
Ptr<Intf> filedIs(Status& status, IntfId id, Ptr<L3::Intf::Status const> const& l3Status) {
  auto intf = interfaces(status).get(id);
  if (!intf) {
    intf = Pelmo::make<Intf>();
    intf->l3StatusIs(l3Status);
    interfaces(status).put(id, intf);
  }
  intf->l3StatusIs(l3Status);
  auto const vrfName = l3Status ? l3Status->vrf() : VrfName();
  if (intf->filed != vrfName) fileUnder(vrfName, status, intf);
  return intf;
}

template <class Status> void filedDel(Status& status, IntfId id) {
  if (auto const intf = interfaces(status).get(id)) fileUnder({}, status, intf);
  interfaces(status).del(id);
}
}  // namespace

namespace Ip {
Ptr<IpIntfStatus> Status::l3IntfIs(IntfId id, Ptr<L3::Intf::Status const> l3Status) {
  return filedIs<IpIntfStatus>(*this, id, l3Status);
}
void Status::l3IntfDel(IntfId id) { filedDel(*this, id); }
}  // namespace Ip

namespace Ip6 {
Ptr<IntfStatus> Status::l3IntfIs(IntfId id, Ptr<L3::Intf::Status const> l3Status) {
  return filedIs<IntfStatus>(*this, id, l3Status);
}
void Status::l3IntfDel(IntfId id) { filedDel(*this, id); }

Ip6Addr IntfStatus::sourceAddressForDestination(Ip6Addr const& destination) const {
  if (useAlternateSourceAddr() && !alternateSourceAddr().isUnspecified()) return alternateSourceAddr();
  for (auto const& [address, info] : addr()) {
    if (address.contains(destination)) return address.addr();
  }
  return linkLocalAddrWithMask().addr();
}
}  // namespace Ip6
