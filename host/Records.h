// Standard output: a record for each change of the neighbour table, and the agent's whole state when it is asked for.
//
// The agent never waits for whoever reads it. The records of a turn are written together; what the reader does not take
// waits for it, up to a limit. The state is written by a copy of the process, which stands still meanwhile: it is
// whole, and takes as long as its reader. Records that come before its end follow it.
#pragma once

#include <functional>

#include "Kuv/Loop.h"
#include "Kuv/StateMachine.h"
#include "Pelmo/LineOutput.h"

class Records : public Kuv::StateMachine {
 public:
  using Write = std::function<void(std::string_view line)>;
  explicit Records(std::function<void(Write const&)> state);
  void add(std::string_view line);
  void showState();

 private:
  void handleDestruction() override;
  void handleTime();
  void handleStateWritten();
  void copyWritesState();

  std::function<void(Write const&)> const state_;
  Pelmo::LineOutput output_;
  Kuv::Alarm next_;
  bool stateWanted_ = false;
  Pelmo::Descriptor copy_;  // the process that writes the state
  KUV_CHILD(Kuv::FileDescriptor, copyEnds)
};
