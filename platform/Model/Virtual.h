// Declares MAC addresses, virtual addresses, and other state of bridging and of redundant routers.
//
// A virtual address is in use while there is an entry for its key. The pointer to a HostInjectConfig may be null; host
// injection is disabled then.
#pragma once

#include "Model/Model.h"

namespace Bridging {
using namespace Model;

KUV_NUMBER(Fid, U16);  // a VLAN's id

struct HostKey {
  Fid fid;
  EthAddr ethAddr;
  KUV_VALUE(HostKey, fid, ethAddr)
};

// Written by the file
struct Config : Kuv::Entity {
  KUV_ATTRIBUTE(EthAddr, bridgeMacAddr)
};

}  // namespace Bridging

namespace Quarm::Bridging {
using namespace Model;

struct Host {
  ::Bridging::HostKey key;
  IntfId intfId;
  KUV_VALUE(Host, key, intfId)
};

// Written by clients
struct Status : Quarm::Table {
  using Table::Table;
  QUARM_ROWS(Host, host)
};

}  // namespace Quarm::Bridging

namespace VirtualIp {
using namespace Model;

KUV_NUMBER(AcceptMode, U8);

struct VrfIpPair {
  VrfName vrfName;
  IpGenAddr ipGenAddr;
  KUV_VALUE(VrfIpPair, vrfName, ipGenAddr)
};

struct VrfIpWithMaskPair {
  VrfName vrfName;
  IpGenAddrWithMask ipGenAddrWithMask;
  KUV_VALUE(VrfIpWithMaskPair, vrfName, ipGenAddrWithMask)
};

struct VirtualIpIntfStatus : Kuv::Entity {
  KUV_KEY(VrfIpWithMaskPair, key)
  KUV_MAP(IntfId, AcceptMode, intf)
};

struct VirtualBackupIpIntfStatus : Kuv::Entity {
  KUV_KEY(IntfId, intfId)
  KUV_SET(IpAddr, ipAddrs)
};

struct VirtualIp6IntfStatus : Kuv::Entity {
  KUV_KEY(VrfIpPair, key)
};

// Written by the file
struct VirtualIpStatus : Kuv::Entity {
  KUV_CHILDREN(VrfIpWithMaskPair, VirtualIpIntfStatus, virtualIp)
  KUV_CHILDREN(IntfId, VirtualBackupIpIntfStatus, virtualBackupIp)
};

// Written by the file
struct VirtualIp6Status : Kuv::Entity {
  KUV_CHILDREN(VrfIpPair, VirtualIp6IntfStatus, virtualIp)
};

}  // namespace VirtualIp

namespace ProxyArp {
using namespace Model;

struct VirtualMac {
  bool active = false;
  EthAddr mac, arpMac;
  KUV_VALUE(VirtualMac, active, mac, arpMac)
};

// Written by the file
struct VirtualMacStatus : Kuv::Entity {
  KUV_MAP(IntfId, VirtualMac, virtualMac)
};

}  // namespace ProxyArp

// Written by the file
namespace Routing::Fhrp {
struct VirtualRouterMacStatus : Kuv::Entity {
  KUV_ATTRIBUTE(Kovnet::EthAddr, virtualRouterMac)
};

}  // namespace Routing::Fhrp

namespace HostInject {
using namespace Model;

struct ConfigKey {
  IntfId intfId;
  IpGenPrefix prefix;
  KUV_VALUE(ConfigKey, intfId, prefix)
};

struct HostInjectIntfConfig {
  ConfigKey key;
  U32 matchLength = 0;
  U8 hostRoutePreference = 0;
  KUV_VALUE(HostInjectIntfConfig, key, matchLength, hostRoutePreference)
};

// Written by the file
struct HostInjectConfig : Kuv::Entity {
  KUV_MAP(ConfigKey, HostInjectIntfConfig, config, .key)
};

}  // namespace HostInject

// Written by the mirror
namespace TormelReady {
struct FibReady : Kuv::Entity {
  KUV_ATTRIBUTE(bool, vrfReady)
};
}  // namespace TormelReady

// Not used at present
namespace Vorta {
struct Ip6LinkLocalAddrSet : Kuv::Entity {
  KUV_KEY(Kovnet::IntfId, intfId)
  KUV_SET(Kovnet::Ip6Addr, ip)
};
}  // namespace Vorta
