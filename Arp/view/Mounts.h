// Mounts the data that the agent shares with other agents: entities of the state database, and the tables in shared
// memory that exist once for the whole switch. The tables of a single VRF are in Arp/view/VrfMounts.h.
//
// The lists in Mounts.cpp contain the path of each of them, and the attribute below that refers to it. The agent mounts
// them in this order. When the mounts are complete, the agent calls entify(), which looks everything up and sets the
// attributes. It does this again each time the mounts are repeated. If an entity has been replaced, its attribute then
// refers to the new one. If an entity is missing or has another type, this is traced, and its attribute stays as it is.
//
// A mount can fail, for example while another process still writes a table that the agent is going to write. Mounting
// again retries the failed ones. `exchanges` counts the changed attributes. Code that depends on all mounts only has to
// compare this number.
#pragma once

#include "AgentBase/AgentBase.h"
#include "Arp/view/NexthopClients.h"
#include "Model/ArpConfig.h"
#include "Model/ArpFile.h"
#include "Model/ArpNexthop.h"
#include "Model/ArpTable.h"
#include "Model/Interface.h"
#include "Model/Ip.h"
#include "Model/Routing.h"
#include "Model/Virtual.h"
#include "Model/Vrf.h"

namespace Arp {
using namespace Model;

class Mounts : public Kuv::Entity {
 public:
  void doMount(AgentBase::CAgent& agent) const;
  void shmemDoMount(Ptr<KuvSharedMem::MountGroup> const& group, Ptr<KuvSharedMem::EntityManager const> const& tables);
  // Returns false if something is missing.
  bool entify(Ptr<Statehub::EntityManager> const& database, Ptr<KuvSharedMem::EntityManager> const& tables);
  KUV_ATTRIBUTE(U32, exchanges)

  String proactiveArpClientPath(MonitoredNexthopAgent::Client client) const;
  String proactiveArpOpIntfIdClientPath(MonitoredNexthopAgent::OpIntfIdClient client) const;
  KUV_PART(ProactiveArp::AllClientsConfig, allClientsConfig)  // the clients' tables
  KUV_PART(ProactiveArp::OpIntfIdClientsConfig, opIntfIdClientsConfig)

