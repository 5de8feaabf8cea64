#include "AgentBase/Paths.h"

#include "AgentBase/AgentBase.h"
#include "Model/ArpConfig.h"
#include "Model/ArpFile.h"
#include "Model/ArpNexthop.h"
#include "Model/ArpTable.h"
#include "Model/Interface.h"
#include "Model/Ip.h"
#include "Model/Routing.h"
#include "Model/Virtual.h"
#include "Model/Vrf.h"

namespace Statehub {

namespace {
template <class T> Kuv::Ptr<Kuv::Entity> make() { return Pelmo::make<T>(); }
template <class T> constexpr Kind a{&make<T>};
template <class T> constexpr Kind directoryOf{&make<Kuv::Dir>, &make<T>};
constexpr Kind directory{&make<Kuv::Dir>};  // for paths that must exist, but aren't read

using Paths = std::map<String, Kind>;

Paths const& plainPaths() {
  static Paths const paths{
      {"agent/debug/registry/Arp", a<AgentLib::ShowDebug>},
      {"arp/clistatus", a<Arp::CliStatus>},
      {"arp/config", a<Arp::Config>},
      {"arp/file/config", a<Arp::File::Config>},
      {"arp/file/input/config", directoryOf<Arp::File::Input::Config>},
      {"arp/file/status", a<Arp::File::Status>},
      {"arp/hardware/status", a<Arp::Hardware::Status>},
      {"arp/input/config", directoryOf<Arp::InputConfig>},
      {"arp/input/status", a<Arp::InputStatus>},
      {"arp/intfToMac", a<Arp::ArpIntfToMacDir>},
      {"arp/ip6IntfToMac", a<Arp::Ip6ArpIntfToMacDir>},
      {"arp/monitorednexthop/status", a<Arp::MonitoredNexthop::Status>},
      {"arp/monitorednexthop/vrf/status", a<Arp::MonitoredNexthop::VrfStatusDir>},
      {"arp/neighborResolution/config/cli", a<Arp::Lib::NeighborResolution::Config::SourceRoot>},
      {"arp/proxyNdStatus", a<Arp::ProxyNdStatus>},
      {"arp/ribNextHop/request", directoryOf<Arp::RibNextHop::RequestSet>},  // by VRF name
      {"arp/ribNextHop/response", a<Arp::RibNextHop::ResponseDir>},
      {"arp/routerAdvt/status", a<Arp::RouterAdvt::Status>},
      {"arp/virtualIpAsReceiveRoute", a<Arp::VirtualIpAsReceiveRoute>},
      {"arp/virtualSubnets", a<Arp::ArpVirtualSubnetStatusDir>},
      {"bridging/config", a<Bridging::Config>},
      {"interface/status/all", a<Interface::AllIntfStatusDir>},
      {"interface/status/eth/intf", a<Interface::EthIntfStatusDir>},
      {"ip/config", a<Ip::Config>},
      {"ip/globalConfigParams", a<Ip::IpGlobalConfigParams>},
      {"ip/status", a<Ip::Status>},
      {"ip6/config", directory},
      {"ip6/status", a<Ip6::Status>},
      {"l3/config", a<L3::Config>},
      {"l3/intf/config", directory},
      {"l3/intf/status", a<L3::Intf::StatusDir>},
      {"redundancy/fileReplication/status", a<FileReplication::Status>},
      {"redundancy/status", a<Redundancy::RedundancyStatus>},
      {"routing/attached-host/config", a<HostInject::HostInjectConfig>},
      {"routing/fhrp/virtualIpStatus", a<VirtualIp::VirtualIpStatus>},
      {"routing/fhrp/vrMacStatus", a<Routing::Fhrp::VirtualRouterMacStatus>},
      {"routing/general/config/global", a<Routing::General::Config>},
      {"routing/general/config/vrfPrioritization", a<Routing::VrfPrioritizationConfigAll>},
      {"routing/proxyArp/virtualMacStatus", a<ProxyArp::VirtualMacStatus>},
      {"routing6/attached-host/config", a<HostInject::HostInjectConfig>},
      {"routing6/fhrp/virtualIpStatus", a<VirtualIp::VirtualIp6Status>},
      {"zdu/hardware/status", a<Zdu::ZduStatus>},
  };
  return paths;
}

Paths const& cellLocalPaths() {
  static Paths const paths{
      {"agent/startupStatus/Arp", a<Agent::StartupStatus>},
      {"arp/input/config/local", directoryOf<Arp::InputConfig>},
      {"interface/status/local", a<Interface::AllIntfStatusLocalDir>},
      {"ip/vrf/status/local", a<Ip::AllVrfStatusLocal>},
      {"routing/fibReady", directoryOf<TormelReady::FibReady>},  // by VRF name
      {"stage/boot/completionstatus", a<Stage::CompletionStatusDir>},
      {"stage/boot/progress", a<Stage::ProgressDir>},
      {"stage/shutdown/completionstatus", a<Stage::CompletionStatusDir>},
      {"stage/shutdown/progress", a<Stage::ProgressDir>},
      {"stageAgentStatus/boot/Arp", a<Stage::AgentStatus>},
      {"stageAgentStatus/shutdown/Arp", a<Stage::AgentStatus>},
      {"stageInput/boot/Arp", a<Stage::AgentConfig>},
      {"stageInput/shutdown/Arp", a<Stage::AgentConfig>},
      {"vrf/vrfNameStatus", a<Vrf::VrfIdMap::NameToIdMapWrapper>},
  };
  return paths;
}

Kind const* find(Paths const& paths, String const& path) {
  auto const known = paths.find(path);
  return known == paths.end() ? nullptr : &known->second;
}
}  // namespace

Kind const* kindAt(String const& path) {
  static auto const cell = Cell::path("", 0);
  return path.starts_with(cell) ? find(cellLocalPaths(), path.substr(cell.size())) : find(plainPaths(), path);
}

}  // namespace Statehub
