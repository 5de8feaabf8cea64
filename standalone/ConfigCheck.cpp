#include "standalone/ConfigCheck.h"

#include <filesystem>

#include "Arp/Neigh.h"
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

Ptr<Configured const> configuredNeighbors(Ptr<Statehub::EntityManager> const& stateDatabase) {
  return Mirror::entityAt<Configured>(stateDatabase, "arp/neighborResolution/config/cli");
}

void vrfs(Ip::AllVrfStatusLocal const& vrfs, Lines& lines) {
  for (auto const& [name, vrf] : vrfs.vrf()) {
    auto const& ns = vrf->networkNamespace();
    bool const isDefault = ns == NamespaceName::defaultNamespace();
    if (name == "default") {
      if (!isDefault) lines.push_back(format("VRF default is always in the host's own namespace, not in \"{}\"", ns));
      continue;
    }
    if (vrf->state() != Ip::active) lines.push_back(format("VRF {}: its state is not \"active\"", name));
    if (Kovnet::namespaceId(ns.c_str()) == 0) lines.push_back(format("VRF {}: there is no namespace \"{}\"", name, ns));
  }
}

struct Reader : Kovnet::KernelFeed::Sink {
  Ports ports;
  std::map<U32, IntfId> names;
  void passBegins() override {}
  void link(Kovnet::KernelLink const& link, bool) override {
    if (auto const intfId = Kovnet::stringToOxaIntf(link.deviceName)) ports[names[link.ifIndex] = *intfId];
  }
  void address(Kovnet::KernelAddress const& address, bool) override {
    if (!names.contains(address.ifIndex)) return;
    for (auto const intfId : {names[address.ifIndex], IntfId()}) ports[intfId].push_back(address.addr);
  }
  void neighbor(Kovnet::KernelNeighbor const&, bool) override {}
};

Ports portsIn(NamespaceName const& ns) try {
  Reader reader;
  Kovnet::KernelFeed feed(ns, reader);
  while (feed.readPass()) continue;
  return reader.ports;
} catch (Kuv::Errno const&) {
  return {};  // there is no such namespace
}

// Reports interfaces that have no device. The device may still be added, unless the name is misspelt. whoHas: "the VRFs
// have".
void missing(String const& whoHas, Interfaces const& wanted, Ports const& present, Lines& lines) {
  String names;
  for (auto const intfId : wanted) {
    if (!present.contains(intfId)) names += format(" {}", intfId);
  }
  if (!names.empty()) lines.push_back(format("{} no such devices yet:{}", whoHas, names));
}

void interfaces(Ptr<Statehub::EntityManager> const& stateDatabase, Ports const& present, Lines& lines) {
  Interfaces wanted;
  if (present.empty())
    lines.push_back("there is nobody to serve yet: no device has an interface's name, such as Ethernet1");
  for (auto const& [name, intf] : Mirror::entityAt<Arp::Config>(stateDatabase, "arp/config")->arpIntfConfig()) {
    if (auto const intfId = Kovnet::stringToOxaIntf(name)) {
      wanted.insert(*intfId);
    } else {
      lines.push_back(format("\"{}\" is no interface's name", name));
    }
  }
  for (auto const& [intfId, intf] : Mirror::entityAt<Ip::Config>(stateDatabase, "ip/config")->ipIntfConfig())
    wanted.insert(intfId);
  for (auto const& [intfId, intf] : configuredNeighbors(stateDatabase)->interface()) wanted.insert(intfId);
  missing("the VRFs have", wanted, present, lines);
}

