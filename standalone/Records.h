// Writes to standard output: a record for each change of the neighbour table, and the agent's whole state on request.
//
// The agent never waits for the reader. The records of a turn are written together. Records that the reader hasn't
// taken yet are kept in a buffer of limited size. The state is written by a copy of the process, in which nothing
// changes any more. So the state is consistent, and a slow reader doesn't matter. Records that are added in the
// meantime follow after it.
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
  void writeStateInCopy();

  std::function<void(Write const&)> const state_;
  Pelmo::LineOutput output_;
  Kuv::Alarm next_;
  bool stateWanted_ = false;
  Pelmo::Descriptor copy_;  // the process that writes the state
  KUV_CHILD(Kuv::FileDescriptor, copyEnds)
};
