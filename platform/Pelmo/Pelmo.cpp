#include "Pelmo/Pelmo.h"

#include <fstream>

namespace Pelmo {

namespace {
// The reference count of an object that is ending starts here, so that it can't fall to 0 again.
constexpr std::uint32_t ending = 1U << 30;
}  // namespace

void Node::end() const {
  users_ = ending;
  const_cast<Node*>(this)->lastUserGone();
  if (users_ == ending) {
    delete this;
  } else {
    users_ -= ending;  // there is a new Ptr: the object ends when that is released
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
  // Bit 3 adds file-backed shared memory, such as the tables. The other bits are the kernel's defaults.
  std::ofstream("/proc/self/coredump_filter") << "0x3b";
}

}  // namespace Pelmo
