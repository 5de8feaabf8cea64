// Whether the tries of a VRF's connected routes are built.
//
// The managers of the default engine (ArpStatusManager.h) look up the route of a neighbour in a trie, so they can only
// start when the trie is built. Each VRF root has a TrieContext for its two trie builders, which it registers here. The
// context's flags follow those of the builders. ArpAgentSm watches them.
#pragma once

#include "Kuv/StateMachine.h"
#include "Model/Routing.h"

namespace Arp {

class TrieContext : public Kuv::StateMachine {
 public:
  struct Inputs {
    L3::VrfName vrfName;
    // Null: not ready.
    Kuv::Ptr<Routing::KovexCode::ConnectedAndUnderRouteTrieBuilder::OutputState const> outputState4;
    Kuv::Ptr<Routing::KovexCode::ConnectedAndUnderRouteTrieBuilder6::OutputState const> outputState6;
    bool operator==(Inputs const&) const = default;
  } in;
  explicit TrieContext(Inputs inputs) : in(std::move(inputs)) {
    watch(in.outputState4, &Routing::BuilderState::readyChanged, &TrieContext::handleV4Ready);
    watch(in.outputState6, &Routing::BuilderState::readyChanged, &TrieContext::handleV6Ready);
    handleV4Ready();
    handleV6Ready();
  }

  L3::VrfName vrfName() const { return in.vrfName; }
  KUV_ATTRIBUTE(bool, v4Ready)
  KUV_ATTRIBUTE(bool, v6Ready)

  void handleV4Ready() { v4ReadyIs(in.outputState4 && in.outputState4->ready()); }
  void handleV6Ready() { v6ReadyIs(in.outputState6 && in.outputState6->ready()); }
};

struct TrieReadyStatus : Kuv::Entity {
  KUV_MAP(L3::VrfName, Kuv::Ptr<TrieContext const>, triesPerVrf, ->vrfName())
};

}  // namespace Arp
