#include "AgentBase/Toggle.h"

#include <fstream>
#include <map>
#include <sstream>

#include "Brisktrace/Trace.h"
#include "Kuv/Value.h"

using Pelmo::String;

namespace {
String directory;
unsigned asking = 1;  // changes when every toggle is to ask again
auto& overrides() {
  static std::map<String, bool> overrides;
  return overrides;
}
}  // namespace

void toggleDirectoryIs(String const& path) { directory = path; }

bool getToggleState(String const& name, String const& file, bool otherwise) {
  if (auto const known = overrides().find(name); known != overrides().end()) return known->second;
  if (directory.empty()) return otherwise;
  std::ifstream in(directory + "/" + file);
  if (!in) return otherwise;
  std::ostringstream text;
  text << in.rdbuf();
  try {
    for (auto const& [toggle, state] : Kuv::Tree::fromText(text.str()).parts) {
      if (toggle != name) continue;
      bool on = otherwise;
      if (state.kind == Kuv::Tree::Kind::number) Kuv::fromTree(state, on);
      return on;
    }
  } catch (std::invalid_argument const& failure) {
    TRACE(1, "toggle {} in {}{}", name, file, failure.what());
  }
  return otherwise;
}

bool Toggle::operator()() const {
  if (asked_ != asking) {
    answer_ = getToggleState(name_, file_, otherwise_);
    asked_ = asking;
  }
  return answer_;
}

ToggleOverride::ToggleOverride(char const* name, bool state) : name_(name) {
  overrides()[name_] = state;
  ++asking;
}
ToggleOverride::~ToggleOverride() {
  overrides().erase(name_);
  ++asking;
}
