// Makes the agent's own requests for next hops look like those of other agents.
//
// Two applications ask inside the agent: "aggOpIntfId" (the adjacency managers) and "rib" (the routing agent's
// requests, RibNexthopSm.h). Each has a directory with one input for each VRF. All inputs of an application together
// become one client table of its name, which ProactiveArpInputSm reads like any other. A next hop stands there as long
// as one VRF still asks for it; clientEntryVrfList says which do. Each change of its trigger in an input counts one in
// the table.
#pragma once

#include "Arp/nexthop/NexthopTrace.h"
#include "Kuv/StateMachine.h"
#include "Model/ArpNexthop.h"

namespace MonitoredNexthopAgent {
using Kuv::Ptr, Kuv::String, L3::VrfName;
using Entry = Arp::NexthopEntry;

struct AppVrfName {
  String appName;
  VrfName vrfName;
  KUV_VALUE(AppVrfName, appName, vrfName)
};

struct NexthopReqEntryVrfList : Kuv::Entity {
  KUV_KEY(Entry, entry)
  KUV_SET(VrfName, vrf)
};
struct ClientEntryVrfList : Kuv::Entity {
  KUV_KEY(String, clientName)
  KUV_CHILDREN(Entry, NexthopReqEntryVrfList, entryVrfList)
};

class ConvertToProactiveArpInputSm : public Kuv::StateMachine {
 public:
  using VrfStatusDir = Arp::MonitoredNexthop::Input::VrfStatusDir;
  struct Inputs {
    Ptr<VrfStatusDir const> aggOpIntfIdNhInputVrfDir, ribInputVrfDir;
    Ptr<Arp::ProactiveArp::AllClientsConfig> allClientsConfig;
    bool operator==(Inputs const&) const = default;
  } const in;
  explicit ConvertToProactiveArpInputSm(Inputs inputs);
  KUV_CHILDREN(String, ClientEntryVrfList, clientEntryVrfList)

  // Copies one input into its application's table, and takes its part back when it ends.
  class NexthopReqEntryReactor : public Kuv::StateMachine {
   public:
    struct Inputs {
      AppVrfName appVrfName;
      Ptr<Arp::MonitoredNexthop::Input::Status const> mnhInputStatus;
      Ptr<Arp::ProactiveArp::ClientConfig> proactiveClientConfig;
      Ptr<ClientEntryVrfList> clientEntryVrfList;
      bool operator==(Inputs const&) const = default;
    } const in;
    explicit NexthopReqEntryReactor(Inputs inputs);

   private:
    using NexthopReqEntry = Arp::MonitoredNexthop::NexthopReqEntry;
    void handleDestruction() override;
    void handleNexthop(Entry const& nexthop, Ptr<NexthopReqEntry> const& old);
    void add(Entry const& nexthop);
    void remove(Entry const& nexthop);
    void handleTriggerResolution(Entry const& nexthop);
  };
  KUV_CHILDREN(AppVrfName, NexthopReqEntryReactor, nexthopReqEntryReactor)

 private:
  void follow(Ptr<VrfStatusDir const> const& dir);
  void handleVrfStatus(VrfStatusDir const& dir, String const& vrfName);
  Ptr<Arp::ProactiveArp::ClientConfig> getClientConfig(String const& name) const;
};

}  // namespace MonitoredNexthopAgent
