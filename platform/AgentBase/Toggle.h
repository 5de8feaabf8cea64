// Feature toggles: switches that an operator sets in a file before the agent starts.
//
// A file is a JSON object of names and booleans in the toggle directory. What is missing or broken there gives the
// answer that the caller has ready. A Toggle asks at its first use and keeps the answer for the process, so that a
// feature cannot change under a running agent.
#pragma once

#include "Pelmo/Pelmo.h"

bool getToggleState(Pelmo::String const& name, Pelmo::String const& file, bool otherwise);  // reads the file anew
void toggleDirectoryIs(Pelmo::String const& directory);                                     // none at start

class Toggle {
 public:
  constexpr Toggle(char const* name, char const* file, bool otherwise)
      : name_(name), file_(file), answer_(otherwise), otherwise_(otherwise) {}
  bool operator()() const;

 private:
  char const *name_, *file_;
  mutable unsigned asked_ = 0;
  mutable bool answer_;
  bool otherwise_;
};

// Tests: answers in place of the file while it lives; every Toggle asks again when it begins and when it ends.
class ToggleOverride {
 public:
  ToggleOverride(char const* name, bool state);
  ToggleOverride(ToggleOverride const&) = delete;
  ~ToggleOverride();

 private:
  Pelmo::String const name_;
};
