// Feature toggles: switches that an operator sets in a file before the agent starts.
//
// A file is a JSON object of names and booleans in the toggle directory. What is missing or broken there gives the
// answer that the caller has ready. A Toggle asks at its first use and keeps the answer for the process, so that a
// feature cannot change under a running agent.
#pragma once

#include <span>
#include <vector>

#include "Pelmo/Pelmo.h"

bool getToggleState(Pelmo::String const& name, Pelmo::String const& file, bool otherwise);  // reads the file anew
void toggleDirectoryIs(Pelmo::String const& directory);                                     // none at start

class Toggle {
 public:
  constexpr Toggle(char const* name, char const* file, bool otherwise)
      : name_(name), file_(file), answer_(otherwise), otherwise_(otherwise) {}
  bool operator()() const;
  char const* name() const { return name_; }

 private:
  char const *name_, *file_;
  mutable unsigned asked_ = 0;
  mutable bool answer_;
  bool otherwise_;
};

// What stands in the file and changes nothing: a line for each mistake. toggles: all that there are in it.
std::vector<Pelmo::String> toggleMistakes(Pelmo::String const& file, std::span<Toggle const> toggles);

// Tests: answers in place of the file while it lives; every Toggle asks again when it begins and when it ends.
class ToggleOverride {
 public:
  ToggleOverride(char const* name, bool state);
  ToggleOverride(ToggleOverride const&) = delete;
  ~ToggleOverride();

 private:
  Pelmo::String const name_;
};
