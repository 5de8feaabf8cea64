// Publishes the switch's interfaces as entities of the state database.
//
// It writes these entities for each interface, and keeps the values that others have written there:
//
//   - a status, the same object in three directories
//   - a layer-3 status, which contains the VRF
//   - a configuration, which also contains the VRF. It stays when the interface is removed, but without the VRF
//   - a status for each address family in which the interface has addresses
#pragma once

#include "AgentBase/AgentBase.h"
#include "Model/Interface.h"
#include "Model/Ip.h"

namespace Mirror {
using namespace Model;

struct Interface {
  IntfId intfId;
  VrfName vrf;
  VrfId vrfId;
  String deviceName;
  bool running = false;
  EthAddr mac;
  std::vector<IpGenAddrWithMask> addresses;  // the first IPv4 one is the active one
};

class Interfaces {
 public:
  explicit Interfaces(Ptr<Statehub::EntityManager> const& database);
  void is(Interface const& interface);
  void del(IntfId id);

 private:
  void statusIs(Interface const& interface);
  Ptr<L3::Intf::Status> l3StatusIs(Interface const& interface);
  void ipIs(Interface const& interface, Ptr<L3::Intf::Status const> const& l3Status);
  void ip6Is(Interface const& interface, Ptr<L3::Intf::Status const> const& l3Status);

  Ptr<::Interface::EthIntfStatusDir> const eth_;
  Ptr<::Interface::AllIntfStatusDir> const all_;
  Ptr<::Interface::AllIntfStatusLocalDir> const local_;
  Ptr<L3::Intf::StatusDir> const l3_;
  Ptr<Ip::Config> const config_;
  Ptr<Ip::Status> const ip_;
  Ptr<Ip6::Status> const ip6_;
};

// The entity at a path of the state database.
template <class T> Ptr<T> entityAt(Ptr<Statehub::EntityManager> const& database, String const& path) {
  auto const entity = boost::dynamic_pointer_cast<T>(database->entityIs(path));
  REQUIRE(entity, "{} is of another type", path);
  return entity;
}

}  // namespace Mirror
