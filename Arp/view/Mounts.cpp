/*
 * Connects the attributes of Mounts with the entities and shared-memory tables found under fixed
 * paths. The lists below pair a path with the attribute that holds its entity, and serve two
 * steps. First doMount() and shmemDoMount() request the paths, then entify() looks up the same
 * paths, stores what it finds and returns whether everything awaited was there. shmemDoMount() and
 * entify() can be repeated: the one skips tables it has already obtained, the other leaves
 * attributes alone whose entity is the same.
 */
#include "Arp/view/Mounts.h"

#include "Arp/view/Toggles.h"
#include "Brisktrace/Trace.h"

namespace Arp {

namespace {
// Gives the lists below access to an attribute, whatever its type is.
template <class T, Kuv::Attribute<Ptr<T>> Mounts::*attribute> struct Holder {
  static String type() { return Kuv::typeName<T>(); }
  static void take(Mounts& mounts, Ptr<Kuv::Entity> const& found) {
    auto const entity = boost::dynamic_pointer_cast<T>(found);
    // Finding the same entity again changes nothing, so the counter below advances only when an
    // attribute gets a different entity.
    if ((mounts.*attribute).get() == entity) return;
    (mounts.*attribute).set(entity);
    mounts.exchangesInc();
  }
};
// This is declared without a body because it is used only inside decltype: it deduces the entity
// type from the attribute's type, so that a list entry has to name the attribute alone.
template <class T> T pointee(Kuv::Attribute<Ptr<T>> Mounts::*);
template <auto attribute> using HolderOf = Holder<decltype(pointee(attribute)), attribute>;

enum class Place : U8 { global, cellLocal };
enum class Maker : U8 { others, agent };            // agent: created by this agent if it doesn't exist yet
enum class Reader : U8 { any, byFibRoutes, none };  // byFibRoutes: only with the FIB's own routes; none: unused

struct Mount {
  char const* path;
  void (*take)(Mounts&, Ptr<Kuv::Entity> const&) = nullptr;  // null: the agent doesn't use it
  String (*type)() = nullptr;
  Place place = Place::global;
  Maker maker = Maker::others;
  Reader reader = Reader::any;
  // The toggle is read at each call and not stored in the entry, since the database is a
  // compile-time constant. An entry that isn't awaited is still mounted, and is stored if it is
  // found.
  bool isAwaited() const {
    return reader == Reader::any || (reader == Reader::byFibRoutes && !toggleArpFibRefactorEnabled());
  }
  // doMount() and entify() must both use this path, or an entity would be mounted in one place and
  // looked up in another.
  String fullPath() const { return place == Place::cellLocal ? Cell::path(path, 0) : path; }
};
template <auto attribute>
constexpr Mount at(char const* path, Place place = Place::global, Maker maker = Maker::others) {
  // Both functions come from the same attribute, so the type that is checked and the type that is
  // stored can't differ.
  return {path, &HolderOf<attribute>::take, &HolderOf<attribute>::type, place, maker};
}
template <auto attribute> constexpr Mount cell(char const* path) { return at<attribute>(path, Place::cellLocal); }

constexpr Mount readBy(Reader reader, Mount mount) {
  mount.reader = reader;
  return mount;
}

using M = Mounts;
// An entry with nothing but a path is mounted, but has no attribute and no type function, so
// entify() must skip it. An entry with Maker::agent needs a type, because doMount() creates the
// entity with it; it must therefore be written with at().
constexpr Mount database[] = {
    cell<&M::allVrfStatusLocal_>("ip/vrf/status/local"),
    at<&M::agentLibShowDebug_>("agent/debug/registry/Arp"),
    at<&M::bridgingConfig_>("bridging/config"),
    at<&M::arpConfig_>("arp/config"),
    at<&M::proxyNdStatus_>("arp/proxyNdStatus"),
    at<&M::routerAdvtStatus_>("arp/routerAdvt/status"),
    at<&M::ipStatus_>("ip/status"),
    at<&M::ip6Status_>("ip6/status"),
    {"ip6/config"},
    {"l3/intf/config"},
    at<&M::l3IntfStatusDir_>("l3/intf/status"),
    at<&M::l3Config_>("l3/config"),
    at<&M::virtualSubnetStatus_>("arp/virtualSubnets"),
    at<&M::arpIntfToMac_>("arp/intfToMac"),
    at<&M::ip6ArpIntfToMac_>("arp/ip6IntfToMac"),
    at<&M::monitoredNexthopStatus_>("arp/monitorednexthop/status"),
    at<&M::monitoredNexthopVrfStatus_>("arp/monitorednexthop/vrf/status"),
    at<&M::arpInputStatus_>("arp/input/status"),
    cell<&M::neighborResolutionInputConfig_>("arp/input/config/local/neighborResolution"),
    cell<&M::proxyInputConfig_>("arp/input/config/local/proxy"),
    at<&M::arpInputConfig_>("arp/input/config"),
    cell<&M::arpInputConfigLocal_>("arp/input/config/local"),
    at<&M::neighborResolutionSourceRoot_>("arp/neighborResolution/config/cli"),
    at<&M::ribNextHopRequest_>("arp/ribNextHop/request"),
    at<&M::ribNextHopResponse_>("arp/ribNextHop/response"),
    at<&M::arpFileInputConfig_>("arp/file/input/config"),
    at<&M::activeFileStatus_>("arp/file/status"),
    at<&M::activeFileConfig_>("arp/file/config"),
    at<&M::fileReplicationStatus_>("redundancy/fileReplication/status"),
    at<&M::virtualIpStatus_>("routing/fhrp/virtualIpStatus"),
    at<&M::virtualIp6Status_>("routing6/fhrp/virtualIpStatus"),
    readBy(Reader::byFibRoutes, at<&M::virtualRouterMacStatus_>("routing/fhrp/vrMacStatus")),
    at<&M::host4InjectConfig_>("routing/attached-host/config"),
    at<&M::host6InjectConfig_>("routing6/attached-host/config"),
    at<&M::virtualIpAsReceiveRoute_>("arp/virtualIpAsReceiveRoute"),
    at<&M::virtualMacStatus_>("routing/proxyArp/virtualMacStatus"),
    at<&M::routingGeneralConfig_>("routing/general/config/global"),
    at<&M::ipConfig_>("ip/config"),
    at<&M::cliStatus_>("arp/clistatus"),
    at<&M::zduStatus_>("zdu/hardware/status"),
    cell<&M::zduBootAgentConfig_>("stageInput/boot/Arp"),
    cell<&M::zduBootAgentStatus_>("stageAgentStatus/boot/Arp"),
    cell<&M::zduBootProgress_>("stage/boot/progress"),
    at<&M::arpFileInputConfigLocal_>("arp/file/input/config/zdu"),
    cell<&M::zduBootCompletionStatus_>("stage/boot/completionstatus"),
    cell<&M::routingFibReady_>("routing/fibReady"),
    readBy(Reader::none, cell<&M::zduStartupStatus_>("agent/startupStatus/Arp")),
    cell<&M::zduShutdownAgentConfig_>("stageInput/shutdown/Arp"),
    cell<&M::zduShutdownAgentStatus_>("stageAgentStatus/shutdown/Arp"),
    cell<&M::zduShutdownProgress_>("stage/shutdown/progress"),
    cell<&M::zduShutdownCompletionStatus_>("stage/shutdown/completionstatus"),
    cell<&M::vrfNameToIdMapWrapper_>("vrf/vrfNameStatus"),
    at<&M::arpHardwareStatus_>("arp/hardware/status"),
    at<&M::ipGlobalConfig_>("ip/globalConfigParams"),
    readBy(Reader::byFibRoutes, at<&M::vrfPrioritizationConfigAll_>("routing/general/config/vrfPrioritization")),

    at<&M::intfStatusAll_>("interface/status/all", Place::global, Maker::agent),
    at<&M::intfStatusLocalAll_>("interface/status/local", Place::cellLocal, Maker::agent),
    at<&M::allEthIntfStatus_>("interface/status/eth/intf", Place::global, Maker::agent),
};

// Only the tables that the agent writes have sizes here. The others are created by their writers.
struct SharedTable {
  // Shared tables are mounted and looked up by the plain path. Place and maker have no effect on
  // this, but reader does: it decides whether entify() waits for the table.
  Mount mount;
  KuvSharedMem::MountInfo info = {};
};
KuvSharedMem::MountInfo written(std::map<String, U32> capacity = {}) { return {true, std::move(capacity)}; }

// The list is built at the first call, because its strings and maps can't be compile-time
// constants. It is separate from otherTables() so that shmemDoMount() can request these tables
// first, then those of the clients, then the rest.
std::vector<SharedTable> const& neighborAndRouteTables() {
  static std::vector<SharedTable> const tables{
      {at<&M::arpQuarm_>("arp/status"), written({{"arpEntry", 262144}, {"neighborEntry", 131072}})},
      {at<&M::attachedRouteStatus_>("routing/attachedRouteStatus"), written({{"attachedRoute", 262144}})},
      {at<&M::attachedRoute6Status_>("routing6/attachedRouteStatus"), written({{"attachedRoute", 262144}})},
  };
  return tables;
}

std::vector<SharedTable> const& otherTables() {
  static std::vector<SharedTable> const tables{
      {at<&M::bridgingStatus_>("bridging/status")},
      {at<&M::kniArpIntfStatus_>("kni/global/arpIntfStatus")},
      {at<&M::kniNsIdMap_>("kni/global/nsMap")},
      {at<&M::cacheCapacityStatus_>("arp/cacheCapacity/status"), written()},
      {at<&M::connectedRouteLeakStatus_>("routing/connectedRouteLeakStatus")},
      {at<&M::connectedRoute6LeakStatus_>("routing6/connectedRouteLeakStatus")},
      {readBy(Reader::byFibRoutes, at<&M::allVrfRouteSummary_>("routing/routeSummary/arp")), written()},
      {at<&M::vrfIdMap_>("vrf/vrfIdMapStatus")},
  };
  return tables;
}

// Returns false only if an awaited entity is missing; one of another type counts as missing. For
// example, without "routing/routeSummary/arp" the result is true while
// toggleArpFibRefactorEnabled() holds, and false otherwise. If the entity is missing, the
// attribute keeps its value in both cases.
bool setAttribute(Mounts& mounts, Mount const& mount, Ptr<Kuv::Entity> const& found) {
  bool const there = found && Kuv::typeName(*found) == mount.type();
  if (!there && !mount.isAwaited()) return true;
  if (CHECK(there, "{}: there is no {}", mount.fullPath(), mount.type())) mount.take(mounts, found);
  return there;
}

// The enumerators must be numbered from 0 without gaps, since each number below the count is cast
// to one.
template <class Client, class Use> void forEach(int clients, Use use) {
  for (int i = 0; i < clients; ++i) use(static_cast<Client>(i));
}
using MonitoredNexthopAgent::Client, MonitoredNexthopAgent::OpIntfIdClient;
using MonitoredNexthopAgent::clients, MonitoredNexthopAgent::opIntfIdClients;
}  // namespace

// Mounting and lookup both build the path here, which keeps them in agreement.
String Mounts::proactiveArpClientPath(Client client) const {
  return "arp/proactive/config/" + Kuv::stringValue(client);
}
String Mounts::proactiveArpOpIntfIdClientPath(OpIntfIdClient client) const {
  return "arp/proactive/opintfid/config/" + Kuv::stringValue(client);
}

void Mounts::doMount(AgentBase::CAgent& agent) const {
  auto const group = agent.entityManager()->getMountGroup(&agent);
  for (auto const& mount : database) {
    // An entity that the agent makes itself is created locally with its type; for the others, just
    // the path is requested.
    if (mount.maker == Maker::agent) {
      agent.createLocalEntity(mount.path, mount.type(), mount.fullPath());
    } else {
      group->doMountPath(mount.fullPath());
    }
  }
  group->doClose(false, "", 0);
}

void Mounts::shmemDoMount(Ptr<KuvSharedMem::MountGroup> const& group,
                          Ptr<KuvSharedMem::EntityManager const> const& tables) {
  TRACE(8, "");
  auto const mount = [&](String const& path, String const& type, KuvSharedMem::MountInfo const& info) {
    // A path enters mounted_ only when its table exists and, if the agent writes it, is writable.
    // Until then each further call requests it again: an "arp/status" that is present but not yet
    // writable isn't skipped.
    if (mounted_.contains(path)) return;
    group->doMount(path, type, info);
    auto const table = tables->getEntity(path);
    if (table && (!info.write || table->writable())) mounted_.insert(path);
  };
  for (auto const& table : neighborAndRouteTables()) mount(table.mount.path, table.mount.type(), table.info);
  forEach<Client>(clients, [&](Client client) {
    mount(proactiveArpClientPath(client), Kuv::typeName<ProactiveArp::ClientConfig>(), {});
  });
  forEach<OpIntfIdClient>(opIntfIdClients, [&](OpIntfIdClient client) {
    mount(proactiveArpOpIntfIdClientPath(client), Kuv::typeName<ProactiveArp::OpIntfIdClientConfig>(), {});
  });
  for (auto const& table : otherTables()) mount(table.mount.path, table.mount.type(), table.info);
  group->doClose();
}

bool Mounts::entify(Ptr<Statehub::EntityManager> const& entities, Ptr<KuvSharedMem::EntityManager> const& tables) {
  TRACE(8, "");
  // The old pointer is copied before the loop, which may replace the attribute. The comparison at
  // the end needs it.
  auto const proxyBefore = proxyInputConfig();
  bool complete = true;
  for (auto const& mount : database) {
    // The operator &= doesn't short-circuit, so after a missing entity the remaining ones are
    // still looked up and stored.
    if (mount.take) complete &= setAttribute(*this, mount, entities->getEntity(mount.fullPath()));
  }
  for (auto const* const shared : {&neighborAndRouteTables(), &otherTables()}) {
    for (auto const& table : *shared) complete &= setAttribute(*this, table.mount, tables->getEntity(table.mount.path));
  }
  // The clients' tables don't count towards the result. A missing table, or one of another type,
  // is passed on as a null pointer.
  forEach<Client>(clients, [&](Client client) {
    allClientsConfig()->clientConfigIs(
        boost::dynamic_pointer_cast<ProactiveArp::ClientConfig>(tables->getEntity(proactiveArpClientPath(client))));
  });
  forEach<OpIntfIdClient>(opIntfIdClients, [&](OpIntfIdClient client) {
    opIntfIdClientsConfig()->clientConfigIs(boost::dynamic_pointer_cast<ProactiveArp::OpIntfIdClientConfig>(
        tables->getEntity(proactiveArpOpIntfIdClientPath(client))));
  });

  // The agent itself configures neighbours too, in two places. A configuration without a source id is ignored, so both
  // get one. Entries that a proxy of an earlier agent has left are deleted.
  if (auto const config = neighborResolutionInputConfig()) config->sourceIs(190);
  if (auto const config = proxyInputConfig()) {
    config->sourceIs(93);
    // Entries are deleted only when the entity is new to this object. A repeated call that finds
    // the same one must keep what has been configured there since.
    if (config != proxyBefore) config->vrfDelAll();
  }
  // Even if this is false, the attributes that were found stay set.
  return complete;
}

}  // namespace Arp
