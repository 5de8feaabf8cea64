// Writes lines without ever blocking the caller, even if the reader is slow, stuck or gone, or the disk is full.
//
// Lines that can't be written at once are kept in a buffer. When the buffer is full, new lines are dropped until half
// of the buffer has been written. Then a line says how many were dropped, and the output continues. A line is written
// completely or not at all.
#pragma once

#include "Pelmo/Descriptor.h"
#include "Pelmo/Pelmo.h"

namespace Pelmo {

// Replaces each control character with `mark`, so that a name from outside can't start a new line or move a terminal's
// cursor.
void keepToOneLine(String& line, char mark);

class LineOutput {
 public:
  // what: the word for the lines in the message about dropped ones, such as "records". most: the size of the buffer.
  // The descriptor still belongs to the caller, and its settings are not changed.
  explicit LineOutput(int descriptor, char const* what, std::size_t most = 32 << 20);
  void add(std::string_view line);  // line: without a newline
  bool flush();                     // writes what it can without waiting; true: all is written
  void finish();                    // at the end: writes the rest; gives up after a second without progress

 private:
  void reportDropped();
  bool write();

  // A pipe or terminal is opened a second time, in non-blocking mode. The given descriptor can't be switched to this
  // mode, because other processes may share it.
  Descriptor own_;
  int const descriptor_;
  char const* const what_;
  std::size_t const most_;
  String waiting_;
  std::size_t written_ = 0;  // bytes of waiting_
  std::size_t dropped_ = 0;
};

}  // namespace Pelmo
