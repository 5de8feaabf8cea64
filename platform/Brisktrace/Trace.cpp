#include <fmt/format.h>
#include <pthread.h>
#include <unistd.h>

#include <cerrno>
#include <cstdlib>
#include <cstring>
#include <ctime>
#include <map>
#include <memory>
#include <unordered_map>

#include "Brisktrace/RingFile.h"
#include "Kuv/Value.h"

// Static objects that own memory are never destroyed here, because the destructors of other static objects may still
// write traces.
namespace {

struct KeepErrno {
  int const error = errno;
  ~KeepErrno() { errno = error; }
};

std::uint64_t now(clockid_t clock) {  // nanoseconds
  timespec now{};
  clock_gettime(clock, &now);
  return now.tv_sec * 1'000'000'000UL + now.tv_nsec;
}

// The names of a class and a function, taken from "virtual void Arp::Agent::doInit() [with ...]". For a lambda, they
// are those of the function that contains it.
struct Where {
  Pelmo::String className, function;

  explicit Where(std::string_view signature) {
    signature = signature.substr(0, signature.find(" [with "));
    signature = signature.substr(0, signature.find("::<lambda"));
    signature = signature.substr(0, argumentsOf(signature));
    signature.remove_prefix(lastOutsideBrackets(signature, ' '));
    auto const name = lastOutsideBrackets(signature, ':');
    function = signature.substr(name);
    if (name >= 2) className = signature.substr(0, name - 2);
  }

 private:
  // Finds the opening bracket of the arguments, searching from the end.
  static std::size_t argumentsOf(std::string_view text) {
    int depth = 0;
    for (auto at = text.size(); at > 0; --at) {
      if (text[at - 1] == ')') ++depth;
      if (text[at - 1] == '(' && --depth == 0) return at - 1;
    }
    return text.size();
  }
  // Returns the position after the last such character that is outside template arguments, or 0.
  static std::size_t lastOutsideBrackets(std::string_view text, char wanted) {
    int depth = 0;
    for (auto at = text.size(); at > 0; --at) {
      char const c = text[at - 1];
      depth += (c == '>') - (c == '<');
      if (c == wanted && depth == 0) return at;
    }
    return 0;
  }
};

Where const& whereIs(char const* function) {
  static auto& known = *new std::unordered_map<char const*, Where>;
  return known.try_emplace(function, function).first->second;
}

Pelmo::TraceCapture* capture = nullptr;
Brisktrace::TraceHandle* agentsOwn = nullptr;

}  // namespace

namespace Brisktrace {

Pelmo::String lineOf(Pelmo::TraceSite const& site, std::uint64_t time, std::string_view message) {
  auto const& where = whereIs(site.function);
  auto const* const slash = std::strrchr(site.file, '/');
  time_t const seconds = time / 1'000'000'000;
  tm parts{};
  gmtime_r(&seconds, &parts);
  char text[32];
  strftime(text, sizeof text, "%Y-%m-%d %H:%M:%S", &parts);
  auto line =
      fmt::format("{}.{:09} {} {}:{} {} {} {}", text, time % 1'000'000'000, site.level, slash ? slash + 1 : site.file,
                  site.line, site.scope.className ? site.scope.className : where.className, where.function, message);
  Pelmo::keepToOneLine(line, ' ');
  return line;
}

TraceHandle* initialize_handle(Pelmo::String const& file, SizeSpec const& sizes) {
  KeepErrno const keep;
  static auto& files = *new std::vector<std::unique_ptr<TraceHandle>>;
  if (files.empty()) {  // a forked process must not write to the same file
    pthread_atfork(nullptr, nullptr, [] {
      for (auto const& file : files) file->forget();
    });
  }
  auto const* const set = getenv("BRISKTRACEDIR");
  Pelmo::String const directory = set ? set : "/tmp";
  auto name = file;
  if (auto const at = name.find("%d"); at != Pelmo::String::npos) {
    removeOldFiles(directory, file);
    name.replace(at, 2, std::to_string(getpid()));
  }
  auto const path = fmt::format("{}/{}", directory, name);
  return files.emplace_back(std::make_unique<TraceHandle>(path, sizes)).get();
}

bool initialize(Pelmo::String const& file, SizeSpec const& sizes) {
  agentsOwn = initialize_handle(file, sizes);
  return agentsOwn->keeps(0);
}

BlockTimer::BlockTimer(char const* label, Pelmo::TraceScope const& scope) : label_(label), scope_(scope) {
  if (scope.keeps(9, true)) start_ = now(CLOCK_MONOTONIC);
}

BlockTimer::~BlockTimer() {
  if (start_ == 0) return;
  static constexpr Pelmo::ArgumentType seconds{
      [](void const* took) {
        return fmt::format("{:.6f}", 1e-9 * static_cast<double>(*static_cast<std::uint64_t const*>(took)));
      },
      sizeof(std::uint64_t)};
  auto const took = now(CLOCK_MONOTONIC) - start_;
  Pelmo::Argument const arguments[] = {Pelmo::argument(label_), {&took, &seconds}};
  Pelmo::writeTrace({scope_, 9, true, __FILE__, __LINE__, __PRETTY_FUNCTION__}, "{}: {} s", arguments, 2);
}

}  // namespace Brisktrace

namespace Pelmo {

DebugHandler& getDebugHandler(String const& name) {
  static auto& handlers = *new std::map<String, DebugHandler>;
  auto const [handler, isNew] = handlers.try_emplace(name, DebugHandler{name, 0});
  if (auto const* const level = getenv("TRACE"); isNew && level) handler->second.level = atoi(level);
  return handler->second;
}

namespace {
Brisktrace::TraceHandle* ringOf(TraceScope const& scope) { return scope.ring ? *scope.ring : agentsOwn; }
}  // namespace

bool TraceScope::prints(int level) const {
  if (!debug_) {
    KeepErrno const keep;
    debug_ = &getDebugHandler(handler);
  }
  return level <= debug_->level;
}

bool TraceScope::keeps(int level, bool toRing) const {
  if (prints(level) || capture) return true;
  auto const* const kept = toRing ? ringOf(*this) : nullptr;
  return kept && kept->keeps(level);
}

void writeTrace(TraceSite const& site, std::string_view text, Argument const* arguments, std::size_t count) {
  KeepErrno const keep;
  auto const& scope = site.scope;
  auto const time = now(CLOCK_REALTIME);
  if (capture) {
    auto const& where = whereIs(site.function);
    capture->records.push_back({scope.handler, scope.className ? scope.className : where.className, where.function,
                                format(text, arguments, count), site.level, site.toRing});
  } else if (scope.prints(site.level)) {
    auto& error = standardError();
    error.add(Brisktrace::lineOf(site, time, format(text, arguments, count)));
    error.flush();
  }
  auto* const ring = site.toRing ? ringOf(scope) : nullptr;
  if (ring && ring->keeps(site.level)) ring->write(site, time, text, arguments, count);
}

LineOutput& standardError() {
  static auto& output = *new LineOutput(STDERR_FILENO, "messages", 1 << 20);
  return output;
}

bool refused(TraceSite const& site, char const* expression) {
  if (site.scope.keeps(site.level, site.toRing)) writeTrace(site, expression);
  return false;
}

TraceCapture::TraceCapture() { capture = this; }
TraceCapture::~TraceCapture() { capture = nullptr; }

}  // namespace Pelmo
