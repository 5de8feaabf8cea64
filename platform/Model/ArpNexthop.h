// Declares the requests to resolve next hops, from other agents and from this one, and the responses.
//
// Each client has a table of requests, whose name is the last part of its path. To request the same next hop again, the
// client increases triggerResolution. The agent itself is a client, too, with the names "aggOpIntfId" and "rib". These
// requests are first collected in a MonitoredNexthop::Input::Status for each VRF, and then copied to the ClientConfig
// of that name.
#pragma once

#include "Model/Model.h"

namespace Arp {
using namespace Model;

struct NexthopEntry {
  IpGenAddr ipGenAddr;
  IntfId intfId;
  KUV_VALUE(NexthopEntry, ipGenAddr, intfId)
};

namespace ProactiveArp {
using namespace Model;

using Entry = NexthopEntry;

struct Request {
  Entry key;
  U64 triggerResolution = 0;
  KUV_VALUE(Request, key, triggerResolution)
};

// Written by clients, ConvertToProactiveArpInputSm
struct ClientConfig : Quarm::Table {
  using Table::Table;
  QUARM_ROWS(Request, request)
};

template <class Table> struct Clients : Kuv::Entity {  // by client name; a null table is ignored
  KUV_MAP(String, Ptr<Table>, clientConfig)
  KUV_LAZY void clientConfigIs(Ptr<Table> table) {
    if (table) clientConfig_.set(table->name(), table);
  }
};

using AllClientsConfig = Clients<ClientConfig>;

struct OpIntfIdEntry {
  IpGenAddr ipGenAddr;
  IntfId intfId;  // may be empty
  VrfId vrfId;
  KUV_VALUE(OpIntfIdEntry, ipGenAddr, intfId, vrfId)
};

struct OpIntfIdRequest {
  OpIntfIdEntry key;
  KUV_VALUE(OpIntfIdRequest, key)
};

// Written by clients
struct OpIntfIdClientConfig : Quarm::Table {
  using Table::Table;
  QUARM_ROWS(OpIntfIdRequest, request)
};

using OpIntfIdClientsConfig = Clients<OpIntfIdClientConfig>;

}  // namespace ProactiveArp

namespace MonitoredNexthop {
using namespace Model;

using Entry = NexthopEntry;

struct NexthopReqEntry : Kuv::Entity {
  KUV_KEY(Entry, key)
  KUV_ATTRIBUTE(U64, triggerResolution)
};

struct NexthopAggEntry : NexthopReqEntry {  // client: the name of each client, with the value true
  KUV_MAP(String, bool, client)
};

// Written by ProactiveArpInputSm
struct Status : Kuv::Entity {
  KUV_NAMED(Status)
  KUV_CHILDREN(Entry, NexthopAggEntry, nextHop)
};

struct VrfStatusDir : Kuv::Entity {
  KUV_CHILDREN(String, Status, vrfStatus)
};

namespace Input {
using namespace Model;

// Written by the managers, RibNexthopSm
struct Status : Kuv::Entity {
  KUV_NAMED(Status)
  KUV_CHILDREN(Entry, NexthopReqEntry, nextHop)
};

struct VrfStatusDir : Kuv::Entity {
  KUV_NAMED(VrfStatusDir)
  KUV_CHILDREN(String, Status, vrfStatus)
};

Ptr<VrfStatusDir> vrfStatusDirFactory(String const& name);

}  // namespace Input

}  // namespace MonitoredNexthop

namespace RibNextHop {
using namespace Model;

using Entry = NexthopEntry;

// Written by clients, file. A request with the value 0 gets no response
struct RequestSet : Kuv::Entity {
  KUV_MAP(Entry, U32, request)
};

// Written by RibNexthopSm
struct ResponseSet : Kuv::Entity {
  KUV_KEY(String, vrfName)
  KUV_SET(Entry, response)
};

struct ResponseDir : Kuv::Entity {
  KUV_CHILDREN(String, ResponseSet, vrf)
};

}  // namespace RibNextHop

}  // namespace Arp
