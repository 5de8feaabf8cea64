// Keeps the newest messages of each level in a file, at almost no cost. The file is complete even if the process
// crashes.
//
// Very few of these messages are ever read. So a message is written without being turned into text: the file stores its
// time, its place in the source, and copies of its values. The text is created when the file is read. Constants of the
// program (texts, and the functions that turn a value into text) are stored as addresses. The file also lists the
// program and the libraries to which these addresses belong. So the same build can read the file, wherever it is
// loaded, and any other build rejects it.
//
// Each level has a ring. It contains the records between two positions, `oldest` and `next`, which only grow. Before
// old records are overwritten, `oldest` moves past them. After a new record is complete, `next` moves past it.
//
// The process that writes a file holds a lock on it. The lock shows whether that process still exists. The process id
// doesn't: another process may have the same one, for example in another container.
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
  void forget() { rings_ = nullptr; }  // no messages are kept from now on

  struct Ring {
    std::uint64_t place, size;   // in the file
    std::uint64_t oldest, next;  // positions; modulo size, they are offsets in the ring
  };

 private:
  Pelmo::Descriptor lock_;
  char* file_ = nullptr;
  Ring* rings_ = nullptr;  // in the file, one for each level; null: there is no file
};

// Removes the files of processes that have ended, except for the three newest ones. name: "Arp-%d.bk", with %d in place
// of the process id.
void removeOldFiles(Pelmo::String const& directory, Pelmo::String const& name);

// "2026-12-22 20:15:05.123456789 8 ArpAgent.cpp:97 Arp::Agent doInit Creating Mounts". time: in nanoseconds.
Pelmo::String lineOf(Pelmo::TraceSite const& site, std::uint64_t time, std::string_view message);

// Returns the messages of all these files, oldest first, each as a line like those on standard error. The files may
// still be written meanwhile. Throws std::invalid_argument, "ring.bk: ...", if a file isn't a ring file, or was written
// by another build.
std::vector<Pelmo::String> linesOf(std::vector<Pelmo::String> const& paths);

}  // namespace Brisktrace
