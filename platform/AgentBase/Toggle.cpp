#include "AgentBase/Toggle.h"

#include <algorithm>
#include <fstream>
#include <map>
#include <sstream>

#include "Brisktrace/Trace.h"
#include "Kuv/Value.h"

using Pelmo::String;

namespace {
String directory;
unsigned generation = 1;  // changes when all toggles must read their values again
auto& overrides() {
  static std::map<String, bool> overrides;
  return overrides;
}

Kuv::Tree read(String const& file) {  // empty if there is no file
  std::ifstream in(directory + "/" + file);
  if (directory.empty() || !in) return {};
  std::ostringstream text;
  text << in.rdbuf();
  return Kuv::Tree::fromText(text.str());
}
}  // namespace

void toggleDirectoryIs(String const& path) { directory = path; }

bool getToggleState(String const& name, String const& file, bool otherwise) {
  if (auto const known = overrides().find(name); known != overrides().end()) return known->second;
  try {
    for (auto const& [toggle, state] : read(file).parts) {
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

std::vector<String> toggleMistakes(String const& file, std::span<Toggle const> toggles) try {
  std::vector<String> mistakes;
  for (auto const& [toggle, state] : read(file).parts) {
    if (std::ranges::find(toggles, toggle, &Toggle::name) == toggles.end()) {
      mistakes.push_back(Kuv::format("{}: there is no toggle {}", file, toggle));
    } else if (auto const value = state.json(); value != "true" && value != "false") {
      mistakes.push_back(Kuv::format("{}: {} must be true or false, not {}", file, toggle, value));
    }
  }
  return mistakes;
} catch (std::invalid_argument const& failure) {
  return {file + failure.what()};
}

bool Toggle::operator()() const {
  if (readIn_ != generation) {
    answer_ = getToggleState(name_, file_, otherwise_);
    readIn_ = generation;
  }
  return answer_;
}

ToggleOverride::ToggleOverride(char const* name, bool state) : name_(name) {
  overrides()[name_] = state;
  ++generation;
}
ToggleOverride::~ToggleOverride() {
  overrides().erase(name_);
  ++generation;
}
