// Traces: messages about the agent's work, at ten levels, of which 0 is the most important.
//
// TRACE writes a message to two places: to a ring file (RingFile.h), which contains the newest messages of each level
// and survives a crash, and to the debug trace on standard error. TRACE_DEBUG writes to the debug trace only. The
// arguments of a message are evaluated only if its level is enabled in one of the two places. Tracing doesn't change
// errno. If a ring file can't be created, its messages are lost, but nothing else happens.
//
// Each message names the class and the function that wrote it. The nearest object called traceScope selects the ring
// file and the debug handler, whose level decides what is printed. It may also give the class another name. A class, a
// namespace or a nested state machine may declare a traceScope; the agent's is in this file.
//
// Don't change the texts of existing messages and log lines, not even odd spellings: operators' tools search for them.
#pragma once

#include <array>
#include <vector>

#include "Pelmo/LineOutput.h"
#include "Pelmo/Pelmo.h"

namespace Brisktrace {
using SizeSpec = std::array<unsigned, 10>;  // KiB for each level
class TraceHandle;                          // one ring file

// Creates a ring file in the folder $BRISKTRACEDIR, or /tmp. Never returns null. "%d" in the name is replaced by the
// process id.
TraceHandle* initialize_handle(Pelmo::String const& file, SizeSpec const& sizes);
// Creates the agent's ring file, which is used by all scopes without one of their own. Returns false if that fails.
bool initialize(Pelmo::String const& file, SizeSpec const& sizes);
}  // namespace Brisktrace

namespace Pelmo {

struct DebugHandler {
  String name;
  int level;  // prints levels 0 to this one; initially $TRACE, or 0
};
DebugHandler& getDebugHandler(String const& name);  // the same object for the same name

class TraceScope {
 public:
  // className: null for the name of the C++ class. ring: the variable that contains the handle of the ring file; null
  // for the agent's ring file.
  constexpr TraceScope(char const* handler, char const* className = nullptr,
                       Brisktrace::TraceHandle* const* ring = nullptr)
      : handler(handler), className(className), ring(ring) {}
  bool prints(int level) const;  // on standard error
  bool keeps(int level, bool toRing) const;

  char const* handler;
  char const* className;
  Brisktrace::TraceHandle* const* ring;

 private:
  mutable DebugHandler* debug_ = nullptr;  // looked up at the first message
};

// All texts, and those of the scope, must be constants of the program, because ring files store only their addresses.
struct TraceSite {
  TraceScope const& scope;
  int level;
  bool toRing;
  char const* file;
  int line;
  char const* function;  // with its class, in the form of __PRETTY_FUNCTION__
};
void writeTrace(TraceSite const& site, std::string_view text, Argument const* arguments = nullptr,
                std::size_t count = 0);
template <class... A> void trace(TraceSite const& site, Message<sizeof...(A)> message, A const&... a) {
  std::array<Argument, sizeof...(A)> const arguments{argument(a)...};
  writeTrace(site, message.text, arguments.data(), arguments.size());
}

LineOutput& standardError();  // never blocks, even if its reader is stuck

bool refused(TraceSite const& site, char const* expression);  // traces the expression, and returns false
template <class... A> bool refused(TraceSite const& site, char const*, Message<sizeof...(A)> message, A const&... a) {
  if (site.scope.keeps(site.level, site.toRing)) trace(site, message, a...);
  return false;
}

// For tests: receives all messages of all levels, for as long as it exists.
struct TraceRecord {
  String handler, className, function, text;
  int level;
  bool toRing;
};
struct TraceCapture {
  TraceCapture();
  TraceCapture(TraceCapture const&) = delete;
  ~TraceCapture();
  std::vector<TraceRecord> records;
};

}  // namespace Pelmo

inline constinit Pelmo::TraceScope const traceScope("Arp");

#define PELMO_SITE(level, toRing) \
  ::Pelmo::TraceSite { traceScope, level, toRing, __FILE__, __LINE__, __PRETTY_FUNCTION__ }
#define PELMO_TRACE(level, toRing, ...) \
  (traceScope.keeps(level, toRing) ? ::Pelmo::trace(PELMO_SITE(level, toRing), __VA_ARGS__) : void())
#define TRACE(level, ...) PELMO_TRACE(level, true, __VA_ARGS__)  // TRACE(8, "vrf {} ready {}", vrf, ready)
#define TRACE_DEBUG(level, ...) PELMO_TRACE(level, false, __VA_ARGS__)

// Checks a condition that other processes can break. If it doesn't hold, writes a trace at level 0 and returns false:
//   if (!CHECK(path, "no path for {}", name)) return;
#define CHECK(holds, ...) ((holds) || ::Pelmo::refused(PELMO_SITE(0, true), #holds __VA_OPT__(, ) __VA_ARGS__))

namespace Brisktrace {
// Traces, at level 9, the time between its construction and its destruction.
class BlockTimer {
 public:
  explicit BlockTimer(char const* label, Pelmo::TraceScope const& scope = traceScope);
  BlockTimer(BlockTimer const&) = delete;
  ~BlockTimer();

 private:
  char const* label_;
  Pelmo::TraceScope const& scope_;
  std::uint64_t start_ = 0;  // 0: level 9 is disabled
};
}  // namespace Brisktrace
