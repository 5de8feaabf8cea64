// Declares the names and ids of VRFs, and the VRF of each interface.
//
// A VRF has a name, an id and a network namespace (Ip.h). The ids are published twice, with the same content: in a
// table by id, and in a map by name. Id 0 is a valid id, that of the default VRF. An interface is in a VRF exactly
// while its L3::Intf::Status exists and contains a VRF. The VRF's name and id are written there together.
#pragma once

#include "Model/Model.h"

namespace Vrf::VrfIdMap {
using namespace Model;

struct VrfEntry {
  VrfId vrfId;
  VrfName vrfName;
  KUV_VALUE(VrfEntry, vrfId, vrfName)
};
// Written by the mirror
struct Status : Quarm::Table {
  using Table::Table;
  QUARM_ROWS(VrfEntry, vrf)
};

struct NameToIdMap : Kuv::Entity {
  KUV_MAP(String, VrfId, vrfNameToId)
};
// Written by the mirror
struct NameToIdMapWrapper : Kuv::Entity {
  KUV_CHILD(NameToIdMap, nameToIdMap)  // may be null, may be replaced
};

}  // namespace Vrf::VrfIdMap

namespace L3 {
using namespace Model;

// Written by the file
struct Config : Kuv::Entity {
  KUV_ATTRIBUTE(U32, fecMode)
};

namespace Intf {

struct Config : Kuv::Entity {
  KUV_ATTRIBUTE(VrfName, vrf)
};
// Written by the mirror
struct Status : Kuv::Entity {
  KUV_KEY(IntfId, intfId)
  KUV_ATTRIBUTE(VrfName, vrf)  // empty: none
  KUV_ATTRIBUTE(VrfId, vrfId)
};
struct StatusDir : Kuv::Entity {
  KUV_CHILDREN(IntfId, Status, intfStatus)
};

}  // namespace Intf
}  // namespace L3
