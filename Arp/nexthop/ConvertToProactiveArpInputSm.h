// Converts the next-hop requests that come from inside the agent to client tables, like those of other agents.
//
// There are two kinds: "aggOpIntfId" (from the neighbour managers that use the FIB's routes) and "rib" (forwarded from
// the routing agent, RibNexthopSm.h). Each kind has a directory with one input for each VRF. All inputs of a directory
// together become one client table of the same name, which ProactiveArpInputSm reads like any other. The table contains
// a next hop while at least one VRF requests it; clientEntryVrfList lists these VRFs. Each change of a next hop's
// trigger in an input adds one to its trigger in the table.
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

  // Copies one input into its client table. When the input is removed, its requests are withdrawn.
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
