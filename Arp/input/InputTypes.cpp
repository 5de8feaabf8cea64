#include "Arp/input/InputTypes.h"

namespace Arp::Input {

bool ConfigPerAfVrf::hasIpIntfId(IpGenAddr const& addr, IntfId intfId) const { return afEntryHas({addr, intfId}); }

InputConfigEntry ConfigPerAfVrf::fromIpIntfId(IpGenAddr const& addr, IntfId intfId) const {
  return afEntry({addr, intfId});
}

bool ConfigPerAfVrf::afEntryPermanentHas(IpGenAddr const& addr, IntfId intfId) const {
  auto entry = fromIpIntfId(addr, intfId);
  if (addr.isV4() && entry == InputConfigEntry()) entry = fromIpIntfId(addr, IntfId());
  return entry != InputConfigEntry() && entry.type == ArpType();
}

InputConfigEntry InputPerAfVrf::fromConfigKey(InputConfigKey const& key) const {
  auto const entries = config();
  return entries ? entries->afEntry(key) : InputConfigEntry();
}

InputConfigEntry InputPerAfVrf::fromIpIntfId(IpGenAddr const& addr, IntfId intfId) const {
  return fromConfigKey({addr, intfId});
}

}  // namespace Arp::Input
