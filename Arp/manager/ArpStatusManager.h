// The active neighbour manager of one VRF and address family.
//
// A neighbour belongs to the connected route above its address, and is one only on the interfaces of that route. So the
// manager keeps all neighbours by their route, and looks at those of a route again whenever it comes, goes or gets
// other interfaces. It has three concerns, each in a file of its own:
//
//   KernelNeighbors.cpp      the kernel reports a neighbour: it is published if its route has its interface
//   ConfiguredNeighbors.cpp  somebody configures one: it is to be in the kernel on the interfaces of its route
//   ConnectedRoutes.cpp      a route changes: its neighbours move to it, or to the route above it
//
// IPv6 link-local neighbours belong to an interface instead (LinkLocalNeighbors.cpp), and on management interfaces
// neighbours are published whatever the routes are.
//
// Everything ends in the same two questions about a neighbour on an interface: is it to be published
// (processKniEntryAdd), and is it to be in the kernel (settleStatic)? They look at what is true now and make it right,
// so they can be asked at any time and in any order.
#pragma once

#include <algorithm>

#include "Arp/manager/ArpActiveManager.h"
#include "Arp/manager/Family.h"
#include "Arp/view/AddrSet.h"
#include "Arp/view/LinkLocalSet.h"
#include "Arp/view/PrefixAddrSet.h"
#include "Model/Routing.h"

namespace Arp {

struct NeighborSets {                                   // the VRF's; they outlive the manager
  Ptr<VrfPrefixSet> dynamicNeighborsPerPrefix;          // published
  Ptr<VrfPrefixSet> staticNeighborsPerPrefix;           // configured, with the interfaces they are configured on
  Ptr<IntfLinkLocalSet> dynamicLinkLocalsPerIntf = {};  // IPv6 only: the same two
  Ptr<IntfLinkLocalSet> staticLinkLocalsPerIntf = {};
  bool operator==(NeighborSets const&) const = default;
};

class ArpStatusManagerBase : public ArpActiveManager {
 public:
  using Intfs = AddrIntfSet::Intfs;
  ArpStatusManagerBase(ManagerInputs manager, ActiveManagerInputs active, AddressFamily af, char const* name,
                       NeighborSets sets, Ptr<Routing::TrieGen const> trie);
  void settleAddress(IpGenAddr const& addr) override;

  // ---- KernelNeighbors.cpp
  bool processKniEntryAdd(IpGenAddr const& addr, IntfId intfId);  // whether its route has its interface
  bool processKniEntryDelete(IpGenAddr const& addr, IntfId intfId);

  // ---- ConfiguredNeighbors.cpp
  void handleInputConfigEntry(InputConfigKey const& key, Kuv::Optional<InputConfigEntry> const& old,
                              Kuv::Optional<InputConfigEntry> const& now);
  bool shouldKeepStaticOnInterface(IpGenAddr const& addr, IntfId intfId) const;
  bool shouldIgnoreChangeToDynamic(InputConfigEntry const& config, InputStatusEntry const& status) const;

  // ---- ConnectedRoutes.cpp
  IpGenPrefix getLongestMatch(IpGenAddr const& addr) const;
  virtual Quarm::Found routeHas(IpGenPrefix const& prefix) const = 0;
  virtual Kuv::Optional<Intfs> buildRouteIntfSet(IpGenPrefix const& prefix) const = 0;  // nothing: it cannot be read
  Quarm::Found routeIntfHas(IpGenPrefix const& prefix, IntfId intfId) const;
  void handleConnectedAndUnderRoute(IpGenPrefix const& prefix);
  void handleFibReadyVrf();
  KUV_ATTRIBUTE(bool, fibCheck)  // the VRF's routes have been declared ready, or no longer

  // ---- For whoever examines a running manager; the agent does without.
  void handleArpChg(KernelNetInfo::InterfaceKey ifKey, IpAddr addr) { handleKernelArp(ifKey.value, addr); }
  void handleNeighborChg(KernelNetInfo::InterfaceKey ifKey, Ip6Addr const& addr) { handleKernelArp(ifKey.value, addr); }
  bool handleGenArp(IpGenAddr const& addr, IntfId intfId, EntryType, bool deleted) {
    return deleted ? processKniEntryDelete(addr, intfId) : processKniEntryAdd(addr, intfId);
  }
  void addStaticNeighbor(IpGenAddr const& addr, IntfId intfId) { processInputStatusEntryAdd(addr, intfId); }
  void updatePermanentEntriesForAddress(IpGenAddr const& addr, bool deleted);
  bool prefixHasMatchingStaticEntry(IpGenPrefix const& prefix) const;
  Table::ArpEntry getQuarmEntry(IpGenAddr const& addr, IntfId intfId) const;
  void updateQuarmEntry(Table::ArpEntry const& entry) { quarmEntries().set(entry); }
  void updateQuarmedArpEntry(IpGenAddr const& addr, IntfId intfId);
  Table::ArpEntry arpQuarmEntryDel(Table::ArpKey const& key) { return quarmEntries().del(key); }

