// The root of a VRF on the active supervisor: everything that exists once for each VRF.
//
// A root is made as soon as its VRF has an id, often before the VRF's namespace has one. It builds the tries of the
// VRF's connected routes, from which its managers learn where a neighbour belongs. (Where they go by the FIB's own
// routes it does without, and nobody waits for a trie: VrfFib.h.) What else it runs is one decision, taken when it is
// made and whenever a condition of it changes (handleReadiness):
//
//   nothing            the VRF's namespace has no id yet
//   standby managers   the VRF must wait for its routes: the kernel's neighbours are published as they are
//   everything         for each address family from the moment in which its trie is built
//
// What runs is never stopped by a condition that falls again. The default VRF is one like the others, and has besides
// what exists once for the whole switch.
//
// Whoever adds a feature starts it here, through startFeature, in the function for the moment at which it can work, and
// ends it in endFeatures; what has a socket of its own in the VRF's namespace, also in handleNamespaceGone. Starting is
// asked for again and again, and what has the same inputs goes on as it is: so what could not start is simply started
// again, and a new build of the agent changes only those who read what is new.
#pragma once

#include "Arp/kernel/NetlinkSocket.h"
#include "Arp/nexthop/ConvertToProactiveArpInputSm.h"
#include "Arp/nexthop/MonitoredNexthopSm.h"
#include "Arp/nexthop/ProactiveArpInputSm.h"
#include "Arp/view/VrfFib.h"
#include "Arp/vrf/ArpEventMonSm.h"
#include "Arp/vrf/VrfManagers.h"
#include "Arp/vrf/VrfProxies.h"

namespace Arp {

class VrfRoot : public VrfManagers, public TableReader {
 public:
  explicit VrfRoot(Inputs inputs);
  void inputsIs(Inputs inputs);

  // Its namespace has this id. mirror: standby managers may be made now.
  void handleReadiness(U32 nsId, bool mirror);
  void handleNamespaceGone();
  void doStartFibReadyDependentSms(U32 nsId);
  void initArpManager(U32 nsId);  // ActiveManagers.cpp

  // The VRF's neighbour in the table: added or changed, or gone.
  void handleArpEntry(Table::ArpKey const& key);
  void handleArpGenEntryAdd(Table::ArpEntry const& entry) override;

  // Runs make(), which starts a part of the VRF or leaves it as it is. What it throws is traced, and everything that is
  // to run is started again a little later; the rest of the VRF does not suffer.
  template <class Make> void startFeature(char const* name, Make make) {
    try {
      make();
    } catch (std::exception const& failure) {
      handleFailure(name, failure);
    }
  }

  KUV_PART(NetlinkSocket, netlinkSocket)  // in the VRF's namespace
  KUV_CHILD(ArpRefresh, arpRefresh)       // probes neighbours there
  KUV_CHILD(DispatchQuarmArpEntry, refreshDispatcher)
  KUV_CHILD(ArpMonitor::ArpMonitorSm, arpMonitorSm)
  KUV_CHILD(MonitorMacSm, monitorMacSm)
  KUV_CHILD(ArpReviewedEntriesSm, arpReviewedEntriesSm)
  KUV_CHILD(Routing::TrieGen, connTrie)
  KUV_CHILD(Routing::ConnectedAndUnderRouteTrieBuilder, connTrieBuilder)
  KUV_CHILD(Routing::TrieGen, connTrie6)
  KUV_CHILD(Routing::ConnectedAndUnderRouteTrieBuilder6, connTrieBuilder6)
  KUV_CHILD(VrfFib, vrfFib)  // while its managers go by it
  KUV_CHILD(VrfProxies, proxies)
  KUV_CHILD(TrieContext, trieContext)
  KUV_CHILD(MonitoredNexthopAgent::MonitoredNexthopSm, monitoredNexthopSm)
  // The next hops that are asked for in the VRF. They stay when the agent ends: the next one must not take their
  // neighbours for unwanted.
  Ptr<MonitoredNexthop::Status> mnhVrfStatus() const;

 private:
  void handleLeaving() override;
  void handleDestruction() override;
  void endFeatures();
  void handleShared();
  void beginConnectedRoutes();
  void startCapacity();
  KernelNeighborDel neighborDel();
  MonitoredNexthopAgent::MonitoredNexthopSm::Inputs monitoredNexthopInputs();
  VrfProxies::Inputs proxyInputs(U32 nsId);  // VrfProxies.cpp
  void handleFailure(char const* name, std::exception const& failure);
  ActiveManagerInputs activeManagerInputs(AddressFamily af);
  template <class Family> typename StatusManager<Family>::Inputs statusManagerInputs(U32 nsId);
  template <class Family> typename AdjacencyManager<Family>::Inputs adjacencyManagerInputs(U32 nsId);
  void initAdjacencyManagers(U32 nsId);
  Kuv::Alarm tryAgain_;
  bool mirror_ = false;
};

// The default VRF's.
struct Root : VrfRoot {
  using VrfRoot::VrfRoot;
  KUV_CHILD(ArpEventMon::ArpEventMonSm, arpEventMonSm)
  KUV_CHILD(MonitoredNexthopAgent::ConvertToProactiveArpInputSm, convertToProactiveArpInputSm)
  KUV_CHILD(MonitoredNexthopAgent::ProactiveArpInputSm, proactiveArpInputSm)  // ends before what it reads is withdrawn
};

}  // namespace Arp
