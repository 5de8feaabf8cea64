// Declares the tables of the kernel's interfaces and neighbours, and two state machines that index them.
//
// The mirror writes these tables: for each namespace its interfaces, by index, and one table with the neighbours of all
// namespaces. The default namespace has the id 0, and is also listed in the map of namespaces.
//
// Root finds an interface by its device name, and follows renames. If two rows have the same name, the later one
// applies.
//
// ArpIntfStatusManagerRoot has a directory of neighbours for each namespace and interface, with a change count for each
// neighbour. Each change of a neighbour increases its count and so notifies the watchers, which then find the
// neighbour's new state in the table. When the last neighbour of an interface is removed, the watchers are notified
// first, and then the interface's directory is removed. Neighbours that are in the table from the start are added in
// slices, and reported like changes. Until that is done, `filling` is true.
#pragma once

#include <map>

#include "Kovkit/Run.h"
#include "Kuv/StateMachine.h"
#include "Model/Model.h"

namespace KernelNetInfo {
using namespace Model;

KUV_NUMBER(InterfaceKey, U32);  // the kernel's ifIndex; 0: none

struct Interface {
  InterfaceKey key;
  String deviceName;    // at most 16 characters
  U32 flags = 0;        // 0x40: running
  U32 changeCount = 0;  // increases when running changes, and when neighbours may have been lost unnoticed
  EthAddr macAddr;
  KUV_VALUE(Interface, key, deviceName, flags, changeCount, macAddr)
};

// Written by the mirror
struct Status : Quarm::Table {
  using Table::Table;
  QUARM_ROWS(Interface, interface)
};

template <class Address> struct NeighborKey {
  U32 ifIndex = 0;
  Address addr;
  U32 nsId = 0;
  KUV_VALUE(NeighborKey, ifIndex, addr, nsId)
};

template <class Address> struct Neighbor {
  NeighborKey<Address> key;
  EthAddr ethAddr;
  bool isStatic = false;
  KUV_VALUE(Neighbor, key, ethAddr, isStatic)
};

using ArpEntryKey = NeighborKey<IpAddr>;
using ArpEntryStatus = Neighbor<IpAddr>;
using NeighborEntryKey = NeighborKey<Ip6Addr>;
using NeighborEntryStatus = Neighbor<Ip6Addr>;

// Written by the mirror
struct ArpIntfStatus : Quarm::Table {
  using Table::Table;
  QUARM_ROWS(ArpEntryStatus, arpEntry)
  QUARM_ROWS(NeighborEntryStatus, neighborEntry)
};

struct NsEntryKey {
  NamespaceName nsName;
  KUV_VALUE(NsEntryKey, nsName)
};

struct KniNamespace {
  NsEntryKey key;
  U32 nsId = 0;
  KUV_VALUE(KniNamespace, key, nsId)
};

// Written by the mirror
struct NsIdMap : Quarm::Table {
  using Table::Table;
  QUARM_ROWS(KniNamespace, nsMap)
};

// Written by VrfRootSm
struct NsIdReverseMap : Kuv::Entity {
  KUV_MAP(U32, NamespaceName, reverseMap)
};

struct NeighborDirByInterface : Kuv::Entity {
  KUV_KEY(InterfaceKey, ifIndex)
  KUV_MAP(IpAddr, U8, arpChgCount)
  KUV_MAP(Ip6Addr, U8, neighborChgCount)
  // Returns the neighbour's key in the table, or the empty key if this directory doesn't contain the address.
  ArpEntryKey arpEntryKey(IpAddr address, U32 nsId) const;
  NeighborEntryKey neighborEntryKey(Ip6Addr const& address, U32 nsId) const;
};

// Written by ArpIntfStatusManagerRoot
struct NeighborDir : Kuv::Entity {
  KUV_KEY(U32, nsId)
  KUV_CHILDREN(InterfaceKey, NeighborDirByInterface, neighborDirByInterface)
  KUV_ATTRIBUTE(bool, filling)
  std::size_t neighbors = 0;  // these two belong to ArpIntfStatusManagerRoot
  bool wanted = false;
};

// Created by AllVrfDir
class ArpIntfStatusManagerRoot : public Kuv::StateMachine {
 public:
  struct Inputs {
    Ptr<ArpIntfStatus const> kniArpStatus;
    bool operator==(Inputs const&) const = default;
  } in;
  explicit ArpIntfStatusManagerRoot(Inputs inputs);
  Ptr<NeighborDir const> neighborDir(U32 nsId) const;
  Ptr<NeighborDir const> neighborDirIs(U32 nsId);  // creates it or returns the existing one
  void neighborDirDel(U32 nsId);                   // removes it as soon as it has no neighbours

 private:
  KUV_CHILDREN(U32, NeighborDir, dir)  // of all namespaces in the table, even if not requested
  template <class Neighbors, class Key> void handleNeighbor(Neighbors const& table, Key const& key);
  template <class Neighbors, class Key> bool readSlice(Neighbors const& table, Kuv::Optional<Key>& place);
  void fill();
  Ptr<NeighborDir> findOrCreateDir(U32 nsId);
  void release(U32 nsId);

  Kovkit::Run filling_;
  bool arpFilled_ = false, filled_ = false;
  Kuv::Optional<ArpEntryKey> arpPlace_;
  Kuv::Optional<NeighborEntryKey> neighborPlace_;
};

// Finds the interfaces of a namespace by index and by name. Each KniIntfStatusManager has one.
class Root : public Kuv::StateMachine {
 public:
  struct Inputs {
    Ptr<Status const> kniStatus;
    bool operator==(Inputs const&) const = default;
  } in;
  explicit Root(Inputs inputs);
  Ptr<Status const> kniStatus() const { return in.kniStatus; }
  Interface interface(InterfaceKey key) const;
  Interface interfaceByDeviceName(String const& name) const;  // none: key 0

 private:
  void handleInterface(InterfaceKey const& key);
  std::map<String, InterfaceKey> byName_;
  std::map<InterfaceKey, String> nameOf_;
};

}  // namespace KernelNetInfo
