// The root of a VRF on the active supervisor. It owns everything that exists once for each VRF.
//
// A root is created as soon as its VRF has an id, often before the VRF's namespace has one. It builds tries of the
// VRF's connected routes, in which the managers look up the route of a neighbour. (If the managers use the FIB's
// routes, the root doesn't build these tries, and no manager waits for a trie: VrfFib.h.) handleReadiness decides what
// else the root runs. It is called when the root is created, and whenever one of these conditions changes:
//
//   nothing            until the VRF's namespace has an id
//   standby managers   while the VRF waits for its routes, if its namespace already had an id when the root was
//                      created: the kernel's neighbours are published as they are
//   everything         after that; the manager of each address family starts as soon as its trie is built
//
// Requested next hops and the capacity limits only need the namespace's id, not the routes.
//
// Once started, a part keeps running, even if its condition is no longer met. Only the proxies and the capacity limits
// end when the namespace loses its id (handleNamespaceGone). The default VRF works like the others. Its root also owns
// what exists once for the whole switch.
//
// To add a feature, start it here through startFeature, in the function that runs when the feature can work, and end it
// in endFeatures. If it has a socket of its own in the VRF's namespace, end it in handleNamespaceGone as well. The
// start functions are called again and again. A running feature with unchanged inputs isn't affected by that. So a
// feature that couldn't start is simply started again, and when the agent repeats its build (ArpAgent.h), only the
// features with changed inputs restart.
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

  // Starts what can run now that the VRF's namespace has this id. mirror: standby managers may be created.
  void handleReadiness(U32 nsId, bool mirror);
  void handleNamespaceGone();
  void doStartFibReadyDependentSms(U32 nsId);
  void initArpManager(U32 nsId);  // ActiveManagers.cpp

  // A neighbour of this VRF was added to the neighbour table, changed or removed.
  void handleArpEntry(Table::ArpKey const& key);
  void handleArpGenEntryAdd(Table::ArpEntry const& entry) override;

  // Calls make(), which starts a feature, or leaves it as it is if it is running. An exception is traced, and doesn't
  // affect the rest of the VRF. A few seconds later, all features are started again.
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
  KUV_CHILD(VrfFib, vrfFib)  // only if the managers use the FIB's routes
  KUV_CHILD(VrfProxies, proxies)
  KUV_CHILD(TrieContext, trieContext)
  KUV_CHILD(MonitoredNexthopAgent::MonitoredNexthopSm, monitoredNexthopSm)
  // The next hops that are requested in the VRF. They stay when the agent ends. Otherwise the next agent would treat
  // their neighbours as unwanted.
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

// The root of the default VRF.
struct Root : VrfRoot {
  using VrfRoot::VrfRoot;
  KUV_CHILD(ArpEventMon::ArpEventMonSm, arpEventMonSm)
  KUV_CHILD(MonitoredNexthopAgent::ConvertToProactiveArpInputSm, convertToProactiveArpInputSm)
  // Declared last, so that it ends before convertToProactiveArpInputSm withdraws its inputs.
  KUV_CHILD(MonitoredNexthopAgent::ProactiveArpInputSm, proactiveArpInputSm)
};

}  // namespace Arp
