// Runs the steps of a start: each step creates a part as soon as another part is ready.
//
// The ready flags are never reset, and a step creates children from inputs that never change. So a step that runs twice
// creates nothing new.
#pragma once

#include "Arp/input/InputTrace.h"
#include "Kuv/StateMachine.h"

namespace Arp::Input {

class Sequencer : public Kuv::StateMachine {
 protected:
  template <class Status, class Sm> void when(Kuv::Ptr<Status> const& status, void (Sm::*make)()) {
    auto const step = [this, status, make] {
      TRACE(8, "ready is {}", status->ready());
      if (status->ready()) (static_cast<Sm*>(this)->*make)();
    };
    watch(status, &std::remove_const_t<Status>::readyChanged, step);
    step();
  }
};

}  // namespace Arp::Input