  KUV_ATTRIBUTE(Ptr<File::Config>, activeFileConfig)
  KUV_ATTRIBUTE(Ptr<File::Status>, activeFileStatus)
  KUV_ATTRIBUTE(Ptr<AgentLib::ShowDebug>, agentLibShowDebug)
  KUV_ATTRIBUTE(Ptr<Interface::EthIntfStatusDir const>, allEthIntfStatus)
  KUV_ATTRIBUTE(Ptr<Routing::RouteSummary::AllVrfRouteSummary>, allVrfRouteSummary)
  KUV_ATTRIBUTE(Ptr<Ip::AllVrfStatusLocal const>, allVrfStatusLocal)
  KUV_ATTRIBUTE(Ptr<Config const>, arpConfig)
  KUV_ATTRIBUTE(Ptr<Kuv::Dir>, arpFileInputConfig)
  KUV_ATTRIBUTE(Ptr<File::Input::Config>, arpFileInputConfigLocal)  // the agent's own, in that directory
  KUV_ATTRIBUTE(Ptr<Hardware::Status const>, arpHardwareStatus)
  KUV_ATTRIBUTE(Ptr<Kuv::Dir>, arpInputConfig)
  KUV_ATTRIBUTE(Ptr<Kuv::Dir>, arpInputConfigLocal)
  KUV_ATTRIBUTE(Ptr<InputStatus>, arpInputStatus)
  KUV_ATTRIBUTE(Ptr<ArpIntfToMacDir>, arpIntfToMac)
  KUV_ATTRIBUTE(Ptr<Table::Status>, arpQuarm)  // the neighbour table
  KUV_ATTRIBUTE(Ptr<Stage::AgentConfig>, zduBootAgentConfig)
  KUV_ATTRIBUTE(Ptr<Stage::AgentStatus>, zduBootAgentStatus)
  KUV_ATTRIBUTE(Ptr<Stage::CompletionStatusDir const>, zduBootCompletionStatus)
  KUV_ATTRIBUTE(Ptr<Stage::ProgressDir>, zduBootProgress)
  KUV_ATTRIBUTE(Ptr<Stage::AgentConfig>, zduShutdownAgentConfig)
  KUV_ATTRIBUTE(Ptr<Stage::AgentStatus>, zduShutdownAgentStatus)
  KUV_ATTRIBUTE(Ptr<Stage::CompletionStatusDir const>, zduShutdownCompletionStatus)
  KUV_ATTRIBUTE(Ptr<Stage::ProgressDir>, zduShutdownProgress)
  KUV_ATTRIBUTE(Ptr<::Agent::StartupStatus>, zduStartupStatus)
  KUV_ATTRIBUTE(Ptr<Zdu::ZduStatus>, zduStatus)
  KUV_ATTRIBUTE(Ptr<Routing::General::Config const>, routingGeneralConfig)
  KUV_ATTRIBUTE(Ptr<Routing::AttachedRouteStatus>, attachedRouteStatus)
  KUV_ATTRIBUTE(Ptr<Routing::AttachedRouteStatus>, attachedRoute6Status)
  KUV_ATTRIBUTE(Ptr<Bridging::Config const>, bridgingConfig)
  KUV_ATTRIBUTE(Ptr<Quarm::Bridging::Status const>, bridgingStatus)
  KUV_ATTRIBUTE(Ptr<CacheCapacity::StatusDir>, cacheCapacityStatus)
  KUV_ATTRIBUTE(Ptr<CliStatus>, cliStatus)
  KUV_ATTRIBUTE(Ptr<Routing::ConnectedRouteLeakStatus const>, connectedRouteLeakStatus)
  KUV_ATTRIBUTE(Ptr<Routing::ConnectedRouteLeakStatus const>, connectedRoute6LeakStatus)
  KUV_ATTRIBUTE(Ptr<FileReplication::Status const>, fileReplicationStatus)
  KUV_ATTRIBUTE(Ptr<HostInject::HostInjectConfig const>, host4InjectConfig)
  KUV_ATTRIBUTE(Ptr<HostInject::HostInjectConfig const>, host6InjectConfig)
  KUV_ATTRIBUTE(Ptr<Interface::AllIntfStatusDir const>, intfStatusAll)
  KUV_ATTRIBUTE(Ptr<Interface::AllIntfStatusLocalDir const>, intfStatusLocalAll)
  KUV_ATTRIBUTE(Ptr<Ip::Config const>, ipConfig)
  KUV_ATTRIBUTE(Ptr<Ip::IpGlobalConfigParams const>, ipGlobalConfig)
  KUV_ATTRIBUTE(Ptr<Ip::Status const>, ipStatus)
  KUV_ATTRIBUTE(Ptr<Ip6ArpIntfToMacDir>, ip6ArpIntfToMac)
  KUV_ATTRIBUTE(Ptr<Ip6::Status const>, ip6Status)
  KUV_ATTRIBUTE(Ptr<KernelNetInfo::ArpIntfStatus const>, kniArpIntfStatus)  // the kernel's neighbours, all namespaces
  KUV_ATTRIBUTE(Ptr<KernelNetInfo::NsIdMap const>, kniNsIdMap)
  KUV_ATTRIBUTE(Ptr<L3::Config const>, l3Config)
  KUV_ATTRIBUTE(Ptr<L3::Intf::StatusDir const>, l3IntfStatusDir)
  KUV_ATTRIBUTE(Ptr<MonitoredNexthop::Status>, monitoredNexthopStatus)
  KUV_ATTRIBUTE(Ptr<MonitoredNexthop::VrfStatusDir>, monitoredNexthopVrfStatus)
  KUV_ATTRIBUTE(Ptr<InputConfig>, neighborResolutionInputConfig)
  KUV_ATTRIBUTE(Ptr<Lib::NeighborResolution::Config::SourceRoot const>, neighborResolutionSourceRoot)
  KUV_ATTRIBUTE(Ptr<InputConfig>, proxyInputConfig)
  KUV_ATTRIBUTE(Ptr<ProxyNdStatus>, proxyNdStatus)
  KUV_ATTRIBUTE(Ptr<Kuv::Dir const>, ribNextHopRequest)
  KUV_ATTRIBUTE(Ptr<RibNextHop::ResponseDir>, ribNextHopResponse)
  KUV_ATTRIBUTE(Ptr<RouterAdvt::Status const>, routerAdvtStatus)
  KUV_ATTRIBUTE(Ptr<Kuv::Dir const>, routingFibReady)
  KUV_ATTRIBUTE(Ptr<VirtualIpAsReceiveRoute const>, virtualIpAsReceiveRoute)
  KUV_ATTRIBUTE(Ptr<VirtualIp::VirtualIpStatus const>, virtualIpStatus)
  KUV_ATTRIBUTE(Ptr<VirtualIp::VirtualIp6Status const>, virtualIp6Status)
  KUV_ATTRIBUTE(Ptr<ProxyArp::VirtualMacStatus const>, virtualMacStatus)
  KUV_ATTRIBUTE(Ptr<Routing::Fhrp::VirtualRouterMacStatus const>, virtualRouterMacStatus)
  KUV_ATTRIBUTE(Ptr<ArpVirtualSubnetStatusDir const>, virtualSubnetStatus)
  KUV_ATTRIBUTE(Ptr<Vrf::VrfIdMap::Status const>, vrfIdMap)
  KUV_ATTRIBUTE(Ptr<Vrf::VrfIdMap::NameToIdMapWrapper>, vrfNameToIdMapWrapper)
  KUV_ATTRIBUTE(Ptr<Routing::VrfPrioritizationConfigAll const>, vrfPrioritizationConfigAll)

 private:
  std::set<String> mounted_;  // the paths of the mounted tables
};

}  // namespace Arp
