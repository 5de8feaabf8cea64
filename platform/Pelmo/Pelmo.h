// The base library: reference-counted objects, and checks for our own bugs.
//
// Every object with an identity (an entity, a state machine, a packet) is a Node. Create it with make<T>(...), and hold
// it by Ptr. It is destroyed as soon as its last Ptr is released. The reference count is part of the object, and is 1
// while the constructor runs, so a constructor may create Ptr(this). While the object is being destroyed, Ptrs to it
// may be created and released, too.
//
// REQUIRE checks a condition that only a bug of our own can break. If the condition doesn't hold, it throws, which ends
// the current handler. For conditions that other processes can break, use CHECK (Brisktrace/Trace.h), which writes a
// trace and returns false.
#pragma once

#include <array>
#include <boost/smart_ptr/intrusive_ptr.hpp>
#include <cstdint>
#include <stdexcept>
#include <string>
#include <string_view>
#include <utility>

namespace Pelmo {

using String = std::string;
template <class T> using Ptr = boost::intrusive_ptr<T>;

class Node {
 public:
  Node() = default;
  Node(Node const&) = delete;
  Node& operator=(Node const&) = delete;
  virtual ~Node() = default;
  static void* operator new(std::size_t) = delete;  // use make<T>(...)

 protected:
  // Called after the last Ptr was released, while the object is still complete.
  virtual void lastUserGone() {}

 private:
  void end() const;

  friend void intrusive_ptr_add_ref(Node const* node) { ++node->users_; }
  friend void intrusive_ptr_release(Node const* node) {
    if (--node->users_ == 0) node->end();
  }

  mutable std::uint32_t users_ = 1;
};

template <class T, class... A> Ptr<T> make(A&&... arguments) {
  return Ptr<T>(::new T(std::forward<A>(arguments)...), false);
}
// For state machines. The caller can name the inputs: make<ProxySm>({.config = config, .status = status}).
template <class T>
requires requires { typename T::Inputs; }
Ptr<T> make(typename T::Inputs inputs) { return Ptr<T>(::new T(std::move(inputs)), false); }

struct BrokenInvariant : std::logic_error {
  using logic_error::logic_error;
};
struct CorruptionDetectedException : std::runtime_error {
  using runtime_error::runtime_error;
};

// Messages: texts with a {} for each argument. All code that depends on an argument's type is in one ArgumentType for
// each type (Kuv/Value.h), so that the compiler has almost nothing to do where a message is used.
struct ArgumentType {
  String (*text)(void const* value);
  // For ring files, which store a value now, and create its text later. They store the `size` bytes of the value. If
  // size is 0, they store its text, which comes from view(), or from text() if view is null.
  std::size_t size = 0;
  std::string_view (*view)(void const* value) = nullptr;
  std::uint64_t mark = marked;  // readers check it, because a ring file may be damaged
  static constexpr std::uint64_t marked = 0x9d3c5ae1b0f74628;
};
struct Argument {
  void const* value;
  ArgumentType const* type;
};
template <class T> Argument argument(T const& value);  // defined in Kuv/Value.h

template <std::size_t arguments> struct Message {
  std::string_view text;
  template <class Text> consteval Message(Text const& literal) : text(literal) {
    std::size_t places = 0;
    for (std::size_t i = 0; i + 1 < text.size(); ++i) places += text[i] == '{' && text[i + 1] == '}';
    if (places != arguments) throw "a message needs as many {} as it has arguments";
  }
};
String format(std::string_view text, Argument const* arguments, std::size_t count);

[[noreturn]] void broken(char const* expression);
template <class... A> [[noreturn]] void broken(char const*, Message<sizeof...(A)> message, A const&... a) {
  std::array<Argument, sizeof...(A)> const arguments{argument(a)...};
  throw BrokenInvariant(format(message.text, arguments.data(), arguments.size()));
}

namespace Util {
void includeShmemInCore();  // shared memory goes into core dumps
}

}  // namespace Pelmo

#define REQUIRE(holds, ...)                                           \
  do {                                                                \
    if (!(holds)) ::Pelmo::broken(#holds __VA_OPT__(, ) __VA_ARGS__); \
  } while (false)
