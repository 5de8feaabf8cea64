// The next hops that other agents want resolved and watched.
//
// AggNexthopRequestConfig has what they ask for: of each VRF, for each next hop and client, the interface that the
// client names. The VRF's adjacency manager watches its part and notes what it has taken on: ClientNexthop has the
// interface of each request, ClientNexthopAgg the clients of each next hop on an interface, which is watched as long as
// it has any.
#pragma once

#include "Kuv/Entity.h"
#include "Model/ArpNexthop.h"

namespace Arp {

struct ClientNexthopKey {
  Kovnet::IpGenAddr ipAddr;
  Kuv::String client;

  explicit operator bool() const { return *this != ClientNexthopKey(); }
  Kuv::String stringValue() const { return Kuv::format("ipGenAddr: {}, client: {}", ipAddr, client); }
  KUV_VALUE(ClientNexthopKey, ipAddr, client)
};
struct AggNexthopRequest {
  ClientNexthopKey key;
  Kovnet::IntfId intfId;

  explicit operator bool() const { return *this != AggNexthopRequest(); }
  KUV_VALUE(AggNexthopRequest, key, intfId)
};

struct VrfAggNexthopRequest : Kuv::Entity {
  KUV_KEY(Kuv::String, vrfName)
  KUV_MAP(ClientNexthopKey, AggNexthopRequest, ipRequest, .key)
  KUV_MAP(ClientNexthopKey, AggNexthopRequest, ip6Request, .key)
};
struct AggNexthopRequestConfig : Kuv::Entity {
  KUV_CHILDREN(Kuv::String, VrfAggNexthopRequest, nexthopConfig)
};

struct ClientNexthop : Kuv::Entity {
  KUV_MAP(ClientNexthopKey, Kovnet::IntfId, clientNexthop)
};
struct ClientNexthopAggEntry : Kuv::Entity {
  KUV_KEY(ProactiveArp::Entry, key)
  KUV_SET(Kuv::String, client)
};
struct ClientNexthopAgg : Kuv::Entity {
  KUV_CHILDREN(ProactiveArp::Entry, ClientNexthopAggEntry, clientNexthop)
};

}  // namespace Arp
