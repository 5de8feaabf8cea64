#include "standalone/ConfigCheck.h"

#include <filesystem>

#include "Arp/cache/ArpZduSm.h"
#include "Arp/view/AgentRunMode.h"
#include "Arp/view/Toggles.h"
#include "KernelMirror/Interfaces.h"
#include "Kovnet/KernelFeed.h"
#include "Kovnet/NetNs.h"
#include "Model/ArpConfig.h"
#include "Model/ArpNexthop.h"
#include "Model/ArpTable.h"
#include "Model/Virtual.h"
#include "Neighbor/Neigh.h"

namespace {
using namespace Model;
using Kuv::format;
using Lines = std::vector<String>;
using Configured = Arp::Lib::NeighborResolution::Config::SourceRoot;
using Interfaces = std::set<IntfId>;
// The existing devices with their addresses. The empty name has the addresses of all devices.
using Ports = std::map<IntfId, std::vector<IpGenAddrWithMask>>;
using PortsByVrf = std::map<String, Ports>;
using Neighbors = std::map<Arp::InputConfigKey, EthAddr>;
using WriterOfSource = std::map<Arp::ArpSource, String>;

Ptr<Configured const> configuredNeighbors(Ptr<Statehub::EntityManager> const& stateDatabase) {
  return Mirror::entityAt<Configured>(stateDatabase, "arp/neighborResolution/config/cli");
}

void checkVrfs(Ip::AllVrfStatusLocal const& vrfs, Lines& lines) {
  for (auto const& [name, vrf] : vrfs.vrf()) {
    auto const& ns = vrf->networkNamespace();
    bool const isDefault = ns == NamespaceName::defaultNamespace();
    if (name == "default") {
      if (!isDefault)
        lines.push_back(format("the VRF default is always the namespace in which the agent runs, not \"{}\"", ns));
      continue;
    }
    if (vrf->state() != Ip::active)
      lines.push_back(format("VRF {}: the agent does not serve it, because its state is not \"active\"", name));
    if (Kovnet::namespaceId(ns.c_str()) == 0)
      lines.push_back(format("VRF {}: the namespace \"{}\" does not exist yet", name, ns));
  }
}

struct Reader : Kovnet::KernelFeed::Sink {
  Ports ports;
  bool isComplete = false;
  std::map<U32, IntfId> names;
  void passBegins() override {}
  void link(Kovnet::KernelLink const& link, bool) override {
    if (auto const intfId = Kovnet::stringToOxaIntf(link.deviceName)) ports[names[link.ifIndex] = *intfId];
  }
  void address(Kovnet::KernelAddress const& address, bool) override {
    if (!names.contains(address.ifIndex)) return;
    for (auto const intfId : {names[address.ifIndex], IntfId()}) ports[intfId].push_back(address.addr);
  }
  void neighbor(Kovnet::KernelNeighbor const&, bool) override { isComplete = true; }  // they come after the addresses
};

Ports portsIn(NamespaceName const& ns) try {
  Reader reader;
  Kovnet::KernelFeed feed(ns, reader);
  while (!reader.isComplete && feed.readPass()) continue;  // there may be very many neighbours
  return reader.ports;
} catch (Kuv::Errno const&) {
  return {};  // there is no such namespace
}

// Reports interfaces that have no device. The device may still be added, unless the name is misspelt. The message
// starts with `begin`, for example "no VRF has".
void reportMissing(String const& begin, Interfaces const& wanted, Ports const& present, Lines& lines) {
  String names;
  for (auto const intfId : wanted) {
    if (!present.contains(intfId)) names += format(" {}", intfId);
  }
  if (!names.empty()) lines.push_back(format("{} these interfaces yet:{}", begin, names));
}

void checkInterfaces(Ptr<Statehub::EntityManager> const& stateDatabase, Ports const& present, Lines& lines) {
  Interfaces wanted;
  if (present.empty())
    lines.push_back("the agent has no interfaces yet: no network device has a name such as Ethernet1 or Vlan10");
  for (auto const& [name, intf] : Mirror::entityAt<Arp::Config>(stateDatabase, "arp/config")->arpIntfConfig()) {
    if (auto const intfId = Kovnet::stringToOxaIntf(name)) {
      wanted.insert(*intfId);
    } else {
      lines.push_back(format("arp/config: \"{}\" is not the name of an interface, such as Ethernet1", name));
    }
  }
  for (auto const& [intfId, intf] : Mirror::entityAt<Ip::Config>(stateDatabase, "ip/config")->ipIntfConfig())
    wanted.insert(intfId);
  for (auto const& [intfId, intf] : configuredNeighbors(stateDatabase)->interface()) wanted.insert(intfId);
  reportMissing("no VRF has", wanted, present, lines);
}

// Reports a neighbour that can't have an effect. Addresses outside the interface's subnets are added to `outside`.
void checkNeighbor(String const& where, Arp::InputConfigKey const& key, EthAddr mac, Ports const& ports,
                   String& outside, Lines& lines) {
  auto const& [addr, intfId] = key;
  if (mac.isZero()) lines.push_back(format("{}: the neighbour {} cannot have the MAC {}", where, addr, mac));
  if (!addr.isUnicast() || addr.isLoopback())
    return lines.push_back(format("{}: {} cannot be the address of a neighbour", where, addr));
  if (addr.isV6() && intfId == IntfId())
    return lines.push_back(format("{}: the IPv6 neighbour {} needs an interface", where, addr));
  auto const port = ports.find(intfId);
  if (port == ports.end()) return;
  bool known = addr.isLinkLocal();
  for (auto const& own : port->second) {
    if (own.addr() == addr)
      return lines.push_back(format("{}: the neighbour {} has the switch's own address", where, addr));
    known |= own.contains(addr);
  }
  if (!known) outside += format(" {}", addr);
}

// `where` begins each line, for example "arp/input/config/fabric, VRF blue".
void checkNeighbors(String const& where, Neighbors const& wanted, Ports const& ports, Lines& lines) {
  String outside;
  for (auto const& [key, mac] : wanted) checkNeighbor(where, key, mac, ports, outside, lines);
  if (!outside.empty())
    lines.push_back(
        format("{}: these neighbours are outside their interface's subnets, and are not used yet:{}", where, outside));
}

void checkNeighbors(Configured const& configured, Ports const& ports, Lines& lines) {
  for (auto const& [intfId, intf] : configured.interface()) {
    Neighbors wanted;
    for (auto const* some : {&intf->v4Neighbor_, &intf->v6Neighbor_}) {
      for (auto const& [addr, mac] : some->walk()) wanted[{addr, intfId}] = mac;
    }
    checkNeighbors(format("{}", intfId), wanted, ports, lines);
  }
}

// Reports that a VRF is not defined, or which of the wanted interfaces it doesn't have. `path` is the path of the
// settings that name them, for example "arp/input/config/fabric".
void reportMissingInVrf(String const& path, String const& vrfName, Interfaces const& wanted, PortsByVrf const& byVrf,
                        Lines& lines) {
  auto const present = byVrf.find(vrfName);
  if (present == byVrf.end())
    return lines.push_back(format("{}: \"ip/vrf/status/local\" does not define the VRF {}", path, vrfName));
  reportMissing(format("{}: VRF {} does not have", path, vrfName), wanted, present->second, lines);
}

void checkWriter(String const& name, Arp::InputConfig const& config, PortsByVrf const& byVrf, WriterOfSource& writers,
                 Lines& lines) {
  auto const path = "arp/input/config/" + name;
  if (config.source() == Arp::ArpSource()) {
    lines.push_back(format("{}: these neighbours are ignored, because \"source\" is missing", path));
  } else if (auto const [other, isNew] = writers.try_emplace(config.source(), path); !isNew) {
    lines.push_back(format("{}: {} has the same \"source\", {}, so the neighbours of only one of them are used", path,
                           other->second, config.source()));
  }
  for (auto const& [vrfName, vrf] : config.vrf()) {
    auto const where = format("{}, VRF {}", path, vrfName);
    Interfaces wanted;
    Neighbors all;
    for (auto const* entries : {&vrf->ipv4_, &vrf->ipv6_}) {
      for (auto const& [key, entry] : entries->walk()) {
        if (entry.key() != key)
          lines.push_back(format("{}: the address or interface in the entry {} differs from its key", where, key));
        all[key] = entry.ethAddr;
        if (key.intfId != IntfId()) wanted.insert(key.intfId);
      }
    }
    auto const ports = byVrf.find(vrfName);
    checkNeighbors(where, all, ports == byVrf.end() ? Ports() : ports->second, lines);
    reportMissingInVrf(path, vrfName, wanted, byVrf, lines);
  }
}

void checkNextHops(String const& vrfName, Arp::RibNextHop::RequestSet const& requests, PortsByVrf const& byVrf,
                   Lines& lines) {
  auto const path = "arp/ribNextHop/request/" + vrfName;
  Interfaces wanted;
  for (auto const& [nextHop, count] : requests.request()) {
    if (Arp::eligibleMonitoredNextHopEntry(nextHop.intfId, nextHop.ipGenAddr)) {
      wanted.insert(nextHop.intfId);
    } else {
      lines.push_back(format("{}: {} needs an interface and the address of a neighbour", path, nextHop));
    }
  }
  reportMissingInVrf(path, vrfName, wanted, byVrf, lines);
}

// On this machine, the MACs with which the proxies answer can only come from the file.
void checkProxies(Ptr<Statehub::EntityManager> const& stateDatabase, Lines& lines) {
  auto const virtualMacs =
      Mirror::entityAt<ProxyArp::VirtualMacStatus>(stateDatabase, "routing/proxyArp/virtualMacStatus");
  for (auto const& [intfId, intf] : Mirror::entityAt<Ip::Config>(stateDatabase, "ip/config")->ipIntfConfig()) {
    auto const [active, mac, arpMac] = virtualMacs->virtualMac(intfId);
    bool const answers = active && !mac.isZero() && !arpMac.isZero();
    if (!answers && (intf->proxyArpEnabled() || intf->localProxyArpEnabled()))
      lines.push_back(format("{}: proxy ARP needs an active MAC in \"routing/proxyArp/virtualMacStatus\"", intfId));
  }
  if (!Mirror::entityAt<Bridging::Config>(stateDatabase, "bridging/config")->bridgeMacAddr().isZero()) return;
  for (auto const& [name, intf] : Mirror::entityAt<Arp::Config>(stateDatabase, "arp/config")->arpIntfConfig()) {
    if (intf->checkProxyNdEnabled() || intf->dadProxyEnabled())
      lines.push_back(format("{}: the IPv6 proxies need a bridgeMacAddr in \"bridging/config\"", name));
  }
}

// Neighbours are saved in directories that a plain machine may not have.
void checkSavedNeighbors(Ptr<Statehub::EntityManager> const& stateDatabase, Lines& lines) {
  auto const saved = [&lines](String const& file) {
    auto const directory = std::filesystem::path(file).parent_path();
    if (!std::filesystem::is_directory(directory))
      lines.push_back(format("neighbours cannot be saved, because the folder {} does not exist", directory.string()));
  };
  if (Mirror::entityAt<Zdu::ZduStatus>(stateDatabase, "zdu/hardware/status")->hitlessReload())
    saved(ArpZdu::zduArpFileName());
  auto const config = Mirror::entityAt<Arp::Config>(stateDatabase, "arp/config");
  if (!config->ip4PersistEnabled() && !config->ip6PersistEnabled() && !config->legacyIp4PersistEnabled() &&
      !config->legacyIp6PersistEnabled())
    return;
  saved(Arp::RedundancyAgentConfig().cacheFileName);
  auto const hardware = Mirror::entityAt<Arp::Hardware::Status>(stateDatabase, "arp/hardware/status");
  if (!hardware->arpTableSize() || !hardware->ip6NeighborTableSize())
    lines.push_back("neighbours are not saved: \"arp/hardware/status\" needs arpTableSize and ip6NeighborTableSize");
}
}  // namespace

