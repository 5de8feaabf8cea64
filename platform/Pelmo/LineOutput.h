// Lines for a reader that may be slow, stuck or gone, or a disk that is full: whoever writes them never waits.
//
// What is not taken at once waits here. When too much waits lines are dropped, until half of it has been taken; then a
// line says how many there were, and it goes on. A line is written whole or not at all.
#pragma once

#include "Pelmo/Descriptor.h"
#include "Pelmo/Pelmo.h"

namespace Pelmo {

// Names from outside must not make a second line, or move a terminal's cursor: puts a mark for each such character.
void keepToOneLine(String& line, char mark);

class LineOutput {
 public:
  // what: "lines", "records". The descriptor is the caller's, and its settings stay as they are.
  explicit LineOutput(int descriptor, char const* what, std::size_t most = 32 << 20);
  void add(std::string_view line);  // without its end
  bool flush();                     // writes what is taken now; true: nothing waits any more
  void finish();                    // before an end: waits while something is taken, at most a second for more

 private:
  void tellDropped();
  bool write();

  // A pipe or terminal is opened once more: others may share the way in which the given one waits.
  Descriptor own_;
  int const descriptor_;
  char const* const what_;
  std::size_t const most_;
  String waiting_;
  std::size_t written_ = 0;  // of what waits
  std::size_t dropped_ = 0;
};

}  // namespace Pelmo
