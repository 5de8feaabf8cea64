// Reads feature toggles: switches that an operator sets in a file before the agent starts.
//
// The files are in the toggle directory. Each one is a JSON object of names and booleans. If the file or the name is
// missing or invalid, the toggle has the default value that the caller has given. A Toggle reads the file when it is
// first used, and keeps this value until the process ends, so that a feature can't change while the agent is running.
#pragma once

#include <span>
#include <vector>

#include "Pelmo/Pelmo.h"

bool getToggleState(Pelmo::String const& name, Pelmo::String const& file, bool otherwise);  // reads the file each time
void toggleDirectoryIs(Pelmo::String const& directory);                                     // default: none

class Toggle {
 public:
  constexpr Toggle(char const* name, char const* file, bool otherwise)
      : name_(name), file_(file), answer_(otherwise), otherwise_(otherwise) {}
  bool operator()() const;
  char const* name() const { return name_; }

 private:
  char const *name_, *file_;
  mutable unsigned readIn_ = 0;  // the generation (Toggle.cpp) in which answer_ was read
  mutable bool answer_;
  bool otherwise_;
};

// Returns a message for each mistake in the file, such as an unknown name. toggles: all that can be in this file.
std::vector<Pelmo::String> toggleMistakes(Pelmo::String const& file, std::span<Toggle const> toggles);

// For tests: gives a toggle this state for as long as the object exists, whatever the file contains. When the object is
// created or destroyed, all Toggles read their values again.
class ToggleOverride {
 public:
  ToggleOverride(char const* name, bool state);
  ToggleOverride(ToggleOverride const&) = delete;
  ~ToggleOverride();

 private:
  Pelmo::String const name_;
};
