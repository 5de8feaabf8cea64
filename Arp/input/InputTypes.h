// Configured neighbours as the rest of the agent sees them.
//
// The input pipeline ranks what all writers have configured and leaves one entry for each VRF, address and interface;
// an entry without an interface counts for every interface that has none of its own. For each family it publishes them
// by VRF (ConfigPerAf), with an index from an address to the interfaces on which it is configured (AddressIntfsPerAf).
// In both a VRF stands only while it has entries.
//
// The managers of a VRF hold its part of the family's view (InputPerAf), which is there for as long as the agent serves
// the VRF. It points to the VRF's entries and index, or to empty ones, and tells its watchers when it points to others.
#pragma once

#include "Model/ArpTable.h"

namespace Arp::Input {

struct ConfigPerAfVrf : Kuv::Entity {
  explicit ConfigPerAfVrf(String vrf = {}) : kuvKey(std::move(vrf)) {}
  KUV_KEY(String, vrf)
  KUV_MAP(InputConfigKey, InputConfigEntry, afEntry, .key())

  // Exactly under this interface. Where there is none, the look-up gives the default entry.
  bool hasIpIntfId(IpGenAddr const& addr, IntfId intfId) const;
  InputConfigEntry fromIpIntfId(IpGenAddr const& addr, IntfId intfId) const;
  // Whether a permanent entry decides there. For IPv4 the one without an interface does where the interface has none.
  bool afEntryPermanentHas(IpGenAddr const& addr, IntfId intfId) const;
};
struct ConfigPerAf : Kuv::Entity {
  KUV_CHILDREN(String, ConfigPerAfVrf, vrf)
};

struct AddressIntfsPerAfAddress : Kuv::Entity {
  KUV_KEY(IpGenAddr, address)
  KUV_SET(IntfId, intfs)  // the empty one for an entry without an interface
};
struct AddressIntfsPerAfVrf : Kuv::Entity {
  explicit AddressIntfsPerAfVrf(String vrf = {}) : kuvKey(std::move(vrf)) {}
  KUV_KEY(String, vrf)
  KUV_CHILDREN(IpGenAddr, AddressIntfsPerAfAddress, address)
};
struct AddressIntfsPerAf : Kuv::Entity {
  KUV_CHILDREN(String, AddressIntfsPerAfVrf, vrf)
};

struct InputPerAfVrf : Kuv::Entity {
  KUV_KEY(L3::VrfName, vrfName)
  KUV_ATTRIBUTE(Ptr<ConfigPerAfVrf const>, config)
  KUV_ATTRIBUTE(Ptr<AddressIntfsPerAfVrf const>, addressIntfs)
  InputConfigEntry fromConfigKey(InputConfigKey const& key) const;  // the default entry where there is none
  InputConfigEntry fromIpIntfId(IpGenAddr const& addr, IntfId intfId) const;
};
struct InputPerAf : Kuv::Entity {
  KUV_CHILDREN(L3::VrfName, InputPerAfVrf, vrf)
};

}  // namespace Arp::Input
