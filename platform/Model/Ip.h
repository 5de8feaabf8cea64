// Declares the states of VRFs, and the addresses of interfaces.
//
// When a VRF is created, its entry is added first, then it gets its network namespace, and then its state becomes
// active. It may get its id before or after that. When a VRF is removed, the first change is that its state isn't
// active any more.
//
// The status of an interface contains its addresses. The first IPv4 address is the active one, the others are
// secondary. The same status object is in two collections: that of all interfaces and, while the interface has a VRF,
// that of the VRF. A VRF has an entry while it has interfaces. To keep this consistent, writers call l3IntfIs, which
// creates the status if necessary and files it under its VRF, and l3IntfDel.
//
// The configuration contains all layer-3 interfaces, even those with only IPv6 addresses, because the VRF of a request
// that names just an interface is looked up there.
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
  KUV_MAP(IpAddrWithMask, bool, activeSecondaryWithMask)  // each with the value true
  KUV_ATTRIBUTE(bool, attachedRoutes, true)               // neighbours get host routes
  KUV_ATTRIBUTE(bool, dpRoutingAddresslessEnabled)
  KUV_ATTRIBUTE(bool, usingVirtualAddr)
  KUV_ATTRIBUTE(IntfId, unnumberedIntfId)  // the interface whose address it borrows; empty: numbered
  VrfName filed;                           // the VRF under which Status has filed it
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

struct AddressInfo {  // active is true in all stored entries
  bool active = false;
  KUV_VALUE(AddressInfo, active)
};

struct IntfStatus : Kuv::Entity {
  KUV_KEY(IntfId, intfId)
  KUV_ATTRIBUTE(Ptr<L3::Intf::Status const>, l3Status)  // may be null
  KUV_MAP(Ip6AddrWithMask, AddressInfo, addr)           // all addresses, including the link-local one
  KUV_ATTRIBUTE(Ip6AddrWithMask, linkLocalAddrWithMask)
  KUV_ATTRIBUTE(Ip6Addr, alternateSourceAddr)
  KUV_ATTRIBUTE(bool, useAlternateSourceAddr)
  KUV_ATTRIBUTE(bool, attachedRoutes, true)
  Ip6Addr sourceAddressForDestination(Ip6Addr const& destination) const;
  VrfName filed;  // the VRF under which Status has filed it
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
