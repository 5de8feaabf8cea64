// VRFs and their life, and the addresses of interfaces.
//
// A VRF appears in this order: its entry, its network namespace, state active; its id may come before or after. On the
// way out the state leaves active first.
//
// The status of an interface has its addresses: the first one is the active one, the others are secondary. It stands in
// the whole collection and, while it has a VRF, as the same object in the VRF's; a VRF has an entry while it has an
// interface. Writers therefore use l3IntfIs, which gets or makes the status and files it, and l3IntfDel. Every layer-3
// interface is in the configuration, also one with IPv6 only: requests that name just an interface find its VRF there.
#pragma once

#include "Model/Vrf.h"

namespace Ip {
using namespace Model;

enum VrfState : U8 { initializing, active, deleting };

enum class TristateBool : U8 { unset, false_, true_ };

struct VrfStatusLocal : Kuv::Entity {
  KUV_KEY(VrfName, vrfName)
  KUV_ATTRIBUTE(VrfState, state)
  KUV_ATTRIBUTE(NamespaceName, networkNamespace)
};

// Written by the file
struct AllVrfStatusLocal : Kuv::Entity {
  KUV_CHILDREN(VrfName, VrfStatusLocal, vrf)
};

// Written by the file
struct IpGlobalConfigParams : Kuv::Entity {
  KUV_ATTRIBUTE(bool, duplicateAddressDetectionLogging)
};

struct IpIntfConfig : Kuv::Entity {
  KUV_KEY(IntfId, intfId)
  KUV_ATTRIBUTE(bool, proxyArpEnabled)
  KUV_ATTRIBUTE(bool, proxyArpAllowDefaultRoute)
  KUV_ATTRIBUTE(bool, localProxyArpEnabled)
  KUV_CHILD(L3::Intf::Config, l3Config)  // may be null: no VRF
};

// Written by the file and the mirror
struct Config : Kuv::Entity {
  KUV_CHILDREN(IntfId, IpIntfConfig, ipIntfConfig)
};

struct IpIntfStatus : Kuv::Entity {
  KUV_KEY(IntfId, intfId)
  KUV_ATTRIBUTE(Ptr<L3::Intf::Status const>, l3Status)    // may be null: no VRF
  KUV_ATTRIBUTE(IpAddrWithMask, activeAddrWithMask)       // 0.0.0.0/0: none
  KUV_MAP(IpAddrWithMask, bool, activeSecondaryWithMask)  // true
  KUV_ATTRIBUTE(bool, attachedRoutes, true)               // neighbours get host routes
  KUV_ATTRIBUTE(bool, dpRoutingAddresslessEnabled)
  KUV_ATTRIBUTE(bool, usingVirtualAddr)
  KUV_ATTRIBUTE(IntfId, unnumberedIntfId)  // the interface whose address it borrows; empty: numbered
  VrfName filed;                           // kept by Status
};

struct VrfIpIntfStatus : Kuv::Entity {
  KUV_KEY(VrfName, vrfName)
  KUV_MAP(IntfId, Ptr<IpIntfStatus>, ipIntfStatus, ->intfId())
};

// Written by the mirror
struct Status : Kuv::Entity {
  KUV_CHILDREN(IntfId, IpIntfStatus, ipIntfStatus)
  KUV_CHILDREN(VrfName, VrfIpIntfStatus, vrfIpIntfStatus)
  Ptr<IpIntfStatus> l3IntfIs(IntfId id, Ptr<L3::Intf::Status const> l3Status);
  void l3IntfDel(IntfId id);
};

}  // namespace Ip

namespace Ip6 {
using namespace Model;

struct AddressInfo {  // stored ones are active
  bool active = false;
  KUV_VALUE(AddressInfo, active)
};

struct IntfStatus : Kuv::Entity {
  KUV_KEY(IntfId, intfId)
  KUV_ATTRIBUTE(Ptr<L3::Intf::Status const>, l3Status)  // may be null
  KUV_MAP(Ip6AddrWithMask, AddressInfo, addr)           // every address, the link-local one too
  KUV_ATTRIBUTE(Ip6AddrWithMask, linkLocalAddrWithMask)
  KUV_ATTRIBUTE(Ip6Addr, alternateSourceAddr)
  KUV_ATTRIBUTE(bool, useAlternateSourceAddr)
  KUV_ATTRIBUTE(bool, attachedRoutes, true)
  Ip6Addr sourceAddressForDestination(Ip6Addr const& destination) const;
  VrfName filed;  // kept by Status
};

struct VrfIp6IntfStatus : Kuv::Entity {
  KUV_KEY(VrfName, vrfName)
  KUV_MAP(IntfId, Ptr<IntfStatus>, ip6IntfStatus, ->intfId())
};

// Written by the mirror
struct Status : Kuv::Entity {
  KUV_CHILDREN(IntfId, IntfStatus, intf)
  KUV_CHILDREN(VrfName, VrfIp6IntfStatus, vrfIp6IntfStatus)
  Ptr<IntfStatus> l3IntfIs(IntfId id, Ptr<L3::Intf::Status const> l3Status);
  void l3IntfDel(IntfId id);
  KUV_LAZY Ptr<IntfStatus const> ipIntfStatus(IntfId id) const { return intf(id); }
};

}  // namespace Ip6
