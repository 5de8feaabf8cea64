/*
 * Reads and stores neighbour entries by the address family of their key, and formats table entries
 * as text.
 */
#include "Model/ArpTable.h"

namespace Arp {

InputConfigEntry InputConfigVrf::afEntry(InputConfigKey const& key) const {
  return key.addr.isV6() ? ipv6(key) : ipv4(key);
}

void InputConfigVrf::afEntryDynamicIs(InputConfigKey const& key, EthAddr const& ethAddr, ArpSource source,
                                      QuickRefreshTime time) {
  // Starts from a fresh entry, so fields not set here keep their defaults, whatever an earlier
  // entry for the key held.
  InputConfigEntry entry;
  entry.addr = key.addr;
  entry.intfId = key.intfId;
  entry.ethAddr = ethAddr;
  entry.source = source;
  entry.type = ArpType::dynamic();
  entry.quickRefreshTime = time;
  key.addr.isV6() ? ipv6Is(entry) : ipv4Is(entry);
}

String Table::ArpEntry::quarmString() const {
  return Kuv::format("[{},{},{}]{},static {},{}", key.vrfId, key.intfId, key.addr, ethAddr, isStatic ? "Y" : "N",
                     source);
}

}  // namespace Arp
