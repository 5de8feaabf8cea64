// The next hops that other agents request to be resolved and monitored, with or without naming an interface.
//
// AggNexthopRequestConfig contains the requests of the clients in OpIntfIdClient (NexthopClients.h): for each VRF, next
// hop and client, the interface that the client names. The VRF's ArpManager watches the requests for its VRF, and
// records the accepted ones: ClientNexthop has the interface of each request, ClientNexthopAgg the clients of each next
// hop on an interface. A next hop is monitored as long as it has a client.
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
