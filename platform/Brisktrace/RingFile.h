// A ring file: the newest messages of each level, kept at next to no cost, and whole whenever the process ends.
//
// Hardly one of these messages is ever read. So a ring takes a message as it is made: the time, its place in the
// source, and its values, copied. They become text when somebody reads the file. What stands in the program (texts, and
// what turns a value into text) is kept as its address, and the file names the program and the libraries that the
// addresses belong to: the same build reads it right, wherever it is loaded, and any other refuses it.
//
// A ring is the run of records between two positions that only grow. The oldest records leave before their place is
// written, and a new one belongs to the run once it is complete.
//
// Who writes a file holds its lock. That tells which processes have ended; their numbers do not, since another process,
// or one in another container, may have the same.
#pragma once

#include "Brisktrace/Trace.h"
#include "Pelmo/Descriptor.h"

namespace Brisktrace {

class TraceHandle {
 public:
  TraceHandle(Pelmo::String const& path, SizeSpec const& sizes);
  TraceHandle(TraceHandle const&) = delete;
  bool keeps(int level) const;
  void write(Pelmo::TraceSite const& site, std::uint64_t time, std::string_view text, Pelmo::Argument const* arguments,
             std::size_t count);
  void forget() { rings_ = nullptr; }  // nothing is kept from now on

  struct Ring {
    std::uint64_t place, size;   // in the file
    std::uint64_t oldest, next;  // positions: the place of one is its remainder
  };

 private:
  Pelmo::Descriptor lock_;
  char* file_ = nullptr;
  Ring* rings_ = nullptr;  // in the file, one a level; null: there is no file
};

// name: "Arp-%d.bk", with the process id. Removes those whose processes have ended, but for the newest.
void removeOldFiles(Pelmo::String const& directory, Pelmo::String const& name);

// "2026-12-22 20:15:05.123456789 8 ArpAgent.cpp:97 Arp::Agent doInit Creating Mounts". time: in nanoseconds.
Pelmo::String lineOf(Pelmo::TraceSite const& site, std::uint64_t time, std::string_view message);

// What the files hold, which may still be written: a line for each message, as on standard error, oldest first. Throws
// std::invalid_argument, "ring.bk: ...", for a file that is none or that another build has written.
std::vector<Pelmo::String> linesOf(std::vector<Pelmo::String> const& paths);

}  // namespace Brisktrace
