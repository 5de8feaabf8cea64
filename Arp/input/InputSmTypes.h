// What the stages of the input pipeline pass on, and how they rank.
//
// The same neighbour may be configured by several writers (sources), and an IPv4 address both on interfaces and without
// one. PriorityKey decides between writers: a permanent entry comes before a dynamic one, then the greater source.
// Between the entries of one address PriorityInterfaceKey goes on: the entry without an interface comes before those
// that have one. The smallest key is the preferred one. The three entities at the end are the records of Ip4WinnerSm.
#pragma once

#include "Kovx/Machine.h"
#include "Model/ArpTable.h"

namespace Arp::Input {

using MaybeEntry = Kuv::Optional<InputConfigEntry>;
using IntoConfig = Kovx::Into<InputConfigEntry, String, InputConfigKey>;  // by VRF and key

struct SourceRoot : Kuv::Entity {  // the configurations by their source
  KUV_MAP(ArpSource, Ptr<InputConfig const>, source)
};

struct PriorityKey {
  ArpType arpType;
  ArpSource arpSource;
  bool operator==(PriorityKey const&) const = default;
  std::strong_ordering operator<=>(PriorityKey const& other) const {
    auto const type = arpType <=> other.arpType;
    return type != 0 ? type : other.arpSource <=> arpSource;
  }
  KUV_FIELDS(arpType, arpSource)
};

struct InterfaceKey {
  IntfId intfId;
  bool isEmpty() const { return intfId == IntfId(); }
  bool operator==(InterfaceKey const&) const = default;
  std::strong_ordering operator<=>(InterfaceKey const& other) const {  // the empty id first, whatever its number
    auto const empty = other.isEmpty() <=> isEmpty();
    return empty != 0 ? empty : intfId <=> other.intfId;
  }
  KUV_FIELDS(intfId)
};

struct PriorityInterfaceKey {
  PriorityKey priorityKey;
  InterfaceKey interfaceKey;
  PriorityInterfaceKey() = default;
  explicit PriorityInterfaceKey(InputConfigEntry const& entry)
      : priorityKey{entry.type, entry.source}, interfaceKey{entry.intfId} {}
  IntfId intfId() const { return interfaceKey.intfId; }
  bool isEmpty() const { return interfaceKey.isEmpty(); }
  KUV_VALUE(PriorityInterfaceKey, priorityKey, interfaceKey)
};

struct BlockedConfigEntry {
  InputConfigEntry configEntry;
  bool blocked = false;
  InputConfigKey key() const { return configEntry.key(); }
  bool operator==(BlockedConfigEntry const&) const = default;
  KUV_FIELDS(configEntry, blocked)
};

// Every entry of an address, the preferred one first.
struct PriorityInterfaceKeyOrderedEntryAddress : Kuv::Entity {
  KUV_KEY(IpGenAddr, address)
  KUV_MAP(PriorityInterfaceKey, InputConfigEntry, priorityInterface)
};
struct PriorityInterfaceKeyOrderedEntryVrf : Kuv::Entity {
  KUV_KEY(String, vrf)
  KUV_CHILDREN(IpGenAddr, PriorityInterfaceKeyOrderedEntryAddress, address)
};
struct PriorityInterfaceKeyOrderedEntryRoot : Kuv::Entity {
  KUV_CHILDREN(String, PriorityInterfaceKeyOrderedEntryVrf, vrf)
};

// The key of an address's entry without an interface.
struct EmptyPriorityInterfaceKeyVrf : Kuv::Entity {
  KUV_KEY(String, vrf)
  KUV_MAP(IpGenAddr, PriorityInterfaceKey, priorityInterface)
};
struct EmptyPriorityInterfaceKeyRoot : Kuv::Entity {
  KUV_CHILDREN(String, EmptyPriorityInterfaceKeyVrf, vrf)
};

// Every entry, and whether a preferred one of its address keeps it from the output.
struct BlockedVrf : Kuv::Entity {
  KUV_KEY(String, vrf)
  KUV_MAP(InputConfigKey, BlockedConfigEntry, blockedEntry, .key())
};
struct BlockedRoot : Kuv::Entity {
  KUV_CHILDREN(String, BlockedVrf, vrf)
};

// The records together, and the stages' output states, which are all of one class.
namespace KovexCode {
namespace Ip4WinnerSm {
struct LocalAttrStore : Kuv::Entity {
  KUV_CHILD(PriorityInterfaceKeyOrderedEntryRoot, seenEntries)
  KUV_CHILD(EmptyPriorityInterfaceKeyRoot, seenEmptyEntries)
  KUV_CHILD(BlockedRoot, blocked)
};
using Kovx::OutputState;
}  // namespace Ip4WinnerSm
namespace KuvDirToSourceRootSm {
using Kovx::OutputState;
}
namespace SourceRootMergeSm {
using Kovx::OutputState;
}
namespace AddressIntfsSm {
using Kovx::OutputState;
}
namespace InputConfigSplitSm {
using Kovx::OutputState;
}
}  // namespace KovexCode

}  // namespace Arp::Input
