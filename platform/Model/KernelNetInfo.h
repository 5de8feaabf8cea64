// The kernel's interfaces and neighbours, and how to find them.
//
// The mirror writes what the kernel holds into tables: a namespace's interfaces by their index, and the neighbours of
// all namespaces. The default namespace has the id 0 and a row in the map of namespaces, too. Two machines turn the
// tables into what others look up and watch:
//
// Root finds an interface by its device name. It follows renames; of two rows with one name the later one counts.
//
// ArpIntfStatusManagerRoot keeps a directory of neighbours for every namespace and interface. Each change of a
// neighbour counts its entry up, so its watchers hear of it, and the table says the same by then. The directory of an
// interface goes once they have heard that its last neighbour has gone. What the table holds at the beginning is taken
// up in slices, and told like a change; until that is done the directories say that they are filling.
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
  U32 changeCount = 0;  // one more at each change of running, and whenever neighbours may have been lost unseen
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
  // The table's key when the address is here, else the empty key.
  ArpEntryKey arpEntryKey(IpAddr address, U32 nsId) const;
  NeighborEntryKey neighborEntryKey(Ip6Addr const& address, U32 nsId) const;
};

// Written by ArpIntfStatusManagerRoot
struct NeighborDir : Kuv::Entity {
  KUV_KEY(U32, nsId)
  KUV_CHILDREN(InterfaceKey, NeighborDirByInterface, neighborDirByInterface)
  KUV_ATTRIBUTE(bool, filling)
  std::size_t neighbors = 0;  // kept by ArpIntfStatusManagerRoot, as is the next
  bool wanted = false;
};

// Made by AllVrfDir
class ArpIntfStatusManagerRoot : public Kuv::StateMachine {
 public:
  struct Inputs {
    Ptr<ArpIntfStatus const> kniArpStatus;
    bool operator==(Inputs const&) const = default;
  } in;
  explicit ArpIntfStatusManagerRoot(Inputs inputs);
  Ptr<NeighborDir const> neighborDir(U32 nsId) const;
  Ptr<NeighborDir const> neighborDirIs(U32 nsId);  // the same object each time
  void neighborDirDel(U32 nsId);                   // it goes as soon as it holds no neighbour

 private:
  KUV_CHILDREN(U32, NeighborDir, dir)  // of every namespace in the table, asked for or not
  template <class Neighbors, class Key> void handleNeighbor(Neighbors const& table, Key const& key);
  template <class Neighbors, class Key> bool takeUp(Neighbors const& table, Kuv::Optional<Key>& place);
  void fill();
  Ptr<NeighborDir> dirInUse(U32 nsId);
  void release(U32 nsId);

  Kovkit::Run filling_;
  bool arpFilled_ = false, filled_ = false;
  Kuv::Optional<ArpEntryKey> arpPlace_;
  Kuv::Optional<NeighborEntryKey> neighborPlace_;
};

// The interfaces of a namespace by index and by name. One for each KniIntfStatusManager.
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