void refuseSharedNamespaces(Ip::AllVrfStatusLocal const& vrfs) {
  auto const identity = [](NamespaceName const& ns) {
    auto const id = Kovnet::namespaceId(ns.c_str());
    return std::pair(id, id ? NamespaceName() : ns);  // one that doesn't exist yet is identified by its name
  };
  std::map<std::pair<U64, NamespaceName>, VrfName> users{{identity(NamespaceName::defaultNamespace()), "default"}};
  for (auto const& [name, vrf] : vrfs.vrf()) {
    auto const& ns = vrf->networkNamespace();
    if (name == "default" || ns == NamespaceName()) continue;
    auto const [user, isNew] = users.try_emplace(identity(ns), name);
    if (!isNew)
      throw std::invalid_argument(
          format("VRFs {} and {} have the same namespace, \"{}\", but each VRF needs its own", user->second, name, ns));
  }
}

Lines ineffectiveSettings(Ptr<Statehub::EntityManager> const& stateDatabase) {
  Lines lines;
  auto const all = Mirror::entityAt<Ip::AllVrfStatusLocal>(stateDatabase, Cell::path("ip/vrf/status/local", 0));
  checkVrfs(*all, lines);
  PortsByVrf byVrf;
  Ports ports;
  for (auto const& [name, vrf] : all->vrf()) {
    byVrf[name] = portsIn(vrf->networkNamespace());
    ports.insert(byVrf[name].begin(), byVrf[name].end());
  }
  checkInterfaces(stateDatabase, ports, lines);
  checkNeighbors(*configuredNeighbors(stateDatabase), ports, lines);
  WriterOfSource writers{{93, "the agent's own IPv6 proxy"}, {190, "arp/neighborResolution/config/cli"}};
  for (auto const& [name, config] : Mirror::entityAt<Kuv::Dir>(stateDatabase, "arp/input/config")->entityPtr()) {
    if (auto const known = boost::dynamic_pointer_cast<Arp::InputConfig>(config))
      checkWriter(name, *known, byVrf, writers, lines);
  }
  for (auto const& [vrfName, requests] :
       Mirror::entityAt<Kuv::Dir>(stateDatabase, "arp/ribNextHop/request")->entityPtr()) {
    if (auto const known = boost::dynamic_pointer_cast<Arp::RibNextHop::RequestSet>(requests))
      checkNextHops(vrfName, *known, byVrf, lines);
  }
  checkProxies(stateDatabase, lines);
  checkSavedNeighbors(stateDatabase, lines);
  auto const global = Mirror::entityAt<Ip::IpGlobalConfigParams>(stateDatabase, "ip/globalConfigParams");
  if (global->duplicateAddressDetectionLogging() && Arp::toggleArpFibRefactorEnabled())
    lines.push_back("duplicateAddressDetectionLogging works only with \"ArpFibRefactor\": false in \"Arp.json\"");
  return lines;
}