// Reports a neighbour that can't have an effect. Addresses outside the interface's subnets are added to `outside`.
void neighbor(String const& where, Arp::InputConfigKey const& key, EthAddr mac, Ports const& ports, String& outside,
              Lines& lines) {
  auto const& [addr, intfId] = key;
  if (mac.isZero()) lines.push_back(format("{}: {} cannot have the MAC {}", where, addr, mac));
  if (!addr.isUnicast() || addr.isLoopback())
    return lines.push_back(format("{}: {} is no neighbour's address", where, addr));
  if (addr.isV6() && intfId == IntfId())
    return lines.push_back(format("{}: {} is an IPv6 neighbour without an interface", where, addr));
  auto const port = ports.find(intfId);
  if (port == ports.end()) return;
  bool known = addr.isLinkLocal();
  for (auto const& own : port->second) {
    if (own.addr() == addr) return lines.push_back(format("{}: {} is the switch's own address", where, addr));
    known |= own.contains(addr);
  }
  if (!known) outside += format(" {}", addr);
}

// `where` begins each line, for example "fabric in VRF blue".
void neighbors(String const& where, Neighbors const& wanted, Ports const& ports, Lines& lines) {
  String outside;
  for (auto const& [key, mac] : wanted) neighbor(where, key, mac, ports, outside, lines);
  if (!outside.empty())
    lines.push_back(format("{}: these neighbours are in no network of their port yet:{}", where, outside));
}

void neighbors(Configured const& configured, Ports const& ports, Lines& lines) {
  for (auto const& [intfId, intf] : configured.interface()) {
    Neighbors wanted;
    for (auto const* some : {&intf->v4Neighbor_, &intf->v6Neighbor_}) {
      for (auto const& [addr, mac] : some->walk()) wanted[{addr, intfId}] = mac;
    }
    neighbors(format("{}", intfId), wanted, ports, lines);
  }
}

// Reports a VRF that doesn't exist, or the missing interfaces that a writer has configured there. who: "fabric".
void inVrf(String const& who, String const& vrfName, Interfaces const& wanted, PortsByVrf const& byVrf, Lines& lines) {
  auto const present = byVrf.find(vrfName);
  if (present == byVrf.end()) return lines.push_back(format("{} in VRF {}: there is no such VRF", who, vrfName));
  missing(format("{}: VRF {} has", who, vrfName), wanted, present->second, lines);
}

void writer(String const& name, Arp::InputConfig const& config, PortsByVrf const& byVrf, Lines& lines) {
  if (config.source() == Arp::ArpSource())
    lines.push_back(format("{}: without a source its neighbours count for nothing", name));
  for (auto const& [vrfName, vrf] : config.vrf()) {
    auto const where = format("{} in VRF {}", name, vrfName);
    Interfaces wanted;
    Neighbors all;
    for (auto const* entries : {&vrf->ipv4_, &vrf->ipv6_}) {
      for (auto const& [key, entry] : entries->walk()) {
        if (entry.key() != key)
          lines.push_back(format("{}: what stands under {} names another address or interface", where, key));
        all[key] = entry.ethAddr;
        if (key.intfId != IntfId()) wanted.insert(key.intfId);
      }
    }
    auto const ports = byVrf.find(vrfName);
    neighbors(where, all, ports == byVrf.end() ? Ports() : ports->second, lines);
    inVrf(name, vrfName, wanted, byVrf, lines);
  }
}

void nextHops(String const& vrfName, Arp::RibNextHop::RequestSet const& requests, PortsByVrf const& byVrf,
              Lines& lines) {
  Interfaces wanted;
  for (auto const& [nextHop, count] : requests.request()) {
    if (Arp::eligibleMonitoredNextHopEntry(nextHop.intfId, nextHop.ipGenAddr)) {
      wanted.insert(nextHop.intfId);
    } else {
      lines.push_back(format("next hops in VRF {}: {} is no neighbour on an interface", vrfName, nextHop));
    }
  }
  inVrf("next hops", vrfName, wanted, byVrf, lines);
}

