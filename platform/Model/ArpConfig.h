// Declares the agent's configuration, and the smaller entities that it shares with other agents.
#pragma once

#include "Kuv/Loop.h"
#include "Model/Ip.h"

namespace Quarm::Fib {
struct FecId;
}
namespace Quarm::FibGen {
struct ForwardingStatus;
}

namespace Arp {
using namespace Model;

struct ArpManagerConfig : Kuv::Entity {
  KUV_ATTRIBUTE(bool, kernelAddEnabled, true)
  KUV_ATTRIBUTE(Kuv::Seconds, kernelRetryTimeout, 5)
  KUV_ATTRIBUTE(Kuv::Seconds, quickRetryDelay, 1)
  KUV_ATTRIBUTE(Kuv::Seconds, longRetryDelay, 30)
  KUV_ATTRIBUTE(double, maxQuickRetries, 3)
};

struct ArpCacheCapacity {
  U32 capacity = 0;
  bool linkLocalExcluded = false;
  KUV_VALUE(ArpCacheCapacity, capacity, linkLocalExcluded)
};

struct ArpIntfConfig : Kuv::Entity {
  KUV_KEY(String, name)          // the interface's name
  KUV_ATTRIBUTE(U32, timeoutV4)  // seconds; 0: the global timeout applies
  KUV_ATTRIBUTE(U32, timeoutV6)
  KUV_ATTRIBUTE(bool, forcedPeriodicRefreshV4)
  KUV_ATTRIBUTE(bool, forcedPeriodicRefreshV6)
  KUV_ATTRIBUTE(Ip::TristateBool, monitorMac)
  KUV_ATTRIBUTE(std::optional<ArpCacheCapacity>, arpCacheCapacity)  // none: unlimited
  KUV_ATTRIBUTE(std::optional<ArpCacheCapacity>, nbrCacheCapacity)
  KUV_ATTRIBUTE(bool, localProxyNdEnabled)
  KUV_SET(Ip6AddrWithMask, proxyNdPrefix)
  KUV_ATTRIBUTE(bool, dadProxyEnabled)
  KUV_LAZY bool checkProxyNdEnabled() const { return localProxyNdEnabled() || !proxyNdPrefix().empty(); }
};

// Written by the file
struct Config : Kuv::Entity {
  Config();
  KUV_ATTRIBUTE(U32, globalArpTimeout, 14400)  // seconds
  KUV_ATTRIBUTE(U32, globalNdCacheExpire, 14400)
  KUV_ATTRIBUTE(U32, arpRefreshMaxNetlinksPerSec, 1000)
  KUV_ATTRIBUTE(U32, proxyMaxDelay, 800)  // milliseconds
  KUV_ATTRIBUTE(bool, monitorMac)
  KUV_ATTRIBUTE(bool, ip4PersistEnabled)
  KUV_ATTRIBUTE(bool, ip6PersistEnabled)
  KUV_ATTRIBUTE(bool, legacyIp4PersistEnabled)
  KUV_ATTRIBUTE(bool, legacyIp6PersistEnabled)
  KUV_ATTRIBUTE(U32, restoreTimeout, 300)  // seconds; then ArpPersistSm's restore ends, and its neighbours are probed
  KUV_CHILD(ArpManagerConfig, arpManagerConfig)  // never null
  KUV_CHILDREN(String, ArpIntfConfig, arpIntfConfig)
};

namespace Hardware {
using namespace Model;

// Written by the file. 0: not known yet
struct Status : Kuv::Entity {
  KUV_ATTRIBUTE(U32, arpTableSize)
  KUV_ATTRIBUTE(U32, arpDosRate)
  KUV_ATTRIBUTE(U32, ip6NeighborTableSize)
  KUV_ATTRIBUTE(U32, neighborDosRate)
};

}  // namespace Hardware

struct CliIntfStatus : Kuv::Entity {
  KUV_KEY(String, name)
  KUV_ATTRIBUTE(U32, timeoutV4)
  KUV_ATTRIBUTE(U32, timeoutV6)
};

// Written by CliConfigSm
struct CliStatus : Kuv::Entity {
  KUV_ATTRIBUTE(U32, globalArpTimeout)
  KUV_ATTRIBUTE(U32, globalNdCacheExpire)
  KUV_CHILDREN(String, CliIntfStatus, cliIntfStatus)
};

struct ProxyNdIntfStatus : Kuv::Entity {
  KUV_KEY(String, name)
  KUV_ATTRIBUTE(bool, proxyNdEnabled)
};

// Written by ProxyNdSm
struct ProxyNdStatus : Kuv::Entity {
  KUV_CHILDREN(String, ProxyNdIntfStatus, proxyNdIntfStatus)
};

// Written by the file
struct VirtualIpAsReceiveRoute : Kuv::Entity {
  KUV_ATTRIBUTE(bool, enabled)
};

namespace RouterAdvt {
using namespace Model;

struct IntfStatus : Kuv::Entity {
  KUV_KEY(IntfId, intfId)
  KUV_ATTRIBUTE(U32, baseReachableTime)  // milliseconds
};

// Written by the file
struct Status : Kuv::Entity {
  KUV_CHILDREN(IntfId, IntfStatus, intfStatus)
};

}  // namespace RouterAdvt

struct VirtualSubnetStatus {
  IpAddr ipAddr;
  KUV_VALUE(VirtualSubnetStatus, ipAddr)
};

struct VirtualSubnetIntfStatus : Kuv::Entity {
  KUV_KEY(IntfId, intfId)
  KUV_MAP(Prefix, VirtualSubnetStatus, virtualSubnet)
};

// Written by the file
struct ArpVirtualSubnetStatusDir : Kuv::Entity {
  KUV_ATTRIBUTE(EthAddr, virtualMac)
  KUV_CHILDREN(IntfId, VirtualSubnetIntfStatus, virtualSubnetIntfStatus)
};

// The MAC that was last announced on an interface; it may be all zeros. If there is no record, it was the bridge's MAC.
struct ArpIntfToMac {
  IntfId intfId;
  EthAddr routedAddr;
  KUV_VALUE(ArpIntfToMac, intfId, routedAddr)
};

// Written by EthIntfStatusSm, ArpGratuitousSm
struct ArpIntfToMacDir : Kuv::Entity {
  KUV_MAP(IntfId, ArpIntfToMac, intfToMac, .intfId)
};

// Written by Ip6EthIntfStatusSm, NdGratuitousSm
struct Ip6ArpIntfToMacDir : Kuv::Entity {
  KUV_MAP(IntfId, ArpIntfToMac, ip6IntfToMac, .intfId)
};

// The address is always 0.0.0.0 or ::, so each interface has at most one entry.
struct IntfIpPairV4 {
  IntfId intfId;
  IpAddr ipAddr;
  KUV_VALUE(IntfIpPairV4, intfId, ipAddr)
};

struct IntfIpPairV6 {
  IntfId intfId;
  Ip6Addr ipAddr;
  KUV_VALUE(IntfIpPairV6, intfId, ipAddr)
};

struct ArpMacAddrPair {
  EthAddr mac, arpMac;
  KUV_VALUE(ArpMacAddrPair, mac, arpMac)
};

// Written by ProxyArpSm
struct IntfIpToMacV4 : Kuv::Entity {
  KUV_MAP(IntfIpPairV4, ArpMacAddrPair, mac)
};

// Written by ProxyNdSm
struct IntfIpToMacV6 : Kuv::Entity {
  KUV_MAP(IntfIpPairV6, EthAddr, mac)
};

// Not used at present
struct IpGenAddrSet : Kuv::Entity {
  KUV_SET(IpGenAddr, ip)
};

struct IntfIdDir : Kuv::Entity {
  KUV_SET(IntfId, intfId)
};
// Returns the interfaces of a FEC's vias.
Ptr<IntfIdDir> getIntfs(Ptr<Quarm::FibGen::ForwardingStatus const> const& forwardingStatus, Quarm::Fib::FecId fecId);

// Created by ArpCommonDataSm; always empty
struct NeighborDir : Kuv::Entity {
  KUV_NAMED(NeighborDir)
};

struct ArpVrfStatus : Kuv::Entity {
  KUV_KEY(String, vrfName)
};

// Written by ArpCommonDataSm: the VRFs that it has set up
struct ArpVrfStatusDir : Kuv::Entity {
  KUV_NAMED(ArpVrfStatusDir)
  KUV_CHILDREN(String, ArpVrfStatus, vrfStatus)
};

namespace Lib::NeighborResolution::Config {
using namespace Model;

using Neighbor = EthAddr;

struct Interface : Kuv::Entity {
  KUV_KEY(IntfId, intfId)
  KUV_MAP(IpGenAddr, Neighbor, v4Neighbor)
  KUV_MAP(IpGenAddr, Neighbor, v6Neighbor)
};

// Written by the file
struct SourceRoot : Kuv::Entity {
  KUV_CHILDREN(IntfId, Interface, interface)
};

}  // namespace Lib::NeighborResolution::Config

namespace CacheCapacity {
using namespace Model;

struct Status : Kuv::Entity {
  KUV_KEY(IntfId, intfId)
  KUV_ATTRIBUTE(U32, capacity)
  KUV_ATTRIBUTE(bool, linkLocalExcluded)
  KUV_SET(IpGenAddr, cacheEntry)
};

struct Capacity {
  IntfId intfId;
  U32 capacity = 0;
  bool linkLocalExcluded = false;
  KUV_VALUE(Capacity, intfId, capacity, linkLocalExcluded)
};

struct CacheKey {
  IntfId intfId;
  IpGenAddr addr;
  KUV_VALUE(CacheKey, intfId, addr)
};

struct CacheEntry {
  CacheKey key;
  KUV_VALUE(CacheEntry, key)
};

// Written by IntfCacheSm, EnforcementSm; ConfigSm empties it when it starts
struct StatusDir : Quarm::Table {
  explicit StatusDir(String name = {});
  ~StatusDir() override;
  KUV_CHILDREN(IntfId, Status, arpIntfStatus)
  KUV_CHILDREN(IntfId, Status, nbrIntfStatus)
  // The same data as rows, for other processes.
  QUARM_ROWS(Capacity, arpCapacity)
  QUARM_ROWS(Capacity, nbrCapacity)
  QUARM_ROWS(CacheEntry, arpCacheEntry)
  QUARM_ROWS(CacheEntry, nbrCacheEntry)
  void handleMounted() override;  // restores the children from the rows
  void writeAgain();              // writes all rows, because some may be missing in the table

 private:
  class Image;  // keeps the rows of a family equal to its children
  std::unique_ptr<Image> const arp_, nbr_;
};

}  // namespace CacheCapacity

}  // namespace Arp
