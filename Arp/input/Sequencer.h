// What is made step by step: when this flag is ready, make that.
//
// The flags rise once and stay, and a step makes owned children from inputs that never change; so a step that runs
// twice makes nothing new.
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
