// Traces: what the agent tells of its work, at ten levels (0 the most important).
//
// A message goes to a ring file (RingFile.h), which holds the newest messages of each level and outlives a crash, and
// to the debug trace on standard error. TRACE writes to both, TRACE_DEBUG to the debug trace only. Whose message it is
// says the nearest object named traceScope: a class, a namespace or a nested machine may have one; this file has the
// agent's. The arguments are evaluated only when somebody keeps the level, errno survives, and a missing ring file
// costs the messages and nothing else. The texts of messages and log lines stay as they are, odd spellings included:
// operators' tools search for them.
#pragma once

#include <array>
#include <vector>

#include "Pelmo/LineOutput.h"
#include "Pelmo/Pelmo.h"

namespace Brisktrace {
using SizeSpec = std::array<unsigned, 10>;  // KiB a level
class TraceHandle;                          // one ring file

// Never null. "%d" in the name becomes the process id.
TraceHandle* initialize_handle(Pelmo::String const& file, SizeSpec const& sizes);
bool initialize(Pelmo::String const& file, SizeSpec const& sizes);  // the agent's own, for scopes that name none
}  // namespace Brisktrace

namespace Pelmo {

struct DebugHandler {
  String name;
  int level;  // prints levels 0 to this one
};
DebugHandler& getDebugHandler(String const& name);  // one object a name

class TraceScope {
 public:
  // Without a class text the name of the C++ class counts. ring: the variable that holds the handle, null for the
  // agent's.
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

// All texts, and those of a scope, stand in the program: ring files keep their addresses.
struct TraceSite {
  TraceScope const& scope;
  int level;
  bool toRing;
  char const* file;
  int line;
  char const* function;  // with its class, as __PRETTY_FUNCTION__ has it
};
void writeTrace(TraceSite const& site, std::string_view text, Argument const* arguments = nullptr,
                std::size_t count = 0);
template <class... A> void trace(TraceSite const& site, Message<sizeof...(A)> message, A const&... a) {
  std::array<Argument, sizeof...(A)> const arguments{argument(a)...};
  writeTrace(site, message.text, arguments.data(), arguments.size());
}

LineOutput& standardError();  // a reader that does not read holds up nobody

bool refused(TraceSite const& site, char const* expression);  // traces it; false
template <class... A> bool refused(TraceSite const& site, char const*, Message<sizeof...(A)> message, A const&... a) {
  if (site.scope.keeps(site.level, site.toRing)) trace(site, message, a...);
  return false;
}

// Tests: while one lives it gets every message of every level.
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

// For what other processes can bring about: traces at level 0 what does not hold, and is false then.
// if (!CHECK(path, "no path for {}", name)) return;
#define CHECK(holds, ...) ((holds) || ::Pelmo::refused(PELMO_SITE(0, true), #holds __VA_OPT__(, ) __VA_ARGS__))

namespace Brisktrace {
// Writes the time between its construction and its end at level 9 into the ring file.
class BlockTimer {
 public:
  explicit BlockTimer(char const* label, Pelmo::TraceScope const& scope = traceScope);
  BlockTimer(BlockTimer const&) = delete;
  ~BlockTimer();

 private:
  char const* label_;
  Pelmo::TraceScope const& scope_;
  std::uint64_t start_ = 0;  // 0: nobody keeps it
};
}  // namespace Brisktrace
