// Defines the output of the input pipeline: the configured neighbours, as the rest of the agent uses them.
//
// The input pipeline ranks the entries of all writers, and keeps one for each VRF, address and interface. An IPv4 entry
// without an interface applies to every interface that has no entry of its own. For each address family, the pipeline
// publishes the entries by VRF (ConfigPerAf), and a map from each address to the interfaces on which it is configured
// (AddressIntfsPerAf). Both contain a VRF only while it has entries.
//
// The managers of a VRF use its part of the family's view (InputPerAf), which exists for as long as the agent serves
// the VRF. It points to the VRF's entries and address map, or to empty ones if there are none. It notifies its watchers
// when one of these pointers changes.
#pragma once

#include "Model/ArpTable.h"

namespace Arp::Input {

struct ConfigPerAfVrf : Kuv::Entity {
  explicit ConfigPerAfVrf(String vrf = {}) : kuvKey(std::move(vrf)) {}
  KUV_KEY(String, vrf)
  KUV_MAP(InputConfigKey, InputConfigEntry, afEntry, .key())

  // These look for an entry with exactly this interface. fromIpIntfId returns the default entry if there is none.
  bool hasIpIntfId(IpGenAddr const& addr, IntfId intfId) const;
  InputConfigEntry fromIpIntfId(IpGenAddr const& addr, IntfId intfId) const;
  // Whether the entry that applies on this interface is permanent. For IPv4, that is the entry without an interface if
  // the interface has none of its own.
  bool afEntryPermanentHas(IpGenAddr const& addr, IntfId intfId) const;
};
struct ConfigPerAf : Kuv::Entity {
  KUV_CHILDREN(String, ConfigPerAfVrf, vrf)
};

struct AddressIntfsPerAfAddress : Kuv::Entity {
  KUV_KEY(IpGenAddr, address)
  KUV_SET(IntfId, intfs)  // the empty id for an entry without an interface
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
  InputConfigEntry fromConfigKey(InputConfigKey const& key) const;  // the default entry if there is none
  InputConfigEntry fromIpIntfId(IpGenAddr const& addr, IntfId intfId) const;
};
struct InputPerAf : Kuv::Entity {
  KUV_CHILDREN(L3::VrfName, InputPerAfVrf, vrf)
};

}  // namespace Arp::Input