 protected:
  static bool contains(Intfs const& intfs, IntfId intfId) {
    return std::find(intfs.begin(), intfs.end(), intfId) != intfs.end();
  }

  // The derived manager takes up its routes and interfaces, then begins to work.
  void doInitializePrefix(IpGenPrefix const& prefix);
  void handleInitialized();
  virtual bool ipIntfHas(IntfId intfId) const = 0;  // the interface has addresses of this family in the VRF

  // ---- LinkLocalNeighbors.cpp
  void handleIp6IntfStatus(IntfId intfId);

 private:
  void handleKernelNeighbor(IpGenAddr const& addr, IntfId intfId, U32 ifIndex) override;
  void handleKernelNeighborDel(IpGenAddr const& addr, IntfId intfId) override { processKniEntryDelete(addr, intfId); }
  IpGenPrefix attachedPrefix(IpGenAddr const& addr, IntfId intfId) const override;
  void withdraw(IpGenAddr const& addr, IntfId intfId);
  bool installsFirst(IpGenAddr const& addr, IntfId intfId);
  void resolveArpOnInterfaces(Intfs const& intfs, IpGenAddr const& addr);

  void forgetPredecessor();
  void handleInputConfig(Ptr<Input::ConfigPerAfVrf const> const& old);
  void followInputConfig();
  void handleInputConfigEntryAll();
  void handleConfigured(InputConfigKey const& key) override;
  void processStaticInputConfigAdd(InputConfigKey const& key, Kuv::Optional<InputConfigEntry> const& old,
                                   InputConfigEntry const& now);
  void processStaticInputConfigDel(InputConfigKey const& key);
  void processDynamicInputConfigAdd(InputConfigKey const& key, Kuv::Optional<InputConfigEntry> const& old,
                                    InputConfigEntry const& now);
  bool shouldIgnoreDynamicEntry(Kuv::Optional<InputConfigEntry> const& old, InputConfigEntry const& now) const;
  void setInputStatusForDynamic(InputConfigEntry const& entry);
  Kuv::Optional<InputConfigEntry> permanentConfig(IpGenAddr const& addr, IntfId intfId) const;
  void settleStatic(IpGenAddr const& addr, IntfId intfId, bool reachable);
  void installStatic(InputConfigEntry const& entry, IntfId intfId);
  void withdrawStatic(IpGenAddr const& addr, IntfId intfId);
  bool maybeAddBackStaticNeighbor(IpGenAddr const& addr, IntfId intfId);
  void deletePermanentFromKernel(IpGenAddr const& addr, IntfId intfId);
  Intfs permanentIntfs(IpGenAddr const& addr) const;

  void processAddedRoute(IpGenPrefix const& prefix);
  void processDeletedRoute(IpGenPrefix const& prefix);
  void reconcilePrefix(IpGenPrefix const& route, IpGenPrefix const& covered);
  void reconcileStaticEntries(IpGenPrefix const& prefix, Kuv::Optional<Intfs> const& intfs, IpGenAddr const& addr);
  bool shouldInstallToAllIntf(IpGenPrefix const& prefix, IpGenAddr const& addr) const;
  void processPendingArpsForRoute(IpGenPrefix const& route, IpGenPrefix const& covered);
  bool reconcileDynamicEntries(IpGenPrefix const& prefix, Intfs const& intfs, IpGenAddr const& addr);
  using Moved = std::vector<Ptr<AddrIntfSet>>;
  Moved moveIps(VrfPrefixSet& set, IpGenPrefix const& from, IpGenPrefix const& to);
  void announce(IpGenPrefix const& prefix, Moved const& neighbors);
  Intfs publishedIntfs(IpGenPrefix const& prefix, IpGenAddr const& addr) const;

  void processV6LinkLocalConfig(InputConfigKey const& key, Kuv::Optional<InputConfigEntry> const& old,
                                Kuv::Optional<InputConfigEntry> const& now);
  void processStaticLinkLocalNeighborAdd(IntfId intfId);

  NeighborSets const sets_;
  Ptr<Routing::TrieGen const> const trie_;
};

// The manager of one family: its table of connected routes, and its interfaces.
template <class Family> class StatusManager : public ArpStatusManagerBase {
 public:
  struct Inputs {
    ManagerInputs manager;
    ActiveManagerInputs active;
    NeighborSets sets;
    Ptr<typename Family::Routes const> connectedAndUnderRouteStatus;
    Ptr<Routing::TrieGen const> trie;  // of these routes
    Ptr<typename Family::IntfStatuses const> ipStatus;
    bool operator==(Inputs const&) const = default;
  } const in;
  explicit StatusManager(Inputs inputs);
  Quarm::Found routeHas(IpGenPrefix const& prefix) const override;
  Kuv::Optional<Intfs> buildRouteIntfSet(IpGenPrefix const& prefix) const override;

 private:
  bool ipIntfHas(IntfId intfId) const override;
  void handleIpIntf(IntfId const& intfId, Ptr<typename Family::IntfStatus const> const& old);
  void followAddresses(IntfId intfId);
};
using ArpStatusManager = StatusManager<Ipv4>;
using ArpIp6StatusManager = StatusManager<Ipv6>;

}  // namespace Arp