// On this machine, the MACs with which the proxies answer can only come from the file.
void proxies(Ptr<Statehub::EntityManager> const& stateDatabase, Lines& lines) {
  auto const virtualMacs =
      Mirror::entityAt<ProxyArp::VirtualMacStatus>(stateDatabase, "routing/proxyArp/virtualMacStatus");
  for (auto const& [intfId, intf] : Mirror::entityAt<Ip::Config>(stateDatabase, "ip/config")->ipIntfConfig()) {
    auto const [active, mac, arpMac] = virtualMacs->virtualMac(intfId);
    bool const answers = active && !mac.isZero() && !arpMac.isZero();
    if (!answers && (intf->proxyArpEnabled() || intf->localProxyArpEnabled()))
      lines.push_back(format("{}: proxy ARP has no active virtual MAC to answer with", intfId));
  }
  if (!Mirror::entityAt<Bridging::Config>(stateDatabase, "bridging/config")->bridgeMacAddr().isZero()) return;
  for (auto const& [name, intf] : Mirror::entityAt<Arp::Config>(stateDatabase, "arp/config")->arpIntfConfig()) {
    if (intf->checkProxyNdEnabled() || intf->dadProxyEnabled())
      lines.push_back(format("{}: the IPv6 proxies have no bridge MAC to answer with", name));
  }
}

// Neighbours are saved in directories that a plain machine may not have.
void savedNeighbors(Ptr<Statehub::EntityManager> const& stateDatabase, Lines& lines) {
  auto const saved = [&lines](String const& file) {
    auto const directory = std::filesystem::path(file).parent_path();
    if (!std::filesystem::is_directory(directory))
      lines.push_back(format("neighbours cannot be saved: there is no directory {}", directory.string()));
  };
  if (Mirror::entityAt<Zdu::ZduStatus>(stateDatabase, "zdu/hardware/status")->hitlessReload())
    saved(ArpZdu::zduArpFileName());
  auto const config = Mirror::entityAt<Arp::Config>(stateDatabase, "arp/config");
  if (!config->ip4PersistEnabled() && !config->ip6PersistEnabled()) return;
  saved(Arp::RedundancyAgentConfig().cacheFileName);
  auto const hardware = Mirror::entityAt<Arp::Hardware::Status>(stateDatabase, "arp/hardware/status");
  if (!hardware->arpTableSize() || !hardware->ip6NeighborTableSize())
    lines.push_back("neighbours are not kept over a reboot while arp/hardware/status lacks a table size");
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
      throw std::invalid_argument(format("VRFs {} and {} have the same namespace, \"{}\"", user->second, name, ns));
  }
}

Lines ineffectiveSettings(Ptr<Statehub::EntityManager> const& stateDatabase) {
  Lines lines;
  auto const all = Mirror::entityAt<Ip::AllVrfStatusLocal>(stateDatabase, Cell::path("ip/vrf/status/local", 0));
  vrfs(*all, lines);
  PortsByVrf byVrf;
  Ports ports;
  for (auto const& [name, vrf] : all->vrf()) {
    byVrf[name] = portsIn(vrf->networkNamespace());
    ports.insert(byVrf[name].begin(), byVrf[name].end());
  }
  interfaces(stateDatabase, ports, lines);
  neighbors(*configuredNeighbors(stateDatabase), ports, lines);
  for (auto const& [name, config] : Mirror::entityAt<Kuv::Dir>(stateDatabase, "arp/input/config")->entityPtr()) {
    if (auto const known = boost::dynamic_pointer_cast<Arp::InputConfig>(config)) writer(name, *known, byVrf, lines);
  }
  for (auto const& [vrfName, requests] :
       Mirror::entityAt<Kuv::Dir>(stateDatabase, "arp/ribNextHop/request")->entityPtr()) {
    if (auto const known = boost::dynamic_pointer_cast<Arp::RibNextHop::RequestSet>(requests))
      nextHops(vrfName, *known, byVrf, lines);
  }
  proxies(stateDatabase, lines);
  savedNeighbors(stateDatabase, lines);
  auto const global = Mirror::entityAt<Ip::IpGlobalConfigParams>(stateDatabase, "ip/globalConfigParams");
  if (global->duplicateAddressDetectionLogging() && Arp::toggleArpFibRefactorEnabled())
    lines.push_back("duplicate addresses are told of only with \"ArpFibRefactor\": false in \"Arp.json\"");
  return lines;
}
