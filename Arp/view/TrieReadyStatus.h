// Whether the tries of a VRF's connected routes are built.
//
// The status managers find the route that covers a neighbour in a trie, so they start once the VRF has one. Each VRF
// root makes a TrieContext over its two builders and files it here; the context's flags follow theirs. The agent core
// watches both.
#pragma once

#include "Kuv/StateMachine.h"
#include "Model/Routing.h"

namespace Arp {

class TrieContext : public Kuv::StateMachine {
 public:
  struct Inputs {
    L3::VrfName vrfName;
    Kuv::Ptr<Routing::KovexCode::ConnectedAndUnderRouteTrieBuilder::OutputState const>
        outputState4;  // may be null: not ready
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
