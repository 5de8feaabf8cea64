// Defines the data that the stages of the input pipeline exchange, and how they rank entries.
//
// Several writers (sources) can configure the same neighbour, and an IPv4 address can be configured both on interfaces
// and without one. PriorityKey decides between writers: permanent entries are preferred over dynamic ones, then entries
// from the greater source. PriorityInterfaceKey decides between the entries of one address: if their PriorityKeys are
// equal, the entry without an interface is preferred. These keys contain the entry's own source, which can differ from
// its writer's. The smallest key is always the preferred one. The records of Ip4WinnerSm follow at the end.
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

// All entries, each with a flag: a blocked entry isn't in the output, because another entry of its address is
// preferred.
struct BlockedVrf : Kuv::Entity {
  KUV_KEY(String, vrf)
  KUV_MAP(InputConfigKey, BlockedConfigEntry, blockedEntry, .key())
};
struct BlockedRoot : Kuv::Entity {
  KUV_CHILDREN(String, BlockedVrf, vrf)
};

// The records together, and names for the output states of all stages, which have the same class.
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
