#include "Pelmo/Pelmo.h"

#include <fstream>

namespace Pelmo {

namespace {
// While an object ends its count starts from here, so it never falls to 0 again.
constexpr std::uint32_t ending = 1U << 30;
}  // namespace

void Node::end() const {
  users_ = ending;
  const_cast<Node*>(this)->lastUserGone();
  if (users_ == ending) {
    delete this;
  } else {
    users_ -= ending;  // its end has given it to somebody: it goes with that one
  }
}

String format(std::string_view text, Argument const* arguments, std::size_t count) {
  String result;
  result.reserve(text.size() + 16 * count);
  for (std::size_t next = 0, at = 0; at < text.size();) {
    auto const place = next < count ? text.find("{}", at) : String::npos;
    result += text.substr(at, place - at);
    if (place == String::npos) break;
    result += arguments[next].type->text(arguments[next].value);
    ++next;
    at = place + 2;
  }
  return result;
}

void broken(char const* expression) { throw BrokenInvariant(expression); }

void Util::includeShmemInCore() {
  // Anonymous and file-backed shared memory (bits 1 and 3) beside what a core dump holds anyway.
  std::ofstream("/proc/self/coredump_filter") << "0x3b";
}

}  // namespace Pelmo
