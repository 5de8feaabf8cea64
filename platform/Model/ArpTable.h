// Declares the neighbours: those that are configured, those that the kernel should have, and those that are published.
//
//   InputConfig    The neighbours that one writer has configured. Its `source` ranks this writer among the others
//                  (Arp/input/). An InputConfig with source 0 is ignored. The entries have a source, too: it is
//                  published, and decides between an IPv4 entry with an interface and one without.
//   InputStatus    The neighbours that the kernel should have. Code that removes the last entry of an interface must
//                  also remove the interface.
//   Table::Status  The agent's main output: the neighbours of all VRFs, in shared memory.
#pragma once

#include "Model/Model.h"

namespace Arp {
using namespace Model;

KUV_NUMBER(ArpSource, U8);  // 0 none, 1 learned, 93 proxy, 190 neighbour resolution

struct ArpType : Kuv::Number<ArpType, U8> {  // 0 permanent, 1 dynamic
  using Number::Number;
  static ArpType dynamic() { return 1; }
};

struct QuickRefreshTime : Kuv::Number<QuickRefreshTime, U32> {  // seconds
  using Number::Number;
  static QuickRefreshTime immediate() { return 0; }
  static QuickRefreshTime none() { return 65535; }
};

struct QuickRefreshStatus : Kuv::Number<QuickRefreshStatus, U8> {
  using Number::Number;
  static QuickRefreshStatus invalid() { return 1; }  // requested, but not done yet
  static QuickRefreshStatus completed() { return 2; }
};

inline String stringValue(U8 sourceId) { return std::to_string(sourceId); }

struct InputConfigKey {
  IpGenAddr addr;
  IntfId intfId;
  bool isEmpty() const { return intfId == IntfId(); }
  KUV_VALUE(InputConfigKey, addr, intfId)
};

struct InputConfigEntry {
  IpGenAddr addr;
  IntfId intfId;
  EthAddr ethAddr;
  ArpSource source;
  ArpType type;
  QuickRefreshTime quickRefreshTime = QuickRefreshTime::none();
  U32 refreshData = 0;  // has no effect; always copied together with the time
  InputConfigKey key() const { return {addr, intfId}; }
  KUV_VALUE(InputConfigEntry, addr, intfId, ethAddr, source, type, quickRefreshTime, refreshData)
};

struct InputConfigVrf : Kuv::Entity {
  KUV_KEY(String, vrfName)
  KUV_MAP(InputConfigKey, InputConfigEntry, ipv4, .key())
  KUV_MAP(InputConfigKey, InputConfigEntry, ipv6, .key())
  // These functions use the collection of the key's address family.
  InputConfigEntry afEntry(InputConfigKey const& key) const;
  void afEntryDynamicIs(InputConfigKey const& key, EthAddr const& ethAddr, ArpSource source, QuickRefreshTime time);
};

// Written by clients, file, NeighborResolutionSm, proxy responders
struct InputConfig : Kuv::Entity {
  KUV_ATTRIBUTE(ArpSource, source)
  KUV_CHILDREN(String, InputConfigVrf, vrf)
};

// Not used at present
struct InputConfigKeySet : Kuv::Entity {
  KUV_SET(InputConfigKey, inputConfigKey)
};

using InputStatusEntry = InputConfigEntry;

struct InputStatusIntf : Kuv::Entity {
  KUV_KEY(IntfId, intfId)
  KUV_MAP(IpGenAddr, InputStatusEntry, entry, .addr)
  KUV_MAP(IpGenAddr, QuickRefreshStatus, immediateRefreshStatus)
};

// Written by the managers, ArpMonitorSm
struct InputStatusVrf : Kuv::Entity {
  KUV_KEY(String, vrfName)
  KUV_ATTRIBUTE(NamespaceName, networkNamespace)  // where its permanent neighbours are installed
  KUV_CHILDREN(IntfId, InputStatusIntf, ipv4)
  KUV_CHILDREN(IntfId, InputStatusIntf, ipv6)
  // These functions use the collection of the given address family.
  KUV_LAZY Ptr<InputStatusIntf> afIntf(AddressFamily af, IntfId intf) { return of(af).get(intf); }
  KUV_LAZY Ptr<InputStatusIntf const> afIntfConst(AddressFamily af, IntfId intf) const { return of(af).get(intf); }
  KUV_LAZY bool afIntfHas(AddressFamily af, IntfId intf) const { return of(af).has(intf); }
  KUV_LAZY Ptr<InputStatusIntf> afIntfIs(AddressFamily af, IntfId intf) { return of(af).is(intf, {}); }
  KUV_LAZY void afIntfDel(AddressFamily af, IntfId intf) { of(af).del(intf); }

 private:
  using Intfs = Kuv::Children<IntfId, InputStatusIntf>;
  Intfs const& of(AddressFamily af) const { return af == Kovnet::ipv6() ? ipv6_ : ipv4_; }
  Intfs& of(AddressFamily af) { return af == Kovnet::ipv6() ? ipv6_ : ipv4_; }
};

// Written by Arp::Input::Root
struct InputStatus : Kuv::Entity {
  KUV_CHILDREN(String, InputStatusVrf, vrf)
};

namespace Table {
using namespace Model;

struct ArpKey {
  VrfId vrfId;
  IpGenAddr addr;
  IntfId intfId;
  KUV_VALUE(ArpKey, vrfId, addr, intfId)
};

struct ArpEntry {
  ArpKey key;
  EthAddr ethAddr;
  bool isStatic = false;
  ArpSource source;
  String quarmString() const;  // "[0,Ethernet1,10.0.1.2]02:00:00:00:00:09,static N,1"
  KUV_VALUE(ArpEntry, key, ethAddr, isStatic, source)
};

// Written by the managers of the engine in use
struct Status : Quarm::Table {
  using Table::Table;
  QUARM_ROWS(ArpEntry, arpEntry)       // IPv4
  QUARM_ROWS(ArpEntry, neighborEntry)  // IPv6
  Quarm::QuarmMap<ArpEntry>& of(AddressFamily af) { return af == Kovnet::ipv6() ? neighborEntry_ : arpEntry_; }
  Quarm::QuarmMap<ArpEntry> const& of(AddressFamily af) const {
    return af == Kovnet::ipv6() ? neighborEntry_ : arpEntry_;
  }
};

}  // namespace Table

struct ArpGenEntry {
  IpGenAddr ipGenAddr;
  EthAddr ethAddr;
  KUV_VALUE(ArpGenEntry, ipGenAddr, ethAddr)
};

struct ArpGenEntryStatus {  // a neighbour in the kernel
  IpGenAddr ipGenAddr;
  EthAddr ethAddr;
  bool isStatic = false;
  KUV_VALUE(ArpGenEntryStatus, ipGenAddr, ethAddr, isStatic)
};

struct ArpDefReq {  // a part of the neighbour table that an ArpDef reviews
  VrfId vrfId;
  IntfId intfId;
  KUV_VALUE(ArpDefReq, vrfId, intfId)
};

}  // namespace Arp
