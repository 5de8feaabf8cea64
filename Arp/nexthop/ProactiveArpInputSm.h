// Files the next-hop requests of other agents in their VRFs.
//
// Each client has a table of requests in shared memory. A request names an interface, not a VRF:
//
//   clientConfig          ordinary requests. They are filed in the monitored next-hop status of their VRF, whose
//                         MonitoredNexthopSm keeps the next hops resolved. The interface's status names the VRF.
//   opIntfIdClientConfig  requests by operational interface id. They are filed in the aggregated requests of their VRF,
//                         which the VRF's neighbour manager reads. The interface's configuration names the VRF. A
//                         request without an interface contains the VRF id instead.
//
// The state machines that watch the tables (ClientSm.h) file the requests. This state machine maps interfaces to VRFs
// for them, and makes them handle their requests again when an interface or VRF changes.
//
// The filed requests stay when the agent ends. So when this state machine starts, it first files all present requests,
// and then removes those that are no longer in any table.
#pragma once

#include "Arp/nexthop/ClientSm.h"
#include "Arp/nexthop/IntfVrfs.h"

namespace MonitoredNexthopAgent {

class ProactiveArpInputSm : public Kuv::StateMachine {
 public:
  struct Inputs {
    Ptr<Arp::ProactiveArp::AllClientsConfig const> allClientsConfig;
    Ptr<Arp::ProactiveArp::OpIntfIdClientsConfig const> opIntfIdClientsConfig;
    Ptr<Ip::Status const> ipStatus;
    Ptr<Ip6::Status const> ip6Status;
    Ptr<Arp::MonitoredNexthop::Status> status;  // the default VRF's
    Ptr<Arp::MonitoredNexthop::VrfStatusDir> vrfStatusDir;
    Ptr<Arp::AggNexthopRequestConfig> aggNextHopReq;
    Ptr<Vrf::VrfIdMap::Status const> vrfIdMap;
    Ptr<Ip::Config const> ipConfig;
    bool operator==(Inputs const&) const = default;
  } const in;
  explicit ProactiveArpInputSm(Inputs inputs);

  VrfName getVrfName(Arp::ProactiveArp::Entry const& entry) const;          // empty: none
  VrfName getVrfName(Arp::ProactiveArp::OpIntfIdEntry const& entry) const;  // empty: none
  Ptr<Arp::MonitoredNexthop::Status> getVrfStatus(String const& vrfName) const;

  KUV_CHILD(IntfVrfs<UsableIp4>, intfToVrf)
  KUV_CHILD(IntfVrfs<UsableIp6>, intf6ToVrf)
  KUV_CHILD(IntfVrfs<Configured>, intfConfigToVrf)
  KUV_CHILDREN(String, ClientSm, clientConfig)
  KUV_CHILDREN(String, OpIntfIdClientSm, opIntfIdClientConfig)

 private:
  void handleIntf(IntfId const& intf);
  void handleIntfConfig(IntfId const& intf);
  void handleVrfStatus(String const& vrfName);
  void handleVrfId(VrfId const& vrfId);
  void maybeCleanupVrfStatus(String const& vrfName);
  void maybeCleanupAggRequests(Arp::VrfAggNexthopRequest& requests);
};

}  // namespace MonitoredNexthopAgent
