// Files what other agents want resolved under the VRF that it belongs to.
//
// Each client has a table of requests in shared memory, and a request names an interface, not a VRF:
//
//   clientConfig          an ordinary request goes into the monitored next-hop status of its VRF, from which the VRF's
//                         MonitoredNexthopSm keeps it resolved. The interface's status says which VRF that is.
//   opIntfIdClientConfig  one by operational interface id goes into the VRF's aggregated requests, which its adjacency
//                         manager reads. The interface's configuration says the VRF, or without an interface the VRF
//                         id.
//
// The tables' watchers (ClientSm.h) do the filing; this machine has what they ask for, and sends them to the requests
// of an interface or VRF that has changed. The statuses outlive the agent: the first thing after all requests are filed
// is to take out what no table asks for any more. The machine's own end changes nothing in them.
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
