// The root of a VRF on the active supervisor: everything that exists once for each VRF.
//
// A root is made as soon as its VRF has an id, often before the VRF's namespace has one. It builds the tries of the
// VRF's connected routes, from which its managers learn where a neighbour belongs. What else it runs is one decision,
// taken when it is made and whenever a condition of it changes (handleReadiness):
//
//   nothing            the VRF's namespace has no id yet
//   standby managers   the VRF must wait for its routes: the kernel's neighbours are published as they are
//   everything         for each address family from the moment in which its trie is built
//
// What runs is never stopped by a condition that falls again. The default VRF is one like the others, and has besides
// what exists once for the whole switch.
#pragma once

#include "Arp/vrf/ArpEventMonSm.h"
#include "Arp/vrf/VrfManagers.h"
#include "Kovnet/NetNs.h"

namespace Arp {

class VrfRoot : public VrfManagers {
 public:
  struct Inputs {
    Vrf vrf;
    Ptr<TrieReadyStatus> connTrieReadyStatus;
    Ptr<ArpReviewedVrf> arpReviewedVrf;
    bool operator==(Inputs const&) const = default;
  } const in;
  explicit VrfRoot(Inputs inputs);

  // mirror: standby managers may be made now.
  void handleReadiness(U32 nsId, bool mirror);
  void doStartFibReadyDependentSms(U32 nsId);
  void initArpManager(U32 nsId);

  int netlinkSocket() const { return netlinkSocket_.get(); }
  KUV_CHILD(DispatchQuarmArpEntry, refreshDispatcher)
  KUV_CHILD(Routing::TrieGen, connTrie)
  KUV_CHILD(Routing::ConnectedAndUnderRouteTrieBuilder, connTrieBuilder)
  KUV_CHILD(Routing::TrieGen, connTrie6)
  KUV_CHILD(Routing::ConnectedAndUnderRouteTrieBuilder6, connTrieBuilder6)
  KUV_CHILD(TrieContext, trieContext)

 private:
  void handleDestruction() override;
  void openNetlinkSocket();
  template <class Family> typename StatusManager<Family>::Inputs statusManagerInputs(U32 nsId);
  Kovnet::Descriptor netlinkSocket_;  // in the VRF's namespace
};

// The default VRF's.
struct Root : VrfRoot {
  using VrfRoot::VrfRoot;
  KUV_CHILD(ArpEventMon::ArpEventMonSm, arpEventMonSm)
};

}  // namespace Arp
