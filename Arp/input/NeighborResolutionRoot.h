// Owns NeighborResolutionSm, and sets a ready flag when it has processed all existing neighbours.
#pragma once

#include "Arp/input/NeighborResolutionSm.h"
#include "Arp/input/Sequencer.h"
#include "Arp/view/ReadyStatus.h"

namespace Arp::NeighborResolution {

class ReadySm : public Input::Sequencer {
 public:
  struct Inputs {
    Ptr<Kovx::OutputState const> outputState;
    Ptr<ReadyStatus> readyStatus;
    bool operator==(Inputs const&) const = default;
  } const in;
  // when() calls handleReady() at once if the output state is already ready, and again on later
  // changes of the flag. That needs `in` to be set before the body runs, as the initializer list
  // does.
  explicit ReadySm(Inputs inputs) : in(std::move(inputs)) { when(in.outputState, &ReadySm::handleReady); }

 private:
  void handleReady() { in.readyStatus->readyIs(true); }
};

class Root : public Kuv::StateMachine {
 public:
  struct Inputs {
    Ptr<L3::Intf::StatusDir const> l3IntfStatusDir;
    Ptr<Lib::NeighborResolution::Config::SourceRoot const> sourceRoot;
    Ptr<InputConfig> inputConfig;
    Kovx::SmControl control;
    Ptr<ReadyStatus> readyStatus;
    bool operator==(Inputs const&) const = default;
  } const in;
  explicit Root(Inputs inputs) : in(std::move(inputs)) {
    // The machine must exist first, because ReadySm watches its output state. The braces fill the
    // fields of Inputs by position, and there the source root comes before the interface status,
    // the reverse of the order in Root::Inputs.
    auto const sm = neighborResolutionSmIs({in.sourceRoot, in.l3IntfStatusDir, in.inputConfig, in.control});
    readySmIs({sm->outputState(), in.readyStatus});
  }
  KUV_CHILD(NeighborResolutionSm, neighborResolutionSm)
  KUV_CHILD(ReadySm, readySm)
};

}  // namespace Arp::NeighborResolution
