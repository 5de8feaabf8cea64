#include "Brisktrace/Trace.h"

#include <fcntl.h>
#include <fmt/format.h>
#include <sys/mman.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <cstdlib>
#include <cstring>
#include <ctime>
#include <map>
#include <memory>
#include <unordered_map>

// Statics that own memory are never destroyed here: the last traces come from the ends of other statics.
namespace {

struct KeepErrno {
  int const error = errno;
  ~KeepErrno() { errno = error; }
};

// "2026-12-22 20:15:05.123456789": lines of all levels sort by it.
std::string_view timeText() {
  static char text[32];
  static time_t shown = -1;
  timespec now{};
  clock_gettime(CLOCK_REALTIME, &now);
  if (now.tv_sec != shown) {
    tm parts{};
    gmtime_r(&now.tv_sec, &parts);
    strftime(text, sizeof text, "%Y-%m-%d %H:%M:%S.", &parts);
    shown = now.tv_sec;
  }
  fmt::format_to_n(text + 20, 9, "{:09}", now.tv_nsec);
  return {text, 29};
}

// A class and a function, taken from "virtual void Arp::Agent::doInit() [with ...]". What stands in a lambda belongs to
// the function around it.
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
  // Where the arguments' bracket opens, seen from the end.
  static std::size_t argumentsOf(std::string_view text) {
    int depth = 0;
    for (auto at = text.size(); at > 0; --at) {
      if (text[at - 1] == ')') ++depth;
      if (text[at - 1] == '(' && --depth == 0) return at - 1;
    }
    return text.size();
  }
  // Behind the last such character that is in no template argument, or 0.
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

// A ring of lines for each level in one mapped file. A line that is in the way of a new one goes whole, and goes first:
// who reads the file at any moment, also after a crash, finds whole lines.
class TraceHandle {
 public:
  TraceHandle(Pelmo::String const& path, SizeSpec const& sizes) {
    std::size_t total = 0;
    for (std::size_t level = 0; level < rings_.size(); ++level) total += rings_[level].size = sizes[level] * 1024UL;
    char* at = total > 0 ? map(path, total) : nullptr;
    for (auto& ring : rings_) {
      ring.start = at;
      if (at) at += ring.size;
    }
  }
  TraceHandle(TraceHandle const&) = delete;

  bool keeps(int level) const {
    return level >= 0 && level < static_cast<int>(rings_.size()) && rings_[level].start && rings_[level].size > 0;
  }

  void write(int level, std::string_view line) {
    auto& ring = rings_[level];
    line = line.substr(0, ring.size);
    if (ring.at + line.size() > ring.size) {
      std::memset(ring.start + ring.at, 0, ring.size - ring.at);
      ring.at = 0;
    }
    auto* const begin = ring.start + ring.at;
    auto* const last = begin + line.size() - 1;
    auto const* const old = std::find(last, ring.start + ring.size, '\n');
    auto* const end = *last == 0 ? last + 1 : std::min(const_cast<char*>(old) + 1, ring.start + ring.size);
    std::memset(begin, 0, end - begin);
    std::memcpy(begin, line.data(), line.size());
    *last = '\n';  // also of one too long for the ring
    ring.at += line.size();
  }

 private:
  struct Ring {
    char* start = nullptr;
    std::size_t size = 0, at = 0;
  };

  static char* map(Pelmo::String const& path, std::size_t size) {
    unlink(path.c_str());
    int const file = open(path.c_str(), O_CREAT | O_EXCL | O_RDWR | O_NOFOLLOW | O_CLOEXEC, 0600);
    if (file < 0) return nullptr;
    void* const place = posix_fallocate(file, 0, static_cast<off_t>(size)) == 0
                            ? mmap(nullptr, size, PROT_READ | PROT_WRITE, MAP_SHARED, file, 0)
                            : MAP_FAILED;
    close(file);
    return place == MAP_FAILED ? nullptr : static_cast<char*>(place);
  }

  std::array<Ring, std::tuple_size_v<SizeSpec>> rings_;
};

TraceHandle* initialize_handle(Pelmo::String const& file, SizeSpec const& sizes) {
  KeepErrno const keep;
  auto name = file;
  if (auto const at = name.find("%d"); at != Pelmo::String::npos) name.replace(at, 2, std::to_string(getpid()));
  auto const* const directory = getenv("BRISKTRACEDIR");
  auto const path = fmt::format("{}/{}", directory ? directory : "/tmp", name);
  static auto& files = *new std::vector<std::unique_ptr<TraceHandle>>;
  return files.emplace_back(std::make_unique<TraceHandle>(path, sizes)).get();
}

bool initialize(Pelmo::String const& file, SizeSpec const& sizes) {
  agentsOwn = initialize_handle(file, sizes);
  return agentsOwn->keeps(0);
}

BlockTimer::BlockTimer(char const* label, Pelmo::TraceScope const& scope) : label_(label), scope_(scope) {
  if (!scope.keeps(9, true)) return;
  timespec now{};
  clock_gettime(CLOCK_MONOTONIC, &now);
  start_ = static_cast<double>(now.tv_sec) + static_cast<double>(now.tv_nsec) * 1e-9;
}

BlockTimer::~BlockTimer() {
  if (start_ == 0) return;
  timespec now{};
  clock_gettime(CLOCK_MONOTONIC, &now);
  auto const took = static_cast<double>(now.tv_sec) + static_cast<double>(now.tv_nsec) * 1e-9 - start_;
  Pelmo::writeTrace({scope_, 9, true, __FILE__, __LINE__, __PRETTY_FUNCTION__},
                    fmt::format("{}: {:.6f} s", label_, took));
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

bool TraceScope::keeps(int level, bool toRing) const {
  if (!debug_) {
    KeepErrno const keep;
    debug_ = &getDebugHandler(handler);
  }
  if (level <= debug_->level || capture) return true;
  auto const* const kept = toRing ? ringOf(*this) : nullptr;
  return kept && kept->keeps(level);
}

void writeTrace(TraceSite const& site, std::string_view text, Argument const* arguments, std::size_t count) {
  KeepErrno const keep;
  auto const& scope = site.scope;
  auto const& where = whereIs(site.function);
  String const className = scope.className ? scope.className : where.className;
  auto const message = format(text, arguments, count);
  if (capture) {
    capture->records.push_back({scope.handler, className, where.function, message, site.level, site.toRing});
  }
  auto const* const slash = std::strrchr(site.file, '/');
  auto line = fmt::format("{} {} {}:{} {} {} {}\n", timeText(), site.level, slash ? slash + 1 : site.file, site.line,
                          className, where.function, message);
  // A message is one line, whatever names from outside it holds; in a ring a zero byte means that there is no line.
  std::replace_if(
      line.begin(), line.end() - 1, [](unsigned char c) { return c < 0x20 || c == 0x7f; }, ' ');
  if (site.level <= getDebugHandler(scope.handler).level && !capture) {
    [[maybe_unused]] auto const written = ::write(STDERR_FILENO, line.data(), line.size());
  }
  auto* const ring = site.toRing ? ringOf(scope) : nullptr;
  if (ring && ring->keeps(site.level)) ring->write(site.level, line);
}

bool refused(TraceSite const& site, char const* expression) {
  if (site.scope.keeps(site.level, site.toRing)) writeTrace(site, expression);
  return false;
}

TraceCapture::TraceCapture() { capture = this; }
TraceCapture::~TraceCapture() { capture = nullptr; }

}  // namespace Pelmo
